// Manual exposure, the exposure-gain tables, flash, and the modes of auto-exposure.

#include <algorithm>

#include "camfirm/bases/FrameWait.h"
#include "camfirm/common/controller/target/commands/ManualExposure.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/Algorithm/3A/AEProperties.h"
#include "camfirm/drivers/Algorithm/3A/LTMProperties.h"
#include "camfirm/drivers/Algorithm/3A/ToneCurveProperties.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/CLSC.h"
#include "camfirm/filters/Algorithm/3A/CLTM.h"
#include "camfirm/filters/Algorithm/3A/CToneCurve.h"
#include "camfirm/filters/Algorithm/3A/Focus/AFProperties.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/protocol/CameraChannels.h"
#include "interproc/HostMetaData.h"

using namespace dsc;
using std::int16_t;
using std::uint16_t;
using std::uint32_t;
using std::uint8_t;

namespace {

// Handles the host's manual exposure, exposure-gain tables, flash, bracketing and the special
// modes of auto-exposure. ExposureModeCommands gives RunCommand the table that leads each command
// to its handler. The simple handlers pass a value to one filter and trace the outcome, whereas a
// flash prepares the focus and exposure filters before it reaches the capture filter. Bracketing
// modes and the custom gain table are also kept in info.exposure. Optional filters such as ltm,
// lsc, af and toneCurve are tested for null before use.
constexpr char kLogSource[] = "common/controller/target/CDSControllerBase";

// A hole in the range of modes. Flash accepts 0 to 2 and 4 to 8, and bracketing accepts 9 as well.
constexpr uint32_t kInvalidOisMode = 3;
constexpr uint32_t kLastFlashOisMode = 8;
constexpr uint32_t kLastBracketOisMode = 9;

constexpr uint32_t kTableEntriesMax = 16;
// Types 0 to 8 may be set by the host. TableGet has its own bound, AE_TABLES.
constexpr uint32_t kHostTableTypes = 9;
constexpr uint8_t kTableFromHost = 1;
constexpr uint8_t kTableShortExposure = 3;
// One ninetieth of a second: 1,000,000,000 / 90, rounded down.
constexpr std::uint64_t kFlickerFreeNs = 11'111'111;

struct sCIspCmdChAEStrobeParamSet {
  sCIspControllerCmdHdrCh header;
  uint16_t focusAssist;
  uint16_t mainFlashDelay;
  uint32_t manualOverride;
  uint32_t manualTimeUs;
  uint16_t manualAnalogGain;
  uint16_t manualDigitalGain;
  uint16_t mainFlashCurrent;
  // Starts at byte 32 although the fields before it end at 30, since a 32-bit field is aligned to
  // 4. The assertion below guards this gap, which is part of the host's layout.
  uint32_t oisMode;
  uint32_t strobeMaxLoad;
  uint32_t manualParameter;
  uint32_t commandValue;  // Older hosts' records end before it.
};
static_assert(offsetof(sCIspCmdChAEStrobeParamSet, oisMode) == 32 && sizeof(sCIspCmdChAEStrobeParamSet) == 48);

struct sCIspCmdChAEBracketingModeSet {
  sCIspControllerCmdHdrCh header;
  int16_t mode;
  uint32_t oisMode;
};

struct sCIspCmdChAEIntegrationTable {
  struct Entry {
    // The entry must stay 12 bytes long. A plain 64-bit integer would normally align it to 8 and
    // stretch it to 16, and the record would no longer be 20 + 16 * 12 = 212 bytes.
    sHostU64 nanoseconds;
    uint32_t gain;
  };

  sCIspControllerCmdHdrCh header;
  uint32_t type;
  uint16_t count;
  uint8_t source;
  Entry entries[kTableEntriesMax];
};
static_assert(sizeof(sCIspCmdChAEIntegrationTable) == 212);
// The 20 bytes before the entries. They are all that a table command must bring, because a host
// may send only the entries it uses.
constexpr uint16_t kTableHead = offsetof(sCIspCmdChAEIntegrationTable, entries);

template <typename T>
struct Pair {
  T first;
  T second;
};

struct Stability {
  uint8_t stable;
  uint8_t under;
  uint8_t over;
};

// Takes manual by value, so what FitTo changes to suit the streaming configuration stays in this
// copy. A failed fit ends the command before any setting is applied.
int ManualExposureApply(sDSCChannelInfo& info, sCIspCmdChAEIntegrationGainSet manual) {
  if (const int result = info.flow.streaming ? manual.FitTo(info) : 0) return result;
  // Manual settings are refused while auto-exposure runs, which would compete with them for the
  // same gains and time.
  return info.exposure.Runs() ? kFailed : ManualExposureSet(info, manual.Settings());
}

}  // namespace

