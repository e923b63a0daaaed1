// Sizes, formats and crops of the back-end scalers' outputs.

#include <algorithm>
#include <utility>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/commands/OutputRecords.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/protocol/HostCommands.h"
#include "camfirm/service/CProcWindowService.h"

namespace {

// Handles the host commands that configure, crop and report the back-end scalers' outputs, and
// those for the preview stream and the pyramid. OutputCommands looks a command up in its table,
// and the handler found there works on the sDSCChannelInfo of the command's context. The setters
// for configuration and crop first update the stored output, then hand the channel's info to the
// controller to apply it. The getters copy the stored output into the host's record, so they
// report what the setters left there. The preview stream goes on to capture, the pyramid to
// algorithm control.
constexpr char kLogSource[] = "common/controller/target/CDSControllerBaseChannelCmd";

constexpr std::uint32_t kChipWithTwoStepPyramid = 10;
constexpr std::uint32_t kPreviewStreams = 4;

struct sCIspCmdChAuxSclPyrConfigSet {
  std::uint8_t enable;
  std::uint8_t option;
  std::uint8_t level;
};

// How many of the strides are reported for a pixel format.
std::uint32_t ReportedPlanes(std::uint32_t pixelFormat) {
  // Pairs a pixel format with its number of strides: format 0 has two, format 2 has three, formats
  // 1 and 28 have one.
  constexpr std::pair<std::uint32_t, std::uint32_t> kPlanes[] = {{0, 2}, {1, 1}, {2, 3}, {28, 1}};
  for (const auto& [format, planes] : kPlanes)
    if (format == pixelFormat) return planes;
  // With zero strides ConfigGet copies none, so the stride fields of its reply keep what the host
  // sent.
  return 0;
}

}  // namespace

struct CDSControllerBase::OutputHandlers {
  using Controller = CDSControllerBase;

  template <eBackEndOutput index>
  static int ConfigGet(Controller& c, CmdContext& command) {
    const sDSCOutput& output = command.info.output[index];
    // The reply starts as the host's own record, so a field that is not assigned below, such as
    // `compressed`, goes back unchanged.
    auto reply = command.Read<sCIspCmdChOutputConfigSet>();
    reply.width = output.width;
    reply.height = output.height;
    reply.bufferHeight = output.bufferHeight;
    reply.paddingRows = output.paddingRows;
    reply.pixelFormat = output.pixelFormat;
    reply.colorRange = output.colorRange;
    // bufferWidth begins at byte 52, just where the short record ends, so only a host that sent
    // the full record gets it.
    if (command.Length() == sizeof reply) reply.bufferWidth = output.bufferWidth;
    std::copy_n(output.stride, ReportedPlanes(output.pixelFormat), reply.stride);
    command.Write(reply);
    c.Print("[%s] CH = 0x%x   Current output config -> format = %d, size = %dx%d\n", c.Name(), command.Channel(),
            output.pixelFormat, output.width, output.height);
    return 0;
  }

  // Only warns, and changes nothing. The crop is compared with the output on each axis, and one
  // axis below 2 is enough: a 4000x3000 crop into 1600x1600 gives 2.5 and 1.875, which warns
  // because of the height.
  static void PyramidStepsCheck(const Controller& c, const sDSCOutput& output) {
    const float x = Quotient(static_cast<float>(output.crop.width), static_cast<float>(output.width));
    const float y = Quotient(static_cast<float>(output.crop.height), static_cast<float>(output.height));
    if ((x < 2 || y < 2) && c.LogsWarnings())
      FFW_WARNING("AuxScl x=%4.2f y=%4.2f, PYR gen will take 2 steps", double{x}, double{y});
  }

  template <eBackEndOutput index>
  static int ConfigSet(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    sDSCOutput& output = info.output[index];
    // Reads the old flag and sets the new one in one step. The calls below then find the output
    // marked as configured, while the old value still tells a first configuration from a later
    // one.
    const bool wasConfigured = std::exchange(output.configured, true);
    c.DeterminePreviewScaler(info, info.channel);
    c.BufferOutputConfigure(info, command, index);
    c.OutputConfigSet(info);
    // Waits only when an output that was already configured changes on a streaming member of a
    // multi-camera group. A first configuration, a single camera or a stopped channel goes
    // straight on.
    if (wasConfigured && info.multiCam.member && info.flow.streaming)
      c.algoControl_->WaitOutputStreamChangeReady(info.channel);
    // `index` is a template argument, so for the main output this condition is false at compile
    // time.
    if (index == OUTPUT_SCL1 && ChipIDGet() == kChipWithTwoStepPyramid) PyramidStepsCheck(c, output);
    c.Print("[%s] CH = 0x%x Scl=%d Output Config: format=%d,range=%d,size=%dx%d,paddingRows=%d,cmpEn=%d\n", c.Name(),
            command.Channel(), int{index}, output.pixelFormat, output.colorRange, output.width, output.height,
            output.paddingRows, output.compressed);
    return 0;
  }

