#pragma once

#include <cstdint>

#include "camfirm/drivers/Algorithm/3A/Focus/FocusScores.h"

struct sMetaData;

namespace af {

// The slope over three values, `h2` and `h1` apart, relative to the newest. It is NaN if that is 0 or points coincide.
double NormalisedSlope(double oldest, double middle, double newest, int h2, int h1);

// The last three samples of a scan, and the shape that they give. NaN fails every test of a sign.
struct CurveShape {
  struct Measure {
    double values[3];  // oldest first
    double slope;
    double curvature;
    double previousSlope;
    double previousCurvature;

    bool TurnedDown() const { return slope < 0 && previousSlope > 0; }
    bool TurnedUp() const { return slope > 0 && previousSlope < 0; }
  };

  void Add(int position, const Scores& scores);
  void Add(int position, const double (&blur)[kMeasures]);
  void KeepSlopes();  // they become the previous ones

  std::int16_t positions[3];
  std::int16_t differences[2];
  Measure lead;    // filter 3, or the sharpness of level 1
  Measure second;  // filter 2, or the sharpness of level 2
  Measure excess;  // the blur's extent less its confidence, which crosses zero in focus
  bool notConvex;
  bool slopeTurned;

  // The lead measure.
  double score;
  double previousScore;
  double largestScore;
  double scoreDifference;

 private:
  void Add(int position, double leadValue, double secondValue, double excessValue);
};

// Adapts the distance between the lens positions of a scan to the shape of its curve.
//
// The step grows while the curve is convex, far from the peak, and shrinks where it bends over, so that the peak is
// sampled closely. Once the slope has turned, it grows again, to confirm the fall quickly. With the blur measure a
// line through its last three samples also predicts where the image will be sharp, and the step leans towards that.
class StepSize {
 public:
  // Sets the limits from the lens's steps, with a largest step that crosses the range in about 0.9 s.
  void InitAdaptiveStepSizeParams(const sMetaData& meta, bool mainFiltersOnly, bool blurM, bool hint);
  void ClearFocusCurve();
  void ClearBlurCurve();

  // For the one-shot search: take the sample of step k, and adapt `current` or `blurStep`.
  void GetStepSizeFromFocusCurve(std::uint32_t k, int position, const Scores& scores);
  void GetStepSizeFromBlurMSharpnessCurve(std::uint32_t k, int position, const double (&blur)[kMeasures]);

  // The same for frame k of a climb of the peak tracker, which supplies the previous frame and the best so far.
  void GetPeakTrackingStepSizeFromFocusCurve(std::uint32_t k, int position, const Scores& scores,
                                             const Scores& previous, const Scores& reference);
  void GetPeakTrackingStepSizeFromBlurMSharpnessCurve(std::uint32_t k, int position, const double (&blur)[kMeasures],
                                                      const double (&previous)[kMeasures], double reference);

  static constexpr int kInitialStep = 20;
  int minimum = kInitialStep;
  int middle = 40;
  int maximum = 60;
  int increment = 5;
  int direction = 1;
  int current = kInitialStep;
  int blurStep = kInitialStep;
  std::uint16_t fallingCount = 0;
  std::uint16_t fallingLimit = 2;
  bool reduced = false;
  bool peakPassed = false;
  std::uint16_t parameters[2] = {25, 13};  // only reported

  CurveShape focus = {};
  CurveShape blur = {};
  double lineSlope = 0;
  double lineIntercept = 0;
  double crossing = 0;

 private:
  void Adapt(int& step, CurveShape& shape, bool measurable, bool turned, bool bends);
  void LineFit();
  void LeanToCrossing(int distance, int limit);

  double previousBlur_[kMeasures] = {};
};

// Lets each window or tile vote, with two measures, on whether sharpness rose over three probes.
struct DirectionVote {
  bool Rises() const { return rising[0] > falling[0] || rising[1] > falling[1]; }
  bool Falls() const { return falling[0] > rising[0] || falling[1] > rising[1]; }

  double gradients[2][kWindows];
  float falling[2];
  float rising[2];
};

}  // namespace af
