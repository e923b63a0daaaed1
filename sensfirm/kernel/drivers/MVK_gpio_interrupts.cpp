// Passes the interrupts of pins on to those who have registered for them, without the bouncing.

#include <algorithm>
#include <iterator>

#include "sensfirm/kernel/drivers/MVK_gpio_parts.h"

namespace {

constexpr std::uint8_t kUnknownLevel = 2;
constexpr std::uint32_t kBanks = 8;

bool is_one_shot(std::uint32_t kind) { return kind == MVK_GPIO_HIGH_LEVEL || kind == MVK_GPIO_LOW_LEVEL; }

void notify(const MVK_gpio_registration& registration) {
  const MVK_gpio_interrupt& interrupt = registration.interrupt;
  if (interrupt.sema) MVK_semaphore_signal(interrupt.sema);
  if (interrupt.callback) interrupt.callback(interrupt.context);
}

void stop_debouncing(MVK_gpio_registration* registration) {
  if (registration->debouncing) MVK_timer_cancel(&registration->timer);
  registration->debouncing = false;
}

// A level that differs from the one that was reported is reported too.
void end_debouncing(void* context) {
  auto* registration = static_cast<MVK_gpio_registration*>(context);
  registration->debouncing = false;
  const bool changed = registration->last_level != registration->start_level;
  if (registration->kind == MVK_GPIO_BOTH_EDGES && changed) notify(*registration);
}

void serve(MVK_gpio_device* self, MVK_gpio_registration* registration) {
  std::uint8_t level = kUnknownLevel;
  if (registration->kind == MVK_GPIO_BOTH_EDGES) {
    level = MVK_read32(self, _mvk_gpio_offset(registration->pin)) & _MVK_GPIO_LEVEL;
    if (level == registration->last_level) return;
  }
  registration->last_level = level;
  if (registration->debouncing) return;
  if (registration->interrupt.debounce_us) {
    registration->debouncing = true;
    registration->start_level = level;
    MVK_timer_start(&registration->timer, registration->interrupt.debounce_us);
  }
  notify(*registration);
}

// What is pending is cleared before pins are read and reported, so that a change meanwhile counts anew. A lasting level
// would set it again: its interrupt is switched off first.
void serve_bank(MVK_gpio_device* self, std::uint32_t group, std::uint32_t bank) {
  const std::uint32_t pending = MVK_read32(self, _mvk_gpio_pending(group, bank));
  const auto is_pending = [=](const MVK_gpio_registration& registration) {
    return registration.in_use && _mvk_gpio_bank(registration.pin) == bank && pending >> registration.pin % 32 & 1;
  };
  for (const MVK_gpio_registration& registration : self->registrations)
    if (is_pending(registration) && is_one_shot(registration.kind))
      _mvk_gpio_change(self, registration.pin, _MVK_GPIO_MODE, _MVK_GPIO_INTERRUPT_OFF_MODE << 1);
  MVK_write32(self, _mvk_gpio_pending(group, bank), pending);
  for (MVK_gpio_registration& registration : self->registrations)
    if (is_pending(registration)) serve(self, &registration);
}

}  // namespace

MVK_gpio_registration* _mvk_gpio_find(MVK_gpio_device* self, std::uint32_t pin) {
  auto* found = std::ranges::find_if(self->registrations, [pin](const MVK_gpio_registration& registration) {
    return registration.in_use && registration.pin == pin;
  });
  return found == std::end(self->registrations) ? nullptr : found;
}

MVK_status _mvk_gpio_register(MVK_gpio_device* self, std::uint32_t pin, std::uint32_t kind,
                              const MVK_gpio_interrupt& interrupt) {
  const MVK_interrupt_guard masked;
  MVK_gpio_registration* registration = _mvk_gpio_find(self, pin);
  if (!registration) registration = std::ranges::find(self->registrations, false, &MVK_gpio_registration::in_use);
  if (registration == std::end(self->registrations)) return MVK_ST_NO_MEMORY;
  stop_debouncing(registration);
  *registration = {.in_use = true,
                   .debouncing = false,
                   .pin = static_cast<std::uint16_t>(pin),
                   .kind = static_cast<std::uint8_t>(kind),
                   .start_level = kUnknownLevel,
                   .last_level = kUnknownLevel,
                   .interrupt = interrupt,
                   .timer = {.callback = end_debouncing, .context = registration}};
  return MVK_ST_OK;
}

void _mvk_gpio_forget(MVK_gpio_device* self, std::uint32_t pin) {
  MVK_gpio_registration* registration = _mvk_gpio_find(self, pin);
  if (!registration) return;
  stop_debouncing(registration);
  registration->in_use = false;
}

void _mvk_gpio_forget_all(MVK_gpio_device* self) {
  const MVK_interrupt_guard masked;
  for (MVK_gpio_registration& registration : self->registrations) {
    stop_debouncing(&registration);
    registration.in_use = false;
  }
}

void _mvk_gpio_on_interrupt(void* context) {
  const auto* group = static_cast<const MVK_gpio_group*>(context);
  const std::uint32_t number = group - group->device->groups;
  for (std::uint32_t bank = 0; bank < kBanks; ++bank)
    if (group->banks >> bank & 1) serve_bank(group->device, number, bank);
}
