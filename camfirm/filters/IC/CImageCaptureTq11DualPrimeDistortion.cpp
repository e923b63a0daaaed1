// Feeds the lens-distortion driver with both cameras' calibration, lens positions and windows. The frames' records get
// the optics of their lens, and the windows in which both cameras show the same.

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/bases/DistortionRecords.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/drivers/Distortion/CDistDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/IC/CImageCaptureTq11DualPrime.h"
#include "camfirm/filters/PDE/PDERecords.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/CProcWindowService.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq11DualPrime";

// The first camera is the wider one.
constexpr eDistLens LensOf(std::uint32_t index) { return index == 0 ? DIST_LENS_DESTINATION : DIST_LENS_SOURCE; }

using Info = sCICCmdDistortionInfo;

std::int32_t Millionths(double value) { return Saturate<std::int32_t>(value * Info::kUnit); }

// Records with charts have no terms of order 0.
void PolynomialsTell(const sDistortionCalData& record, const LensModel& lens, Info& info) {
  const bool hasCharts = record.version <= sDistortionCalData::kLastChartVersion;
  for (std::uint32_t k = hasCharts; k < Info::kOrders; ++k) {
    const auto& charts = record.charts;
    info.base_inverse_order[k] = Millionths(hasCharts ? charts.base_inverse[k - 1] : lens.inverse.base[k]);
    info.dynamic_inverse_order[k] = Millionths(hasCharts ? charts.dynamic_inverse[k - 1] : lens.inverse.dynamic[k]);
    info.base_order[k] = Millionths(hasCharts ? charts.base[k - 1] : lens.forward.base[k]);
    info.dynamic_order[k] = Millionths(hasCharts ? charts.dynamic[k - 1] : lens.forward.dynamic[k]);
  }
}

// The host looks along the sensors' axes, of which x and y run against the module's.
void PoseMirror(sExtBaseCalData& record) {
  const auto mirror = [](auto& pose) {
    pose.transX = -pose.transX;
    pose.transY = -pose.transY;
    pose.rotX = -pose.rotX;
    pose.rotY = -pose.rotY;
  };
  switch (record.version) {
    case sExtBaseCalData::kWideAndTeleVersion:
    case sExtBaseCalData::kSingleSetVersion1:
    case sExtBaseCalData::kSingleSetVersion2:
    case sExtBaseCalData::kSensorVersion:
      return mirror(record.singleSet.pose);  // All of them begin with it.
    case sExtBaseCalData::kCameraPairsVersion: {
      auto& poses = record.cameraPairs.pose;
      for (int pair = 0; pair < 2; ++pair) {
        poses.transX[pair] = -poses.transX[pair];
        poses.transY[pair] = -poses.transY[pair];
        poses.rotX[pair] = -poses.rotX[pair];
        poses.rotY[pair] = -poses.rotY[pair];
      }
      return;
    }
    default:
      return mirror(record.floatPose);
  }
}

}  // namespace

void CImageCaptureTq11DualPrime::DistortionCreate() {
  distortion_ = new CDistDrv(baseChannel_ == kWideChannel ? "DistDrv" : "DistDrvSWide", this, LENS_PAIR_TELE_WIDE);
  FFW_ASSERT(distortion_ != nullptr);
}

void CImageCaptureTq11DualPrime::DistortionReset() { distortion_->Reset(); }

void CImageCaptureTq11DualPrime::DistortionSizeSet(std::uint32_t index, const sCImageSensorConfig& mode) {
  distortion_->SetSensorSize(LensOf(index), mode.outputWidth, mode.outputHeight, mode.binH);
}

// On some boards the cameras start one by one, and the picture needs a lens's calibration before the other one's.
void CImageCaptureTq11DualPrime::ChannelStarted(std::uint64_t index) {
  CImageCapturePair::ChannelStarted(index);
  if (ThisBoard().startsLensesOneByOne && !(IsChannelStarted(kMaster) && IsChannelStarted(kSlave)))
    CalibrationLoad(static_cast<std::uint32_t>(index), false);
}

// The second pair has only one lens of its own.
void CImageCaptureTq11DualPrime::CalibrationLoad(std::uint32_t index, bool withPose) {
  constexpr std::uint32_t kNoLens = ~0u;
  const std::uint32_t ofSecondPair = index == kMaster ? DIST_LENS_SECOND_PAIR : kNoLens;
  CImageSensor* sensor = SensorOf(index);
  if (!sensor || sensor->DistCalDataGet(&opticsWork_.cal) != 0) return;
  sExtBaseCalData pose;
  const bool hasPose = withPose && sensor->ExtBaseCalDataGet(&pose) == 0;
  distortion_->SetCalibrationData(baseChannel_ == kWideChannel ? LensOf(index) : ofSecondPair, &opticsWork_.cal,
                                  hasPose ? &pose : nullptr);
}

// Each frame

void CImageCaptureTq11DualPrime::DistortionFrameUpdate() {
  for (const std::uint32_t index : {kMaster, kSlave}) {
    const CImageCaptureTq11Stub& camera = CameraAt(index);
    _sLenPositionXY lens;
    if (CLensService::instance && camera.Devices().focus)
      CLensService::instance->GetLatestLenXY(camera.Channel(), &lens);
    const sCenterCorrection shift = {lens.x, lens.y};
    const bool isSource = LensOf(index) == DIST_LENS_SOURCE;
    distortion_->CenterXYAdjust(isSource ? &shift : nullptr, isSource ? nullptr : &shift, nullptr);
    OpticsReport(index);
  }
}

