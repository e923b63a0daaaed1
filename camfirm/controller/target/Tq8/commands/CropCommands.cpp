// Crops, scaler sizes and digital zoom. Zoom factors are in 1/1024.

#include <algorithm>
#include <array>
#include <utility>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/AlgoControlProperties.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/FESTAT/CFEStat.h"
#include "camfirm/filters/PDAF/CPDAF.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/protocol/HostCommands.h"
#include "camfirm/service/CProcWindowService.h"

namespace {

// Takes rectangles, sizes and zoom factors from the host, checks them, records them in the channel
// and has the controller apply them to the front-end and back-end scalers. Rows of the command
// table that need a channel in operation wrap their handler in IfSetUp; queries and a few plain
// settings go without. Front-end requests are written to requestFrame before the controller
// recomputes its limits from the channel. Zoom goes directly to the outputs when the scalers are
// cascaded, and otherwise through ProcessZoomCommand, with the message kept in one channel or in
// the rear pair.
constexpr char kLogSource[] = "controller/target/Tq8/CDSControllerTq8CmdProcess";

constexpr std::uint32_t k1x = kZoom1x;
constexpr std::uint32_t kPreviewStreamScaled = 1;

// What the two mean depends on the command: the queries for the limits return the largest factor
// and then 1x, CurrentZoomGet the totals of the main and the first scaler output.
struct ZoomPair {
  std::uint16_t first;
  std::uint16_t second;
};

struct FESGeometry {
  sCIspRect crop;
  sRectSize size;
};
// The host reads this record as the answer to the front-end query, so a change in its size must
// stop the build.
static_assert(kPayloadOf<FESGeometry> == 36);

// A scaler whose source or result is empty would leave exposure nothing to measure.
bool IsEmpty(std::uint32_t width, std::uint32_t height) { return width == 0 || height == 0; }

// The axis that is cropped less decides. For a whole of 4000 x 3000 and a crop of 2000 x 1000 the
// ratios are 2048 and 3072, and the result is 2048, or 2x.
std::uint32_t Magnification(const sBTRect& whole, const sBTRect& crop) {
  return std::min(Quotient(whole.width * k1x, crop.width), Quotient(whole.height * k1x, crop.height));
}

}  // namespace

struct CDSControllerTq8::CropHandlers {
  using Controller = CDSControllerTq8;

  template <eBackEndOutput output>
  static int CropSet(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto crop = command.Value<sCIspRect>();
    if (IsEmpty(crop.width, crop.height)) return kFailed;
    // Stored first, because ApplyFESAdjustment below is given only the channel and not the crop.
    info.output[output].request = {true, crop};
    // The sums need 64 bits: in 32 bits an x of 0xFFFFFFF0 and a width of 0x20 would wrap to 0x10
    // and seem to fit.
    const bool fits =
        std::uint64_t{crop.x} + crop.width <= info.fes.width && std::uint64_t{crop.y} + crop.height <= info.fes.height;
    // A crop that doesn't fit is only reported; it is processed below all the same.
    if (info.fes.cropActive && !fits && c.LogsErrors())
      FFW_ERROR("Invalid BES[%d] crop [%d %d %d %d]  FES output [%d %d] ch = %d!", output, crop.x, crop.y, crop.width,
                crop.height, info.fes.width, info.fes.height, static_cast<int>(info.channel));
    // With an active front-end crop and auto adjustment the channel is adjusted as a whole.
    // Otherwise just the crop of this output is processed.
    if (info.fes.cropActive && info.fes.autoAdjust)
      c.ApplyFESAdjustment(info.channel);
    else
      c.ProcessBESCropCommand(info.channel, crop, output);
    return 0;
  }

  template <eBackEndOutput index>
  static int ScalerCropSet(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    sDSCOutput& output = info.output[index];
    const auto crop = command.Value<sCIspRect>();
    if (IsEmpty(crop.width, crop.height)) return kFailed;
    // A repeated crop ends here and causes no work in the filters.
    if (crop == output.crop) return 0;
    c.BackEndCropTake(info, index, crop);
    const int result = c.OutputCropSet(info);
    // The statistics move only if this output is the one chosen by PreviewScalerSet, and only
    // after the new crop has been set.
    return info.preview.scaler == index ? c.StatisticsFollowCrop(info, index) : result;
  }

