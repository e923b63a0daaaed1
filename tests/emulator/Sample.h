#pragma once

#include <cstdint>

// A firmware in miniature, run natively and in the emulator: the machine must see the same of both.
namespace sample {

inline constexpr std::uint64_t kDevice = 0x2'1000'0000;
inline constexpr std::uint64_t kPending = kDevice + 0x00;      // the timer that expired, from 1
inline constexpr std::uint64_t kAcknowledge = kDevice + 0x08;  // lowers the interrupt line
inline constexpr std::uint64_t kReport = kDevice + 0x10;
inline constexpr std::uint64_t kDone = kDevice + 0x18;

// For the image only: see image/main.cpp.
inline constexpr std::uint64_t kOrder = kDevice + 0x20;
inline constexpr std::uint64_t kRaise = kDevice + 0x28;  // raises the interrupt line
enum Order : std::uint32_t {
  kRun,
  kCheckCopies,
  kTestKernel,
  kAbort,
  kComputeForEver,
  kPairedAccess,
  kJumpIntoRegisters,
  kEndEmulator
};

void run();
void interrupt();

}  // namespace sample