void CImageCaptureTq11DualPrime::OpticsReport(std::uint32_t index) {
  sDistortion lens;
  if (distortion_->GetDistortionParams(LensOf(index), &lens) != 0) return;
  CameraAt(index).FrameRecord().lensCal = {.opticalCentre = {lens.ocX, lens.ocY},
                                           .distortionCentre = {lens.disOcX, lens.disOcY},
                                           .movedDistortionCentre = {lens.finalDistX, lens.finalDistY},
                                           .postureShift = {lens.postureDx, lens.postureDy},
                                           .focalLength = lens.pflPixels,
                                           .imageDistance = lens.pflWord,
                                           .focalScale = lens.pflScale,
                                           .principalOffset = {lens.principalOffsetX, lens.principalOffsetY},
                                           .correctionId = static_cast<std::uint16_t>(lens.pflParam),
                                           .gravity = {lens.gravity[0], lens.gravity[1], lens.gravity[2]}};
}

void CImageCaptureTq11DualPrime::CropWindowsUpdate() {
  CImageCaptureTq11Stub& wide = CameraAt(kMaster);
  CImageCaptureTq11Stub& tele = CameraAt(kSlave);
  // The wide camera's exposure is held until the tele camera has begun, but not for ever if that one stays silent.
  const bool teleHasBegun = SensorOf(kSlave) && (tele.Times().frameStart != 0 || tele.IsSilent());
  wide.FrameRecord().channelsPresent = static_cast<std::uint8_t>(1 << wide.Channel() | teleHasBegun << tele.Channel());
  if (!wide.Devices().focus || !tele.Devices().focus || !wide.IsStarted() || !tele.IsStarted()) return;
  if (const CProcWindowService* service = CProcWindowService::instance) {
    for (const std::uint32_t index : {kMaster, kSlave}) {
      CImageCaptureTq11Stub& camera = CameraAt(index);
      const sRectSize image = *service->ProcWindowOutputSizeGet(static_cast<std::uint8_t>(camera.Channel()),
                                                                PROC_SIZE_FES, camera.FrameRecord().frameNumber);
      distortion_->SetImageSize(LensOf(index), static_cast<std::uint16_t>(image.width),
                                static_cast<std::uint16_t>(image.height));
    }
  }

  // A replayed frame brings its window.
  if (wide.FrameRecord().visionRect.width != 0) return;
  sBTRect wideWindow, teleWindow;
  const bool matched =
      distortion_->GetCropWindow(&wideWindow, &teleWindow, FocusWordGet(kMaster), FocusWordGet(kSlave), nullptr, 0);
  for (const std::uint32_t index : {kMaster, kSlave}) OpticsReport(index);
  if (!matched) return;
  wide.FrameRecord().visionRect = wideWindow;
  tele.FrameRecord().visionRect = teleWindow;
}

void CImageCaptureTq11DualPrime::PrincipalOffsetTake(const void* context, std::uint64_t length) {
  sPDEGMSFit fit;
  if (!context || length < sizeof fit) return;
  std::memcpy(&fit, context, sizeof fit);
  distortion_->UpdatePrincipalOffsetAndPFLScale(static_cast<float>(fit.ppx), static_cast<float>(fit.ppy),
                                                static_cast<float>(fit.efl), fit.counter);
}

// For the host

void CImageCaptureTq11DualPrime::DistortionInfoGet(std::uint32_t index, sCICCmdDistortionInfo* info) {
  CImageSensor* sensor = SensorOf(index);
  const sDistortionCalData& record = opticsWork_.cal;
  if (sensor && sensor->DistCalDataGet(&opticsWork_.cal) == 0 && LensModel::Knows(record.version)) {
    const LensModel lens = LensModel::Of(record);
    info->efl = Millionths(lens.efl);
    info->radius = Millionths(lens.radius);
    info->oc_X = Millionths(lens.opticalCentre[0]);
    info->oc_Y = Millionths(lens.opticalCentre[1]);
    info->dis_oc_x = Millionths(lens.distortionCentre[0]);
    info->dis_oc_y = Millionths(lens.distortionCentre[1]);
    info->temperature = Millionths(record.calSensorTemp);
    PolynomialsTell(record, lens, *info);
  }

  RecordClear(opticsWork_);
  distortion_->GetDistortionStatic(LensOf(index), &opticsWork_);
  for (int row = 0; row < 3; ++row)
    std::ranges::transform(opticsWork_.extrinsic[row], info->extrinsicMatrix[row], Millionths);
}

int CImageCaptureTq11DualPrime::DistortionDataGet(std::uint32_t index, sCICCmdDistortionData* data) {
  CImageSensor* sensor = SensorOf(index);
  if (!sensor) return kFailed;
  if (const int result = sensor->DistCalDataGet(static_cast<sDistortionCalData*>(data->blockA))) return result;

  sDistortion frame;
  if (distortion_->GetDistortionParams(LensOf(index), &frame) == 0 &&
      distortion_->GetDistortionStatic(LensOf(index), &opticsWork_) == 0) {
    sDistortionOptics optics;
    static_assert(offsetof(sDistortion, postureOcX) == offsetof(sDistortionOptics, calibratedPixelSizeMm));
    std::memcpy(&optics, &frame, offsetof(sDistortion, postureOcX));
    optics.calibratedPixelSizeMm = opticsWork_.pixelSizeMm;
    std::memcpy(optics.extrinsic, opticsWork_.extrinsic, sizeof optics.extrinsic);
    std::memcpy(data->blockB, &optics, sizeof optics);
  }

  auto& pose = *static_cast<sExtBaseCalData*>(data->blockC);
  if (sensor->ExtBaseCalDataGet(&pose) == 0)
    PoseMirror(pose);
  else
    RecordClear(pose);
  return 0;
}