struct CDSControllerBase::ExposureModeHandlers {
  using Controller = CDSControllerBase;

  static bool IsOisMode(const Controller& controller, uint32_t mode, uint32_t last) {
    const bool isValid = mode != kInvalidOisMode && mode <= last;
    if (!isValid && controller.LogsErrors()) FFW_ERROR("Invalid OIS bracketing mode  0x%08x\n", mode);
    return isValid;
  }

  // Counts the cameras with a focus actuator that take part in a flash.
  static int FocusingCameras(const Controller& controller, const CmdContext& command) {
    const auto channel = static_cast<uint32_t>(command.info.channel);
    if (!controller.IsForMultiCam(command)) return 0;
    // A group comes from the command's own channel mask or from the session. A front camera with
    // neither falls back to all front channels, while a rear one asks GroupOf in every case.
    const bool hasGroup = command.ChannelMask() != 0 || controller.session_.GroupMask(channel) != 0;
    const uint32_t mask =
        hasGroup || IsRear(channel) ? controller.GroupOf(command, channel) : sDSCSession::kFrontChannels;
    int count = 0;
    // A camera counts only if it is in the mask, has a focus actuator and is configured. Mask
    // 0b101 with two such cameras gives 2, but 1 if channel 2 is not configured.
    for (std::uint64_t i = 0; i < controller.channels_; ++i)
      count += (mask >> i & 1) && controller.Channel(i).module.hasFocus && controller.Channel(i).IsConfigured();
    return count;
  }

  // Decides whether the preflash is also to light a focus search, and announces the flash to the focus filter.
  static bool FlashFocusPrepare(const Controller& controller, const CmdContext& command, bool isRequested) {
    const sDSCChannelInfo& info = command.info;
    if (!info.af) return false;
    const bool isDual = FocusingCameras(controller, command) == 2;
    // The hint is preset with our own finding, so that a pair of focusing cameras still sets
    // hintDecides when the call below fails and leaves the hint as it was.
    sAFFocusNowHintPreFlashFWParams hint = {.combine = isDual};
    const bool hasHint = info.af->FocusNowHintPreFlashFWGet(info.channel, &hint) == 0;
    uint32_t isWanted = 0;
    const bool hintDecides = hint.focus || hint.combine;
    // Asked only when the hint settles nothing. isWanted starts at 0, so a read that fails without
    // writing it counts as no search wanted.
    if (!hintDecides) info.af->PropertyRead(info.channel, AF_PROPERTY_ANY_ONE_SHOT, &isWanted);
    // Written whatever the decision, so a flash without a focus search holds continuous focus too.
    info.af->PropertyWrite(info.channel, AF_PROPERTY_CAF_HOLD, 1, kForEver);
    // For a pair whose hint call failed, the answer is true. If the call succeeded with combine
    // set and focus clear, it is false even when the host asked for focus. Without a deciding
    // hint, the host's request or a pending one-shot is enough.
    return hintDecides ? !hasHint || hint.focus : isRequested || isWanted;
  }

