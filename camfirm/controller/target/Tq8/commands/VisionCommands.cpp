// Video stabilisation, the resizers that feed vision work, and the detector of a finger on the lens.

#include <algorithm>
#include <array>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"
#include "camfirm/filters/AlgoControl/AlgoControlProperties.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Algorithm/FingerOcclusionDetection/FOD.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/filters/VisionProc/CVisionResize.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr std::uint32_t kLineAlignment = 64;

struct Stabilisation {
  std::uint32_t enable;
  std::uint32_t warp;
};

using StabiliserParameters = std::array<std::int32_t, 4>;  // negative: unset

struct Size {
  std::uint16_t width;
  std::uint16_t height;
};

template <typename T>
struct ForResizer {
  eAlgoControlVisionResID Resizer() const {
    constexpr std::uint32_t kResizers = 4;
    return eAlgoControlVisionResID{id < kResizers ? id : 0};
  }

  T value;
  std::uint32_t id;
};

struct RawOutput {
  Size size;
  std::uint32_t format;
};

}  // namespace

struct CDSControllerTq8::VisionHandlers {
  using Controller = CDSControllerTq8;

  static int StabilisationControl(Controller& c, CmdContext& command) {
    const auto [enable, warp] = command.Value<Stabilisation>();
    command.info.flow.forceType3 = enable != 0;
    return c.besProc_->PropertyWrite(command.info.channel, algoctl::kPropertyStabilisation,
                                     (enable != 0) | (warp != 0) << 1);
  }

  static int StabiliserParametersSet(Controller& c, CmdContext& command) {
    int result = 0;
    std::uint32_t property = algoctl::kPropertyStabiliserParameters;
    for (const std::int32_t value : command.Value<StabiliserParameters>())
      result |= c.besProc_->PropertyWrite(command.info.channel, property++, std::max(value, -1));
    return result;
  }

  static int ResizerEnable(Controller& c, CmdContext& command) {
    const auto request = command.Value<ForResizer<std::uint8_t>>();
    return c.algoControl_->VisionResEnable(command.info.channel, request.value != 0, request.Resizer());
  }

  static int ResizerCropSet(Controller& c, CmdContext& command) {
    const auto request = command.Value<ForResizer<sBTRect>>();
    return c.algoControl_->VisionResCropSet(command.info.channel, &request.value, request.Resizer());
  }

  static int ResizerSizeSet(Controller& c, CmdContext& command) {
    const auto request = command.Value<ForResizer<Size>>();
    return c.algoControl_->VisionResSizeSet(command.info.channel, request.value.width, request.value.height,
                                            request.Resizer());
  }

  static int RawResizeEnable(Controller&, CmdContext& command) {
    return command.info.capture->VisionRawResizeEnable(command.info.channel, command.Flag());
  }

  static int RawCropSet(Controller& c, CmdContext& command) {
    sDSCChannelInfoTq8& extension = c.Extension(command.info);
    if (!extension.visionResize) return kFailed;
    extension.vision.crop = command.Value<sBTRect>();
    return extension.visionResize->InputCropSet(&extension.vision.crop);
  }

  static int RawOutputSet(Controller& c, CmdContext& command) {
    sDSCChannelInfoTq8& extension = c.Extension(command.info);
    if (!extension.visionResize) return kFailed;
    const auto [size, wanted] = command.Value<RawOutput>();
    const eDMAPixelFormat format = std::min(eDMAPixelFormat{wanted}, DMA_RAW16);
    extension.vision.width = size.width;
    extension.vision.height = size.height;
    extension.vision.format = format;
    int result = extension.visionResize->OutputFormatSet(format);
    result |= extension.visionResize->OutputSizeSet(size.width, size.height);
    const std::uint32_t lineBytes = size.width * (format == DMA_RAW8 ? 1 : 2);
    command.info.PoolConfigure(POOL_VISION_RESIZE_RAW, RoundUp(lineBytes, kLineAlignment), size.height);
    return result;
  }

  static int IrTypeSelect(Controller& c, CmdContext& command) {
    const auto type = command.Value<std::uint16_t>();
    const int result = command.info.capture->PropertyWrite(command.info.channel, IC_PROPERTY_IR_TYPE, type);
    c.Print("[%s] CH = 0x%x   IR Select  [Type %u] %s\n", c.Name(), command.ChannelWord(), type, ResultText(result));
    return result;
  }

  static int OcclusionDetectionEnable(Controller& c, CmdContext& command) {
    FOD* detector = c.flow_->FODGet();
    return detector ? detector->Enable(command.Flag()) : kFailed;
  }

  static int OcclusionDetectionEnabledGet(Controller& c, CmdContext& command) {
    FOD* detector = c.flow_->FODGet();
    if (!detector) return kFailed;
    bool on = false;
    const int result = detector->EnableGet(&on);
    command.SetValue<std::uint8_t>(on);
    return result;
  }
};

CmdResult CDSControllerTq8::VisionCommands(CmdContext& command) {
  using H = VisionHandlers;
  static constexpr CmdRow<CDSControllerTq8> kCommands[] = {
      {CISP_CMD_CH_VIS_CONTROL, kPayloadOf<Stabilisation>, H::StabilisationControl},
      {CISP_CMD_CH_VIS_ALG_PARAMETER, kPayloadOf<StabiliserParameters>, H::StabiliserParametersSet},
      {CISP_CMD_CH_VISION_RES_ENABLE, kPayloadOf<ForResizer<std::uint8_t>>, H::ResizerEnable},
      {CISP_CMD_CH_VISION_RES_CROP_SET, kPayloadOf<ForResizer<sBTRect>>, H::ResizerCropSet},
      {CISP_CMD_CH_VISION_RES_SIZE_SET, kPayloadOf<ForResizer<Size>>, H::ResizerSizeSet},
      {CISP_CMD_CH_VISION_RAWRESIZE_ENABLE, kFlagPayload, H::RawResizeEnable},
      {CISP_CMD_CH_VISION_RAWRESIZE_CROP_SET, kPayloadOf<sBTRect>, H::RawCropSet},
      {CISP_CMD_CH_VISION_RAWRESIZE_OUTPUT_SET, kPayloadOf<RawOutput>, H::RawOutputSet},
      {CISP_CMD_CH_PDE_IR_SELECT, kPayloadOf<std::uint16_t>, H::IrTypeSelect},
      {CISP_CMD_CH_FOD_ENABLE, kFlagPayload, H::OcclusionDetectionEnable},
      {CISP_CMD_CH_FOD_ENABLE_GET, kFlagPayload, H::OcclusionDetectionEnabledGet},
  };
  return RunCommandIf(IsReady(command.info), kCommands, *this, command);
}
