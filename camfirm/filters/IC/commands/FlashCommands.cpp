// Commands to the flash, the torch and the indicator LED.

#include <utility>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CModulePower.h"
#include "camfirm/filters/IC/IcCommand.h"

namespace {

// Serves the host's commands to the LEDs through a table that pairs each command with a short
// handler, most of which write their answer back into the command. Where Lamps() gives a driver,
// settings and torch commands go through lamps_; otherwise a torch command falls back to the
// strobe driver of this filter. A flash is not fired here: its parameters are stored in flash_ and
// an event is posted to the flash state machine. Lighting and putting out the torch also switch
// the supply rails and stamp the times reported to the host.
constexpr std::uint32_t kFullLoad = 0x10000;

// The drivers of these types take the colour temperature as it is reported to the host.
constexpr eFlashLEDType kTorchTypesWithReportedCct[] = {LED_TYPE_GPIO, eFlashLEDType{9}};

}  // namespace

std::span<const IcCommand> CImageCaptureTq6::FlashCommands() {
  using ic::Ignored, ic::Immediate;
  using Ic = CImageCaptureTq6;
  using Strobe = CStrobeDriver;
  static constexpr IcCommand kTable[] = {
      Immediate([](Ic& ic, ICCmd::DoFlash& c) { c.result = ic.CmdDoFlash(c.params); }),
      Immediate([](Ic& ic, const ICCmd::FlashCancel&) { ic.FlashPost(eFlashEvent::Cancel); }),
      Immediate([](Ic& ic, ICCmd::FlashRunsGet& c) { c.value = ic.IsFlashing(); }),
      Immediate([](Ic& ic, ICCmd::LampsFreeGet& c) { c.value = !ic.Lamps() || !ic.lamps_->AreFlashing(); }),
      Immediate([](Ic& ic, ICCmd::LEDTorchSet& c) { c.result = ic.CmdTorchSet(c.level); }),
      Immediate([](Ic& ic, ICCmd::LEDTurnOff& c) { c.result = ic.CmdTorchOff(); }),
      Immediate([](Ic& ic, ICCmd::LEDTorchManualSet& c) { c.result = ic.CmdLedLight(eTorch::Manual, c.level); }),
      Immediate([](Ic& ic, ICCmd::LEDTorchColorModeSet& c) {
        c.result = ic.LampConfigure([&](Strobe& led) {
          led.SetColorMode(c.mode, c.value);
          ic.lamps_->TorchRenew();  // It knows a torch's level, but not those of single lamps.
        });
      }),
      Immediate([](Ic& ic, ICCmd::LEDTorchCurrentsGet& c) {
        // Both currents read 0 when there is no strobe driver.
        c = {};
        if (ic.devices_.strobe) ic.devices_.strobe->LEDTorchCurrentsGet(&c.first, &c.second);
      }),
      Immediate([](Ic& ic, ICCmd::LEDFlashlightSelectSet& c) {
        if (!ic.Led()) ic.LampSupplyTurnOn();
        c.result = ic.CmdLedLight(eTorch::SingleLamps, c.levels);
      }),
      Immediate([](Ic& ic, ICCmd::LEDIndicatorSet& c) {
        // The supply is switched inside the setting, so a refused command, during a flash for
        // example, leaves the rails alone.
        c.result = ic.LampConfigure([&](Strobe& led) {
          ic.LampSupplyTurnOn();
          led.LEDIndicatorContrl(c.red, c.green, c.blue);
        });
      }),
      Immediate([](Ic& ic, ICCmd::StrobeNTCStatusGet& c) {
        // The object has a name so that it lives until the handler returns, past the reading on
        // the next line.
        const CModulePower power(ic.channel_, {RAIL_STROBE});
        c.value = ic.devices_.strobe ? ic.devices_.strobe->StrobeNTCStatusGet() : 0;
      }),
      Immediate([](Ic& ic, const ICCmd::StrobeNTCStatusGetEnable& c) { ic.hostMeta_.reportsStrobeStatus = c.value; }),

      // Limits of the currents.
      Immediate([](Ic& ic, ICCmd::LEDPreFlashCurrentSet& c) {
        c.result = ic.LampsLimit([&](Strobe& led) { led.LEDPreFlashCurrentLimitSet(c.percent, c.value); });
      }),
      Immediate([](Ic& ic, ICCmd::LEDMainFlashCurrentSet& c) {
        c.result = ic.LampsLimit([&](Strobe& led) { led.LEDMainFlashCurrentLimitSet(c.percent, c.value); });
      }),
      Immediate([](Ic& ic, ICCmd::LEDTorchCurrentSet& c) {
        c.result = ic.LampsLimit([&](Strobe& led) { led.LEDTorchCurrentLimitSet(c.percent, c.value); });
      }),
      Immediate([](Ic& ic, ICCmd::LEDFlashlightCurrentSet& c) {
        c.result = ic.LampsLimit([&](Strobe& led) { led.LEDFlashlightCurrentLimitSet(c.percent, c.value); });
      }),
      Immediate([](Ic& ic, ICCmd::LEDTotalStrobeOverrideSet& c) {
        // Unlike the four limits above, this goes through LampConfigure and is refused while the
        // lamps are flashing.
        c.result = ic.LampConfigure([&](Strobe& led) { led.LEDTotalStrobeOverrideSet(c.first, c.second); });
      }),

      // Calibration.
      Immediate([](Strobe& s, const ICCmd::LEDParmsSet& c) { s.SetLEDType(eFlashLEDType{c.ledType}, c.option); }),
      Immediate([](Ic& ic, ICCmd::LEDColorConfigParamsSet& c) {
        c.result =
            ic.LampConfigure([&](Strobe& led) { led.LEDColorParamsConfig(c.minCCT, c.maxCCT, c.entries, c.table); });
      }),
      Immediate([](Ic& ic, ICCmd::LEDLumaConfigParamsSet& c) {
        c.result = ic.LampConfigure([&](Strobe& led) { led.LEDLumaParamsConfig(c.maxLuma, c.entries, c.table); });
      }),
      Immediate([](Strobe& s, const ICCmd::LEDPerModuleCalibDataSet& c) {
        s.SetLEDPerModuleCalibData(static_cast<const std::uint8_t*>(c.data), Saturate<std::uint32_t>(c.bytes));
      }),

      // No camera module has a status LED of its own.
      Ignored(ICCmd::StatusLEDBrightnessManSet::kCode),
      Ignored(ICCmd::StatusLEDBrightnessManGet::kCode),
      Ignored(ICCmd::StatusLEDDebugSet::kCode),
  };
  // The table is static, so the span stays valid after the return.
  return kTable;
}