  static int StrobeParamSet(Controller& controller, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    // Comes before any filter is touched, since the steps below change the focus and exposure
    // filters and a refused flash must leave no trace in them.
    if (const CmdResult refusal = controller.RefusalOf(command)) return *refusal;
    const auto record = command.Read<sCIspCmdChAEStrobeParamSet>();
    // Filling this in is more than copying: FlashFocusPrepare also puts the hold on the focus
    // filter. An invalid OIS mode is logged and replaced by 0, and the flash goes on. commandValue
    // is taken only from a record of the full 48 bytes and is 0 for the shorter form.
    const sCICFlashParam flash = {
        .multiChannel = command.IsMultiChannel(),
        .focusAssist = FlashFocusPrepare(controller, command, record.focusAssist != 0),
        .oisMode = IsOisMode(controller, record.oisMode, kLastFlashOisMode) ? record.oisMode : 0,
        .mainFlashDelay = record.mainFlashDelay,
        .mainFlashCurrent = record.mainFlashCurrent,
        .strobeMaxLoad = record.strobeMaxLoad,
        .preFlashCurrent = {record.manualOverride, record.manualParameter},
        .commandValue = command.Length() == sizeof record ? record.commandValue : 0};
    const sAEFlashManualExposure manual = {record.manualOverride, record.manualParameter, record.manualTimeUs,
                                           record.manualAnalogGain, record.manualDigitalGain};
    // The manual flash exposure is handed over before the exposure filter converges and saves its
    // parameters, and both come before DoFlash.
    info.ae->ManualFlashExposureSet(info.channel, &manual, kApplyNow);
    int result = info.ae->ConvergeAndSaveAEParams(info.channel, false, kApplyNow);

    CaptureChannelsAnnounce(command);
    if (command.IsMultiChannel()) result = controller.StillCamerasAnnounce(command);
    const int flashResult = info.capture->DoFlash(info.channel, &flash);
    // The exposure filter has already been prepared for this flash, so it has to be told when the
    // capture filter refuses to fire.
    if (flashResult != 0) info.ae->FlashCancel(info.channel);
    result |= flashResult;
    const auto channel = static_cast<int>(info.channel);
    return Traced(controller, command, result,
                  "[%s] CH = 0x%x (IC %d, AE %d)  Flash Param Set [AF %u, Wexol %u camML: 0x%x] %s\n", channel, channel,
                  flash.focusAssist, flash.oisMode, flash.strobeMaxLoad);
  }

  static int BracketingModeSet(Controller& controller, CmdContext& command) {
    sDSCExposure& exposure = command.info.exposure;
    const auto record = command.Read<sCIspCmdChAEBracketingModeSet>();
    exposure.bracketingMode = record.mode;
    const uint32_t master = CSystemConfigurator::instance->MasterChannelGet(command.info.channel);
    // With master-slave sync the master's bracketing mode follows this channel's. The bound keeps
    // a master number that names no channel from being used as an index.
    if (controller.switches_.masterSlaveSync && master < controller.channels_)
      controller.Channel(master).exposure.bracketingMode = record.mode;
    const bool isValid = IsOisMode(controller, record.oisMode, kLastBracketOisMode);
    // A bad OIS mode, such as 3, leaves the former one in place and fails the command, though the
    // bracketing mode above has been stored by then.
    if (isValid) exposure.oisBracketingMode = record.oisMode;
    return Traced(controller, command, isValid ? 0 : kFailed,
                  "[%s] CH = 0x%x   AE Bracketing Mode %d, WexolMode %d %s\n", exposure.bracketingMode,
                  exposure.oisBracketingMode);
  }

  static int ModeSet(Controller& controller, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    if (const CmdResult refusal = controller.RefusalOf(command)) return *refusal;
    const auto mode = static_cast<eAEMode>(command.Value<uint16_t>());
    // Writes 1 for the around-locked mode and 0 for every other, so leaving that mode also clears
    // the property. This happens ahead of the mode change itself.
    if (info.ltm) info.ltm->PropertyWrite(LTM_PROPERTY_SETTLE, mode == AE_MODE_AROUND_LOCKED, kFrameWaitTicks);
    return Traced(controller, command, info.ae->OperationModeSet(info.channel, mode, kApplyNow),
                  "[%s] CH = 0x%x   AE Mode %d %s\n", mode);
  }

  static int PanoLimitSet(Controller& controller, CmdContext& command) {
    const auto [up, down] = command.Value<Pair<int16_t>>();
    return Traced(controller, command, command.info.ae->PanoAELimitSet(command.info.channel, up, down, kApplyNow),
                  "[%s] CH = 0x%x   Pano Limits [up %d, down %d] %s\n", up, down);
  }

  static int PanoAdjustmentSet(Controller& controller, CmdContext& command) {
    const auto value = command.Value<uint32_t>();
    const int result = command.info.ae->PropertyWrite(command.info.channel, AE_PROPERTY_LOCK_MODE, value, kForEver);
    return Traced(controller, command, result, "[%s] CH = 0x%x   Max Exposure Adjustment %d %s\n", value);
  }

