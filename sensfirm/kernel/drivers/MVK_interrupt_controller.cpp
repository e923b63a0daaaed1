#include "sensfirm/kernel/drivers/MVK_interrupt_controller.h"

#include <algorithm>
#include <iterator>

#include "sensfirm/kernel/MVK_crashlog.h"
#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_register.h"
#include "sensfirm/kernel/MVK_wrapper.h"

namespace {

constexpr std::uint64_t kReset = 0x808;
constexpr std::uint64_t kPending = 0x81c;  // reading takes the interrupt: it is masked until it is enabled again
constexpr std::uint64_t kTriggerSet = 0x900;
constexpr std::uint64_t kTriggerClear = 0x980;
constexpr std::uint64_t kMaskSet = 0xa00;
constexpr std::uint64_t kMaskClear = 0xa80;
constexpr std::uint64_t kTimerControl = 0xc00;
constexpr std::uint64_t kTimerMaskSet = 0xc10;
constexpr std::uint64_t kTimerMaskClear = 0xc18;
constexpr std::uint32_t kTimerOn = 10;
constexpr std::uint32_t kTimerMask = 2;
constexpr unsigned kTimers = 2;
constexpr unsigned kTimerSourcesEach = 8;
constexpr unsigned kLocalSources = 12;

constexpr std::uint32_t kBuckets = 19;
constexpr MVK_interrupt_id kNone = 0xffffffff;

enum Kind : std::uint32_t { kPeripheral = 1, kLocal = 4, kTimer = 7 };
constexpr std::uint32_t number_of(MVK_interrupt_id id) { return id & 0x3ff; }
constexpr std::uint32_t kind_of(MVK_interrupt_id id) { return id >> 16 & 7; }

MVK_icu_device* icu(MVK_device* device) { return static_cast<MVK_icu_device*>(device); }

// The one identifier of a source, or 0 when there is no such source.
MVK_interrupt_id source_of(MVK_interrupt_id id) {
  const std::uint32_t number = number_of(id);
  const std::uint32_t source = kind_of(id) << 16 | number;
  switch (kind_of(id)) {
    case kPeripheral:
      return number < MVK_PERIPHERAL_INTERRUPTS ? source : 0;
    case kLocal:
      return number < kLocalSources ? source : 0;
    case kTimer:
      return number < kTimers * kTimerSourcesEach ? source & ~(kTimerSourcesEach - 1) : 0;
    default:
      return 0;
  }
}

// A source's bit in a bank of registers.
struct Bit {
  std::uint64_t offset;  // in the bank
  std::uint32_t mask;
};
Bit bit_of(MVK_interrupt_id source) {
  const std::uint32_t number = number_of(source);
  if (kind_of(source) == kTimer) return {4 * (number / kTimerSourcesEach), kTimerMask};
  return {4 * (number / 32), 1u << number % 32};
}

void set_masked(const MVK_icu_device* self, MVK_interrupt_id source, bool masked) {
  const bool timer = kind_of(source) == kTimer;
  const std::uint64_t bank = masked ? (timer ? kTimerMaskSet : kMaskSet) : (timer ? kTimerMaskClear : kMaskClear);
  const Bit bit = bit_of(source);
  MVK_write32(self, bank + bit.offset, bit.mask);
}

bool is_masked(const MVK_icu_device* self, MVK_interrupt_id source) {
  const Bit bit = bit_of(source);
  return MVK_read32(self, (kind_of(source) == kTimer ? kTimerMaskSet : kMaskSet) + bit.offset) & bit.mask;
}

// Handlers are kept by address, with a mark for lines that software triggers.
struct alignas(8) Handler {
  MVK_interrupt_handler function;
  void* context;
};
constexpr std::uint64_t kSoftwareTriggered = 1;

std::uint64_t find(const MVK_icu_device* self, MVK_interrupt_id source) {
  std::uint64_t entry;
  return MVK_hash_get(&self->handlers, source, &entry) == MVK_ST_OK ? entry : 0;
}

Handler* handler_of(std::uint64_t entry) {
  return reinterpret_cast<Handler*>(static_cast<std::uintptr_t>(entry & ~kSoftwareTriggered));
}

// 0 when memory is short.
std::uint64_t find_or_add(MVK_icu_device* self, MVK_interrupt_id source) {
  if (const std::uint64_t entry = find(self, source)) return entry;
  auto* handler = static_cast<Handler*>(MVK_calloc(1, sizeof(Handler)));
  const auto entry = reinterpret_cast<std::uintptr_t>(handler);
  MVK_assert((entry & 3) == 0, "((uintptr_t)hashtable_entry & (uintptr_t)0x3) == 0", "dev_asc_icu");
  if (!handler || MVK_hash_set(&self->handlers, source, entry) == MVK_ST_OK) return entry;
  MVK_free(handler);
  return 0;
}

// A source without a handler stays masked.
void serve(MVK_icu_device* self, MVK_interrupt_id source) {
  self->current_irq = source;
  const std::uint64_t entry = find(self, source);
  const Handler* handler = handler_of(entry);
  self->reenable = handler && handler->function;
  if (self->reenable) {
    const Bit bit = bit_of(source);
    if (kind_of(source) == kPeripheral && entry & kSoftwareTriggered)
      MVK_write32(self, kTriggerClear + bit.offset, bit.mask);
    handler->function(handler->context);
  }
  self->current_irq = kNone;
  if (self->reenable && kind_of(source) != kLocal) set_masked(self, source, false);
}

MVK_status dispatch(MVK_device* device, std::uint32_t fast) {
  if (fast) MVK_crashlog_stop();
  while (const MVK_interrupt_id source = source_of(MVK_read32(device, kPending))) serve(icu(device), source);
  return MVK_ST_OK;
}

MVK_interrupt_id current(MVK_device* device) { return icu(device)->current_irq; }

std::uint32_t is_current(MVK_device* device, MVK_interrupt_id id) {
  return icu(device)->current_irq != kNone && icu(device)->current_irq == source_of(id);
}

// A handler decides only what becomes of its source after it.
MVK_status enable(MVK_device* device, MVK_interrupt_id id, std::uint32_t on) {
  MVK_icu_device* self = icu(device);
  const MVK_interrupt_id source = source_of(id);
  if (!source) return MVK_ST_BAD_ARGUMENT;
  if (kind_of(source) == kLocal) return MVK_ST_OK;
  if (is_current(device, source)) {
    const bool before = self->reenable;
    self->reenable = on;
    return before ? MVK_ICU_WAS_ENABLED : MVK_ST_OK;
  }
  const bool before = !is_masked(self, source);
  set_masked(self, source, !on);
  return before ? MVK_ICU_WAS_ENABLED : MVK_ST_OK;
}

MVK_status trigger(MVK_device* device, MVK_interrupt_id id) {
  const MVK_interrupt_id source = source_of(id);
  if (kind_of(source) != kPeripheral) return MVK_ST_BAD_ARGUMENT;
  if (!(find(icu(device), source) & kSoftwareTriggered)) return MVK_ST_NOT_SUPPORTED;
  const Bit bit = bit_of(source);
  MVK_write32(device, kTriggerSet + bit.offset, bit.mask);
  return MVK_ST_OK;
}

MVK_status set_handler(MVK_device* device, MVK_interrupt_id id, MVK_interrupt_handler function, void* context) {
  const MVK_interrupt_id source = source_of(id);
  if (!source) return MVK_ST_BAD_ARGUMENT;
  const std::uint64_t entry = find_or_add(icu(device), source);
  if (!entry) return MVK_ST_NO_MEMORY;
  const MVK_interrupt_guard masked;
  *handler_of(entry) = {function, context};
  return MVK_ST_OK;
}

MVK_status set_options(MVK_device* device, MVK_interrupt_id id, std::uint32_t options) {
  constexpr std::uint32_t kTriggerOptions = 0xf00;
  const MVK_interrupt_id source = source_of(id);
  if (!source) return MVK_ST_BAD_ARGUMENT;
  if (options & 0xff) return MVK_ST_NOT_SUPPORTED;
  if (!(options & kTriggerOptions)) return MVK_ST_OK;
  const bool software = options & MVK_ICU_SOFTWARE_TRIGGERED;
  const std::uint64_t entry = software ? find_or_add(icu(device), source) : find(icu(device), source);
  if (!entry) return software ? MVK_ST_NO_MEMORY : MVK_ST_OK;
  return MVK_hash_set(&icu(device)->handlers, source,
                      software ? entry | kSoftwareTriggered : entry & ~kSoftwareTriggered);
}

void restore_masks(const MVK_icu_device* self) {
  for (unsigned i = 0; i < std::size(self->saved_masks); ++i) {
    MVK_write32(self, kMaskSet + 4 * i, self->saved_masks[i]);
    MVK_write32(self, kMaskClear + 4 * i, ~self->saved_masks[i]);
  }
  for (unsigned i = 0; i < kTimers; ++i) MVK_write32(self, kTimerControl + 4 * i, kTimerOn);
}

void suspend(MVK_icu_device* self, std::uint32_t power_state) {
  for (unsigned i = 0; i < std::size(self->saved_masks); ++i) self->saved_masks[i] = MVK_read32(self, kMaskSet + 4 * i);
  if (power_state > MVK_POWER_RETENTION_8) return;
  for (unsigned i = 0; i < std::size(self->saved_masks); ++i) MVK_write32(self, kMaskSet + 4 * i, 0xffffffff);
  for (unsigned i = 0; i < kTimers; ++i) MVK_write32(self, kTimerMaskSet + 4 * i, kTimerMask);
  while (MVK_read32(self, kPending)) {
  }
}

void reset(const MVK_icu_device* self) {
  for (const std::uint32_t value : {1, 0}) {
    MVK_write32(self, kReset, value);
    MVK_read32(self, kReset);
  }
}

MVK_status open(MVK_icu_device* self) {
  const MVK_status status = MVK_dev_map(self);
  if (status != MVK_ST_OK) return status;
  if (!self->handlers.buckets) {
    auto* buckets = static_cast<MVK_hash_node**>(MVK_calloc(kBuckets, sizeof(MVK_hash_node*)));
    if (!buckets) return MVK_ST_NO_MEMORY;
    self->handlers = {kBuckets, [](std::uint64_t key) { return key; }, buckets};
  }
  self->current_irq = kNone;
  std::ranges::fill(self->saved_masks, 0xffffffff);
  restore_masks(self);
  return MVK_ST_OK;
}

MVK_status control(MVK_device* device, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  switch (function) {
    case MVK_DEV_INIT:
      return open(icu(device));
    case MVK_DEV_RESET:
      reset(icu(device));
      return MVK_ST_OK;
    case MVK_DEV_SUSPEND:
      suspend(icu(device), argument.as<std::uint32_t>());
      return MVK_ST_OK;
    case MVK_DEV_RESUME:
      restore_masks(icu(device));
      return MVK_ST_OK;
    default:
      return MVK_dev_default_control(device, function, argument, out);
  }
}

MVK_METHOD_TABLE methods[] = {
    MVK_METHOD(MVK_DEV_CONTROL, control),
    MVK_unimplemented,
    MVK_unimplemented,
    MVK_METHOD(MVK_ICU_DISPATCH, dispatch),
    MVK_METHOD(MVK_ICU_CURRENT, current),
    MVK_METHOD(MVK_ICU_ENABLE, enable),
    MVK_METHOD(MVK_ICU_TRIGGER, trigger),
    MVK_METHOD(MVK_ICU_SET_HANDLER, set_handler),
    MVK_unimplemented,
    MVK_METHOD(MVK_ICU_SET_OPTIONS, set_options),
    MVK_unimplemented,
    MVK_unimplemented,
    MVK_unimplemented,
    MVK_unimplemented,
    MVK_unimplemented,
    MVK_unimplemented,
    MVK_unimplemented,
    MVK_METHOD(MVK_ICU_IS_CURRENT, is_current),
};

}  // namespace

MVK_icu_device _mvk_icu{{methods, MVK_WRAPPER, MVK_WRAPPER_SIZE, 0}, {}, kNone, false, {}};
