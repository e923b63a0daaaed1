// Switches of single processing blocks, and the host's hand on the correction of defective and focus pixels.

#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/controller/target/Tq8/ProxyComponents.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/PipeComponent.h"
#include "camfirm/filters/DPC/CDPCVorte.h"
#include "camfirm/filters/VisionProc/CVisionResize.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

// Carries out the host's switches of single pipeline blocks and its overrides of the
// defective-pixel filter. BlockCommands picks a row of its table by command, and the row names the
// payload size and the handler. Handlers for switches call the Bayer, colour or algorithm-control
// proxy with the channel number, while those for the defect filter pass through Defects, which
// fetches the channel's filter object first. The handlers keep no state of their own; what they
// change lies in the proxies and filters.
constexpr char kLogSource[] = "controller/target/Tq8/CDSControllerTq8CmdProcess";

// The host's number of a block, and that of the proxy which switches it.
struct Block {
  std::uint32_t id;
  int component;
};
// The host's id can't be passed on as a component: the two agree up to 8, but then 11 is component
// 13, 12 is 14, 13 is 11 and 14 is 12. Component numbers belong to one proxy, so 14 occurs in both
// tables.
constexpr Block kRawBlocks[] = {{0, 0}, {1, 1}, {3, 3}, {5, 5}, {6, 6}, {8, 8}, {11, 13}, {12, 14}, {13, 11}, {14, 12}};
constexpr Block kColorBlocks[] = {{103, 10}, {106, 14}};
constexpr std::uint32_t kMultiBandBlock = 15;
constexpr std::uint32_t kVisionPhasePixelBlock = 300;

struct WordOverride {
  std::uint32_t value;
  std::uint8_t enable;
};

// The values come first and the mask last, as in the host's payload. ChannelsSet reads value[0] to
// value[3], so kDPCBayerChannels can't drop below four.
template <typename T>
struct ChannelOverride {
  T value[kDPCBayerChannels];
  std::uint8_t mask;
};
using Thresholds = ChannelOverride<std::uint16_t>;
using Limits = ChannelOverride<std::uint8_t>;

}  // namespace

struct CDSControllerTq8::BlockHandlers {
  using Controller = CDSControllerTq8;

  // `on` is a template argument so that enabling and disabling become two plain functions of the
  // signature that the command table takes.
  template <bool on>
  static int BlockEnable(Controller& c, CmdContext& command) {
    const std::uint64_t channel = command.info.channel;
    const auto id = command.Value<std::uint32_t>();
    // No id occurs in both tables, so the order of the searches doesn't matter. Id 106, for
    // example, matches no raw block and reaches the colour proxy as component 14.
    for (const Block& block : kRawBlocks)
      if (block.id == id) return c.bayerProc_->ComponentEnable(channel, block.component, on, true);
    for (const Block& block : kColorBlocks)
      if (block.id == id) return c.noiseColorProc_->ComponentEnable(channel, block.component, on, true);
    if (id == kMultiBandBlock) return c.algoControl_->ComponentEnable(channel, algoctl::kPipeMBNR, on, true);
    if (id == kVisionPhasePixelBlock) {
      // The extension may have no such filter, and then the command fails.
      CVisionResize* vision = c.Extension(command.info).visionResize;
      return vision ? vision->PDPEnable(on) : kFailed;
    }
    // An id that matched nothing switches no block and still returns 0; it shows only in the log,
    // and there only while errors are logged.
    if (c.LogsErrors()) FFW_ERROR("%s: Unsupported command request; CMD id = 0x%x", c.Name(), id);
    return 0;
  }

  static int FocusPixelsEnable(Controller& c, CmdContext& command) {
    // Bit n of the word becomes switch n: 0x05 gives true, false, true and then four times false.
    // Bits above 6 are ignored.
    const auto bit = [switches = command.Value<std::uint32_t>()](int n) { return (switches >> n & 1) != 0; };
    return c.algoControl_->FocusPixelEnable(command.info.channel, bit(0), bit(1), bit(2), bit(3), bit(4), bit(5),
                                            bit(6));
  }

  static int RawPhasePixelsEnable(Controller& c, CmdContext& command) {
    return c.algoControl_->RawPDPEnable(command.info.channel, command.Value<std::uint8_t>());
  }

  static int DefectsEnable(Controller& c, CmdContext& command) {
    return c.bayerProc_->DPCEnable(command.info.channel, command.Flag(), true);
  }

  // Turns a handler that works on the filter into one that the table can call. The null test is
  // made here, so the handlers below can take a reference and need none.
  template <int (*handler)(CDPCVorte&, const CmdContext&)>
  static int Defects(Controller& c, CmdContext& command) {
    CDPCVorte* filter = c.Extension(command.info).defectPixels;
    return filter ? handler(*filter, command) : kFailed;
  }

  // `operation` is a pointer to a method of the filter, so one body serves each command that sends
  // a word and its enable byte.
  template <auto operation>
  static int WordSet(CDPCVorte& filter, const CmdContext& command) {
    const auto request = command.Value<WordOverride>();
    return (filter.*operation)(request.value, request.enable);
  }