  static int PreviewScalerSet(Controller& c, CmdContext& command) {
    // Checked before it is stored, since ScalerCropSet compares the stored value with the index of
    // an output.
    if (command.Value<std::uint8_t>() > CROP_YCC) return kFailed;
    command.info.preview.scaler = command.Value<std::uint8_t>();
    return c.FDRecMappingReionSet(command.info);
  }

  // For a channel that the controller doesn't have, the limits keep their initial values.
  // MaxSyncZoomGet can therefore ask for channel 1 without knowing the number of cameras.
  static std::uint16_t MaxZoom(Controller& c, std::uint64_t channel) {
    sMaxZoomFactor limits;
    if (channel < c.channels_) c.ComputeMaxZoomFactor(channel, &limits);
    return limits.total;
  }

  static int MaxZoomGet(Controller& c, CmdContext& command) {
    const std::uint16_t most = MaxZoom(c, command.info.channel);
    command.SetValue<ZoomPair>({most, kZoom1x});
    c.Print("[%s] CH = %d  Zoom factor [%d, %d], %s\n", c.Name(), command.Channel(), kZoom1x, most, ResultText(0));
    return 0;
  }

  static int MaxSyncZoomGet(Controller& c, CmdContext& command) {
    // Expresses the limit of channel 1 in terms of channel 0 by multiplying it with the ratio of
    // their fields of view. A ratio of 2048 and a limit of 5120 give 10240, or 10x; larger
    // products are held at the 16-bit maximum.
    const auto tele =
        Saturate<std::uint16_t>(std::uint32_t{command.info.multiCam.fieldOfView[0]} * MaxZoom(c, 1) / k1x);
    const std::uint16_t most = std::max(MaxZoom(c, 0), tele);
    command.SetValue<ZoomPair>({most, kZoom1x});
    c.Print("[%s] CH = %d  Sync Zoom factor [%d, %d], %s\n", c.Name(), command.Channel(), kZoom1x, most, ResultText(0));
    return 0;
  }

  static int ZoomSet(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    // Factors below 1x are raised to 1x. The result is written back before the message is read
    // again below, so the copies kept in the channels are taken after the correction.
    const std::uint16_t factor = std::max(command.Value<std::uint16_t>(), kZoom1x);
    command.SetValue<std::uint16_t>(factor);
    const bool reconfigure = !info.flow.HasStarted();
    // With cascaded scalers the three outputs get the same factor, and the message isn't kept in
    // the channel.
    if (info.zoom.cascade) {
      const std::uint16_t factors[] = {factor, factor, factor};
      c.OutputsZoom(info, factors, reconfigure);
      return 0;
    }
    const auto record = command.Read<std::array<std::uint8_t, sizeof info.zoom.command>>();
    // A command for several channels is kept in each channel of the rear pair, whichever was
    // addressed; any other only in its own.
    for (std::uint64_t channel = 0; channel < c.channels_; ++channel)
      if (command.IsMultiChannel() ? IsInRearPair(channel) : channel == info.channel)
        std::ranges::copy(record, c.Channel(channel).zoom.command);
    c.ProcessZoomCommand(command, reconfigure);
    return 0;
  }

  static int CurrentZoomGet(Controller&, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    // The total is the product of front-end and back-end zoom, with half a unit added to round to
    // the nearest. A front end at 1536 (1.5x) and a back end at 2048 (2x) give 3072, or 3x. The
    // back end counts only while the preview uses the scaled stream.
    const auto total = [&](const sDSCOutput& output) {
      const std::uint32_t back =
          info.preview.stream == kPreviewStreamScaled ? Magnification(output.crop1x, output.crop) : k1x;
      return static_cast<std::uint16_t>((k1x / 2 + back * Magnification(info.fes.crop1x, info.fes.crop)) / k1x);
    };
    command.SetValue<ZoomPair>({total(info.output[OUTPUT_MAIN]), total(info.output[OUTPUT_SCL1])});
    return 0;
  }

  static int ConstantFieldOfViewEnable(Controller& c, CmdContext& command) {
    const bool enable = command.Value<std::uint16_t>() != 0;
    return c.besProc_->PropertyWrite(command.info.channel, algoctl::kPropertyConstantFieldOfView, enable);
  }

