// The power sequences for boards with a wide and a tele camera. The two share the supplies of the flash and of the
// focus actuators.

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/GPIO/DorvikChip.h"
#include "camfirm/drivers/POWER/Dorvik/CPowerSupplyDorvikVariants.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace dorvik;
using namespace power;

namespace {

constexpr char kLogSource[] = "drivers/POWER/Dorvik/CPowerSupplyDorvikBrenk";

constexpr std::uint16_t kWideSwitch = Switch(1);
constexpr std::uint16_t kCorvelDvddSwitch = Switch(2);
constexpr std::uint16_t kFcamDvddVoltage = 0x2500;

// The base class keeps only a span over this array, so it must have static storage.
constexpr sConfigScript kInit[] = {Write(kFcamDvddVoltage, 0x6A), Write(kWideAvdd, 0)};
constexpr sConfigScript kFlashOn = Write(Switch(0), kSwitchOn);
constexpr sConfigScript kFlashOff = Write(Switch(0), kSwitchOff);
constexpr sConfigScript kRearOn[] = {Write(kVcmSupply, 1), Write(kSharedSvdd, 1), Wait(1), kFlashOn};

// The supplies come first, then the clock, and the shutdown line is released last, with a wait
// before each of the last two steps. The off scripts go the other way: shutdown, wait, clock,
// supplies. A new step must keep to both orders.
constexpr sConfigScript kWideOnRegulator[] = {
    Write(kWideAdc, 1), Write(kWideDvdd, 1), Write(kWideAvdd, 1), Wait(1), ClockOn(WIDE), Wait(1), Release(WIDE)};
constexpr sConfigScript kWideOnSwitch[] = {
    Write(kWideAdc, 1), Write(kWideDvdd, 1), Write(kWideSwitch, kSwitchOn), Wait(1), ClockOn(WIDE), Wait(1),
    Release(WIDE)};
constexpr sConfigScript kWideOffRegulator[] = {Shutdown(WIDE),      Wait(1), ClockOff(WIDE), Write(kWideAdc, 0),
                                               Write(kWideAvdd, 0), Wait(1)};
constexpr sConfigScript kWideOffSwitch[] = {
    Shutdown(WIDE), Wait(1), ClockOff(WIDE), Write(kWideAdc, 0), Write(kWideDvdd, 0), Write(kWideSwitch, 0), Wait(1)};

constexpr sConfigScript kTeleOn[] = {
    Write(kTeleAdc, 1), Write(kTeleDvdd, 1), Write(kTeleAvdd, 1), Wait(1), ClockOn(TELE), Wait(1), Release(TELE)};
// Used when the wide camera is on the regulator. kTeleDvdd is not written, so the core supply
// stays up after the camera is off; kWideOffRegulator treats kWideDvdd the same way.
constexpr sConfigScript kTeleOffKeepingCore[] = {Shutdown(TELE),      Wait(1), ClockOff(TELE), Write(kTeleAdc, 0),
                                                 Write(kTeleAvdd, 0), Wait(1)};
constexpr sConfigScript kTeleOff[] = {
    Shutdown(TELE), Wait(1), ClockOff(TELE), Write(kTeleAdc, 0), Write(kTeleDvdd, 0), Write(kTeleAvdd, 0), Wait(1)};

// The front camera, the infrared camera and the projector share one clock.
constexpr sConfigScript kFcamOn[] = {Write(kFcamDvdd, 1), Write(kFcamAvdd, 1), ClockOn(FCAM), Wait(1), Release(FCAM)};
// The clock is not stopped here, since the infrared camera or the projector may still need it.
constexpr sConfigScript kFcamOff[] = {Shutdown(FCAM), Wait(1), Write(kFcamDvdd, 0), Write(kFcamAvdd, 0), Wait(1)};
// The clock comes before the supplies here, and may already be running for the front camera or the
// projector.
constexpr sConfigScript kCorvelOn[] = {
    ClockOn(FCAM), Write(kCorvelDvddSwitch, kSwitchOn), Write(kCorvelAvdd, kSwitchOn), Wait(1), Release(CORVEL),
    Wait(1)};
constexpr sConfigScript kCorvelOff[] = {Shutdown(CORVEL), Write(kCorvelDvddSwitch, 0), Write(kCorvelAvdd, 0)};

// The sense register must be one that the on script sets and the off script clears, because
// CameraOn uses it to find a camera that has power without the driver having recorded it. For the
// wide camera that is kWideAvdd or kWideSwitch, depending on its feed.
struct Camera {
  std::uint16_t sense;  // reads non-zero while the camera has power
  std::span<const sConfigScript> on;
  std::span<const sConfigScript> off;
};
// Both tables are indexed by eCamera, so their rows must stay in the order wide, tele, front,
// infrared.
constexpr Camera kWithWideOnRegulator[] = {{kWideAvdd, kWideOnRegulator, kWideOffRegulator},
                                           {kTeleAvdd, kTeleOn, kTeleOffKeepingCore},
                                           {kFcamAvdd, kFcamOn, kFcamOff},
                                           {kCorvelAvdd, kCorvelOn, kCorvelOff}};
constexpr Camera kWithWideOnSwitch[] = {{kWideSwitch, kWideOnSwitch, kWideOffSwitch},
                                        {kTeleAvdd, kTeleOn, kTeleOff},
                                        {kFcamAvdd, kFcamOn, kFcamOff},
                                        {kCorvelAvdd, kCorvelOn, kCorvelOff}};

// SEPARATE_SUPPLIES takes the same table as WIDE_ON_SWITCH.
const Camera& CameraOf(eCamera camera, CPowerSupplyDorvikScripted::eMode mode) {
  return (mode == CPowerSupplyDorvikScripted::WIDE_ON_REGULATOR ? kWithWideOnRegulator : kWithWideOnSwitch)[camera];
}

}  // namespace

