#pragma once

#include <cstdint>
#include <optional>

#include "camfirm/common/math/Quaternion.h"
#include "camfirm/drivers/Algorithm/3A/Focus/FocusScores.h"

class CAFAFE;
struct _FE_3A_Stats_Tq11;
struct sCIspCmdVorteChAFFocusNow;
struct sCIspMetaDataSharedBlurAFDebug;
struct sCIspMetaDataSharedCBAFDebug;
struct sMetaData;

namespace af {

// What the hint sees of a frame. The windows' scores are those that the frame's record echoes.
struct HintFrame {
  const sMetaData& meta;
  const _FE_3A_Stats_Tq11& statistics;
  const sBlurMOutput& blur;
  const sCIspCmdVorteChAFFocusNow& focusNow;
  CAFAFE& driver;
  std::uint64_t channel = 0;
  std::uint64_t now = 0;                   // ISP time code
  std::uint32_t gainLevel = 0;             // 8.8
  std::optional<_sVector3d> gravity = {};  // in g
  bool panning = false;
  bool pdafFocused = false;
  bool leaderReady = false;  // the exposure of the pair's leading camera has settled
  bool tolerant = false;
  bool pairedTele = false;
  bool followingTele = false;  // it does not lead the pair
};

inline constexpr std::uint32_t kHintSamples = 7;
inline constexpr std::uint32_t kBlurSeries = 3;  // A: the blur's extent less its confidence; B, C: the sharpnesses

// One measure of every window: its recent samples, and the band that they set when the hint armed.
template <typename T, typename Bound = T>
struct HintSeries {
  T history[kWindows][kHintSamples] = {};  // newest first
  T mean[kWindows] = {};
  T prevMean[kWindows] = {};
  T bandMean[kWindows] = {};
  T bandSd[kWindows] = {};
  Bound low[kWindows] = {};
  Bound high[kWindows] = {};
  std::uint64_t weightSteady = 0;  // these two are of the last check
  std::uint64_t weightOut = 0;
  std::uint32_t stableFrames = 0;  // in a row in which most of the weight was steady
};

// A window that the hint watches.
struct HintWindow {
  std::uint8_t window;
  std::uint8_t place;  // of its scores among those of the windows in use
};

struct HintTuning {
  std::uint32_t readyFrames = 3;  // of settled exposure before the hint arms
  std::uint32_t warmupFrames = kHintSamples;
  std::uint32_t outOfBandRequired = 5;
  std::uint32_t hintRefocusFrameLimit = 15;  // for which a refocus waits for phase detection
  float stableFraction = 0.666f;             // of the weight decides
  float scanAngleLimit = 0.044f;             // radians
  float motionLimit = 0.02f;                 // g from one frame to the next

  // A band's half-widths are hundredths of a standard deviation, and its floor is percent of the mean. A mean is steady
  // if it moves by at most the tolerance, in percent. U stands for the score, and F for the brightness.
  std::uint64_t bandSigmaLowU = 325, bandSigmaHighU = 325, bandFloorU = 85;
  float bandSigmaLowF = 325, bandSigmaHighF = 325, bandFloorF = 85;
  float meanToleranceU = 7, meanToleranceF = 7;
  float hintWindowFactor = 1, hintWindowTolerance = 5;  // widen the two bands from version 2 on

  // The blur series, in standard deviations and as a factor of the mean.
  double bandSigmaA = 3, bandSigmaAHigh = 3, bandSigmaBLow = 3, bandSigmaBC = 3, bandFloorBC = 85;
  float meanToleranceSeries = 0;

  // A face.
  std::uint32_t hintSizePct = 0;  // to which its size must agree with that at the last search
  double hintBandFactor = 0;
  std::uint32_t hintFrameMult = 0;
  float objectStepTolerance = 20;  // percent for each frame
};

// Notices when the scene has changed enough to need a new search.
//
// Once a search has ended and the exposure has settled, the hint arms itself: from the last seven scores of each window
// it computes a band of acceptable values. It sets `hintRefocus` when most of the windows' weight has lain outside the
// bands for some frames while the means were steady, so that the search runs on the new scene and not on the way there.
// Moving the device counts as leaving every band. Version 2 also watches the windows' brightness and the appearance of
// a face, and version 3 judges by the blur measure instead of the scores.
class FocusHint : public HintTuning {
 public:
  static constexpr std::uint8_t kFacingDown = 4, kFacingUp = 5;  // orientations; 0 to 3 are the upright ones

  void ChannelInitFocusHintParams();
  void ResetFocusHintParams();

  // For each frame: first the tuning, then the step. Version 2 uses the tuning of version 1.
  void UpdateFocusHintTuningV1(const HintFrame& frame);
  void UpdateFocusHintTuningV3(const HintFrame& frame);
  void GetFocusHint(const HintFrame& frame);
  void GetFocusHintV2(const HintFrame& frame);
  void GetFocusHintV3(const HintFrame& frame);

  // Gives the driver the windows' weights for its votes on a direction.
  void JitterWeightsSet(CAFAFE& driver);
  void UpdateFocusHintHostMetaData(sCIspMetaDataSharedCBAFDebug& debug) const;
  void UpdateFocusHintHostMetaData(sCIspMetaDataSharedBlurAFDebug& debug, bool assistActive) const;

