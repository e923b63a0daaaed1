// The projector's modes and sequences, its permission to emit, and what the host may ask about it.

#include <algorithm>
#include <array>
#include <numeric>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CaptureReplies.h"
#include "camfirm/bases/ProjectorRecords.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr std::size_t kSequenceSlots = 64;
constexpr std::size_t kDeprecatedSlots = 16;
constexpr std::size_t kGroups = ProjectorMode::kGroups;
constexpr std::uint64_t kProxOffFunction = 0x2017'1013;
constexpr std::uint64_t kProxOffKey = 0xDEAD'BEEF;

template <std::size_t count>
using SlotValues = std::array<std::uint16_t, count>;

template <std::size_t count>
struct Sequence {
  SlotValues<count> modes;
  SlotValues<count> repeats;
};

struct LEDParameters {
  std::uint16_t type;
  std::uint16_t option;
};

struct ModeParameters {
  std::uint8_t mode;
  std::uint16_t currents[3];  // low, high and flood; 0xFFFF: none
  std::uint32_t delay;
  std::uint32_t width;
};
static_assert(kPayloadOf<ModeParameters> == 28);

struct EntryParameters {
  std::uint32_t reserved12;
  std::uint16_t index;
  std::uint32_t reserved20;
  std::uint32_t currents[kGroups];
  std::uint32_t delays[kGroups];
  std::uint32_t widths[kGroups];
};
static_assert(kPayloadOf<EntryParameters> == 84);

struct EntryAttribute {
  enum eKind : std::uint32_t { kLoopStart = 0x1'0000, kLoopEnd = 0x2'0000, kMarker = 0x4'0000 };

  std::uint32_t reserved12;
  std::uint16_t index;
  std::uint16_t repeat;
  eKind kind;
};
static_assert(kPayloadOf<EntryAttribute> == 24);

struct Specification {
  std::uint16_t version;
  std::uint16_t hardwareVersion;
  std::uint32_t calibratedCurrents[kGroups];  // µA
  std::uint32_t maxCurrents[kGroups];         // µA
  std::uint32_t periods[kGroups];             // µs
  std::uint16_t build;
  std::uint16_t configuration;
};
static_assert(kPayloadOf<Specification> == 80);

// Only the safety query fills more than the first of the further words; the host gets those that its record holds.
struct sCIspCmdChProjectorRequest {
  sCIspControllerCmdHdrCh header;
  std::uint32_t kind;
  std::uint32_t subKind;
  std::uint32_t first;
  std::uint32_t second;
  std::uint32_t further[7];
};
constexpr std::uint16_t kShortestRequest = 32;
static_assert(offsetof(sCIspCmdChProjectorRequest, further) == 28);

struct Usage {
  std::uint16_t version;
  std::uint16_t reserved14;
  sProjectorUsage usage;
};
static_assert(kPayloadOf<Usage> == 64);

template <std::size_t count>
SlotValues<kSequenceSlots> Padded(const SlotValues<count>& values) {
  SlotValues<kSequenceSlots> all = {};
  std::ranges::copy(values, all.begin());
  return all;
}

}  // namespace

struct CDSControllerTq8::ProjectorHandlers {
  using Controller = CDSControllerTq8;

  static int LEDParametersSet(Controller& c, CmdContext& command) {
    const auto [type, option] = command.Value<LEDParameters>();
    const std::uint16_t ledType = type == 3 || type == 4 ? type + 1 : type;  // The host counts projectors from 3.
    const int result = command.info.capture->LEDParmsSet(command.info.channel, ledType, option);
    c.Print("[%s] CH = 0x%x   Projector Sel  [Type %u, Param %u] %s\n", c.Name(), command.ChannelWord(), type, option,
            ResultText(result));
    return result;
  }

  static int ParametersSet(Controller& c, CmdContext& command) {
    constexpr std::uint8_t kModeOfEntry1 = 3;
    const auto p = command.Value<ModeParameters>();
    ProjectorMode entry = {
        .widthMarker = ProjectorMode::kKeepsAttributes, .pulseWidth = p.mode == kModeOfEntry1, .groups = {}};
    for (std::size_t i = 0; i < std::size(p.currents); ++i)
      entry.groups[i] = {p.currents[i] == 0xFFFF ? 0u : p.currents[i], p.delay, p.width};
    const int result = command.info.capture->ProjectorLUTSet(command.info.channel, &entry, 0);
    c.Print("[%s] CH = 0x%x   Projector Params  [mode %d, low %u, high %u, flood %u, delay %d, width %d] %s\n",
            c.Name(), command.ChannelWord(), p.mode, entry.groups[0].current, entry.groups[1].current,
            entry.groups[2].current, p.delay, p.width, ResultText(result));
    return result;
  }

