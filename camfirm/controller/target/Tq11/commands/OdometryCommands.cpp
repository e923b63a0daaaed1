// The images and key points for the host's visual-inertial odometry. Its input is the preview, or a level of the
// pyramid.

#include <algorithm>
#include <bit>

#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/controller/target/Tq11/CDSControllerTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Flow/CFlowBase.h"
#include "camfirm/filters/VIO/Tq11/CVioProcTq11.h"
#include "camfirm/protocol/HostCommands.h"
#include "camfirm/service/CPipelineDecimationService.h"

namespace {

constexpr char kLogSource[] = "controller/target/Tq11/CDSControllerTq11";

constexpr std::uint32_t kLargestReduction = 16;

// The configuration follows.
struct Action {
  std::uint32_t type;
  std::uint32_t size;
};

struct Reserves {
  std::uint32_t metaData;
  std::uint32_t dump;
};

struct RunTimeParams {
  std::uint32_t frameRate;
  std::uint32_t threshold;
};

struct InputConfig {
  std::uint32_t format;
  std::uint32_t width;
  std::uint32_t stride;
  std::uint32_t height;
};

struct DownScale {
  std::uint16_t factor;  // 6.10
  std::uint8_t withFaceDetection;
};

std::uint32_t ReductionOf(std::uint16_t factor) { return factor / kZoom1x; }

eCIspOutputFormats PreviewFormat(const sDSCChannelInfo& info) {
  const std::uint8_t scaler = info.preview.scaler;
  return static_cast<eCIspOutputFormats>(scaler <= CROP_SCL1 ? info.output[scaler].pixelFormat : info.ycc.pixelFormat);
}

// Key points are found at least as often as odometry runs.
void DecimationSet(std::uint32_t channel, std::uint32_t period) {
  CPipelineDecimationService* service = CPipelineDecimationService::instance;
  if (!service) return;
  int index = -1, group = -1;
  float ratio = -1;
  service->IsSlotReadyToRun(CPipelineDecimationService::kOdometryKeypoints, 0, 1, ratio, index, 1, group, channel);
  if (ratio > static_cast<float>(period))
    service->AddOrModifyOneConfig(CPipelineDecimationService::kOdometryKeypoints, channel, 1, period, index, group);
  index = group = -1;
  service->AddOrModifyOneConfig(CPipelineDecimationService::kOdometry, channel, 1, period, index, group);
}

}  // namespace

struct CDSControllerTq11::OdometryHandlers {
  using Controller = CDSControllerTq11;

  template <int (*handler)(Controller&, CmdContext&)>
  static int IfPresent(Controller& c, CmdContext& command) {
    return c.odometry_ ? handler(c, command) : 0;
  }

  static int ActionSet(Controller& c, CmdContext& command) {
    const auto [type, size] = command.Value<Action>();
    const void* config = command.At(kPayloadOf<Action>, size);
    if (!config) return kFailed;
    c.odometry_->SetConfig(command.info.channel, eCIspVioConfigType{type}, static_cast<const std::uint8_t*>(config),
                           size);
    c.Print("[%s] CH = 0x%zx Set VIO action config: type %d, config %p size %d\n", c.Name(), command.info.channel, type,
            config, size);
    return 0;
  }

  static int BlobSizeSet(Controller& c, CmdContext& command) {
    const auto size = command.Value<std::uint32_t>();
    c.odometry_->SetBlobSize(command.info.channel, size);
    c.Print("[%s] CH = 0x%zx Set VIO blob size: %d\n", c.Name(), command.info.channel, size);
    return 0;
  }

  static int ReservesSet(Controller& c, CmdContext& command) {
    const auto [metaData, dump] = command.Value<Reserves>();
    c.odometry_->SetReserveSize(command.info.channel, metaData, dump);
    c.Print("[%s] CH = 0x%zx Set VIO reserveSize: %d dumpSize: %d\n", c.Name(), command.info.channel, metaData, dump);
    return 0;
  }

  static int OutputSizeGet(Controller& c, CmdContext& command) {
    const std::uint32_t size = c.odometry_->GetOutputSize(command.info.channel);
    command.SetValue<std::uint32_t>(size);
    c.Print("[%s] CH = 0x%zx Get VIO output size: %d\n", c.Name(), command.info.channel, size);
    command.info.PoolConfigure(POOL_VIO_RAW, size, 1);
    return 0;
  }

  static int RunTimeParamsSet(Controller& c, CmdContext& command) {
    const auto [frameRate, threshold] = command.Value<RunTimeParams>();
    c.odometry_->SetParameters(command.info.channel, {frameRate, threshold});
    c.Print("[%s] CH = 0x%zx Set VIO parameters: frameRate %d thresh %d\n", c.Name(), command.info.channel, frameRate,
            threshold);
    if (frameRate != sVioParameters::kNone)
      DecimationSet(static_cast<std::uint32_t>(command.info.channel), std::max(frameRate, 1u));
    return 0;
  }

  static void Connect(Controller& c, const sDSCChannelInfo& info) {
    const sDSCPyramid& pyramid = info.pyramid;
    c.flow_->BindVio(info.channel);
    c.flow_->BindVFlowOutputVio(info.channel);
    if (ReductionOf(pyramid.vioDownScale) != 1) {
      std::uint64_t width = 0, height = 0;
      c.GetMaxFESOutputSize(&width, &height);
      c.flow_->RequestAuxsclPYRBuffers(info.channel, static_cast<std::uint32_t>(width),
                                       static_cast<std::uint32_t>(height), pyramid.option, pyramid.level,
                                       PreviewFormat(info), 0);
    }
    c.algoControl_->AuxSclPyrConfig(info.channel, pyramid.enable, pyramid.option, pyramid.level);
  }

