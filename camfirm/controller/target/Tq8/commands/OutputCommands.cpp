// The outputs of the back end: what generation 8 adds to the base's commands, and the outputs of colour processing.

#include <algorithm>
#include <cstddef>
#include <span>
#include <utility>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/commands/OutputRecords.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/protocol/HostCommands.h"
#include "camfirm/service/CProcWindowService.h"

namespace {

constexpr char kLogSource[] = "controller/target/Tq8/CDSControllerTq8CmdProcess";

constexpr unsigned long kAlignment = 64;
constexpr sRectSize kCompressionTile = {32, 8};

// The capture output's command ends before the format, and so does that of earlier hosts.
struct sCIspCmdChYCCDMAOutConfigSet {
  sCIspControllerCmdHdrCh header;
  std::uint32_t stride;
  std::uint32_t colorRange;
  std::uint32_t height;
  std::uint32_t pixelFormat;
  std::uint8_t compressed;
};
static_assert(offsetof(sCIspCmdChYCCDMAOutConfigSet, compressed) == 28 && sizeof(sCIspCmdChYCCDMAOutConfigSet) == 32);
constexpr std::uint16_t kYCCConfigWithoutFormat = offsetof(sCIspCmdChYCCDMAOutConfigSet, pixelFormat);

struct sCIspCmdChScalerChromaSampleOffsetSet {
  sCIspControllerCmdHdrCh header;
  std::uint8_t offset[2];
  std::uint32_t output;
};
static_assert(offsetof(sCIspCmdChScalerChromaSampleOffsetSet, output) == 16);

struct sCIspCmdChOutputEnable {
  static constexpr std::uint32_t kYCC = 2;

  sCIspControllerCmdHdrCh header;
  std::uint32_t output;  // OUTPUT_MAIN, OUTPUT_SCL1 or kYCC
  std::uint8_t enable;
};
static_assert(offsetof(sCIspCmdChOutputEnable, enable) == 16);

struct sCIspCmdChBESOutputValidRectGet {
  sCIspControllerCmdHdrCh header;
  std::uint32_t request[14];
  sCIspRect rect;
};
static_assert(offsetof(sCIspCmdChBESOutputValidRectGet, rect) == 68 && sizeof(sCIspCmdChBESOutputValidRectGet) == 84);

bool StartsOnTile(const sBTRect& crop) {
  return crop.x % kCompressionTile.width == 0 && crop.y % kCompressionTile.height == 0;
}

// Zooms leave out the outputs that are off. In a cascade the outputs' crops depend on their sizes.
bool HasMissedZoom(const sDSCChannelInfo& info, bool wasOn) {
  const bool isZoomed = info.fes.crop != info.fes.crop1x ||
                        std::ranges::any_of(info.zoom.pending, [](std::uint16_t factor) { return factor != kZoom1x; });
  return info.flow.HasStarted() && (info.zoom.cascade || (!wasOn && isZoomed));
}

}  // namespace

struct CDSControllerTq8::OutputHandlers {
  using Controller = CDSControllerTq8;

  // Within a session, and after a zoom that it has missed, an output starts with the first frame that has its crops,
  // and otherwise at once. Returns that frame's zoom.
  static std::uint32_t ZoomCatchUp(Controller& c, sDSCChannelInfo& info, bool wasOn) {
    const bool missed = HasMissedZoom(info, wasOn);
    if (missed) c.ZoomRepeat(info);
    return missed || info.multiCam.member ? info.zoom.sequence : 0;
  }

  // A new output size changes the crops that the session's last zoom comes to.
  static void SessionZoomRepeat(Controller& c, const sDSCChannelInfo& info) {
    if (!info.multiCam.member || info.multiCam.zoomed == 0) return;
    c.OutputsZoom(info, std::span(info.multiCam.lastZoom).subspan<1>(), /*reconfigure=*/!info.flow.HasStarted());
  }

  template <eBackEndOutput output>
  static int ConfigSet(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const bool wasOn = info.output[output].configured;
    const int result = c.CDSControllerBase::CommandRun(command);
    if (output != OUTPUT_CAPTURE) c.ProcWindowUpdate(info, 0, 1u << (PROC_SIZE_MAIN + std::uint32_t{output}));
    SessionZoomRepeat(c, info);
    c.besProc_->OutputStreamEnable(info.channel, output, true,
                                   output == OUTPUT_CAPTURE ? 0 : ZoomCatchUp(c, info, wasOn));
    return result;
  }