  // `Override` has to be given beside the method, because it decides how many bytes are read and
  // how wide the four values are.
  template <typename Override, auto operation>
  static int ChannelsSet(CDPCVorte& filter, const CmdContext& command) {
    const auto [value, mask] = command.Value<Override>();
    return (filter.*operation)(value[0], value[1], value[2], value[3], mask);
  }

  static int ModeSet(CDPCVorte& filter, const CmdContext& command) {
    return filter.CorrectionModeSet(command.Value<std::uint8_t>());
  }

  static int Start(CDPCVorte& filter, const CmdContext&) { return filter.Start(); }
  static int Stop(CDPCVorte& filter, const CmdContext&) { return filter.Stop(); }

  // These constants are function pointers, which lets a table row name just the filter's method.
  template <auto operation>
  static constexpr auto kWordSet = Defects<WordSet<operation>>;
  template <auto operation>
  static constexpr auto kThresholdsSet = Defects<ChannelsSet<Thresholds, operation>>;
  template <auto operation>
  static constexpr auto kLimitsSet = Defects<ChannelsSet<Limits, operation>>;
};

CmdResult CDSControllerTq8::BlockCommands(CmdContext& command) {
  using H = BlockHandlers;
  using DPC = CDPCVorte;
  // The handlers read their records without checking a length themselves, so the size in a row
  // must be that of the type its handler reads: kWord goes with kWordSet, kThresholds with
  // kThresholdsSet and kLimits with kLimitsSet.
  constexpr std::uint16_t kWord = kPayloadOf<WordOverride>, kThresholds = kPayloadOf<Thresholds>,
                          kLimits = kPayloadOf<Limits>;
  static constexpr CmdRow<CDSControllerTq8> kCommands[] = {
      {CISP_CMD_VORTE_CH_HARDWARE_BLOCK_ENABLE, kPayloadOf<std::uint32_t>, H::BlockEnable<true>},
      {CISP_CMD_VORTE_CH_HARDWARE_BLOCK_DISABLE, kPayloadOf<std::uint32_t>, H::BlockEnable<false>},
      {CISP_CMD_VORTE_CH_FOCUSPIXEL_ENABLE, kPayloadOf<std::uint32_t>, H::FocusPixelsEnable},
      {CISP_CMD_VORTE_CH_RAW_PDP_ENABLE, kFlagPayload, H::RawPhasePixelsEnable},
      {CISP_CMD_VORTE_CH_DPC_ENABLE, kFlagPayload, H::DefectsEnable},
      {CISP_CMD_VORTE_CH_DPC_LUX2KNOB_TABLE_SET, kNoPayload, kAccept},
      {CISP_CMD_VORTE_CH_DPC_KNOB2SETTINGS_TABLE_SET, kNoPayload, kAccept},
      {CISP_CMD_VORTE_CH_DPC_CTRLVALUE_OVERRIDE, kWord, H::kWordSet<&DPC::CtrlValueOverride>},
      {CISP_CMD_VORTE_CH_DPC_MAX_DYN_COUNT_OVERRIDE, kWord, H::kWordSet<&DPC::MaxDynCountOverride>},
      {CISP_CMD_VORTE_CH_DPC_DYN_THRESHOLD0_OVERRIDE, kThresholds, H::kThresholdsSet<&DPC::DynThreshold0Override>},
      {CISP_CMD_VORTE_CH_DPC_DYN_THRESHOLD1_OVERRIDE, kThresholds, H::kThresholdsSet<&DPC::DynThreshold1Override>},
      {CISP_CMD_VORTE_CH_DPC_DESP_THRESHOLD0_OVERRIDE, kThresholds, H::kThresholdsSet<&DPC::DespThreshold0Override>},
      {CISP_CMD_VORTE_CH_DPC_DESP_THRESHOLD1_OVERRIDE, kThresholds, H::kThresholdsSet<&DPC::DespThreshold1Override>},
      {CISP_CMD_VORTE_CH_DPC_MAX_CORNER_OVERRIDE, kLimits, H::kLimitsSet<&DPC::MaxCornerOverride>},
      {CISP_CMD_VORTE_CH_DPC_MAX_EDGE_OVERRIDE, kLimits, H::kLimitsSet<&DPC::MaxEdgeOverride>},
      {CISP_CMD_VORTE_CH_DPC_MAX_CENTER_OVERRIDE, kLimits, H::kLimitsSet<&DPC::MaxCenterOverride>},
      {CISP_CMD_VORTE_CH_DPC_CORRECTION_MODE_SET, kPayloadOf<std::uint8_t>, H::Defects<H::ModeSet>},
      {CISP_CMD_VORTE_CH_DPC_START, kNoPayload, H::Defects<H::Start>},
      {CISP_CMD_VORTE_CH_DPC_STOP, kNoPayload, H::Defects<H::Stop>},
  };
  // Readiness is evaluated once for the whole table; no handler above tests it again.
  return RunCommandIf(IsReady(command.info), kCommands, *this, command);
}