  static int PanoAdjustmentGet(Controller&, CmdContext& command) {
    uint32_t value;
    const int result = command.info.ae->PropertyRead(command.info.channel, AE_PROPERTY_LOCK_MODE, &value);
    // value has no content until the read succeeds, so it is answered only then.
    if (result == 0) command.SetValue<uint32_t>(value);
    return result;
  }

  // Holding and releasing are two separate properties, each triggered by writing 1, so the
  // template argument and not the value tells them apart. A channel without a tone curve fails the
  // command.
  template <uint32_t property>
  static int ExposureRatioUpdate(Controller&, CmdContext& command) {
    return command.info.toneCurve ? command.info.toneCurve->PropertyWrite(property, 1, kForEver) : kFailed;
  }

  static int IntegrationGainSet(Controller& controller, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto manual = command.Read<sCIspCmdChAEIntegrationGainSet>();
    // Logs the settings as the host sent them, before ManualExposureApply fits its copy. The frame
    // rate has 8 fraction bits: 7,680 / 256 prints as 30 fps.
    controller.Print(
        "[%s] CH = %u cfg %d, Manual AE  [EXP %d, GAIN 0x%x (AG: 0x%x, ISP: 0x%x DG: 0x%x), FRAMERATE %f fps, tag "
        "%u]\n",
        controller.Name(), static_cast<unsigned>(info.channel), info.configuration.selected, manual.exposureUs,
        manual.Settings().TotalGain(), manual.analogGain, manual.ispGain, manual.sensorDigitalGain,
        manual.frameRate / 256.0, manual.tag);
    const int result = ManualExposureApply(info, manual);
    // Success is not traced, as the line printed above already covers it. Only a failure adds a
    // second line.
    return result == 0 ? 0 : Traced(controller, command, result, "[%s] CH = 0x%x   Manual AE set %s\n");
  }

  static int EVMinusSet(Controller& controller, CmdContext& command) {
    const auto [min, max] = command.Value<Pair<uint16_t>>();
    return Traced(controller, command, command.info.ae->EVMinusMinMaxSet(command.info.channel, min, max, kApplyNow),
                  "[%s] CH = 0x%x AE EVMinus Set [%u, %u] %s\n", min, max);
  }

  static int EVMinusGet(Controller&, CmdContext& command) {
    Pair<uint16_t> window;
    const int result = command.info.ae->EVMinusMinMaxGet(command.info.channel, &window.first, &window.second);
    if (result == 0) command.SetValue<Pair<uint16_t>>(window);
    return result;
  }