  static void CompressedCropAlign(Controller& c, sDSCChannelInfo& info) {
    sBTRect& crop = info.ycc.crop;
    if (info.AdjustsScaler()) {
      crop.x = RoundDown(crop.x, kCompressionTile.width);
      crop.y = RoundDown(crop.y, kCompressionTile.height);
      c.ProcessYCCCropCommand(info.channel, sBTRect{crop});
    }
    if (!StartsOnTile(crop) && c.LogsErrors())
      FFW_ERROR("YCC compression constraint not met! crop = [%d %d %d %d] ch = %d", crop.x, crop.y, crop.width,
                crop.height, static_cast<int>(info.channel));
  }

  static int YCCConfigSet(Controller& c, CmdContext& command) {
    const auto request = command.Read<sCIspCmdChYCCDMAOutConfigSet>();
    sDSCChannelInfo& info = command.info;
    info.ycc.stride = request.stride;
    info.ycc.compressed = request.compressed != 0;
    if (info.ycc.compressed) CompressedCropAlign(c, info);

    const unsigned long stride = request.stride;
    const unsigned long sizes[] = {stride * request.height, stride * (request.height / 2)};
    const unsigned long alignments[] = {kAlignment, kAlignment};
    const unsigned long strides[] = {stride, stride};
    if (CBufferPoolDynamic* pool = info.pool[POOL_YCC_PROC_DMA]) pool->Configure(2, sizes, alignments, strides);
    const bool wasOn = std::exchange(info.ycc.configured, true);
    c.DeterminePreviewScaler(info, info.channel);
    SessionZoomRepeat(c, info);

    const int result =
        c.OutputColorRangeConfig(info, static_cast<eCIspVOutputColorRangeModes>(request.colorRange), OUTPUT_MAIN);
    info.ycc.pixelFormat = request.pixelFormat;
    info.output[OUTPUT_MAIN].colorRange = info.output[OUTPUT_SCL1].colorRange = request.colorRange;
    if (command.Length() != sizeof request) return result;
    c.algoControl_->ClrProcOutputFormatSet(info.channel, static_cast<eCIspOutputFormats>(request.pixelFormat),
                                           info.ycc.compressed);
    return c.algoControl_->ClrProcOutputEnable(info.channel, true, ZoomCatchUp(c, info, wasOn));
  }

  static int YCCCaptureConfigSet(Controller& c, CmdContext& command) {
    const auto request = command.Read<sCIspCmdChYCCDMAOutConfigSet>();
    sDSCChannelInfo& info = command.info;
    info.PoolConfigure(POOL_CAPTURE_OUTPUT_YCC, request.stride, request.height);
    const bool wasOn = std::exchange(info.ycc.configured, true);
    c.OutputColorRangeConfig(info, static_cast<eCIspVOutputColorRangeModes>(request.colorRange), OUTPUT_CAPTURE);
    return c.algoControl_->ClrProcOutputEnable(info.channel, true, ZoomCatchUp(c, info, wasOn));
  }

  static int ChromaSampleOffsetSet(Controller& c, CmdContext& command) {
    const auto request = command.Read<sCIspCmdChScalerChromaSampleOffsetSet>();
    const auto output = request.output < kBackEndOutputs ? static_cast<eBackEndOutput>(request.output) : OUTPUT_MAIN;
    c.besProc_->ChromaSampleOffsetSet(command.info.channel, request.offset[0], request.offset[1], output);
    return 0;
  }

  static int YCCCropSet(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto crop = command.Value<sCIspRect>();
    info.ycc.request = {true, crop};
    info.ycc.cropSet = true;
    const bool fits =
        std::uint64_t{crop.x} + crop.width <= info.fes.width && std::uint64_t{crop.y} + crop.height <= info.fes.height;
    if (info.ycc.cropSupported && !fits && c.LogsErrors())
      FFW_ERROR("Invalid YCC crop [%d %d %d %d]  FES output [%d %d] ch = %d!", crop.x, crop.y, crop.width, crop.height,
                info.fes.width, info.fes.height, static_cast<int>(info.channel));
    if (fits && info.AdjustsScaler())
      c.ApplyFESAdjustment(info.channel);
    else
      c.ProcessYCCCropCommand(info.channel, crop);
    return 0;
  }

