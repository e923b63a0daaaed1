#include "sensfirm/kernel/drivers/MVK_gpio.h"

#include <iterator>

#include "sensfirm/kernel/drivers/MVK_gpio_parts.h"

namespace {

constexpr std::uint64_t kInterruptEnable = 0xc48;

// A pin's register.
constexpr std::uint32_t kPull = 3u << 7;
constexpr std::uint32_t kPad = 1u << 9;
constexpr std::uint32_t kDrive = 3u << 10 | 3u << 22;
constexpr std::uint32_t kOption = 1u << 14;
constexpr std::uint32_t kInput = 1u << 13 | 1u << 15;
constexpr unsigned kGroupShift = 16;
constexpr std::uint32_t kNoGroup = 7;

MVK_gpio_device* gpio(MVK_device* device) { return static_cast<MVK_gpio_device*>(device); }

// The fields of a configuration word, as the pin's register has them. Some may keep what was there before.

std::uint32_t mode_bits(std::uint32_t word) {
  constexpr std::uint32_t kKinds[] = {0x200, 0x002, 0x204, 0x206, 0x208, 0x20a,
                                      0x20c, 0x22e, 0x24e, 0x26e, 0x00e, 0x202};
  const std::uint32_t kind = word & 0xff;
  return kind < std::size(kKinds) ? kKinds[kind] : 0;
}

std::uint32_t pull_bits(std::uint32_t word, std::uint32_t before) {
  constexpr std::uint32_t kPulls[] = {0, 0x180, 0x080, 0x100};
  const std::uint32_t pull = word >> 9 & 7;
  if (pull == std::size(kPulls)) return before & kPull;
  MVK_assert(pull < std::size(kPulls), "false", _MVK_GPIO_FILE);
  return kPulls[pull];
}

std::uint32_t input_bits(std::uint32_t word, std::uint32_t before) {
  const std::uint32_t changes[] = {before & kInput, 1u << 13, 1u << 15, 0};
  return changes[word >> 12 & 3];
}

std::uint32_t drive_bits(std::uint32_t word, std::uint32_t before) {
  if (!(word >> 16 & 0xf)) return before & kDrive;
  return (word >> 16 & 3) << 10 | (word >> 18 & 3) << 22;
}

std::uint32_t option_bit(std::uint32_t word, std::uint32_t before) {
  if (!(word >> 20 & 3)) return before & kOption;
  return word >> 21 & 1 ? kOption : 0;
}

std::uint32_t register_value(std::uint32_t word, std::uint32_t before) {
  const std::uint32_t level = word >> 8 & 1;
  return level | mode_bits(word) | pull_bits(word, before) | input_bits(word, before) | drive_bits(word, before) |
         option_bit(word, before);
}

// A pad is switched on before anything else of its pin changes, and off after it.
void write_pin(const MVK_gpio_device* self, std::uint32_t pin, std::uint32_t before, std::uint32_t value) {
  const std::uint64_t offset = _mvk_gpio_offset(pin);
  if (~before & value & kPad) MVK_write32(self, offset, before | kPad);
  MVK_write32(self, offset, value | (before & kPad));
  if (before & ~value & kPad) MVK_write32(self, offset, value);
}

// The group that has the bank already, or else the one with the fewest banks.
MVK_gpio_group* choose_group(MVK_gpio_device* self, std::uint32_t bank) {
  MVK_gpio_group* least = nullptr;
  int least_banks = 7;  // no group gets more, unless its own banks come again
  for (std::uint32_t i = 0; i < self->kGroups; ++i) {
    if (self->reserved_groups >> i & 1) continue;
    MVK_gpio_group& group = self->groups[i];
    if (group.banks >> bank & 1) return &group;
    const int banks = __builtin_popcount(group.banks);
    if (banks >= least_banks) continue;
    least = &group;
    least_banks = banks;
  }
  MVK_assert(least, "least_group != GPIO_INTERRUPT_GROUP_MAX", _MVK_GPIO_FILE);
  return least;
}

void drop_interrupt(MVK_gpio_device* self, std::uint32_t pin, std::uint32_t group) {
  if (group != kNoGroup) MVK_write32(self, _mvk_gpio_pending(group, _mvk_gpio_bank(pin)), 1u << pin % 32);
  _mvk_gpio_forget(self, pin);
}

// Returns the group when this is its first bank: nobody listens to its line yet.
MVK_gpio_group* program(MVK_gpio_device* self, std::uint32_t pin, std::uint32_t word) {
  const MVK_interrupt_guard masked;
  const std::uint32_t bank = _mvk_gpio_bank(pin);
  const std::uint32_t before = MVK_read32(self, _mvk_gpio_offset(pin));
  MVK_gpio_group* group = choose_group(self, bank);
  const std::uint32_t number = group - self->groups;
  write_pin(self, pin, before, register_value(word, before) | number << kGroupShift);

  if (!_mvk_gpio_has_interrupt(word & 0xff)) {
    drop_interrupt(self, pin, before >> kGroupShift & 7);
    return nullptr;
  }
  const bool is_first = !group->banks;
  group->banks |= 1u << bank;
  return is_first ? group : nullptr;
}

MVK_status configure(MVK_device* device, std::uint32_t pin, std::uint32_t word, MVK_gpio_interrupt* interrupt) {
  MVK_gpio_device* self = gpio(device);
  const std::uint32_t kind = word & 0xff;
  if (_mvk_gpio_has_interrupt(kind)) {
    MVK_assert(interrupt, "intr_args", _MVK_GPIO_FILE);
    MVK_assert(interrupt->sema || interrupt->callback, "intr_args->sema || intr_args->callback", _MVK_GPIO_FILE);
    const MVK_status status = _mvk_gpio_register(self, pin, kind, *interrupt);
    if (status != MVK_ST_OK) return status;
  }
  MVK_gpio_group* opened = program(self, pin, word);
  if (!opened) return MVK_ST_OK;
  const MVK_interrupt_id line = self->group_irq[opened - self->groups];
  MVK_interrupt_set_handler(line, _mvk_gpio_on_interrupt, opened);
  MVK_interrupt_enable(line);
  return MVK_ST_OK;
}

MVK_status set_level(MVK_device* device, std::uint32_t pin, std::uint32_t level) {
  _mvk_gpio_change(gpio(device), pin, _MVK_GPIO_LEVEL, level & 1);
  return MVK_ST_OK;
}

MVK_status get_level(MVK_device* device, std::uint32_t pin, std::uint8_t* level) {
  *level = MVK_read32(device, _mvk_gpio_offset(pin)) & _MVK_GPIO_LEVEL;
  return MVK_ST_OK;
}

MVK_status interrupt_off(MVK_device* device, std::uint32_t pin, std::uint32_t off) {
  const MVK_interrupt_guard masked;
  const MVK_gpio_registration* registration = _mvk_gpio_find(gpio(device), pin);
  if (!registration) return MVK_ST_BAD_ARGUMENT;
  const std::uint32_t mode = off & 1 ? _MVK_GPIO_INTERRUPT_OFF_MODE : registration->kind;
  _mvk_gpio_change(gpio(device), pin, _MVK_GPIO_MODE, mode << 1);
  return MVK_ST_OK;
}

MVK_status open(MVK_gpio_device* self) {
  const MVK_status status = MVK_dev_map(self);
  if (status != MVK_ST_OK) return status;
  for (MVK_gpio_group& group : self->groups) group = {self, 0};
  self->reserved_groups = (1u << self->reserved_count) - 1;
  if (self->reserved_count >= self->kGroups) return MVK_ST_BAD_ARGUMENT;
  _mvk_gpio_forget_all(self);
  MVK_write32(self, kInterruptEnable, 1);
  return MVK_ST_OK;
}

MVK_status control(MVK_device* device, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  switch (function) {
    case MVK_DEV_INIT:
    case MVK_DEV_RESET:
      return open(gpio(device));
    default:
      return MVK_dev_default_control(device, function, argument, out);
  }
}

MVK_METHOD_TABLE methods[] = {
    MVK_METHOD(MVK_DEV_CONTROL, control),
    MVK_unimplemented,
    MVK_unimplemented,
    MVK_METHOD(MVK_GPIO_CONFIGURE, configure),
    MVK_METHOD(MVK_GPIO_SET_LEVEL, set_level),
    MVK_METHOD(MVK_GPIO_GET_LEVEL, get_level),
    MVK_METHOD(MVK_GPIO_INTERRUPT_OFF, interrupt_off),
};

}  // namespace

void _mvk_gpio_change(const MVK_gpio_device* self, std::uint32_t pin, std::uint32_t mask, std::uint32_t value) {
  const MVK_interrupt_guard masked;
  const std::uint64_t offset = _mvk_gpio_offset(pin);
  MVK_write32(self, offset, (MVK_read32(self, offset) & ~mask) | value);
}

MVK_gpio_device _mvk_gpio{{methods, 0x2'4A82'0000, 0x1000, 0},
                          0,
                          {MVK_peripheral_interrupt(8), MVK_peripheral_interrupt(9), MVK_peripheral_interrupt(10),
                           MVK_peripheral_interrupt(11), MVK_peripheral_interrupt(12), MVK_peripheral_interrupt(13),
                           MVK_peripheral_interrupt(14)},
                          0,
                          {},
                          {}};

MVK_device* MVK_gpio = &_mvk_gpio;