// The setting is handed to lamps_->Limit instead of being called here, and a running flash does
// not refuse it at this level. Without lamps the result is 0, the same as success.
template <typename Setting>
int CImageCaptureTq6::LampsLimit(Setting setting) {
  return Lamps() ? lamps_->Limit(setting) : 0;
}

// A flash that has been measured needs the LEDs as they were.
template <typename Setting>
int CImageCaptureTq6::LampConfigure(Setting setting) {
  CStrobeDriver* led = Lamps();
  // This test also guards lamps_, which is used on the next line. A module without lamps has
  // nothing to set, and that counts as success.
  if (!led) return 0;
  // The setting has not run at this point, so a refusal changes nothing and the host can send the
  // command again after the flash.
  if (lamps_->AreFlashing()) return kFailed;
  setting(*led);
  return 0;
}

int CImageCaptureTq6::CmdDoFlash(const sCICFlashParam& params) {
  // Either kind of flash blocks a new one: the filter's own, or one that the lamps are running.
  // Nothing has been stored yet, so the request under way keeps its parameters.
  if (IsFlashing() || (Lamps() && lamps_->AreFlashing())) return kFailed;
  // The torch uses the same LEDs, and exposure would take its light for the scene's.
  flash_.torchFrames = Lamps() && lamps_->IsTorchLit() ? IcFlashState::kTorchFramesMax : 0;
  // Stored before the event is posted below, so that whoever handles the event finds this request
  // and not the previous one.
  flash_.request = params;

  if (CStrobeDriver* strobe = devices_.strobe) {
    // It replaces a share that the host has set. The limit in milliamperes stays.
    const std::uint32_t load = params.strobeMaxLoad;
    // A share above 0x10000 is logged and dropped, but the flash still goes ahead with the limit
    // already in force.
    if (load > kFullLoad) {
      CLogger::Log("CIC_CMD_DO_FLASH: camStrobeMaxLoad > 0x10000\n");
    } else if (load != strobe->LEDMainFlashCurrentLimitGet()) {
      CLogger::Log("CIC_CMD_DO_FLASH: camStrobeMaxLoad : 0x%08x\n", load);
      // The driver takes the share in 256ths of the full load: 0x10000 becomes 0x100 and 0x8000,
      // one half, becomes 0x80. The low eight bits are lost.
      strobe->LEDMainFlashCurrentLimitSet(1, load >> 8);
    }
  }
  FlashPost(eFlashEvent::Request);
  // Zero says that the request was accepted and posted, not that the LEDs have fired.
  return 0;
}

