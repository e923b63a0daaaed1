#include "camfirm/drivers/STROBE/CStrobeTwoColor.h"

#include <algorithm>
#include <utility>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/Platform.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "hardware/Hw.h"

namespace {

constexpr std::uint64_t kPreFlashSignalRegister = 0x2'2BAE'800C;
constexpr std::uint32_t kPreFlashSignalOn = 0x41;
constexpr std::uint32_t kBrightScene = 10000;  // a blend level at which the table's colours hold as they are

}  // namespace

CStrobeTwoColor::CStrobeTwoColor(const char* name, CObject* parent, CSMBusController* bus, std::uint16_t address,
                                 const strobe::CurrentModel& model, const strobe::FlashTables& tables)
    : CStrobeDriver(name, parent, 0, bus, address), planner_(model, tables), codes_(planner_.MaxPairs()) {
  ntcEnable_ = true;
  ledType_ = LED_TYPE_FLASH;
}

int CStrobeTwoColor::Info() const {
  CStrobeDriver::Info();
  outputter_("  PowerOn = %s\n", powerOn_ ? "YES" : "NO");
  return 0;
}

CSMBusController* CStrobeTwoColor::WiredBus(CSMBusController* fallback) {
  const std::int32_t bus = CSystemConfigurator::ConnectivitiesGet(0)->strobeA;
  return bus == sConnectivity::kNone ? fallback : CSystemConfigurator::instance->SMBInstanceGet(bus);
}

void CStrobeTwoColor::PreFlashSignalSet(bool on) { HwWrite32(kPreFlashSignalRegister, on ? kPreFlashSignalOn : 0); }

strobe::Colors<float> CStrobeTwoColor::OverrideCurrents(std::uint32_t word) {
  return {FixedToFloat<8>(word >> 16), FixedToFloat<8>(word & 0xFFFF)};
}

float CStrobeTwoColor::LevelDivisor(std::uint32_t total) {
  if (total <= kFullLevel) return kFullLevel;
  CLogger::Log(
      "Total Individual LED Flashlight currents > 100%%.  Forcing reduction in overall torch current to compensate.\n");
  return static_cast<float>(total);
}

int CStrobeTwoColor::StandbyNote(bool taken) {
  maybeLit_ = maybeLit_ && !taken;
  return maybeLit_;
}

// The planned pair is kept, or the next level would scale the codes that SetTorch has recorded.
int CStrobeTwoColor::LEDTorchControl(std::uint32_t level) {
  const std::uint32_t planned = codes_.torch;
  int result = 0;
  if (level == 0) {
    result = Standby(true);
  } else if (level < kFullLevel) {
    const std::uint32_t percent = std::exchange(torch_.percent, level * kOne / kFullLevel);
    SetTorch(codes_.torch);
    torch_.percent = percent;
  } else {
    SetTorch(FullTorchPair());
  }
  codes_.torch = planned;
  torchLevel_ = Saturate<std::uint16_t>(level);
  return result;
}

void CStrobeTwoColor::SetColorMode(std::uint32_t mode, std::uint32_t word) {
  const auto value = static_cast<std::uint16_t>(word);
  colorMode_ = static_cast<std::uint8_t>(mode);
  switch (colorMode_) {
    case COLOR_FIXED_CCT:
      modeCodes_ = planner_.TablePairs(value);
      break;
    case COLOR_WARM_PERCENT:
      modeCodes_ = MixedPairs(std::min<std::uint32_t>(value, 100));
      break;
    case COLOR_TORCH_PAIR:
      modeCodes_ = {value, FlashPairLike(value)};
      break;
    default:
      return;
  }
  if (!torchOn_) return;
  SetCCT(colorMode_ == COLOR_FIXED_CCT ? value : planner_.FirstCct(), kBrightScene);
  LEDTorchControl(torchLevel_);
}

void CStrobeTwoColor::SetCCT(std::uint16_t cct, std::uint32_t blend) {
  if (colorMode_ == COLOR_AUTO) {
    if (torchOn_) {
      cct = cctEstimate_;
      blend = cctBlend_;
    }
    codes_ = planner_.MapCCT(cct, blend);
  } else if (colorMode_ <= COLOR_TORCH_PAIR) {
    codes_ = modeCodes_;
  }
  cctEstimate_ = cct;
  cctBlend_ = static_cast<std::uint16_t>(blend);
}

void CStrobeTwoColor::GetWhitePointProjector(std::uint32_t codePair, float* intensity, float* warmShare,
                                             eFlashLEDType* type, sPerModuleLEDCalibData* calibration) const {
  const strobe::CurrentScale& scale = planner_.model.flash;
  const auto total = static_cast<float>(scale.Currents(codePair).Sum());
  const auto maxTotal = static_cast<float>(scale.Currents(planner_.MaxPairs().flash).Sum());
  *intensity = Clamp(Quotient(2 * total, maxTotal), 0, 1);
  *warmShare = scale.WarmShare(codePair);
  *type = ledType_;
  *calibration = ledCalibration_;
}

void CStrobeTwoColor::LEDColorParamsConfig(std::uint32_t minCct, std::uint32_t maxCct, std::uint32_t entries,
                                           const void* table) {
  if (planner_.ColorTableSet(minCct, maxCct, entries, table)) codes_ = planner_.MaxPairs();
}

void CStrobeTwoColor::LEDLumaParamsConfig(std::uint32_t warmFactor, std::uint32_t entries, const void* table) {
  planner_.LumaTableSet(warmFactor, entries, table);
}

void CStrobeTwoColor::SetLEDPerModuleCalibData(const std::uint8_t* data, std::uint32_t) {
  strobe::LedCalibrationParse(data, PlatformId(), &ledCalibration_);
}

// Unlike the other limits, a new maximum leaves the pre-flash's share as it is.
int CStrobeTwoColor::LEDPreFlashCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) {
  (percent ? preFlash_.percent : preFlash_.max) = std::uint32_t{limit} << 8;
  return limit;
}

int CStrobeTwoColor::LEDTorchCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) {
  torch_.Set(percent, limit);
  return limit;
}

int CStrobeTwoColor::LEDFlashlightCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) {
  flashlight_.Set(percent, limit);
  return limit;
}
