// The power sequences for the board without a tele camera, whose clock and core supply serve the front and the infrared
// camera there.

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/GPIO/DorvikChip.h"
#include "camfirm/drivers/POWER/Dorvik/CPowerSupplyDorvikVariants.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace dorvik;
using namespace power;

namespace {

constexpr char kLogSource[] = "drivers/POWER/Dorvik/CPowerSupplyDorvikHemko";

constexpr std::uint16_t kWideSwitch = Switch(1);
constexpr std::uint16_t kCorvelDvdd = kTeleDvdd;
constexpr std::uint16_t kFcamAvddVoltage = 0x2100;
constexpr std::uint16_t kFcamDvddVoltage = 0x2500;
constexpr std::uint16_t kCorvelDvddVoltage = 0x2700;
constexpr std::uint16_t kCorvelAvddVoltage = 0x2800;

// The voltages are set once here, so that most on scripts need only enable their supplies. The
// supplies that are written with 0 start switched off.
constexpr sConfigScript kInit[] = {Write(kFcamAvddVoltage, 0xA9),
                                   Write(kFcamDvddVoltage, 0x6A),
                                   Write(kTeleAvdd, 0),
                                   Write(kCorvelDvddVoltage, 0x6C),
                                   Write(kCorvelAvddVoltage, 0xA5),
                                   Write(kWideAvdd, 0),
                                   Write(kTeleAdc, 0),
                                   Write(kAuxSupply, 0)};
constexpr sConfigScript kFlashOn = Write(Switch(0), kSwitchOn);
constexpr sConfigScript kFlashOff = Write(Switch(0), kSwitchOff);

// The supply of the focus actuators and the shared one are part of the wide camera's own scripts,
// as this board has no second rear camera that could need them.
constexpr sConfigScript kWideOnRegulator[] = {Write(kVcmSupply, 1), Write(kSharedSvdd, 1),
                                              Write(kWideAdc, 1),   Write(kWideDvdd, 1),
                                              Write(kWideAvdd, 1),  Wait(1),
                                              ClockOn(WIDE),        Wait(1),
                                              Release(WIDE)};
// The same steps as for the regulator, with switch 1 in place of kWideAvdd.
constexpr sConfigScript kWideOnSwitch[] = {Write(kVcmSupply, 1),
                                           Write(kSharedSvdd, 1),
                                           Write(kWideAdc, 1),
                                           Write(kWideDvdd, 1),
                                           Write(kWideSwitch, kSwitchOn),
                                           Wait(1),
                                           ClockOn(WIDE),
                                           Wait(1),
                                           Release(WIDE)};
// The flash goes off with the camera, so a caller that still wants it must send kFlashOn
// afterwards. kSharedSvdd is left on, because in this mode ProjectorOn relies on it too.
constexpr sConfigScript kWideOffRegulator[] = {Shutdown(WIDE),
                                               Wait(1),
                                               ClockOff(WIDE),
                                               Write(kWideAdc, 0),
                                               Write(kWideDvdd, 0),
                                               Write(kWideAvdd, 0),
                                               kFlashOff,
                                               Write(kVcmSupply, 0),
                                               Wait(1)};
constexpr sConfigScript kWideOffSwitch[] = {Shutdown(WIDE),
                                            Wait(1),
                                            ClockOff(WIDE),
                                            Write(kWideAdc, 0),
                                            Write(kWideDvdd, 0),
                                            Write(kWideSwitch, 0),
                                            kFlashOff,
                                            Write(kVcmSupply, 0),
                                            Wait(1)};
// The only one of the three that clears kSharedSvdd: with separate supplies ProjectorOn uses
// kWideAvdd instead, so the illuminator does not depend on the shared one.
constexpr sConfigScript kWideOffSeparate[] = {
    Shutdown(WIDE),        Wait(1),   ClockOff(WIDE),       Write(kWideAdc, 0),    Write(kWideDvdd, 0),
    Write(kWideSwitch, 0), kFlashOff, Write(kVcmSupply, 0), Write(kSharedSvdd, 0), Wait(1)};

// By mode.
constexpr std::span<const sConfigScript> kWideOn[] = {kWideOnRegulator, kWideOnSwitch, kWideOnSwitch};
// This table and kWideOn are indexed directly by mode_, so their entries must follow the values of
// eMode from 0 to 2. The two modes with the switch differ only in how they switch off.
constexpr std::span<const sConfigScript> kWideOff[] = {kWideOffRegulator, kWideOffSwitch, kWideOffSeparate};

// The front camera runs on the second clock, and the infrared camera on the third.
constexpr sConfigScript kFcamOn[] = {Write(kFcamDvdd, 1), Write(kFcamAvdd, 1), Wait(1), ClockOn(TELE), Release(FCAM)};
// The clock can stop with the camera, as no other script of this board uses the second one.
constexpr sConfigScript kFcamOff[] = {Shutdown(FCAM),      Wait(1), ClockOff(TELE), Write(kFcamDvdd, 0),
                                      Write(kFcamAvdd, 0), Wait(1)};
// The voltage is written again before the supply is enabled, with the same value as in kInit.
constexpr sConfigScript kCorvelOn[] = {Write(kCorvelAvddVoltage, 0xA5),
                                       ClockOn(FCAM),
                                       Write(kCorvelDvdd, kSwitchOn),
                                       Write(kCorvelAvdd, kSwitchOn),
                                       Wait(1),
                                       Release(CORVEL),
                                       Wait(1)};
constexpr sConfigScript kCorvelOff[] = {Shutdown(CORVEL), ClockOff(FCAM), Write(kCorvelDvdd, 0), Write(kCorvelAvdd, 0)};

}  // namespace