  static int EntrySet(Controller& c, CmdContext& command) {
    const auto p = command.Value<EntryParameters>();
    ProjectorMode entry = {.widthMarker = ProjectorMode::kKeepsAttributes, .pulseWidth = p.index, .groups = {}};
    for (std::size_t i = 0; i < kGroups; ++i) entry.groups[i] = {p.currents[i], p.delays[i], p.widths[i]};
    const int result = command.info.capture->ProjectorLUTSet(command.info.channel, &entry, 0);
    c.Print("[%s] CH = 0x%x   Projector Mode %d, [curr %u, dly %d, pulse %d], [%d, %d, %d], [%d, %d, %d] %s\n",
            c.Name(), command.ChannelWord(), p.index, p.currents[0], p.delays[0], p.widths[0], p.currents[1],
            p.delays[1], p.widths[1], p.currents[2], p.delays[2], p.widths[2], ResultText(result));
    return result;
  }

  static int AttributeSet(Controller& c, CmdContext& command) {
    const auto p = command.Value<EntryAttribute>();
    ProjectorMode entry = {.widthMarker = ProjectorMode::kKeepsGroups, .pulseWidth = p.index, .groups = {}};
    if (p.kind == EntryAttribute::kLoopStart) entry.widthMarker |= ProjectorMode::kLoopStart;
    if (p.kind == EntryAttribute::kLoopEnd) entry.widthMarker |= ProjectorMode::kLoopEnd;
    if (p.kind == EntryAttribute::kMarker) entry.widthMarker |= ProjectorMode::kMarker;
    const int result = command.info.capture->ProjectorLUTSet(command.info.channel, &entry, p.repeat);
    c.Print("[%s] CH = 0x%x   Projector Entry %d repeat %d times, attr %u %s\n", c.Name(), command.ChannelWord(),
            p.index, p.repeat, p.kind, ResultText(result));
    return result;
  }

  // A pattern is a sequence of all modes in their order.
  template <std::size_t count>
  static int PatternSet(Controller& c, CmdContext& command) {
    SlotValues<kSequenceSlots> modes;
    std::iota(modes.begin(), modes.end(), 0);
    const SlotValues<kSequenceSlots> r = Padded(command.Value<SlotValues<count>>());
    const int result = command.info.capture->ProjectorSequenceSet(command.info.channel, modes.data(), r.data());
    c.Print("[%s] CH = 0x%x Projector Pattern  [%u, %u, %u, %u, %u, %u, %u, %u] %s\n", c.Name(), command.ChannelWord(),
            r[0], r[1], r[2], r[3], r[4], r[5], r[6], r[7], ResultText(result));
    return result;
  }

  template <std::size_t count>
  static int SequenceSet(Controller& c, CmdContext& command) {
    const auto sequence = command.Value<Sequence<count>>();
    const SlotValues<kSequenceSlots> m = Padded(sequence.modes), r = Padded(sequence.repeats);
    const int result = command.info.capture->ProjectorSequenceSet(command.info.channel, m.data(), r.data());
    c.Print("[%s] CH = 0x%x Projector Sequence  [%u, %u], [%u, %u], [%u, %u], [%u, %u] %s\n", c.Name(),
            command.ChannelWord(), m[0], r[0], m[1], r[1], m[2], r[2], m[3], r[3], ResultText(result));
    return result;
  }

  static int SpecificationGet(Controller& c, CmdContext& command) {
    Specification s = {};
    const int result =
        command.info.capture->ProjectorSpecGet(command.info.channel, &s.configuration, &s.hardwareVersion,
                                               s.calibratedCurrents, s.maxCurrents, s.periods, &s.build);
    s.version = 0x1001;
    command.SetValue<Specification>(s);
    c.Print("[%s] CH = 0x%x   Projector Spec Get v%x c%x %u [%u, %u, %u, %u], %s\n", c.Name(), command.ChannelWord(),
            s.hardwareVersion, s.build, s.configuration, s.maxCurrents[0], s.maxCurrents[1],
            s.calibratedCurrents[ProjectorMode::FLOOD], s.periods[ProjectorMode::FLOOD], ResultText(result));
    return result;
  }

  static int Request(Controller&, CmdContext& command) {
    constexpr std::uint64_t kArgument = 12;
    auto r = command.Read<sCIspCmdChProjectorRequest>();
    const int result = command.info.capture->ProjectorRequest(command.info.channel, r.kind, r.subKind, &r.first,
                                                              &r.second, r.further, kArgument);
    command.Write(r);
    return result;
  }

