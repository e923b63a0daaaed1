// Highlight recovery, local tone mapping's extras, depth, key points and segmentation.

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/controller/target/Tq11/CDSControllerTq11.h"
#include "camfirm/filters/AlgoControl/AlgoControlProperties.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/filters/PDE/CPDEProc.h"
#include "camfirm/filters/Quorlith/CQuorlith.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

struct HighlightRecovery {
  eCIspTuningKnobUseCase useCase;
  std::uint32_t enable;
};

struct SegmentationSizes {
  std::uint32_t header = 4096;
  std::uint32_t mask = 512000;
};

struct DepthSwitches {
  std::uint8_t preview;
  std::uint8_t still;
};

struct DepthSize {
  std::uint16_t width;
  std::uint16_t height;
};

struct BodyDetection {
  std::uint32_t value;
  std::uint16_t kind;
};

struct KeyPointGrid {
  std::uint16_t stepX;
  std::uint16_t stepY;
  std::uint16_t width;
  std::uint16_t height;
};

// Outputs 4 and 5 have each other's place among the pools, and unknown ones that of the first.
ePoolKind DepthPoolOf(std::uint16_t output) {
  constexpr std::uint32_t kPlaces[] = {0, 1, 2, 3, 5, 4};
  return ePoolKind{POOL_PDE_SHIFTS + (output < std::size(kPlaces) ? kPlaces[output] : 0)};
}

}  // namespace

struct CDSControllerTq11::VisionHandlers {
  using Controller = CDSControllerTq11;

  static int HighlightRecoveryEnable(Controller& c, CmdContext& command) {
    constexpr std::uint32_t kPreview = 0;
    const sDSCChannelInfo& info = command.info;
    const auto [useCase, enable] = command.Value<HighlightRecovery>();
    int result = 0;
    if (IsInRearPair(info.channel) && useCase == kPreview)
      result = info.capture->PropertyWrite(info.channel, IC_PROPERTY_SIFR_ACTIVE, enable);
    result |= c.algoControl_->HREnable(info.channel, enable, useCase);
    c.Print("[%s] CH = 0x%x   HR Enable  %u usecase %d %s\n", c.Name(), command.ChannelWord(), enable, useCase,
            ResultText(result));
    return result;
  }

  static int ToneMetaDataConfigure(Controller& c, CmdContext& command) {
    return c.algoControl_->LTMMetaDataConfig(command.info.channel, command.Flag());
  }

  static int StaticColorTableEnable(Controller& c, CmdContext& command) {
    return c.algoControl_->PropertyWrite(command.info.channel, algoctl::kPropertyStaticClut,
                                         command.Value<std::uint8_t>());
  }

  // Segmentation follows the streams by itself, so its switches are only traced.
  static int SegmentationSwitch(Controller& c, CmdContext& command) {
    static constexpr const char* kNames[] = {"Enable", "Disable", "Start", "Stop"};
    const std::size_t which = (command.Code() - CISP_CMD_CH_DIDUV_ENABLE) % std::size(kNames);
    c.Print("[%s] CH = 0x%zx Set DiDuv %s\n", c.Name(), command.info.channel, kNames[which]);
    return 0;
  }

  static int SegmentationSizesGet(Controller& c, CmdContext& command) {
    constexpr SegmentationSizes kSizes;
    command.SetValue<SegmentationSizes>(kSizes);
    c.Print("[%s] CH = 0x%zx Get DIDUV output size %d %d\n", c.Name(), command.info.channel, kSizes.header,
            kSizes.mask);
    return 0;
  }

  static int DepthEnable(Controller& c, CmdContext& command) {
    const auto [preview, still] = command.Value<DepthSwitches>();
    if (preview || still) c.flow_->AllocatePDEBuffers();
    c.algoControl_->PDEEnable(command.info.channel, preview, still);
    return c.frameHistory_->PDEEnable(command.info.channel, preview, still);
  }

  static int DepthCropSet(Controller& c, CmdContext& command) {
    const auto crop = command.Value<sBTRect>();
    return c.algoControl_->VisionResCropSet(command.info.channel, &crop, VISION_RES_PIPE0);
  }

  static int DepthSizeSet(Controller& c, CmdContext& command) {
    const auto size = command.Value<DepthSize>();
    return c.algoControl_->VisionResSizeSet(command.info.channel, size.width, size.height, VISION_RES_PIPE0);
  }

  static int DepthOutputConfigure(Controller& c, CmdContext& command) {
    if (!c.depth_) return kFailed;
    const auto config = command.Value<sPDEOutputConfig>();
    command.info.PoolConfigure(DepthPoolOf(config.output), config.stride, config.height);
    return c.depth_->OutputConfig(command.info.channel, &config);
  }

  template <auto operation>
  static int DepthCalibration(Controller& c, CmdContext& command) {
    if (!c.depth_) return kFailed;
    return (c.depth_->*operation)(command.info.channel, command.At(0, command.Length()), command.Length());
  }