int CImageCaptureTq6::CmdTorchSet(std::uint32_t level) {
  // With a projector the level is not used; the command just powers it on.
  if (!HasProjector()) return CmdLedLight(eTorch::Level, level);
  ProjectorPowerOn();
  return 0;
}

int CImageCaptureTq6::CmdLedLight(eTorch kind, std::uint32_t levels) {
  if (Lamps()) return lamps_->TorchLight(*this, kind, levels);
  // TorchLight uses the strobe driver without a null test, so it is reached only behind
  // HasTofEmitter(). With neither lamps nor emitter the command does nothing and returns 0.
  return HasTofEmitter() ? TorchLight(kind, levels) : 0;
}

int CImageCaptureTq6::CmdTorchOff() {
  // TorchPutOut relies on this test, as it dereferences the driver unchecked.
  if (!devices_.strobe) return 0;
  return Lamps() ? lamps_->TorchPutOut(*this) : TorchPutOut();
}

int CImageCaptureTq6::TorchLight(eTorch kind, std::uint32_t levels) {
  CStrobeDriver& led = *devices_.strobe;
  if (kind == eTorch::Level) {
    // Asked before the LEDs are driven, so the time is stamped when the torch goes from off to on.
    // A change of level on a lit torch keeps the first time.
    if (!led.TorchOnGet()) {
      hostMeta_.torchOnTime = IspTimeCodeGet();
      hostMeta_.torchChanged = true;
    }
    if (record_ && stream_.streaming) led.SetCCT(record_->awb.cct, record_->ae.luxMean);
  } else if (kind == eTorch::Manual && record_) {
    const bool reported = std::ranges::count(kTorchTypesWithReportedCct, led.GetLEDType()) != 0;
    led.SetCCT(reported ? record_->awb.reportedCct : record_->awb.cct, record_->ae.luxMean);
  }
  // The rail comes on before the driver is told to light anything. The colour temperature has been
  // set by then, so the torch starts with it.
  LampSupplyTurnOn();
  if (kind != eTorch::SingleLamps) return led.LEDTorchControl(levels);
  led.LEDIndividualFlashlightControl(levels);
  return 0;
}

// The host may light the torch of a stopped camera.
void CImageCaptureTq6::LampSupplyTurnOn() {
  CPowerSupply* supply = CPowerSupply::instance;
  if (!supply) return;
  // The shared rail goes off before the strobe rail comes on. With a time-of-flight emitter it is
  // left as it is.
  if (!HasTofEmitter()) supply->TurnOffPower(channel_, RAIL_SHARED);
  supply->TurnOnPower(channel_, RAIL_STROBE);
}

int CImageCaptureTq6::TorchPutOut() {
  CStrobeDriver& strobe = *devices_.strobe;
  // Asked before the power is cut; a torch that is already out keeps its earlier off time.
  if (strobe.TorchOnGet()) {
    hostMeta_.torchOffTime = IspTimeCodeGet();
    hostMeta_.torchChanged = true;
  }
  if (HasProjector()) {
    ProjectorPowerOff();
    return 0;
  }
  strobe.PowerOff();
  if (CPowerSupply* supply = CPowerSupply::instance) {
    supply->TurnOnPower(channel_, RAIL_SHARED);
    // While the sensor's rail is on, the strobe rail stays up too; it is dropped when the sensor
    // is off.
    if (CModulePower::IsOff(channel_, RAIL_SENSOR)) supply->TurnOffPower(channel_, RAIL_STROBE);
  }
  return strobe.IsMaybeLit();
}
