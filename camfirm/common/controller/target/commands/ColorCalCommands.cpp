// The colour calibration of a camera module, and the host's replacements for it.

#include <algorithm>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

// Reports a camera module's colour calibration to the host and keeps the ratios the host sends in
// its place. ColorCalCommands gives RunCommand a table that pairs each command with a record
// length and a handler. Module values are fetched through HwInfoGet on each request, while the
// ideal and override ratios live in the channel's whiteBalance state, where one command stores
// them and a later one reads them. An override, once set, hides the module's own ratios from
// AbsoluteGet until the host withdraws it.
struct sCIspCmdChColorCalDataSet {
  sCIspControllerCmdHdrCh header;
  std::uint16_t ratio[2];
};

struct sCIspCmdChColorCalDataGet {
  sCIspControllerCmdHdrCh header;
  std::uint32_t kind;  // 0: not calibrated
  std::uint16_t ratio[2];
};
static_assert(offsetof(sCIspCmdChColorCalDataGet, ratio) == 16);

// Low and high colour temperature, each R/G and B/G.
struct sCIspCmdChColorCal {
  sCIspControllerCmdHdrCh header;
  std::uint16_t ratio[4];
  std::uint8_t valid;
};
// Ends just before valid: 12 bytes of header and four 2-byte ratios make 20. IdealSet takes this
// shorter length because it never looks at the flag.
constexpr std::uint16_t kWithoutFlag = offsetof(sCIspCmdChColorCal, valid);
constexpr std::uint16_t kWithFlag = kWithoutFlag + 1;
static_assert(kWithoutFlag == 20);

// Starts from the host's own record, so the header goes back as it came and only the ratios and
// the flag change.
void Answer(CmdContext& command, const std::uint16_t (&ratio)[4], std::uint16_t valid) {
  auto record = command.Read<sCIspCmdChColorCal>();
  std::ranges::copy(ratio, record.ratio);
  record.valid = static_cast<std::uint8_t>(valid);
  command.Write(record);
}

}  // namespace

struct CDSControllerBase::ColorCalHandlers {
  using Controller = CDSControllerBase;

  // Nothing depends on the host's ratios.
  static int DataSet(Controller&, CmdContext&) { return 0; }

  static int DataGet(Controller&, CmdContext& command) {
    sCICHwInfo hardware;
    const int result = command.info.capture->HwInfoGet(command.info.channel, &hardware, false);
    // The first gain alone decides the kind: with gains {0, 300} the answer is kind 0 and ratios
    // {0, 0}.
    sCIspCmdChColorCalDataGet record = {command.Read<sCIspControllerCmdHdrCh>(), hardware.sensorGain[0] != 0, {}};
    if (record.kind != 0) std::ranges::copy(hardware.sensorGain, record.ratio);
    command.Write(record);
    return result;
  }

  static int IdealSet(Controller&, CmdContext& command) {
    const auto record = command.Read<sCIspCmdChColorCal>();
    std::ranges::copy(record.ratio, command.info.whiteBalance.ideal);
    command.info.whiteBalance.hasIdeal = true;
    return 0;
  }

  static int IdealGet(Controller&, CmdContext& command) {
    Answer(command, command.info.whiteBalance.ideal, command.info.whiteBalance.hasIdeal);
    return 0;
  }

  static int AbsoluteGet(Controller&, CmdContext& command) {
    sCICHwInfo hardware;
    const int result = command.info.capture->HwInfoGet(command.info.channel, &hardware, false);
    // A module of kind 0 is answered with zeros, whatever its ratio fields hold.
    const sModuleColorCal module = hardware.colorCal.kind != 0 ? hardware.colorCal : sModuleColorCal{};
    if (command.info.whiteBalance.overridden)
      Answer(command, command.info.whiteBalance.overrides, true);
    else
      Answer(command, module.ratio, module.kind);
    return result;
  }

  static int AbsoluteOverride(Controller&, CmdContext& command) {
    const auto record = command.Read<sCIspCmdChColorCal>();
    std::ranges::copy(record.ratio, command.info.whiteBalance.overrides);
    // A record with valid 0 withdraws the override. Its ratios are stored all the same, but
    // AbsoluteGet then goes back to the module's.
    command.info.whiteBalance.overridden = record.valid != 0;
    return 0;
  }
};

CmdResult CDSControllerBase::ColorCalCommands(CmdContext& command) {
  using H = ColorCalHandlers;
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_COLOR_CAL_DATA_SET, sizeof(sCIspCmdChColorCalDataSet), H::DataSet},
      {CISP_CMD_CH_COLOR_CAL_DATA_GET, sizeof(sCIspCmdChColorCalDataGet), H::DataGet},
      {CISP_CMD_CH_COLOR_CAL_IDEAL_SET, kWithoutFlag, H::IdealSet},
      {CISP_CMD_CH_COLOR_CAL_IDEAL_GET, kWithFlag, H::IdealGet},
      {CISP_CMD_CH_COLOR_CAL_ABS_GET, kWithFlag, H::AbsoluteGet},
      {CISP_CMD_CH_COLOR_CAL_ABS_OVERRIDE, kWithFlag, H::AbsoluteOverride},
  };
  return RunCommand(kCommands, *this, command);
}