  static int UsageGet(Controller& c, CmdContext& command) {
    sProjectorUsage usage;
    const int result = command.info.capture->ProjectorUsageGet(command.info.channel, &usage);
    command.SetValue<Usage>({1, 0, usage});
    const sProjectorUsage::Counters& u = usage.counters;
    c.Print(
        "[%s] CH = 0x%x   Projector Usage Get dh %d dl %d sh %d sl %d, fl %d, pa %d, pb %d, sd %d, cd {%d %d %d %d} "
        "%s\n",
        c.Name(), command.ChannelWord(), u.highB, u.lowB, u.highA, u.lowA, u.c, u.d, u.e, u.idle, usage.pauses[0],
        usage.pauses[1], usage.pauses[2], usage.pauses[3], ResultText(result));
    return result;
  }

  static int ForceOff(Controller&, CmdContext& command) {
    return command.info.capture->ProjectorForceOff(command.info.channel);
  }
  static int AllowOn(Controller&, CmdContext& command) {
    return command.info.capture->ProjectorAllowOn(command.info.channel);
  }
  static int WatchdogSet(Controller&, CmdContext& command) {
    return command.info.capture->ProjectorWDTSet(command.info.channel, command.Value<std::uint32_t>());
  }
  static int PageChange(Controller&, CmdContext& command) {
    return command.info.capture->ProjectorChangeOTPPage(command.info.channel, command.Value<std::uint32_t>());
  }
  static int TestModeEnable(Controller&, CmdContext& command) {
    return command.info.capture->ProjectorEnableTestMode(command.info.channel, command.Value<std::uint8_t>() != 0);
  }
  static int ProxOff(Controller&, CmdContext& command) {
    command.info.capture->SpecialFn(kProxOffFunction, command.Value<std::uint32_t>() ? kProxOffKey : 0, 0, 0);
    return 0;
  }
};

CmdResult CDSControllerTq8::ProjectorCommands(CmdContext& command) {
  using H = ProjectorHandlers;
  static constexpr CmdRow<CDSControllerTq8> kCommands[] = {
      {CISP_CMD_CH_LED_PARAMETERS_SET, kPayloadOf<LEDParameters>, H::LEDParametersSet},
      {CISP_CMD_CH_PROJECTOR_PARAMS_SET, kPayloadOf<ModeParameters>, H::ParametersSet},
      {CISP_CMD_CH_PROJECTOR_LUT_ENTRY_PARAM_SET, kPayloadOf<EntryParameters>, H::EntrySet},
      {CISP_CMD_CH_PROJECTOR_LUT_ENTRY_ATTR_SET, kPayloadOf<EntryAttribute>, H::AttributeSet},
      {CISP_CMD_CH_PROJECTOR_PATTERN_SET_DEPRECATED, kPayloadOf<SlotValues<kDeprecatedSlots>>,
       H::PatternSet<kDeprecatedSlots>},
      {CISP_CMD_CH_PROJECTOR_PATTERN_SET, kPayloadOf<SlotValues<kSequenceSlots>>, H::PatternSet<kSequenceSlots>},
      {CISP_CMD_CH_PROJECTOR_SEQUENCE_SET_DEPRECATED, kPayloadOf<Sequence<kDeprecatedSlots>>,
       H::SequenceSet<kDeprecatedSlots>},
      {CISP_CMD_CH_PROJECTOR_SEQUENCE_SET, kPayloadOf<Sequence<kSequenceSlots>>, H::SequenceSet<kSequenceSlots>},
      {CISP_CMD_CH_PROJECTOR_SPEC_GET, kPayloadOf<Specification>, H::SpecificationGet},
      {CISP_CMD_CH_PROJECTOR_REQUEST, kShortestRequest, H::Request},
      {CISP_CMD_CH_PROJECTOR_USAGE_GET, kPayloadOf<Usage>, H::UsageGet},
      {CISP_CMD_CH_PROJECTOR_FORCE_OFF, kNoPayload, H::ForceOff},
      {CISP_CMD_CH_PROJECTOR_ALLOW_ON, kNoPayload, H::AllowOn},
      {CISP_CMD_CH_PROJECTOR_WDT_SET, kPayloadOf<std::uint32_t>, H::WatchdogSet},
      {CISP_CMD_CH_PROJECTOR_CHANGE_OTP_PAGE, kPayloadOf<std::uint32_t>, H::PageChange},
      {CISP_CMD_CH_PROJECTOR_ENABLE_TEST_MODE, kPayloadOf<std::uint8_t>, H::TestModeEnable},
      {CISP_CMD_CH_PROX_OFF, kPayloadOf<std::uint32_t>, H::ProxOff},
  };
  return RunCommand(kCommands, *this, command);
}