CPowerSupplyDorvikHemko::CPowerSupplyDorvikHemko(const char* name, CObject* parent, CSMBusController* bus)
    : CPowerSupplyDorvikScripted(name, parent, bus, "Hemko: %x %x %x %x\n", kInit) {
  if (mode_ != SEPARATE_SUPPLIES && LogsWarnings()) FFW_WARNING("Hemko: shared 3V3 between Zemra & Wide\n");
}

int CPowerSupplyDorvikHemko::MiscOutputSet(ePowerOutputSrc source, float value, int mode, std::uint64_t selector) {
  if (source != POWER_OUTPUT_ADC_SUPPLY) return CPowerSupplyDorvik::MiscOutputSet(source, value, mode, selector);
  // The selector is ignored, as only the wide camera's ADC supply is there to be set. Any non-zero
  // mode raises it.
  ScriptWrite(kWideAdcVoltage, mode ? 0x89 : kAdcVoltageNormal);
  return 1;
}

// The scripts of the requested devices are sent even if these are already on; IsOn decides only
// whether an off script comes first. Apart from kFlash, the new bits are recorded by SwitchedOn at
// the end, so the tests see the state before the request.
int CPowerSupplyDorvikHemko::CmdTurnOnDevicePower(std::uint32_t bits) {
  // A request for kCommon alone succeeds without touching the chip.
  if (bits == kCommon) return 1;
  TracePoint(KTRACE_EVENT_DORVIK_POWERON_START);
  if (bits & kWide) {
    sendScript({kFlashOn});
    cameraPowerBitEnable |= kFlash;
    // The supply reads as on although the driver has not recorded the camera, so its state is
    // unknown and it is taken through the off script first. The order is then flash on, camera and
    // flash off, flash on, camera on.
    if (!IsOn(kWide) && ReadOneByte(kWideAvdd)) {
      CyclingLog(WIDE, bits);
      sendScript(kWideOff[mode_]);
      sendScript({kFlashOn});  // the cycle has switched it off again
    }
    sendScript(kWideOn[mode_]);
    LineLog(kEnabled[WIDE], WIDE);
  }
  if (bits & kFcam) {
    // The same check for the front camera. If it is already recorded as on, it is not cycled and
    // just gets its on script again.
    if (!IsOn(kFcam) && ReadOneByte(kFcamAvdd)) {
      CyclingLog(FCAM, bits);
      sendScript(kFcamOff);
    }
    sendScript(kFcamOn);
    LineLog(kEnabled[FCAM], FCAM);
  }
  // The infrared camera has no such check: its on script is sent as it is, whatever state the
  // supply is in.
  if (bits & kCorvel) {
    sendScript(kCorvelOn);
    LineLog(kEnabled[CORVEL], CORVEL);
  }
  if (bits & kProjector) ProjectorOn();
  if (bits & kFlash) sendScript({kFlashOn});
  // With settle always true, the wait is left out only for a request for the flash alone.
  SwitchedOn(bits, true);
  return 1;
}

int CPowerSupplyDorvikHemko::CmdTurnOffDevicePower(std::uint32_t bits) {
  if (bits == kCommon) return 1;
  CLogger::Print("Hemko %s Start: TS: %f bitfield: 0x%x\n", __func__, IspSecondsGet(), bits);
  // This serves a request without the wide camera; with it, the camera's off script writes the
  // same value again.
  if (bits & kFlash) sendScript({kFlashOff});
  if (bits & kWide) {
    sendScript(kWideOff[mode_]);
    LineLog(kDisabled[WIDE], WIDE);
    BlockLog();
    // The off script has switched the flash off even if the request did not name it, so the record
    // has to follow.
    cameraPowerBitEnable &= ~kFlash;
  }
  if (bits & kFcam) {
    sendScript(kFcamOff);
    LineLog(kDisabled[FCAM], FCAM);
  }
  if (bits & kCorvel) {
    LineLog(kDisabled[CORVEL], CORVEL);
    sendScript(kCorvelOff);
  }
  // If the bit of a camera stayed set, the next CmdTurnOnDevicePower would take the camera as
  // known to be on and skip the check for leftover power.
  cameraPowerBitEnable &= ~(bits & (kWide | kFront | kFlash));
  SwitchedOff(bits);
  return 1;
}
