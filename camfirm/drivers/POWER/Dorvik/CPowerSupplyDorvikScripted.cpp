// Finds out how the board feeds the wide camera, and has the steps that all boards with scripts share.

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/Platform.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/GPIO/CGPIODriverDorvik.h"
#include "camfirm/drivers/GPIO/DorvikChip.h"
#include "camfirm/drivers/POWER/Dorvik/CPowerSupplyDorvikVariants.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace dorvik;
using namespace power;

namespace {

constexpr std::uint16_t kStraps = 0x09C3;
constexpr std::uint8_t kStrapSharedSupply = 0x08;
constexpr std::uint16_t kWideAvddVoltage = 0x2900;
constexpr std::uint16_t kProjectorSwitch = Switch(5);

constexpr std::uint64_t kBootArgBoard = 0;
constexpr std::uint64_t kBootArgRevision = 12;
constexpr std::uint64_t kBootArgForcedMode = 13;

// The tele camera gets no time code on these boards.
constexpr std::uint32_t kTimedOnTheseBoards = kTimed & ~kTele;
constexpr std::uint32_t kOnSettlingMs = 5;
constexpr std::uint32_t kOffSettlingMs = 1;

}  // namespace

// Reduced to two bits, a forced value of 1 or 2 decides alone: 6 becomes 2, while 0 and 3 leave
// the choice to detection. That picks the switch if bit 31 of the board argument is set, if the
// revision equals its bit 30, or if the strap is set. With board 0, revision 0 gives
// WIDE_ON_SWITCH, and revision 3 without the strap gives WIDE_ON_REGULATOR. Detection never yields
// SEPARATE_SUPPLIES.
CPowerSupplyDorvikScripted::eMode CPowerSupplyDorvikScripted::ModeOf(bool strap, std::uint32_t forced,
                                                                     std::uint32_t revision, std::uint32_t board) {
  if (forced &= 3; forced == WIDE_ON_SWITCH || forced == SEPARATE_SUPPLIES) return static_cast<eMode>(forced);
  const bool onSwitch = board >> 31 || revision == (board >> 30 & 1) || strap;
  return onSwitch ? WIDE_ON_SWITCH : WIDE_ON_REGULATOR;
}

// mode_ has no value until the last line of the body, so nothing that depends on it may run
// earlier. The init script is only stored here, and CmdInit sends it.
CPowerSupplyDorvikScripted::CPowerSupplyDorvikScripted(const char* name, CObject* parent, CSMBusController* bus,
                                                       const char* format, Script init)
    : CPowerSupplyDorvik(name, parent, bus), init_(init) {
  const bool strap = ReadOneByte(kStraps) & kStrapSharedSupply;
  const std::uint32_t forced = BootArgOrZero(kBootArgForcedMode);
  const std::uint32_t revision = BootArgOrZero(kBootArgRevision);
  const std::uint32_t board = BootArgOrZero(kBootArgBoard);
  CLogger::Print(format, strap, forced, revision, board);
  mode_ = ModeOf(strap, forced, revision, board);
}

// The board's script follows the common initialisation, so its values are the ones that stay. With
// reset, the front cameras are switched on through the derived class's override, which needs a
// fully built object.
void CPowerSupplyDorvikScripted::CmdInit(bool reset) {
  CPowerSupplyDorvik::CmdInit(reset);
  sendScript(init_);
  ISP_delay(0, 1);
  if (reset) CmdTurnOnDevicePower(kFront);
}

std::uint64_t CPowerSupplyDorvikScripted::SpecialFn(std::uint64_t code, std::uint64_t, std::uint64_t, std::uint64_t) {
  constexpr std::uint32_t kCorvelChannels[] = {10, 30, 31};
  constexpr std::uint32_t kCorvelDvddLine = 2;
  if (code != kPrintAdc) return 0;
  CLogger::Print("%s CORVEL AVDD:\n", Name());
  expander_->ChannelsPrint(kCorvelChannels);
  const auto dvddEnabled = expander_->GpioRead(kCorvelDvddLine);
  // The infrared camera runs on the clock of FCAM on these boards, so that is the line to print.
  const std::uint32_t shutdown = ShutdownLineGet(CORVEL), clock = ClockLineGet(FCAM);
  CLogger::Print("   DVDD_EN=%d CORVEL_SHUTDOWN=%x CORVEL_CLK=%x\n", dvddEnabled, shutdown, clock);
  return 0;
}

// With separate supplies the illuminator has the regulator that the wide camera no longer needs.
void CPowerSupplyDorvikScripted::ProjectorOn() {
  // The voltage is set before the regulator is enabled. The projector's bit is not recorded here;
  // callers leave that to SwitchedOn.
  if (mode_ == SEPARATE_SUPPLIES)
    sendScript({Write(kWideAvddVoltage, 0xD2), Write(kWideAvdd, 1)});
  else
    sendScript({Write(kSharedSvdd, 1)});
  sendScript({Wait(1), Write(kProjectorSwitch, kSwitchOn), ClockOn(FCAM)});
}

void CPowerSupplyDorvikScripted::SwitchedOn(std::uint32_t bits, bool settle) {
  cameraPowerBitEnable |= bits & kAll;
  // The time code below is read after this wait, so it marks settled supplies and not the start of
  // the sequence.
  if (settle && bits != kFlash) ISP_delay(0, kOnSettlingMs);
  TimeCodesSet(bits & kTimedOnTheseBoards, IspTimeCodeGet());
  TracePoint(KTRACE_EVENT_DORVIK_POWERON_DONE);
}

// Leaves cameraPowerBitEnable alone: the callers clear the bits of what they have switched off.
void CPowerSupplyDorvikScripted::SwitchedOff(std::uint32_t bits) {
  ISP_delay(0, kOffSettlingMs);
  TimeCodesSet(bits & kTimedOnTheseBoards, kNeverOn);
}