  static int BodyDetectionControl(Controller& c, CmdContext& command) {
    constexpr std::uint16_t kIgnoredKind = 2;
    const auto request = command.Value<BodyDetection>();
    if (request.kind == kIgnoredKind) return 0;
    return c.algoControl_->PropertyWrite(command.info.channel, algoctl::kPropertyDepthMap, request.value);
  }

  static int KeyPointGridSet(Controller& c, CmdContext& command) {
    const auto grid = command.Value<KeyPointGrid>();
    return c.algoControl_->KeyPointConfigSet(command.info.channel, grid.stepX, grid.stepY, grid.width, grid.height);
  }

  static int KeyPointGridGet(Controller& c, CmdContext& command) {
    KeyPointGrid grid = {};
    const int result =
        c.algoControl_->KeyPointConfigGet(command.info.channel, &grid.stepX, &grid.stepY, &grid.width, &grid.height);
    command.SetValue<KeyPointGrid>(grid);
    c.Print("[%s] CH = 0x%x   Keypoint Config Get %u, %u, %u, %u %s\n", c.Name(), command.ChannelWord(), grid.stepX,
            grid.stepY, grid.width, grid.height, ResultText(result));
    return result;
  }

  static int KeyPointsEnable(Controller& c, CmdContext& command) {
    return c.algoControl_->KeyPointEnableSet(command.info.channel, command.Flag());
  }

  static int KeyPointsEnabledGet(Controller& c, CmdContext& command) {
    bool on = false;
    const int result = c.algoControl_->KeyPointEnableGet(command.info.channel, &on);
    command.SetValue<std::uint8_t>(on);
    c.Print("[%s] CH = 0x%x   Keypoint Enable Get %u %s\n", c.Name(), command.ChannelWord(), on, ResultText(result));
    return result;
  }
};

CmdResult CDSControllerTq11::VisionCommands(CmdContext& command) {
  using H = VisionHandlers;
  static constexpr CmdRow<CDSControllerTq11> kCommands[] = {
      {CISP_CMD_CH_DIDUV_ENABLE, kNoPayload, H::SegmentationSwitch},
      {CISP_CMD_CH_DIDUV_DISABLE, kNoPayload, H::SegmentationSwitch},
      {CISP_CMD_CH_DIDUV_START, kNoPayload, H::SegmentationSwitch},
      {CISP_CMD_CH_DIDUV_STOP, kNoPayload, H::SegmentationSwitch},
      {CISP_CMD_CH_DIDUV_GET_OUTPUT_SIZE, kPayloadOf<SegmentationSizes>, H::SegmentationSizesGet},
      {CISP_CMD_CH_HR_START, kNoPayload, kAccept},
      {CISP_CMD_CH_HR_STOP, kNoPayload, kAccept},
      {CISP_CMD_CH_HR_UPDATE_SUSPEND, kNoPayload, kAccept},
      {CISP_CMD_CH_HR_UPDATE_RESUME, kNoPayload, kAccept},
      {CISP_CMD_CH_HR_PARAMS_SET, kNoPayload, kRefuse},
      {CISP_CMD_CH_HR_ENABLE, kPayloadOf<HighlightRecovery>, H::HighlightRecoveryEnable},
      {CISP_CMD_CH_LTM_META_DATA_CONFIG, kFlagPayload, H::ToneMetaDataConfigure},
      {CISP_CMD_CH_LTM_STATIC_CLUT_ENABLE, kFlagPayload, H::StaticColorTableEnable},
      {CISP_CMD_CH_PDE_OUTPUT_ENABLE, kPayloadOf<DepthSwitches>, H::DepthEnable},
      {CISP_CMD_CH_PDE_CROP_SET, kPayloadOf<sBTRect>, H::DepthCropSet},
      {CISP_CMD_CH_PDE_OUTPUT_SIZE_SET, kPayloadOf<DepthSize>, H::DepthSizeSet},
      {CISP_CMD_CH_PDE_OUTPUT_CONFIG, kPayloadOf<sPDEOutputConfig>, H::DepthOutputConfigure},
      {CISP_CMD_CH_PDE_CALDATA_GET, kNoPayload, H::DepthCalibration<&CPDEProc::CalDataGet>},
      {CISP_CMD_CH_PDE_CALDATA_SET, kNoPayload, H::DepthCalibration<&CPDEProc::CalDataSet>},
      {CISP_CMD_CH_BODY_DETECITON_CONTROL, kPayloadOf<BodyDetection>, H::BodyDetectionControl},
      {CISP_CMD_CH_KEYPOINT_CONFIG_SET, kPayloadOf<KeyPointGrid>, H::KeyPointGridSet},
      {CISP_CMD_CH_KEYPOINT_CONFIG_GET, kPayloadOf<KeyPointGrid>, H::KeyPointGridGet},
      {CISP_CMD_CH_KEYPOINT_ENABLE_SET, kFlagPayload, H::KeyPointsEnable},
      {CISP_CMD_CH_KEYPOINT_ENABLE_GET, kFlagPayload, H::KeyPointsEnabledGet},
  };
  return RunCommandIf(IsReady(command.info), kCommands, *this, command);
}