  static int CaptureConfigSet(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    info.output[OUTPUT_CAPTURE].configured = true;
    c.BufferOutputConfigure(info, command, OUTPUT_CAPTURE);
    // Here the size bit goes in the last argument and no crop bit is set; CaptureCropSet does the
    // reverse. Members of a multi-camera group skip the update in both.
    if (!info.multiCam.member) c.ProcWindowUpdate(info, 0, 1u << PROC_SIZE_CAPTURE);
    c.OutputConfigSet(info);
    const sDSCOutput& output = info.output[OUTPUT_CAPTURE];
    c.Print(
        "[%s] CH = 0x%x   Capture Output config -> format = %d, range %d, size = %dx%d, bufferWidth=%d, bufHeight=%d\n",
        c.Name(), command.Channel(), output.pixelFormat, output.colorRange, output.width, output.height,
        output.bufferWidth, output.bufferHeight);
    return 0;
  }

  static int CaptureCropSet(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    sDSCOutput& output = info.output[OUTPUT_CAPTURE];
    const auto crop = command.Value<sCIspRect>();
    output.cropSet = true;
    // Stores the new crop and compares it with the old one, so an unchanged rectangle is not
    // applied again. The window update and the scaler adjustment below do not depend on this and
    // run for a repeated crop too.
    if (std::exchange(output.crop, crop) != crop) c.OutputCropSet(info, OUTPUT_CAPTURE);
    if (!info.multiCam.member) c.ProcWindowUpdate(info, 1u << PROC_CROP_CAPTURE, 0);
    if (info.AdjustsScaler()) c.ApplyFESAdjustment(info.channel);
    c.Print("[%s] CH = 0x%x  CAPTURE CROP -> [%d, %d][%d, %d]\n", c.Name(), command.Channel(), crop.x, crop.y,
            crop.width, crop.height);
    return 0;
  }

  static int CaptureCropGet(Controller&, CmdContext& command) {
    command.SetValue<sCIspRect>(command.info.output[OUTPUT_CAPTURE].crop);
    return 0;
  }

  static int PreviewStreamSet(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto stream = command.Value<std::uint32_t>();
    // A number out of range selects stream 1 instead of failing: 3 stays 3, but 4 becomes 1. The
    // trace shows the number as requested, while capture gets the stored one.
    info.preview.stream = stream < kPreviewStreams ? stream : 1;
    c.Print("[%s] CH = 0x%x   Preview stream set = %d\n", c.Name(), command.Channel(), stream);
    return info.capture->PreviewStreamSet(info.channel, static_cast<ePreviewStreamSel>(info.preview.stream));
  }

  static int PyramidConfigSet(Controller& c, CmdContext& command) {
    const auto request = command.Value<sCIspCmdChAuxSclPyrConfigSet>();
    sDSCPyramid& pyramid = command.info.pyramid;
    // The request is kept in the channel's info and then passed on from there, so the two agree.
    // The result of the call is that of the command.
    pyramid.enable = request.enable;
    pyramid.option = request.option;
    pyramid.level = request.level;
    return c.algoControl_->AuxSclPyrConfig(command.info.channel, pyramid.enable, pyramid.option, pyramid.level);
  }
};

CmdResult CDSControllerBase::OutputCommands(CmdContext& command) {
  using H = OutputHandlers;
  // The configuration rows give the short length, 52 bytes, and not the full 56, because records
  // of both lengths are served; ConfigGet tells them apart by the command's length.
  constexpr std::uint16_t kConfig = sCIspCmdChOutputConfigSet::kShortLength;
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_OUTPUT_CONFIG_GET, kConfig, H::ConfigGet<OUTPUT_MAIN>},
      {CISP_CMD_CH_OUTPUT_CONFIG_SET, kConfig, H::ConfigSet<OUTPUT_MAIN>},
      {CISP_CMD_CH_CAPTURE_OUTPUT_CONFIG_SET, kConfig, H::CaptureConfigSet},
      {CISP_CMD_CH_OUTPUT_CONFIG_SCL1_GET, kConfig, H::ConfigGet<OUTPUT_SCL1>},
      {CISP_CMD_CH_OUTPUT_CONFIG_SCL1_SET, kConfig, H::ConfigSet<OUTPUT_SCL1>},
      {CISP_CMD_CH_CAPTURE_OUTPUT_CROP_SET, kPayloadOf<sCIspRect>, H::CaptureCropSet},
      {CISP_CMD_CH_CAPTURE_OUTPUT_CROP_GET, kPayloadOf<sCIspRect>, H::CaptureCropGet},
      {CISP_CMD_CH_PREVIEW_STREAM_SET, kPayloadOf<std::uint32_t>, H::PreviewStreamSet},
      {CISP_CMD_CH_AUXSCL_PYR_CONFIG_SET, kPayloadOf<sCIspCmdChAuxSclPyrConfigSet>, H::PyramidConfigSet},
  };
  return RunCommand(kCommands, *this, command);
}
