// Predicts where the following camera should focus. Its lens-to-image distance is taken to be a linear function of the
// leader's, at 25 degrees Celsius. An estimator refines that line from frames in which both cameras are in focus.

#include <algorithm>
#include <bit>
#include <cmath>

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/Algorithm/3A/Focus/CAMSAFWrapper.h"
#include "camfirm/drivers/Distortion/CDistDrv.h"
#include "camfirm/filters/IC/CImageCaptureTq11DualPrime.h"
#include "camfirm/filters/IC/IcTime.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/CTuningParamService.h"

struct CImageCaptureTq11DualPrime::LensReading {
  float position = 0;  // Micrometres, like the next.
  float positionAt25 = 0;
  float imageDistance = 0;  // Millimetres, at 25 degrees.
  std::int16_t temperature = 0;
  std::int16_t rawActuatorValue = 0;
};

namespace {

constexpr float kDefaultSlope = 2.72f;
constexpr float kDefaultOffset = -4.2f;

CSensorTuningParam* TuningOf(std::uint64_t channel) {
  return CTuningParamService::instance ? CTuningParamService::instance->TuningParamsByChannel(channel) : nullptr;
}

// Returns the lens height in micrometres, 24.8.
int LensHeight(CAutoFocusDevice& focus, std::uint64_t channel) {
  const std::uint32_t mode = CLensService::instance ? CLensService::instance->GetApsRunMode(channel) : LC_APS_MODE_OFF;
  if (mode == LC_APS_MODE_GCOL || mode == LC_APS_MODE_GCOL + 1) return focus.ApsZGcolGet();
  int drive = 0;
  focus.APSGetLastDriveValue(&drive);
  return drive;
}

void DistanceHintSet(sPairFocusHint& hint, int distance, const CAutoFocusDevice& focus) {
  hint.objectDistance = distance;
  hint.inverseDistance = Saturate<std::int32_t>(Quotient(16777216.0, distance / 256.0));
  focus.APSGetGCOLLinearEnds(&hint.maxPosition, &hint.minPosition);
}

}  // namespace

void CImageCaptureTq11DualPrime::EstimatorDefaultsRead() {
  CSensorTuningParam* tuning = TuningOf(baseChannel_);
  if (!tuning || !tuning->MSEstimatorDefaultSlopeGet(&defaultSlope_)) defaultSlope_ = kDefaultSlope;
  if (!tuning || !tuning->MSEstimatorDefaultOffsetGet(&defaultOffset_)) defaultOffset_ = kDefaultOffset;
}

void CImageCaptureTq11DualPrime::EstimatorStart() {
  CSensorTuningParam* tuning = TuningOf(baseChannel_);
  MasterSlaveAFEstimatorConfigParams params;
  const bool tuned = tuning && tuning->MSEstimatorConfigGet(&params);
  params.initialSlope = defaultSlope_;
  params.initialOffset = defaultOffset_;
  estimator_->Initialize(tuned ? &params : nullptr);
  estimatorStartTime_ = IspTimeCodeGet();
  estimatorSeconds_ = 0;
  EstimatorRecordAppend(kSlave, {}, {});
}

CImageCaptureTq11DualPrime::LensReading CImageCaptureTq11DualPrime::LensRead(std::uint32_t index) const {
  CImageCaptureTq11Stub& camera = CameraAt(index);
  CAutoFocusDevice& focus = *camera.Devices().focus;
  LensReading lens;
  lens.position = static_cast<float>(LensHeight(focus, camera.Channel())) / 256;
  lens.temperature = camera.FrameRecord().sensorTemperature;
  lens.positionAt25 = focus.CorrectForTempTo25(lens.position, lens.temperature);
  lens.imageDistance =
      static_cast<float>(focus.APSGetOpticalFocusPosition(Saturate<int>(lens.positionAt25 * 256 + 0.5f))) / 65536;
  focus.APSGetRawActuatorValue(&lens.rawActuatorValue);
  return lens;
}

// The camera's image distance, as the distortion driver takes it.
int CImageCaptureTq11DualPrime::FocusWordGet(std::uint32_t index) const {
  return Saturate<int>(LensRead(index).imageDistance * CDistDrv::kPerMm);
}

void CImageCaptureTq11DualPrime::MasterSlaveSyncForAF(std::uint32_t leader) {
  CImageCaptureTq11Stub& leading = CameraAt(leader);
  CImageCaptureTq11Stub& following = CameraAt(1 - leader);
  if (!leading.Devices().focus || !following.Devices().focus) return;
  CAutoFocusDevice& leadingFocus = *leading.Devices().focus;
  CAutoFocusDevice& followingFocus = *following.Devices().focus;

  const int height = LensHeight(leadingFocus, leading.Channel());
  const int distance = leadingFocus.APSGetObjectDistance(leadingFocus.APSGetOpticalFocusPosition(height));
  sPairFocusHint& own = leading.FrameRecord().pairFocus;
  DistanceHintSet(own, distance, leadingFocus);
  own.focusPosition = own.upperBound = own.lowerBound = height;

  sMetaData& frame = following.FrameRecord();
  const auto heightFor = [&](float imageDistance) {
    const int at25 = followingFocus.APSGetZEstimateFromDi(Saturate<int>(imageDistance * 65536));
    return Saturate<std::int32_t>(
        followingFocus.CorrectForTempFrom25(static_cast<float>(at25) / 256, frame.sensorTemperature) * 256);
  };
  const LensReading leadingLens = LensRead(leader);
  const float predicted = estimator_->GetOffset() + estimator_->GetSlope() * leadingLens.imageDistance;
  const float sigma = std::sqrt(estimator_->GetOffsetCovariance());
  DistanceHintSet(frame.pairFocus, distance, followingFocus);
  frame.pairFocus.focusPosition = heightFor(predicted);
  frame.pairFocus.upperBound = heightFor(predicted + 2 * sigma);
  frame.pairFocus.lowerBound = heightFor(predicted - 2 * sigma);

  if (!frame.af.oneShotDone) return;
  const LensReading followingLens = LensRead(1 - leader);
  estimatorSeconds_ = static_cast<float>(IcSeconds(IspTimeCodeGet() - estimatorStartTime_));
  estimator_->Update(leadingLens.imageDistance, followingLens.imageDistance, estimatorSeconds_);
  EstimatorRecordAppend(1 - leader, leadingLens, followingLens);
}

void CImageCaptureTq11DualPrime::EstimatorRecordAppend(std::uint32_t index, const LensReading& leader,
                                                       const LensReading& other) {
  struct Record {
    float seconds;
    sHostU64 timeCode;
    LensReading leader;
    LensReading other;
    float slope;
    float offset;
    float offsetCovariance;
    std::uint32_t status;
  };
  Record record = {estimatorSeconds_,
                   {},
                   leader,
                   other,
                   estimator_->GetSlope(),
                   estimator_->GetOffset(),
                   estimator_->GetOffsetCovariance(),
                   static_cast<std::uint32_t>(estimator_->GetMeasurementStatus())};
  record.timeCode = IspTimeCodeGet();

  CameraAt(index).HostEventAppend(std::bit_cast<sHostCaptureEvent>(record),
                                  static_cast<std::uint32_t>(estimatorStartTime_));
}