// The base constructor has already chosen mode_ when the body runs. The format needs four
// conversions, in the order strap, forced mode, revision, board.
CPowerSupplyDorvikBrenk::CPowerSupplyDorvikBrenk(const char* name, CObject* parent, CSMBusController* bus)
    : CPowerSupplyDorvikScripted(name, parent, bus, "Parvo: %x %x %x %x\n", kInit) {
  if (mode_ != SEPARATE_SUPPLIES && LogsWarnings()) FFW_WARNING("Brenk: shared 3V3 between Zemra & Wide\n");
}

int CPowerSupplyDorvikBrenk::MiscOutputSet(ePowerOutputSrc source, float value, int mode, std::uint64_t selector) {
  if (source != POWER_OUTPUT_ADC_SUPPLY) return CPowerSupplyDorvik::MiscOutputSet(source, value, mode, selector);
  // The selector decides both the register and the raised code: zero means the wide camera and
  // 0x89, anything else the tele camera and 0x9D. With a mode of zero either one goes back to
  // kAdcVoltageNormal.
  const std::uint8_t raised = selector ? 0x9D : 0x89;
  ScriptWrite(selector ? kTeleAdcVoltage : kWideAdcVoltage, mode ? raised : kAdcVoltageNormal);
  return 1;
}

// The infrared camera is never cycled, and is logged only when it is really switched.
void CPowerSupplyDorvikBrenk::CameraOn(eCamera camera, std::uint32_t bits) {
  const Camera& scripts = CameraOf(camera, mode_);
  const bool powered = ReadOneByte(scripts.sense) != 0;
  // A camera counts as running only if the chip and the driver's record agree. Power without a
  // record leaves its state unknown, so it is switched off before it is switched on. A record
  // without power just gets the on script.
  const bool running = powered && IsOn(1u << camera);
  if (powered && !running && camera != CORVEL) {
    CyclingLog(camera, bits);
    sendScript(scripts.off);
  }
  if (!running) sendScript(scripts.on);
  if (!running || camera != CORVEL) LineLog(kEnabled[camera], camera);
}

int CPowerSupplyDorvikBrenk::CmdTurnOnDevicePower(std::uint32_t bits) {
  if (bits == kCommon) return 1;
  TracePoint(KTRACE_EVENT_DORVIK_POWERON_START);
  // Taken before kFlash is added below, so that SwitchedOn waits only if the request changes the
  // record. Asking for the wide camera with nothing on changes it and waits; asking again leaves
  // it equal and does not.
  const std::uint32_t before = cameraPowerBitEnable;
  if (bits & kRear) {
    sendScript(kRearOn);
    // Recorded at once because kRearOn has just switched the flash on; the test for kFlash further
    // down then does not send it a second time. The other bits are recorded only by SwitchedOn, so
    // CameraOn still sees the earlier state.
    cameraPowerBitEnable |= kFlash;
  }
  for (const eCamera camera : {WIDE, TELE, FCAM, CORVEL})
    if (bits >> camera & 1) CameraOn(camera, bits);
  if ((bits & kProjector) && !IsOn(kProjector)) ProjectorOn();
  if ((bits & kFlash) && !IsOn(kFlash)) sendScript({kFlashOn});
  SwitchedOn(bits, (cameraPowerBitEnable | (bits & kAll)) != before);
  return 1;
}

void CPowerSupplyDorvikBrenk::CameraOff(eCamera camera) {
  sendScript(CameraOf(camera, mode_).off);
  // The front camera runs on the same clock. When one request switches off both, the front camera
  // comes first in the loop and its bit is already cleared here, so the clock stops.
  if (camera == CORVEL && !IsOn(kFcam)) sendScript({ClockOff(FCAM)});
  LineLog(kDisabled[camera], camera);
  if (camera == WIDE || camera == TELE) BlockLog();
  cameraPowerBitEnable &= ~(1u << camera);
}

int CPowerSupplyDorvikBrenk::CmdTurnOffDevicePower(std::uint32_t bits) {
  if (bits == kCommon) return 1;
  CLogger::Print("Brenk %s Start: TS: %f bitfield: 0x%x\n", __func__, IspSecondsGet(), bits);
  // While a strobe is using the flash, its supply stays on and stays recorded as on.
  const auto flashOff = [this] {
    if (IsStrobeInUse(kFlash)) return;
    sendScript({kFlashOff});
    cameraPowerBitEnable &= ~kFlash;
  };
  // With the rear cameras on, the flash is left to the test after the loop. A request for both of
  // them and the flash skips this line, clears their bits in CameraOff and switches the flash off
  // below.
  if ((bits & kFlash) && !IsOn(kRear)) flashOff();
  for (const eCamera camera : {WIDE, TELE, FCAM, CORVEL})
    if (bits >> camera & 1) CameraOff(camera);
  // Tested after the loop has cleared the bits: what remains on, not what was asked for, decides
  // whether the shared supplies go.
  if ((bits & kRear) && !IsOn(kRear)) {
    flashOff();
    sendScript({Write(kVcmSupply, 0)});
  }
  // The projector counts here too, because ProjectorOn raises this supply in the modes where it is
  // shared.
  if (!IsOn(kRear | kProjector)) ScriptWrite(kSharedSvdd, 0);
  SwitchedOff(bits);
  return 1;
}
