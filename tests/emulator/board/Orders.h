#pragma once

#include <cstdint>

// How the board's test image (main.cpp) and its test (BoardTest.cpp) talk: through registers that lie where the image
// has mapped some.
namespace board {

inline constexpr std::uint64_t kOrder = 0x2'2A00'0000;      // 32 bits
inline constexpr std::uint64_t kReport = 0x2'2A00'0008;     // 64 bits, any number of times
inline constexpr std::uint64_t kInterrupt = 0x2'2A00'0010;  // 32 bits: 1 raises the interrupt line, 0 lowers it

// In shared memory: the size of an LZ4 block and the block itself; what the image makes of it.
inline constexpr std::uint64_t kBlock = 0x0110'0000, kDecoded = 0x0120'0000;
inline constexpr std::uint32_t kDecodedMax = 0x1'0000;

enum Order : std::uint32_t {
  kBoot,       // reports the restart counter, ffwFirstCheck() and the free heap
  kAllocate,   // reports how much of the heap is taken after three small allocations, and after they are freed
  kMapMemory,  // turns the MMU on; reports what it wrote to shared memory through the other view
  kFault,      // reads an address that isn't mapped; reports its caller, the exception's type and frame, and the caller
               // that a backtrace finds
  kSuspend,    // reports the restart counter and waits for power to go; then what it finds, and so on
  kRunKernel,  // reports how many of the kernel's own tests fail
  kDecode,     // decodes the block; reports the number of bytes
  kDecompose,  // reports the singular values of a matrix, and the error of the product of its factors, all as doubles
};

}  // namespace board
