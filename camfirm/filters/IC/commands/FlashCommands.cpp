// Commands to the flash, the torch and the indicator LED.

#include <utility>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CModulePower.h"
#include "camfirm/filters/IC/IcCommand.h"

namespace {

constexpr std::uint32_t kFullLoad = 0x10000;

// The drivers of these types take the colour temperature as it is reported to the host.
constexpr eFlashLEDType kTypesWithReportedCct[] = {LED_TYPE_GPIO, eFlashLEDType{9}};

}  // namespace

std::span<const IcCommand> CImageCaptureTq6::FlashCommands() {
  using ic::Ignored, ic::Immediate;
  using Ic = CImageCaptureTq6;
  using Strobe = CStrobeDriver;
  static constexpr IcCommand kTable[] = {
      Immediate([](Ic& ic, ICCmd::DoFlash& c) { c.result = ic.CmdDoFlash(c.params); }),
      Immediate([](Ic& ic, const ICCmd::FlashCancel&) {
        if (ic.flashFsm_.Get() != kFlashCoolDown) ic.flashFsm_.PostIfActive(eFlashEvent::Cancel);
      }),
      Immediate([](Ic& ic, ICCmd::FlashRunsGet& c) { c.value = ic.flash_.inProgress; }),
      Immediate([](Ic& ic, ICCmd::LEDTorchSet& c) { c.result = ic.CmdTorchSet(c.level); }),
      Immediate([](Ic& ic, ICCmd::LEDTurnOff& c) { c.result = ic.CmdTorchOff(); }),
      Immediate([](Ic& ic, ICCmd::LEDTorchManualSet& c) { c.result = ic.CmdTorchManualSet(c.level); }),
      Immediate([](Strobe& s, const ICCmd::LEDTorchColorModeSet& c) { s.SetColorMode(c.mode, c.value); }),
      Immediate([](Ic& ic, ICCmd::LEDTorchCurrentsGet& c) {
        c = {};
        if (ic.devices_.strobe) ic.devices_.strobe->LEDTorchCurrentsGet(&c.first, &c.second);
      }),
      Immediate([](Ic& ic, const ICCmd::LEDFlashlightSelectSet& c) {
        if (CPowerSupply* supply = CPowerSupply::instance) {
          supply->TurnOffPower(ic.channel_, RAIL_SHARED);
          supply->TurnOnPower(ic.channel_, RAIL_STROBE);
        }
        if (Strobe* led = ic.Led()) led->LEDIndividualFlashlightControl(c.value);
      }),
      Immediate([](Strobe& s, const ICCmd::LEDIndicatorSet& c) { s.LEDIndicatorContrl(c.red, c.green, c.blue); }),
      Immediate([](Ic& ic, ICCmd::StrobeNTCStatusGet& c) {
        const CModulePower power(ic.channel_, {RAIL_STROBE});
        c.value = ic.devices_.strobe ? ic.devices_.strobe->StrobeNTCStatusGet() : 0;
      }),
      Immediate([](Ic& ic, const ICCmd::StrobeNTCStatusGetEnable& c) { ic.hostMeta_.reportsStrobeStatus = c.value; }),

      // Limits of the currents.
      Immediate([](Ic& ic, const ICCmd::LEDPreFlashCurrentSet& c) {
        if (Strobe* led = ic.Led()) led->LEDPreFlashCurrentLimitSet(c.percent, c.value);
      }),
      Immediate([](Ic& ic, const ICCmd::LEDMainFlashCurrentSet& c) {
        if (Strobe* led = ic.Led()) led->LEDMainFlashCurrentLimitSet(c.percent, c.value);
      }),
      Immediate([](Ic& ic, const ICCmd::LEDTorchCurrentSet& c) {
        if (Strobe* led = ic.Led()) led->LEDTorchCurrentLimitSet(c.percent, c.value);
      }),
      Immediate([](Ic& ic, const ICCmd::LEDFlashlightCurrentSet& c) {
        if (Strobe* led = ic.Led()) led->LEDFlashlightCurrentLimitSet(c.percent, c.value);
      }),
      Immediate([](Ic& ic, const ICCmd::LEDTotalStrobeOverrideSet& c) {
        if (Strobe* led = ic.Led()) led->LEDTotalStrobeOverrideSet(c.first, c.second);
      }),

      // Calibration.
      Immediate([](Strobe& s, const ICCmd::LEDParmsSet& c) { s.SetLEDType(eFlashLEDType{c.ledType}, c.option); }),
      Immediate([](Strobe& s, const ICCmd::LEDColorConfigParamsSet& c) {
        s.LEDColorParamsConfig(c.minCCT, c.maxCCT, c.entries, c.table);
      }),
      Immediate([](Strobe& s, const ICCmd::LEDLumaConfigParamsSet& c) {
        s.LEDLumaParamsConfig(c.maxLuma, c.entries, c.table);
      }),
      Immediate([](Strobe& s, const ICCmd::LEDPerModuleCalibDataSet& c) {
        s.SetLEDPerModuleCalibData(static_cast<const std::uint8_t*>(c.data), Saturate<std::uint32_t>(c.bytes));
      }),

      // No camera module has a status LED of its own.
      Ignored(ICCmd::StatusLEDBrightnessManSet::kCode),
      Ignored(ICCmd::StatusLEDBrightnessManGet::kCode),
      Ignored(ICCmd::StatusLEDDebugSet::kCode),
  };
  return kTable;
}