  // Results.
  bool hintRefocus = false;
  bool hintArmed = false;
  bool objectFocus = false;  // there is a face
  std::uint8_t deviceOrientation = 0;
  float hintGainProduct = 1;
  _sVector3d gravityNow;
  _sVector3d gravityPrev;
  std::uint64_t hintRefocusTime = 0;
  std::uint64_t lastScanFinish = 0;

  // What the focus step makes of them.
  bool preFlashFocusNeeded = false;
  bool preFlashScanStarted = false;
  bool hintScanPrepared = false;
  bool hintPairChanged = false;  // the cameras have swapped roles
  bool hintPairRequest = false;  // the other camera has begun a search
  bool hintPairPending = false;
  bool hintRefocusHold = false;  // the refocus waits for phase detection
  std::int16_t hintRefocusSum = 0;
  std::uint32_t hintRefocusFrames = 0;
  bool hintTimerRunning = false;
  std::uint64_t hintTimerStart = 0;
  std::uint64_t hintFreezeTime = 0;
  std::uint32_t hintFreezeDurationUs = 0;
  std::uint64_t hintTriggerTime = 0;
  std::uint32_t hintTriggerLatencyUs = 0;
  bool hintTriggerFocused = false;

 private:
  enum eVersion { kVersion1, kVersion2, kVersion3 };
  static constexpr std::uint32_t kMotionFrames = 32, kOrientationVotes = 8, kGravityLogMax = 256;

  void BandsTune(float sigma, std::uint64_t floor, float tolerance);
  void WindowFactorsTune(const HintFrame& frame);

  bool FrameBegin(const HintFrame& frame, bool busy);
  void MotionTrack(const HintFrame& frame);
  void OrientationVote(const _sVector3d& gravity, bool rearCamera);
  bool MovedLately();
  bool MovedThroughout();
  void RegionTrack(const HintFrame& frame);
  bool SamplesTake(const HintFrame& frame, eVersion version);
  void MeansUpdate(eVersion version);
  bool IsReady(const HintFrame& frame) const;
  void ReadyCount(const HintFrame& frame);
  bool HasDulled(const HintFrame& frame) const;
  bool Arm(const HintFrame& frame, eVersion version);
  void SetAcceptableFocusBands();
  void SetAcceptableFocusBandsV3();
  void BandsInvalidate(std::int64_t reason);
  bool IsHeld(const HintFrame& frame);
  void Watch(const HintFrame& frame, eVersion version);
  std::optional<bool> ObjectCheck(const HintFrame& frame);
  bool BandCheck(const HintFrame& frame, eVersion version);
  bool BlurSeriesCheck(const HintFrame& frame, std::uint32_t window);
  bool IsDue(const HintFrame& frame) const;
  void Disarm();
  void Refocus(const HintFrame& frame);

  // Windows.
  std::uint32_t hintWindowCount_ = 0;
  HintWindow windows_[kWindows] = {};
  HintSeries<std::uint64_t, std::int64_t> score_;
  HintSeries<float> sharpness_;  // the mean of the luma
  HintSeries<double> blur_[kBlurSeries];
  std::uint64_t windowWeight_[kWindows] = {};
  float jitterWeights_[kWindows] = {};
  std::uint64_t weightTotal_ = 0;
  std::uint64_t weightOutSteady_ = 0;

  // Counters and times.
  std::uint32_t readyCount_ = 0;
  std::uint32_t warmupCount_ = 0;
  std::uint32_t unsteadyFrames_ = 0;  // left out of the warm-up
  bool sameView_ = false;             // The device has kept still since the bands were set.
  float bandBrightness_ = 0;          // of the frame with which they were
  std::uint32_t repeatedScans_ = 0;   // in a row, since the subject had moved
  std::uint32_t outOfBandFrames_ = 0;
  std::uint64_t lastScanStart_ = 0;
  std::uint32_t lastScanDurationUs_ = 0;
  std::uint64_t holdStart_ = 0;
  std::uint64_t holdEnd_ = 0;
  std::uint32_t holdDurationUs_ = 0;
  std::uint16_t hintLowLight_ = 0;
  std::uint16_t hintGateLevel_ = 0;

  // Motion, as the squared change of the gravity vector in each frame.
  float motionRing_[kMotionFrames] = {};
  std::uint32_t motionIndex_ = 0;
  float minMotion20_ = 0;
  float maxMotion3_ = 0;
  float motionStability_ = 0;
  float maxScanAngle_ = 0;
  bool hintMotionFlag_ = false;
  std::uint8_t orientationRing_[kOrientationVotes] = {};
  std::uint32_t orientationIndex_ = 0;
  _sVector3d gravityLog_[kGravityLogMax];  // while the lens moves
  std::uint32_t gravityLogCount_ = 0;
  std::uint32_t savedGravityLogCount_ = 0;

  // The face: x, y, width and height.
  float objectRegionHistory_[4][kHintSamples] = {};
  float objectRegionMean_[4] = {};
  bool objectSizeMatch_ = false;
  bool objectPositionSteady_ = false;
  bool objectLatched_ = false;  // it has appeared since the last refocus
};

}  // namespace af
