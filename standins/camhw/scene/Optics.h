#pragma once

#include <optional>
#include <random>

#include "standins/camhw/scene/Scene.h"

namespace camhw {

// The disparity between the two kinds of a module's phase pixels, in pixels.
struct PhaseResponse {
  double inFocus = 0.428;
  double perCode = 0.051;  // how far it falls for each code of the lens beyond the sharp position
};

// What the flash gives a subject at one metre, in lux.
struct FlashLight {
  FlashLight& operator+=(const FlashLight& other) {
    cool += other.cool;
    warm += other.warm;
    return *this;
  }

  double cool = 0, warm = 0;
};

// The state of sensor, lens and flash during one frame.
struct Shot {
  double readoutStart = 0;    // seconds since the run began; the first row's exposure ends here
  double readoutSeconds = 0;  // from the first row to the last
  double exposureSeconds = 0;
  double gain = 1;  // analogue times digital
  // What a second exposure collects, relative to this one, if it follows in the same frame.
  std::optional<double> secondLight;
  double transmission = 1;         // of the lens, relative to the wide camera's
  std::optional<double> lensCode;  // nothing for a fixed-focus camera, which is always sharp
  double infinityCode = 300;       // at which the lens is sharp at infinity
  bool covered = false;            // A finger lies on the lens.
  double strobe = 0;               // the share of the exposure during which the sensor's flash output was high
  FlashLight flash;
  bool isInfrared = false;
  double projectorMilliamps = 0;  // through the infrared camera's emitters, which light what is near: the face
  double stabiliserDegrees = 0;   // the yaw that the lens's shift takes back
  PhaseResponse phase;
  Region view;                          // the part of the sensor's field of view that is read
  std::uint32_t width = 0, height = 0;  // of the frame in pixels; 0 if the sensor's model doesn't know
};

// The sensor's response to a grey surface in light of that temperature, relative to green.
struct WhitePoint {
  double kelvin, red, blue;
};
WhitePoint whitePoint(double kelvin);

// One frame of one camera.
struct Frame {
  RawGrid grid;
  std::uint32_t width = 0, height = 0;  // in pixels, as in the shot
  std::optional<double> secondLight;    // as in the shot
  bool fineTexture = false;
  struct Focus {
    double error = 0;      // lens codes beyond the sharp position
    double disparity = 0;  // between the phase pixels
  };
  Focus focus;
  Focus blockFocus;  // of the part at another distance
  Region block = {0, 0, 0, 0};

  double contrast(const Region& region) const;  // the mean step there

  // What each cell of the whole field of view differs from the next one by, in the grid's units. The grid is too coarse
  // to show a focus peak, so these are the steps of the unblurred picture, falling to half at a focus error of 60
  // codes.
  using Steps = std::array<float, RawGrid::kColumns * RawGrid::kRows>;
  Steps steps = {};
  Region view;
  double greenLevel = 0;  // what a reflectance of 1 gives in the grid
};

// Turns the scene into frames. It keeps the blurred subject from frame to frame, so each camera has its own.
class Optics {
 public:
  static double sharpLensCode(double metres, double infinityCode) { return infinityCode + 40 / metres; }

  explicit Optics(const Scene& scene) : scene_(scene) {}

  // The frame stays valid until the next call.
  const Frame& expose(const Shot& shot);

 private:
  Frame::Focus focusAt(double metres, const Shot& shot) const;
  void updateSubject(const Shot& shot);
  void measureSteps();
  void addNoise();

  const Scene& scene_;
  Frame frame_;
  std::minstd_rand noise_;
  Reflectances unblurred_, blurred_;  // in the sensor's primaries

  // What `blurred_` was made from.
  std::shared_ptr<const Reflectances> subject_;
  std::vector<Region> faces_;
  Region view_, block_;
  double blurCells_ = 0, blockBlurCells_ = 0;
};

}  // namespace camhw
