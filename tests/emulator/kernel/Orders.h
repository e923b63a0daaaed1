#pragma once

#include <cstdint>

// How the sensor kernel's test image (main.cpp) and its test (KernelTest.cpp) talk: through registers of their own.
namespace kernel {

inline constexpr std::uint64_t kRegisters = 0x2'2A00'0000;
inline constexpr std::uint64_t kRegisterBytes = 0x1000;
enum Register : std::uint64_t {
  kOrder = 0,       // 32 bits
  kReport = 8,      // 64 bits, any number of times
  kInterrupt = 16,  // 32 bits: raises kLine
};
inline constexpr std::uint32_t kLine = 0x10000 | 100;
inline constexpr std::uint64_t kHostBuffer = 0x4000'4000;  // a page

enum Order : std::uint32_t {
  kBoot,     // reports what data, zero-filled data, a static object and the counter's frequency start with
  kThreads,  // threads report their names as interrupts wake them, then whether their registers were kept
  kHook,     // reads an address that isn't mapped; a hook reports the fault and skips the instruction
  kSuspend,  // suspends the processor; when it is back, reports how often and what it kept
  kTrace,    // an interrupt handler reports its backtrace
  kLost,     // reports the backtrace of a frame whose pointer leads to registers
  kBuffer,   // writes the SHA-256 of the first 3 bytes of the host's buffer behind them; reports when it is in reach
  // These stop the kernel. They report where its halt record lies.
  kFault,
  kNestedFault,
  kSmashStack,
};

}  // namespace kernel