  static int YCCCaptureCropSet(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    info.ycc.captureCrop = command.Value<sCIspRect>();
    info.ycc.captureCropSet = true;
    info.capture->ProcWindowSizeSet(info.channel, PROC_WINDOW_YCC_CAPTURE, &info.ycc.captureCrop, nullptr);
    if (!info.multiCam.member) c.ProcWindowUpdate(info, 1u << PROC_CROP_YCC_CAPTURE, 0);
    if (info.AdjustsScaler()) c.ApplyFESAdjustment(info.channel);
    return 0;
  }

  // Returns whether the output was on.
  template <typename Output>
  static bool Switch(Output& output, bool on) {
    if (!on) output.cropSet = output.request.requested = false;
    return std::exchange(output.configured, on);
  }

  static int Enable(Controller& c, CmdContext& command) {
    const auto request = command.Read<sCIspCmdChOutputEnable>();
    sDSCChannelInfo& info = command.info;
    const bool on = request.enable != 0;
    c.Print("[%s] CH = 0x%x   OutputIndex %d: En=%d\n", c.Name(), command.Channel(), static_cast<int>(request.output),
            request.enable);
    bool wasOn = false;
    if (request.output == OUTPUT_MAIN || request.output == OUTPUT_SCL1) {
      wasOn = Switch(info.output[request.output], on);
      ZoomCatchUp(c, info, wasOn || !on);
      c.besProc_->OutputStreamEnable(info.channel, static_cast<eBackEndOutput>(request.output), on, info.zoom.sequence);
    } else if (request.output == sCIspCmdChOutputEnable::kYCC) {
      wasOn = Switch(info.ycc, on);
      ZoomCatchUp(c, info, wasOn || !on);
      c.algoControl_->ClrProcOutputEnable(info.channel, on, info.zoom.sequence);
    }
    if (wasOn && !on && info.flow.streaming) c.algoControl_->WaitOutputStreamChangeReady(info.channel);
    return 0;
  }

  static int ValidRectGet(Controller& c, CmdContext& command) {
    auto record = command.Read<sCIspCmdChBESOutputValidRectGet>();
    sAlgoCtrlBESOutputValidRectGetConfig request;
    static_assert(sizeof request <= sizeof record.request);
    std::memcpy(static_cast<void*>(&request), record.request, sizeof request);
    c.algoControl_->BESOutputValidRectGet(command.info.channel, request, record.rect);
    command.Write(record);
    return 0;
  }
};

CmdResult CDSControllerTq8::OutputCommands(CmdContext& command) {
  using H = OutputHandlers;
  constexpr std::uint16_t kConfig = sCIspCmdChOutputConfigSet::kShortLength;
  static constexpr CmdRow<CDSControllerTq8> kCommands[] = {
      {CISP_CMD_CH_OUTPUT_CONFIG_SET, kConfig, H::ConfigSet<OUTPUT_MAIN>},
      {CISP_CMD_CH_YCC_DMAOUT_CONFIG_SET, kYCCConfigWithoutFormat, H::YCCConfigSet},
      {CISP_CMD_CH_CAPTURE_OUTPUT_CONFIG_SET, kConfig, H::ConfigSet<OUTPUT_CAPTURE>},
      {CISP_CMD_CH_OUTPUT_CONFIG_SCL1_SET, kConfig, H::ConfigSet<OUTPUT_SCL1>},
      {CISP_CMD_CH_SCALER_CHROMA_SAMPLE_OFFSET_SET, sizeof(sCIspCmdChScalerChromaSampleOffsetSet),
       H::ChromaSampleOffsetSet},
      {CISP_CMD_CH_YCC_CAPTURE_DMAOUT_CONFIG_SET, kYCCConfigWithoutFormat, H::YCCCaptureConfigSet},
      {CISP_CMD_CH_YCC_DMAOUT_CROP_SET, kPayloadOf<sCIspRect>, H::YCCCropSet},
      {CISP_CMD_CH_YCC_CAPTURE_DMAOUT_CROP_SET, kPayloadOf<sCIspRect>, H::YCCCaptureCropSet},
      {CISP_CMD_CH_OUTPUT_ENABLE, offsetof(sCIspCmdChOutputEnable, enable) + 1, H::Enable},
      {CISP_CMD_CH_BES_OUTPUT_VALID_RECT_GET, sizeof(sCIspCmdChBESOutputValidRectGet), H::ValidRectGet},
  };
  return RunCommand(kCommands, *this, command);
}
