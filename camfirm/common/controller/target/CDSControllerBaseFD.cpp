// Takes face detection from state to state, and works out which part of the picture it gets.

#include <algorithm>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/FaceDetectionImage.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

namespace {

constexpr std::uint32_t kConfigState = 12;  // offsets in the configuration record
constexpr std::uint32_t kConfigMaxFaces = 16;
constexpr std::uint32_t kConfigFaces = 20;
constexpr std::uint32_t kConfigBufferBytes = 24;
constexpr std::uint32_t kConfigSetFaces = 12;

constexpr std::uint32_t kCoarseChip = 4;
constexpr std::uint32_t kPerMille = 1000;

using FD = sDSCFaceDetection;

std::uint32_t Even(std::uint32_t value) { return RoundDown(value, 2); }

}  // namespace

void CDSControllerBase::FDConfigGet(sDSCChannelInfo& info, CHostCommand& command) {
  const std::uint64_t bytes = RoundUp<std::uint64_t>(flow_->FDBufferOutputSize(), ArmDataCacheLineLength());
  command.Set<std::uint32_t>(kConfigState, info.faceDetection.state);
  command.Set<std::uint32_t>(kConfigMaxFaces, info.faceDetection.maxFaces);
  command.Set<std::uint32_t>(kConfigFaces, info.faceDetection.faces);
  command.Set<std::uint32_t>(kConfigBufferBytes, static_cast<std::uint32_t>(bytes));
}

void CDSControllerBase::FDConfigSet(sDSCChannelInfo& info, const CHostCommand& command) {
  info.faceDetection.faces = command.Get<std::uint32_t>(kConfigSetFaces);
}

int CDSControllerBase::FDEnable(sDSCChannelInfo& info) {
  FD& detection = info.faceDetection;
  if (detection.state != FD::DISABLED) return 0;
  if (detection.mode == 0) return 0;
  const int result = flow_->FDEnable(info.channel, detection.mode);
  if (result != 0) return result;
  detection.state = FD::ENABLED;
  return VisionRawResize(info, true);
}

int CDSControllerBase::FDDisable(sDSCChannelInfo& info) {
  FD& detection = info.faceDetection;
  if (detection.state == FD::DISABLED) return 0;
  if (detection.state != FD::ENABLED) return kFailed;
  flow_->FDDisable(info.channel, detection.mode);
  detection.state = FD::DISABLED;
  return VisionRawResize(info, false);
}

// Small raw frames for the detector, where the sensor has them.
int CDSControllerBase::VisionRawResize(const sDSCChannelInfo& info, bool on) {
  sCICHwInfo hardware;
  const int result = info.capture->HwInfoGet(info.channel, &hardware, false);
  if (!(info.faceDetection.mode & FD::VISION_RAW) || hardware.sensorType != kSensorTypeIR) return result;
  info.capture->VisionRawResizeEnable(info.channel, on);
  return result;
}

int CDSControllerBase::FDStart(sDSCChannelInfo& info) {
  FD& detection = info.faceDetection;
  if (detection.state == FD::STARTED) return 0;
  if (detection.state != FD::ENABLED) return kFailed;
  const int result = flow_->FDStart(info.channel, detection.mode);
  if (result == 0) detection.state = FD::STARTED;
  return result;
}

int CDSControllerBase::FDStop(sDSCChannelInfo& info) {
  FD& detection = info.faceDetection;
  if (detection.state == FD::DISABLED || detection.state == FD::ENABLED) return 0;
  if (detection.state != FD::STARTED) return kFailed;
  const int result = flow_->FDStop(info.channel, detection.mode);
  if (result == 0) detection.state = FD::ENABLED;
  return result;
}

void CDSControllerBase::UpdateFDCrop(sDSCChannelInfo& info) {
  const sBTRect shown = info.CurrentCrop();
  const sCIspRectNormalized& window = info.faceDetection.window;
  sBTRect crop = {shown.x + shown.width * window.x / kPerMille, shown.y + shown.height * window.y / kPerMille,
                  shown.width * window.width / kPerMille, shown.height * window.height / kPerMille};
  if (info.faceDetection.input == 0) crop = MovedInside(crop, info.fes.width, info.fes.height);

  crop.x = RoundDown(crop.x, ChipIDGet() == kCoarseChip ? 4 : 2);
  crop.y = Even(crop.y);
  crop.width = std::max(Even(crop.width), 2u);
  crop.height = std::max(Even(crop.height), 2u);
  info.faceDetection.crop = crop;
}

void CDSControllerBase::ComputeFDParam(sDSCChannelInfo& info, sBTRect* crop, std::uint32_t* width,
                                       std::uint32_t* height) {
  const sRectSize image = FaceDetectionImageSize(info.faceDetection.crop, PixelPitch(info.configuration, info.fes));
  *width = image.width;
  *height = image.height;
  *crop = MovedInside(Widened(info.faceDetection.crop, image), info.fes.width, info.fes.height);
}

int CDSControllerBase::FDInputSizeConfig(sDSCChannelInfo& info) {
  info.faceDetection.input = 0;
  UpdateFDCrop(info);
  sBTRect crop;
  sRectSize size;
  ComputeFDParam(info, &crop, &size.width, &size.height);
  if (algoControl_) {
    algoControl_->SetFDCropRegion(info.channel, info.fes.width, info.fes.height, crop, 0, info.fes.sideBySide);
    algoControl_->SetFDOutputSize(info.channel, static_cast<std::uint16_t>(size.width),
                                  static_cast<std::uint16_t>(size.height));
  }
  const int result = info.capture->ProcWindowSizeSet(info.channel, PROC_WINDOW_FACE_DETECTION, &crop, &size);
  CConfigDrv::Instance()->BEIFConfig(info.channel, 2, 0, 1, info.faceDetection.input);
  return result;
}