  // The zoom factor at which this camera takes over from the next wider one.
  static int SwitchOverZoomGet(Controller&, CmdContext& command) {
    using enum sBoard::eRearLenses;
    const bool hasThree = ThisBoard().rearLenses == kUltraWideWideTele;
    const bool hasUltraWide = ThisBoard().rearLenses != kWideTele;
    const std::uint32_t tele = command.info.multiCam.fieldOfView[0], wide = command.info.multiCam.fieldOfView[1];
    // Factors count from the widest rear camera, which stays at 1x. With three lenses and both
    // ratios at 2048, the wide camera takes over at 2048 and the tele at 2048 * 2048 / 1024 =
    // 4096. With only wide and tele, the tele's own ratio is the answer.
    std::uint32_t factor = k1x;
    if (command.info.channel == kWideChannel && hasUltraWide) factor = wide;
    if (command.info.channel == kTeleChannel) factor = hasThree ? tele * wide / k1x : hasUltraWide ? k1x : tele;
    command.SetValue<std::uint16_t>(static_cast<std::uint16_t>(factor));
    return 0;
  }

  // `info` is the channel whose region is set, and `addressed` the one named in the command, which
  // decides whether phase detection is told. The two differ when ControlRegionSet spreads a region
  // over several cameras.
  static int RegionSet(Controller& c, const sDSCChannelInfo& addressed, const sDSCChannelInfo& info,
                       const sCIspRectNormalized& region) {
    const sBTRect wide = {region.x, region.y, region.width, region.height};
    const int result = info.capture->CameraControlROISet(info.channel, &wide);
    if (c.PhaseDetects(addressed)) c.pdaf_->setVisibleRect(info.channel, region, HasTimeToWait(info));
    return result;
  }

  static int ControlRegionSet(Controller& c, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    const auto region = command.Value<sCIspRectNormalized>();
    if (const int invalid = WindowParamsValidate(region)) {
      command.Auxiliary(AUXILIARY_WRONG_STATE);
      return invalid;
    }
    // Only a multi-camera command to a rear channel is spread over the group; otherwise the region
    // is used as it came.
    if (!c.IsForMultiCam(command) || !IsRear(info.channel)) return RegionSet(c, info, info, region);
    int result = 0;
    for (std::uint64_t channel = 0; channel < c.channels_; ++channel) {
      // Bit n of the mask stands for channel n, so 0b011 visits channels 0 and 1. IfSetUp has
      // tested only the addressed channel, and RegionSet uses the capture filter without a null
      // test, so the others are tested here.
      if (!(c.GroupOrDefaultMask(info.channel) >> channel & 1) || !c.IsSetUp(channel)) continue;
      sCIspRectNormalized mapped;
      c.MapRefCamNormalizedRect2TargetCam(channel, region, &mapped);
      result = RegionSet(c, info, c.Channel(channel), mapped);
    }
    return result;
  }

  static int SecondaryScalerSourceSet(Controller& c, CmdContext& command) {
    // Only the value 1 turns the cascade on; any other turns it off.
    const bool cascade = command.Value<std::uint32_t>() == 1;
    // Stores the new state and compares it with the old in one step. The filters are told in
    // either case, but the zoom is repeated only after a real change.
    const bool changed = std::exchange(command.info.zoom.cascade, cascade) != cascade;
    c.algoControl_->AuxSclCascadeEnable(command.info.channel, cascade);
    if (CProcWindowService::instance)
      CProcWindowService::instance->AuxSclCascadeEn(static_cast<std::uint8_t>(command.info.channel), cascade);
    // The second scaler's crop now lies in another picture.
    if (changed && command.info.flow.HasStarted()) c.ZoomRepeat(command.info);
    return 0;
  }

  static int FESCropSet(Controller& c, CmdContext& command) {
    const sBTRect crop = command.Value<sCIspRect>();
    if (IsEmpty(crop.width, crop.height)) return kFailed;
    // Must precede the next call, which gets only the channel and so has to find the request
    // there.
    command.info.requestFrame.domain = crop;
    c.ComputeSinglePipelineMaxFESOutputSize(command.info.channel);
    return c.ProcessFESCropCommand(command.info.channel, crop);
  }

  static int FESSizeSet(Controller& c, CmdContext& command) {
    const auto size = command.Value<sRectSize>();
    // The limits are tested first because the request is kept in 16 bits, where a width of 65536
    // would become 0.
    if (size.width > UINT16_MAX || size.height > UINT16_MAX || IsEmpty(size.width, size.height)) return kFailed;
    command.info.requestFrame.width = static_cast<std::uint16_t>(size.width);
    command.info.requestFrame.height = static_cast<std::uint16_t>(size.height);
    c.ComputeSinglePipelineMaxFESOutputSize(command.info.channel);
    return c.ProcessFESSizeCommand(command.info.channel, size.width, size.height);
  }

