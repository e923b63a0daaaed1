#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_status.h"

struct MVK_device;

// Interrupts of the processor. Disabling tells whether they were enabled, which restoring takes back.
bool MVK_interrupts_disable();
void MVK_interrupts_restore(bool enabled);
bool MVK_are_interrupts_enabled();

class MVK_interrupt_guard {
 public:
  MVK_interrupt_guard() : enabled_(MVK_interrupts_disable()) {}
  ~MVK_interrupt_guard() { MVK_interrupts_restore(enabled_); }
  MVK_interrupt_guard(const MVK_interrupt_guard&) = delete;
  MVK_interrupt_guard& operator=(const MVK_interrupt_guard&) = delete;

 private:
  bool enabled_;
};

// Identifiers of interrupt sources.
using MVK_interrupt_id = std::uint32_t;
inline constexpr std::uint32_t MVK_PERIPHERAL_INTERRUPTS = 128;
constexpr MVK_interrupt_id MVK_peripheral_interrupt(std::uint32_t line) { return 0x10000 | line; }
constexpr MVK_interrupt_id MVK_local_interrupt(std::uint32_t line) { return 0x40000 | line; }
inline constexpr MVK_interrupt_id MVK_PHYSICAL_TIMER_INTERRUPT = 0x70000;
inline constexpr MVK_interrupt_id MVK_VIRTUAL_TIMER_INTERRUPT = 0x70008;

using MVK_interrupt_handler = void (*)(void* context);  // runs with interrupts masked and must not block

// Sources of the interrupt controller. The first two return whether the source was enabled.
bool MVK_interrupt_enable(MVK_interrupt_id id);
bool MVK_interrupt_disable(MVK_interrupt_id id);
MVK_status MVK_interrupt_set_handler(MVK_interrupt_id id, MVK_interrupt_handler handler, void* context);
bool MVK_interrupt_has_handler(MVK_interrupt_id id);  // or had one: the source is the firmware's own

extern MVK_device* MVK_interrupt_controller;  // set when it is opened