  static int Enable(Controller& c, CmdContext& command) {
    const std::uint64_t channel = command.info.channel;
    const auto enable = command.Value<std::uint32_t>();
    c.odometry_->SetEnable(channel, enable);
    c.algoControl_->VIOEnable(channel, enable);
    if (enable) {
      Connect(c, command.info);
    } else {
      c.flow_->UnbindVio(channel);
      c.flow_->UnbindVFlowOutputVio(channel);
    }
    c.Print("[%s] CH = 0x%zx set enable: %d\n", c.Name(), channel, enable);
    return 0;
  }

  static ePreviewScaler FullScaleOutput(const sDSCChannelInfo& info) {
    if (info.output[OUTPUT_SCL1].configured) return PREVIEW_SCALER_SCL1;
    return info.output[OUTPUT_MAIN].configured ? PREVIEW_SCALER_MAIN : PREVIEW_SCALER_YCC;
  }

  static int InputConfigGet(Controller& c, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    const std::uint32_t reduction = ReductionOf(info.pyramid.vioDownScale);
    // The pyramid can't be much smaller than the crop. Algorithm control otherwise gets that, and what the front end
    // does to the columns, only when the channel starts.
    if (!info.flow.HasStarted()) {
      c.besProc_->ScalerCropSet(info.channel, &info.output[OUTPUT_MAIN].crop, OUTPUT_MAIN);
      c.PreCameraStartConfig(command.info);
    }
    sPyrVioOutputConfigInfo size = {};
    const int result = c.algoControl_->PYRVIOOutputConfig(info.channel, &size, info.pyramid.vioDownScale);
    const std::uint32_t level = std::bit_width(reduction / 4);  // The pyramid's base is at half the size.
    const std::uint64_t stride = reduction == 1 ? c.flow_->PreviewOutputStrideGet(info.channel, FullScaleOutput(info))
                                                : c.flow_->AuxSclPYRYOutputStrideGet(level);
    const std::uint32_t format = command.Value<InputConfig>().format;
    command.SetValue<InputConfig>({format, size.width, static_cast<std::uint32_t>(stride), size.height});
    c.Print("[%s] CH = 0x%zx VIO input format %d [%d, %d], stride[%d] %zu rc= %d\n", c.Name(), info.channel, format,
            size.width, size.height, level, stride, result);
    return result;
  }

  static int DownScaleSet(Controller& c, CmdContext& command) {
    sDSCPyramid& pyramid = command.info.pyramid;
    auto request = command.Value<DownScale>();
    if (const std::uint32_t asked = ReductionOf(request.factor);
        !std::has_single_bit(asked) || asked > kLargestReduction) {
      if (c.LogsErrors()) FFW_ERROR("unsupported downscale factor=%#x,%d!", request.factor, asked);
      request.factor = 2 * kZoom1x;
      command.SetValue<std::uint16_t>(request.factor);
    }
    const std::uint32_t reduction = ReductionOf(request.factor);
    pyramid.vioDownScale = request.factor;
    if (!pyramid.enable)
      pyramid.level =
          static_cast<std::uint8_t>(std::countr_zero(request.withFaceDetection ? kLargestReduction : reduction));
    c.videoFlow_->SetVIODownScaleFactor(request.factor, command.info.channel);
    c.Print("[%s] CH = 0x%zx VIO down scaling factor=%#x,%d bEnableFD=%d\n", c.Name(), command.info.channel,
            request.factor, reduction, request.withFaceDetection);
    return 0;
  }
};

CmdResult CDSControllerTq11::OdometryCommands(CmdContext& command) {
  using H = OdometryHandlers;
  constexpr std::uint16_t kWord = kPayloadOf<std::uint32_t>;
  static constexpr CmdRow<CDSControllerTq11> kCommands[] = {
      {CISP_CMD_CH_VIO_SET_CONFIG, kPayloadOf<Action>, H::IfPresent<H::ActionSet>},
      {CISP_CMD_CH_VIO_SET_BLOB_SIZE, kWord, H::IfPresent<H::BlobSizeSet>},
      {CISP_CMD_CH_VIO_SET_META_RESERVE, kPayloadOf<Reserves>, H::IfPresent<H::ReservesSet>},
      {CISP_CMD_CH_VIO_GET_OUTPUT_SIZE, kWord, H::IfPresent<H::OutputSizeGet>},
      {CISP_CMD_CH_VIO_SET_RUN_TIME_PARAM, kPayloadOf<RunTimeParams>, H::IfPresent<H::RunTimeParamsSet>},
      {CISP_CMD_CH_VIO_SET_ENABLE, kWord, H::IfPresent<H::Enable>},
      {CISP_CMD_CH_VIO_INPUT_CONFIG_GET, kPayloadOf<InputConfig>, H::InputConfigGet},
      {CISP_CMD_CH_VIO_DOWN_SCALE_FACTOR_SET, kPayloadOf<DownScale>, H::DownScaleSet},
  };
  return RunCommandIf(IsReady(command.info), kCommands, *this, command);
}