  static int FESGet(Controller&, CmdContext& command) {
    // Answers with the channel's front-end state, not with the values last requested in
    // requestFrame.
    const sDSCFrontEndScaler& fes = command.info.fes;
    command.SetValue<FESGeometry>({fes.crop, {fes.width, fes.height}});
    return 0;
  }

  static int AutoAdjustEnable(Controller&, CmdContext& command) {
    // Nothing is recomputed here; CropSet consults the flag when the next crop arrives.
    command.info.fes.autoAdjust = command.Value<std::uint8_t>() != 0;
    return 0;
  }

  // For the commands that reach the filters, which a channel has only once it is set up.
  template <int (*handler)(Controller&, CmdContext&)>
  static int IfSetUp(Controller& c, CmdContext& command) {
    return c.IsSetUp(command.info.channel) ? handler(c, command) : kFailed;
  }
};

CmdResult CDSControllerTq8::CropCommands(CmdContext& command) {
  using H = CropHandlers;
  constexpr std::uint16_t kRect = kPayloadOf<sCIspRect>;
  // The crop handlers take their output as a template argument, so the commands for the main and
  // the first scaler output share one body.
  static constexpr CmdRow<CDSControllerTq8> kCommands[] = {
      {CISP_CMD_CH_CROP_SET, kRect, H::IfSetUp<H::CropSet<OUTPUT_MAIN>>},
      {CISP_CMD_CH_CROP_SCL1_SET, kRect, H::IfSetUp<H::CropSet<OUTPUT_SCL1>>},
      {CISP_CMD_CH_SCALER_CROP_SET, kRect, H::IfSetUp<H::ScalerCropSet<OUTPUT_MAIN>>},
      {CISP_CMD_CH_SCALER_CROP_SCL1_SET, kRect, H::IfSetUp<H::ScalerCropSet<OUTPUT_SCL1>>},
      {CISP_CMD_CH_PREVIEW_SCALER_SET, kPayloadOf<std::uint8_t>, H::PreviewScalerSet},
      {CISP_CMD_CH_MAX_ZOOM_FACTOR_GET, kPayloadOf<ZoomPair>, H::MaxZoomGet},
      {CISP_CMD_CH_ZOOM_FACTOR_SET, kPayloadOf<std::uint16_t>, H::IfSetUp<H::ZoomSet>},
      {CISP_CMD_CH_CURRENT_ZOOM_FACTOR_GET, kPayloadOf<ZoomPair>, H::CurrentZoomGet},
      {CISP_CMD_CH_CFOV_ENABLE, kPayloadOf<std::uint16_t>, H::IfSetUp<H::ConstantFieldOfViewEnable>},
      {CISP_CMD_CH_MAX_SYNC_ZOOM_FACTOR_GET, kPayloadOf<ZoomPair>, H::MaxSyncZoomGet},
      {CISP_CMD_CH_MS_SWITCHOVER_ZOOM_FACTOR_GET, kPayloadOf<std::uint16_t>, H::SwitchOverZoomGet},
      {CISP_CMD_CH_CAMERA_CONTROL_ROI_SET, kPayloadOf<sCIspRectNormalized>, H::IfSetUp<H::ControlRegionSet>},
      {CISP_CMD_CH_SECONDARY_SCALER_SOURCE_SET, kPayloadOf<std::uint32_t>, H::IfSetUp<H::SecondaryScalerSourceSet>},
      {CISP_CMD_CH_FES_CROP_SET, kRect, H::IfSetUp<H::FESCropSet>},
      {CISP_CMD_CH_FES_OUTPUT_SIZE_SET, kPayloadOf<sRectSize>, H::IfSetUp<H::FESSizeSet>},
      {CISP_CMD_CH_FES_CROP_SIZE_GET, kPayloadOf<FESGeometry>, H::FESGet},
      {CISP_CMD_CH_FES_OUTPUT_SIZE_AUTO_ADJUST_ENABLE, kPayloadOf<std::uint8_t>, H::AutoAdjustEnable},
  };
  // Runs without a condition, so that queries such as FESGet are answered before the channel is
  // set up.
  return RunCommand(kCommands, *this, command);
}