  static int TableSet(Controller& controller, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto record = command.Read<sCIspCmdChAEIntegrationTable>();
    // Every way out logs the type, count and source as the host sent them, even where the count
    // below is set to 0.
    const auto trace = [&](int result, const char* format) {
      return Traced(controller, command, result, format, record.type, record.count, record.source);
    };
    constexpr char kTrace[] = "[%s] CH = 0x%x AE ExpGainTable Set type %u, count %u, %d, %s\n";
    if (record.type >= kHostTableTypes)
      return trace(kFailed, "[%s] CH = 0x%x AE ExpGainTable Set invalid type %u, count %u, %d, %s\n");
    // Entries count only when the host is the source. For any other source the ones it sent are
    // ignored.
    const uint16_t count = record.source == kTableFromHost ? record.count : 0;
    // The custom table may name another source without entries. Other types may not: source 3 with
    // such a type gives count 0 here and is refused below, while source 0 passes with no entries
    // for every type.
    const bool needsEntries = record.source == kTableFromHost || (record.source != 0 && record.type != AE_TABLE_CUSTOM);
    // Guards the loop below against reading past the record or writing past entries. The host's
    // own count is limited to 16 even if its entries go unused, and the command must be long
    // enough for those used: 3 entries need 20 + 3 * 12 = 56 bytes.
    if (record.count > kTableEntriesMax || !command.Holds(kTableHead + count * sizeof record.entries[0]) ||
        (needsEntries && count == 0))
      return trace(kFailed, kTrace);

    const auto channel = static_cast<unsigned>(info.channel);
    sCAEExpGainEntry entries[kTableEntriesMax];
    for (uint16_t i = 0; i < count; ++i) {
      entries[i] = {record.entries[i].nanoseconds, record.entries[i].gain};
      controller.Print("[%s] CH = 0x%x AE ExpGainTable Set exp %llu,  gain 0x%x\n", controller.Name(), channel,
                       static_cast<unsigned long long>(entries[i].nanoseconds), entries[i].gain);
    }
    const bool isStreamTable = record.type == AE_TABLE_CUSTOM;
    // Only the custom table is remembered with the channel. The others go to the exposure filter
    // alone.
    if (isStreamTable) {
      std::ranges::copy(entries, info.exposure.gainTable);
      info.exposure.gainTableEntries = count;
      info.exposure.gainTableSource = record.source;
    }
    // The mode is 1 only for a custom table from the short exposure source. Any other table set
    // through here puts it back to 0.
    if (info.lsc)
      info.lsc->LensShadingModulationModeSelect(
          static_cast<eLSModulationMode>(isStreamTable && record.source == kTableShortExposure));
    const int result = info.ae->ExpGainTableSet(info.channel, static_cast<eCAETableType>(record.type), count, entries,
                                                record.source, kApplyNow);
    // Takes the last entry as the end of the table's range and only warns, so the table stays set.
    // A last entry of 10,000,000 ns brings the message, one of 16,666,667 does not.
    if (count != 0 && entries[count - 1].nanoseconds <= kFlickerFreeNs)
      controller.Print(
          "[%s] CH = 0x%x AE ExpGainTable Set range too small to be flicker free!!! last entry exp %llu ns smaller "
          "than 1/90s\n",
          controller.Name(), channel, static_cast<unsigned long long>(entries[count - 1].nanoseconds));
    return trace(result, kTrace);
  }

  static int TableGet(Controller& controller, CmdContext& command) {
    auto record = command.Read<sCIspCmdChAEIntegrationTable>();
    sCAEExpGainEntry entries[kTableEntriesMax];
    int result = kFailed;
    // The type is used to pick a table in the filter, so one out of range is refused before the
    // call and no record is written.
    if (record.type < AE_TABLES) {
      result = command.info.ae->ExpGainTableGet(command.info.channel, static_cast<eCAETableType>(record.type),
                                                &record.count, entries, &record.source);
      // The count now comes from the filter. The limit keeps the copy within both 16-entry arrays.
      for (uint32_t i = 0; i < std::min<uint32_t>(record.count, kTableEntriesMax); ++i) {
        record.entries[i].nanoseconds = entries[i].nanoseconds;
        record.entries[i].gain = entries[i].gain;
      }
      command.Write(record);
    }
    return Traced(controller, command, result, "[%s] CH = 0x%x AE ExpGainTable Get type %u, count %u, %d, %s\n",
                  record.type, record.count, record.source);
  }

  static int MasterSlaveRatioSet(Controller& controller, CmdContext& command) {
    const auto ratio = command.Value<uint32_t>();
    // The ratio between master and slave belongs to the pair, so it goes to the capture filter and
    // not to the exposure filter.
    const int result = command.info.capture->PropertyWrite(command.info.channel, PAIR_PROPERTY_EXPOSURE_RATIO, ratio);
    return Traced(controller, command, result, "[%s] CH = 0x%x   AE M/S ratio  [0x%x] %s\n", ratio);
  }

  static int StableGet(Controller& controller, CmdContext& command) {
    // Cleared first because the trace below prints all three fields even when the call has failed.
    Stability answer = {};
    const int result = command.info.ae->StableGet(command.info.channel, &answer.stable, &answer.under, &answer.over);
    if (result == 0) command.SetValue<Stability>(answer);
    return Traced(controller, command, result, "[%s] CH = 0x%x   AE Stable Get [stable:%u under:%u over:%u]  %s\n",
                  answer.stable, answer.under, answer.over);
  }

  static int SlowSyncSet(Controller& controller, CmdContext& command) {
    return ExposureValueSetTraced<uint8_t, &CAEBase::SlowSyncFlashSet>(
        controller, command, "[%s] CH = 0x%x   Slow Sync Flash Set [%u] %s\n");
  }