int CImageCaptureTq6::CmdDoFlash(const sCICFlashParam& params) {
  if (flashFsm_.Get() != kFlashOff && flashFsm_.Get() != kFlashCoolDown) return kFailed;
  // The torch uses the same LEDs, and exposure would take its light for the scene's.
  flash_.torchFrames = TorchPutOut() ? IcFlashState::kTorchFramesMax : 0;

  flash_.request = params;
  flash_.inProgress = true;

  if (CStrobeDriver* strobe = devices_.strobe) {
    if (params.strobeMaxLoad > kFullLoad) {
      CLogger::Log("CIC_CMD_DO_FLASH: camStrobeMaxLoad > 0x10000\n");
    } else if (params.strobeMaxLoad != strobe->LEDMainFlashCurrentLimitGet()) {
      CLogger::Log("CIC_CMD_DO_FLASH: camStrobeMaxLoad : 0x%08x\n", params.strobeMaxLoad);
      strobe->LEDMainFlashCurrentLimitSet(1, params.strobeMaxLoad >> 8);
    }
  }
  flashFsm_.Post(eFlashEvent::Request);
  return 0;
}

// During a flash sequence the LEDs are not the torch's, and afterwards they are off.
int CImageCaptureTq6::CmdTorchSet(std::uint32_t level) {
  CStrobeDriver* strobe = devices_.strobe;
  if (!strobe) return 0;
  if (HasProjector()) {
    ProjectorPowerOn();
    return 0;
  }
  if (flash_.inProgress) return kFailed;

  if (!strobe->TorchOnGet()) {
    hostMeta_.torchOnTime = IspTimeCodeGet();
    hostMeta_.torchChanged = true;
  }
  if (record_ && stream_.streaming) strobe->SetCCT(record_->awb.cct, record_->ae.luxMean);
  if (CPowerSupply* supply = CPowerSupply::instance) {
    if (!HasTofEmitter()) supply->TurnOffPower(channel_, RAIL_SHARED);
    supply->TurnOnPower(channel_, RAIL_STROBE);
  }
  return strobe->LEDTorchControl(level);
}

int CImageCaptureTq6::CmdTorchOff() {
  CStrobeDriver* strobe = devices_.strobe;
  if (!strobe || flash_.inProgress) return 0;
  if (strobe->TorchOnGet()) {
    hostMeta_.torchOffTime = IspTimeCodeGet();
    hostMeta_.torchChanged = true;
  }
  if (HasProjector()) {
    ProjectorPowerOff();
    return 0;
  }
  strobe->PowerOff();
  if (CPowerSupply* supply = CPowerSupply::instance) {
    supply->TurnOnPower(channel_, RAIL_SHARED);
    if (CModulePower::IsOff(channel_, RAIL_SENSOR)) supply->TurnOffPower(channel_, RAIL_STROBE);
  }
  return strobe->IsMaybeLit();
}

bool CImageCaptureTq6::TorchPutOut() {
  const bool wasLit = Led() && Led()->TorchOnGet();
  if (wasLit) CmdTorchOff();
  return wasLit;
}

int CImageCaptureTq6::CmdTorchManualSet(std::uint16_t level) {
  CStrobeDriver* led = Led();
  if (!led) return 0;
  if (flash_.inProgress) return kFailed;
  if (record_) {
    const bool reported = std::ranges::count(kTypesWithReportedCct, led->GetLEDType()) != 0;
    led->SetCCT(reported ? record_->awb.reportedCct : record_->awb.cct, record_->ae.luxMean);
  }
  return led->LEDTorchControl(level);
}
