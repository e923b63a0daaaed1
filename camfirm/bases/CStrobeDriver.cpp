/*
 * Keeps the state that the emitter drivers share: strobe currents, the main flash's limit and
 * override, the permission to emit and a software watchdog. The permission moves between denied
 * and allowed until LockDown, after which neither AllowOn nor DenyOn finds the state it expects.
 * The watchdog is only a start time and an interval in ISP ticks, so its owner has to poll
 * WDTExpired.
 */
#include "camfirm/bases/CStrobeDriver.h"

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"

namespace {

constexpr std::uint32_t kHighPeriodFrames = 2;

}  // namespace

constinit std::uint32_t CStrobeDriver::strobe_hi_period_frames = 0;

CStrobeDriver::CStrobeDriver(const char* name, CObject* parent, std::uint64_t, CSMBusController* controller,
                             std::uint16_t id)
    : CDeviceDriverPeripheral(name, parent, sDeviceId{id}, controller) {
  // The member is static, so each driver constructed sets it for them all.
  strobe_hi_period_frames = kHighPeriodFrames;
}

void CStrobeDriver::StrobeCurrentSet(std::uint16_t first, std::uint16_t second) {
  strobeCurrents_[0] = first;
  strobeCurrents_[1] = second;
}

void CStrobeDriver::StrobeCurrentGet(std::uint16_t* first, std::uint16_t* second) const {
  // The first current comes out as twice the second: an override of 0x0100'0100 gives 512 * 1000,
  // hence 4000 and 2000.
  const std::uint32_t total = ((mainFlashOverride_ >> 16) + (mainFlashOverride_ & 0xFFFF)) * 1000;
  *first = mainFlashOverride_ ? static_cast<std::uint16_t>(total >> 7) : strobeCurrents_[0];
  *second = mainFlashOverride_ ? static_cast<std::uint16_t>(total >> 8) : strobeCurrents_[1];
}

void CStrobeDriver::GetWhitePointProjector(std::uint32_t, float* intensity, float* warmShare, eFlashLEDType* type,
                                           sPerModuleLEDCalibData* calibration) const {
  *intensity = *warmShare = 0;
  *type = LED_TYPE_NONE;
  *calibration = {};
}

void CStrobeDriver::CurrentLimit::Set(bool asPercent, std::uint16_t value) {
  // From 8.8 to 16.16: a share of 0x0080 becomes 0x8000, half of kOne.
  const std::uint32_t fixed = std::uint32_t{value} << 8;
  percent = asPercent ? fixed : kOne;
  if (!asPercent) max = fixed;
}

int CStrobeDriver::LEDMainFlashCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) {
  // A share under 17/256, about 6.6 %, is dropped and the earlier limit stays; a limit in mA is
  // not tested.
  if (!percent || limit >= kMinMainFlashPercent) mainFlash_.Set(percent, limit);
  return limit & 0xFF;
}

int CStrobeDriver::LEDTotalStrobeOverrideSet(std::uint32_t preFlash, std::uint32_t mainFlash) {
  preFlashOverride_ = preFlash;
  mainFlashOverride_ = mainFlash;
  return 0;
}

// Interrupts are masked so that a LockDown cannot come between the test and the store.
void CStrobeDriver::PermissionChange(ePermission from, ePermission to) {
  CInterruptLock lock;
  if (permission_ == from) permission_ = to;
}

void CStrobeDriver::AllowOn() { PermissionChange(ON_DENIED, ON_ALLOWED); }

void CStrobeDriver::DenyOn() { PermissionChange(ON_ALLOWED, ON_DENIED); }

// The store does not depend on the old state, so it needs no interrupt lock.
void CStrobeDriver::LockDown() { permission_ = ON_LOCKED_DOWN; }

CStrobeDriver::ePermission CStrobeDriver::PermissionGet() const { return permission_; }

void CStrobeDriver::SetWDTInterval(std::uint32_t milliseconds) {
  watchdogInterval_ = IspTimestampFrequency() / 1000 * milliseconds;
  // Time that has already run must not count against the new interval.
  ResetWDTimer();
}

void CStrobeDriver::ResetWDTimer() { watchdogReset_ = IspTimeCodeGet(); }

bool CStrobeDriver::WDTExpired() const {
  return watchdogInterval_ != 0 && watchdogReset_ + watchdogInterval_ < IspTimeCodeGet();
}

bool CStrobeDriver::IsPDECompatible(const ProjectorMode*, eStrobeType* type, std::uint16_t* pattern,
                                    std::uint16_t* aux) const {
  if (type) *type = {};
  if (pattern) *pattern = 0;
  if (aux) *aux = 0;
  return false;
}
