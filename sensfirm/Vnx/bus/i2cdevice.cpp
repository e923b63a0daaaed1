/*
 * Sends a device's transfers through I2CAccess one at a time, under its lock, and counts calls and
 * failures. start binds the device to its controller and comes first. Register reads and writes go
 * through tryOften; the raw transfers run once.
 */
#include "sensfirm/Vnx/bus/i2cdevice.h"

#include "sensfirm/Vnx/bus/I2CAccess.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

// Counts calls, not attempts: a read that succeeds on its third attempt adds one to the reads and
// none to the failures. The caller holds the lock.
VnxStatus count(VnxStatus status, std::uint32_t* all, std::uint32_t* failed) {
  ++*all;
  if (status != VNX_ST_OK) ++*failed;
  return status;
}

}  // namespace

template <typename Attempt>
VnxStatus i2cdevice::tryOften(Attempt attempt, int failureLine) const {
  constexpr int kRetries = 2;
  VnxStatus status = attempt();
  // At most three attempts in all, ending with the first success. kFatalErrors is looked at after
  // the last one.
  for (int i = 0; i < kRetries && status != VNX_ST_OK && options & kRetry; ++i) status = attempt();
  if (status != VNX_ST_OK && options & kFatalErrors) Vnx_panic_assert("i2cdevice", failureLine, "I2C slave error");
  return status;
}

VnxStatus i2cdevice::start() { return I2CAccess::bind(this); }

VnxStatus i2cdevice::read(std::uint32_t number, void* buffer, std::uint32_t length) {
  // Held across the retries, so no other thread's transfer through this object gets in between.
  const MVK_lock_guard guard(&lock_);
  const VnxStatus status = tryOften([&] { return I2CAccess::readRegister(*this, number, buffer, length); }, 190);
  return count(status, &statistics_.reads, &statistics_.failedReads);
}

VnxStatus i2cdevice::write(std::uint32_t number, const void* data, std::uint32_t length) {
  const MVK_lock_guard guard(&lock_);
  const VnxStatus status = tryOften([&] { return I2CAccess::writeRegister(*this, number, data, length); }, 210);
  return count(status, &statistics_.writes, &statistics_.failedWrites);
}

VnxStatus i2cdevice::writeRead(const void* data, std::uint32_t length, void* result, std::uint32_t resultLength) {
  const MVK_lock_guard guard(&lock_);
  const VnxStatus status = I2CAccess::transfer(*this, data, length, result, resultLength);
  return count(status, &statistics_.transfers, &statistics_.failedTransfers);
}

VnxStatus i2cdevice::transferCommands(const I2CProgram& program, void* result, std::uint32_t length) {
  const MVK_lock_guard guard(&lock_);
  const VnxStatus status = I2CAccess::execute(*this, program, result, length);
  return count(status, &statistics_.transfers, &statistics_.failedTransfers);
}

void i2cdevice::getStatistics(BusStatistics* out) {
  // Copied under the lock, so totals and failures belong to the same moment.
  const MVK_lock_guard guard(&lock_);
  *out = statistics_;
}

void i2cdevice::resetStatistics() {
  const MVK_lock_guard guard(&lock_);
  statistics_ = {};
}
