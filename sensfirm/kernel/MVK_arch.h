#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_thread.h"

// The seam between the kernel and the processor: the scheduler decides which thread runs, the port enters it.

struct mvk_exception_frame;
struct MVK_context;  // the registers of a thread that is not running

// Provided by the port.

void MVK_arch_start();              // exceptions and interrupts reach the kernel from here on
bool MVK_arch_in_thread_context();  // false in exception and interrupt handlers

// The new context begins in MVK_thread_start, with interrupts open. Null when memory is short.
MVK_context* MVK_arch_context_new(void* stack_top, MVK_thread_entry entry, void* argument);
MVK_context* MVK_arch_context_adopt();  // of the calling boot code
void MVK_arch_context_free(MVK_context* context);
const mvk_exception_frame* MVK_arch_frame(const MVK_context* context);  // null where frames can't be walked

// Names the context that the next return from an exception or interrupt enters.
void MVK_arch_set_current_context(MVK_context* context);

void MVK_arch_open_system_errors();
void MVK_arch_mask_fast_interrupts(bool masked);  // which MVK_interrupts_disable leaves open

// Runs MVK_schedule as an exception does. Interrupts are masked before and after; other threads may run in between.
void MVK_arch_yield();

extern "C" void MVK_cpu_wait();  // until an interrupt is pending, masked or not
[[noreturn]] void MVK_cpu_stop();

// Saves the processor's state into the power record and returns 1; returns 0 when execution comes back after a reset
// with memory retained. The caller's frame must still exist then: call it as one would setjmp.
extern "C" int MVK_power_save_context(void* cpu_area, void* float_area) __attribute__((returns_twice));
extern "C" int MVK_cpu_retention_wait();  // 1 when the processor lost its state in the wait and got it back

std::uint64_t MVK_arch_virt_to_phys(std::uint64_t address);  // all ones when the address isn't mapped
void MVK_arch_invalidate_tlb();
void MVK_arch_invalidate_tlb_entry(std::uint64_t address);  // a changed page or block

// Called by the port, with interrupts masked.

bool MVK_schedule();            // tells whether another thread was chosen
bool MVK_interrupt_dispatch();  // at an interrupt; true when MVK_schedule must run before returning from it
void MVK_fast_interrupt_dispatch();
[[noreturn]] void MVK_thread_start(MVK_thread_entry entry, void* argument);
