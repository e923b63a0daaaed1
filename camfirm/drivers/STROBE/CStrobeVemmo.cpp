#include "camfirm/drivers/STROBE/CStrobeVemmo.h"

#include <algorithm>

#include "camfirm/common/misc/Boards.h"
#include "camfirm/drivers/GPIO/CGPIODriverISP.h"

namespace {

constexpr std::uint16_t kAddress = 0x1A;
constexpr std::uint32_t kGpioLine = 12;
constexpr std::uint16_t kNominalCurrent = 80;
constexpr std::uint16_t kCctWarmest = 2500;
constexpr std::uint16_t kCctCoolest = 7000;
constexpr std::uint32_t kMinDurationMs = 10;
constexpr std::uint32_t kMaxDurationMs = 220;
constexpr std::uint32_t kUnityRatio = 256;  // of main flash to pre-flash

}  // namespace

CStrobeDriver* CStrobeVemmo::IsAttached(CSMBusController* bus, const char* name, CObject* parent, std::uint64_t) {
  return ThisBoard().vemmoRatio != 0 ? new CStrobeVemmo(name, parent, bus) : nullptr;
}

CStrobeVemmo::CStrobeVemmo(const char* name, CObject* parent, CSMBusController* bus)
    : CStrobeDriver(name, parent, 0, bus, kAddress), gpio_(CGPIODriverISP::Instance()) {
  StrobeCurrentSet(kNominalCurrent, 0);
  CStrobeVemmo::SetLEDType(LED_TYPE_GPIO, 0);
}

void CStrobeVemmo::Switch(bool on) {
  if (gpio_) gpio_->GpioSet(kGpioLine, on);
}

int CStrobeVemmo::Reset() {
  Switch(false);
  return 0;
}

void CStrobeVemmo::DurationGet(std::uint32_t* maxMilliseconds, std::uint32_t* minMilliseconds) const {
  *maxMilliseconds = kMaxDurationMs;
  *minMilliseconds = kMinDurationMs;
}

void CStrobeVemmo::SetCCT(std::uint16_t cct, std::uint32_t blend) {
  currentCct_ = cctEstimate_ = cct;
  cctBlend_ = static_cast<std::uint16_t>(blend);
}

std::uint32_t CStrobeVemmo::gStrLookup(std::uint32_t, std::uint32_t) {
  const std::uint32_t ratio = ThisBoard().vemmoRatio;
  return ratio != 0 ? ratio : kUnityRatio;
}

void CStrobeVemmo::LEDConvertStrobeRegisterToCurrents(std::uint32_t, std::uint32_t* total, std::uint32_t* cool) const {
  *total = *cool = strobeCurrents_[0];
}

void CStrobeVemmo::GetWhitePointProjector(std::uint32_t, float* intensity, float* warmShare, eFlashLEDType* type,
                                          sPerModuleLEDCalibData* calibration) const {
  const auto aboveWarmest = static_cast<float>(std::clamp(currentCct_, kCctWarmest, kCctCoolest) - kCctWarmest);
  *intensity = 1;
  *warmShare = 1 - aboveWarmest / (kCctCoolest - kCctWarmest);
  *type = ledType_;
  *calibration = {};
}

CStrobeDriver* CStrobeDisplay::IsAttached(CSMBusController* bus, const char* name, CObject* parent, std::uint64_t) {
  return new CStrobeDisplay(name, parent, bus);
}

CStrobeDisplay::CStrobeDisplay(const char* name, CObject* parent, CSMBusController* bus)
    : CStrobeVemmo(name, parent, bus) {
  if (!ThisBoard().hasDisplayLine) gpio_ = nullptr;
}

void CStrobeDisplay::DurationGet(std::uint32_t* maxMilliseconds, std::uint32_t* minMilliseconds) const {
  *maxMilliseconds = 0xFFFF'FFFF;
  *minMilliseconds = kMinDurationMs;
}

std::uint32_t CStrobeDisplay::gStrLookup(std::uint32_t, std::uint32_t) { return kUnityRatio; }
