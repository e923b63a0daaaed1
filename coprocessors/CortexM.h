#pragma once

#include <stdint.h>

// What both programs need of their processor. They are built without any library.
namespace cortex {

inline volatile uint32_t& Register(uintptr_t address) { return *reinterpret_cast<volatile uint32_t*>(address); }

[[noreturn]] inline void WaitForEver() {
  for (;;) asm volatile("wfi");
}

[[noreturn]] inline void Idle() {
  asm volatile("cpsie i" ::: "memory");
  WaitForEver();
}

inline void InterruptEnable(unsigned number) {
  constexpr uintptr_t kSetEnable = 0xE000'E100;
  Register(kSetEnable + 4 * (number / 32)) = 1u << number % 32;
}

using Handler = void (*)();

struct Interrupt {
  unsigned number;
  Handler handler;
};

// Whatever has no handler of its own stops the program.
struct VectorTable {
  static constexpr unsigned kExceptions = 14, kInterrupts = 57;

  template <unsigned kCount>
  constexpr VectorTable(Handler start, const Interrupt (&served)[kCount]) : reset(start) {
    for (Handler& handler : exceptions) handler = WaitForEver;
    for (Handler& handler : interrupts) handler = WaitForEver;
    for (const Interrupt& interrupt : served) interrupts[interrupt.number] = interrupt.handler;
  }

  uint32_t stackTop = 0x1000'1000;
  Handler reset;
  Handler exceptions[kExceptions] = {};
  Handler interrupts[kInterrupts] = {};
};

extern "C" uint32_t dataStart[], dataEnd[];

inline void Prepare() {
  constexpr uintptr_t kVectorTableOffset = 0xE000'ED08;
  for (volatile uint32_t* word = dataStart; word != dataEnd; ++word) *word = 0;
  Register(kVectorTableOffset) = 0;
}

}  // namespace cortex