  static int FaceWeightSet(Controller& controller, CmdContext& command) {
    return ExposureValueSetTraced<std::int32_t, &CAEBase::FdaeWeightMultiplierSet>(
        controller, command, "[%s] CH = 0x%x   Fdae Weight Multiplier Set [%u] %s\n");
  }
};

CmdResult CDSControllerBase::ExposureModeCommands(CmdContext& command) {
  using H = ExposureModeHandlers;
  constexpr uint16_t kByte = kPayloadOf<uint8_t>, kWord = kPayloadOf<uint32_t>;
  // The length is a minimum for at least two rows: StrobeParamSet accepts 44 bytes and looks for
  // commandValue itself, and TableSet accepts the 20-byte head and checks the entries itself. A
  // handler whose record can vary must do its own check beyond the length given here.
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_AE_STROBE_PARAM_SET, offsetof(sCIspCmdChAEStrobeParamSet, commandValue), H::StrobeParamSet},
      {CISP_CMD_CH_AE_SLOW_SYNC_FLASH_GET, kByte, ExposureValueGet<bool, &CAEBase::SlowSyncFlashGet>},
      {CISP_CMD_CH_AE_SLOW_SYNC_FLASH_SET, kByte, H::SlowSyncSet},
      {CISP_CMD_CH_AE_BRACKETING_MODE_SET, sizeof(sCIspCmdChAEBracketingModeSet), H::BracketingModeSet},
      {CISP_CMD_CH_AE_MODE_SET, kPayloadOf<uint16_t>, H::ModeSet},
      {CISP_CMD_CH_AE_MODE_GET, kWord, ExposureValueGet<eAEMode, &CAEBase::OperationModeGet>},
      {CISP_CMD_CH_AE_PANO_LIMIT_SET, kPayloadOf<Pair<int16_t>>, H::PanoLimitSet},
      {CISP_CMD_CH_AE_PANO_MAX_EXP_ADJUSTMENT_SET, kWord, H::PanoAdjustmentSet},
      {CISP_CMD_CH_AE_PANO_MAX_EXP_ADJUSTMENT_GET, kWord, H::PanoAdjustmentGet},
      {CISP_CMD_CH_AE_EXPOSURE_RATIO_UPDATE_SUSPEND, kNoPayload, H::ExposureRatioUpdate<TONE_CURVE_PROPERTY_HOLD>},
      {CISP_CMD_CH_AE_EXPOSURE_RATIO_UPDATE_RESUME, kNoPayload, H::ExposureRatioUpdate<TONE_CURVE_PROPERTY_RELEASE>},
      {CISP_CMD_CH_AE_INTEGRATION_GAIN_SET, sizeof(sCIspCmdChAEIntegrationGainSet), H::IntegrationGainSet},
      {CISP_CMD_CH_AE_EVMINUS_MINMAX_SET, kPayloadOf<Pair<uint16_t>>, H::EVMinusSet},
      {CISP_CMD_CH_AE_EVMINUS_MINMAX_GET, kPayloadOf<Pair<uint16_t>>, H::EVMinusGet},
      {CISP_CMD_CH_AE_INTEGRATION_TABLE_SET, kTableHead, H::TableSet},
      {CISP_CMD_CH_AE_INTEGRATION_TABLE_GET, sizeof(sCIspCmdChAEIntegrationTable), H::TableGet},
      {CISP_CMD_CH_AE_MS_RATIO_SET, kWord, H::MasterSlaveRatioSet},
      {CISP_CMD_CH_AE_STABLE_GET, kPayloadOf<Stability>, H::StableGet},
      {CISP_CMD_CH_AE_STAGE_DETECT_ENABLE_SET, kByte, ExposureValueSet<uint8_t, &CAEBase::StageDetectEnableSet>},
      {CISP_CMD_CH_AE_STAGE_DETECT_ENABLE_GET, kByte, ExposureValueGet<uint8_t, &CAEBase::StageDetectEnableGet>},
      {CISP_CMD_CH_AE_FDAE_WEIGHT_MULTIPLIER_SET, kWord, H::FaceWeightSet},
  };
  return RunCommand(kCommands, *this, command);
}
