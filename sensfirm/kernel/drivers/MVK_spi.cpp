#include "sensfirm/kernel/drivers/MVK_spi.h"

#include "sensfirm/kernel/MVK_register.h"

namespace {

constexpr std::uint64_t kControl = 0x00;
constexpr std::uint64_t kTiming = 0x3c;  // ticks of clock b
constexpr std::uint32_t kReset = 12;

MVK_spi_device* spi(MVK_device* device) { return static_cast<MVK_spi_device*>(device); }

MVK_status resume(const MVK_spi_device* self) {
  MVK_write32(self, kTiming, std::uint64_t{self->clocks.clock_b_hz} * self->clocks.timing_us / 1'000'000);
  return MVK_ST_OK;
}

MVK_status open(MVK_spi_device* self, const MVK_spi_clocks* clocks) {
  if (clocks) self->clocks = *clocks;
  const MVK_status status = MVK_dev_map(self);
  return status == MVK_ST_OK ? resume(self) : status;
}

MVK_status reset(MVK_spi_device* self) {
  const MVK_lock_guard guard(&self->lock);
  MVK_write32(self, kControl, kReset);
  return MVK_ST_OK;
}

MVK_status control(MVK_device* device, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  switch (function) {
    case MVK_DEV_INIT:
      return open(spi(device), argument.as<const MVK_spi_clocks*>());
    case MVK_DEV_RESET:
      return reset(spi(device));
    case MVK_DEV_RESUME:
      return resume(spi(device));
    default:
      return MVK_dev_default_control(device, function, argument, out);
  }
}

MVK_METHOD_TABLE methods[] = {MVK_METHOD(MVK_DEV_CONTROL, control),
                              MVK_unimplemented,
                              MVK_unimplemented,
                              MVK_unimplemented,
                              MVK_unimplemented,
                              MVK_unimplemented,
                              MVK_unimplemented};

}  // namespace

MVK_spi_device _mvk_spi{{methods, 0x2'4A85'0000, 0x80, 0}, {24'000'000, 24'000'000, 10'000}, {}};
