#include <cstdlib>
#include <cstring>

#include "hardware/Hw.h"
#include "tests/emulator/Sample.h"

namespace {

// Not cleared at start: shows that a restart keeps the memory.
std::uint32_t starts = 100;

constexpr std::size_t kBufferBytes = 64;

void fill(std::uint8_t* buffer) {
  for (std::size_t i = 0; i < kBufferBytes; ++i) buffer[i] = i;
}

// True if `buffer` holds `size` bytes from `from` on at `to`, and its own elsewhere.
bool copied(const std::uint8_t* buffer, std::size_t to, std::size_t from, std::size_t size) {
  for (std::size_t i = 0; i < kBufferBytes; ++i) {
    const bool inside = i - to < size;
    if (buffer[i] != (inside ? i - to + from : i)) return false;
  }
  return true;
}

bool cleared(const std::uint8_t* buffer, std::size_t to, std::size_t size) {
  for (std::size_t i = 0; i < kBufferBytes; ++i)
    if (buffer[i] != (i - to < size ? 0xa5 : i)) return false;
  return true;
}

// Every alignment and overlap of small copies; answers how many are wrong.
std::uint32_t checkCopies() {
  alignas(8) std::uint8_t buffer[kBufferBytes];
  alignas(8) std::uint8_t original[kBufferBytes];
  fill(original);
  std::uint32_t wrong = 0;
  for (std::size_t to = 0; to < 20; ++to)
    for (std::size_t size = 0; size < 40; ++size) {
      fill(buffer);
      wrong += !cleared(static_cast<std::uint8_t*>(std::memset(buffer + to, 0xa5, size)) - to, to, size);
      for (std::size_t from = 0; from < 20; ++from) {
        fill(buffer);
        wrong +=
            !copied(static_cast<std::uint8_t*>(std::memcpy(buffer + to, original + from, size)) - to, to, from, size);
        fill(buffer);
        wrong +=
            !copied(static_cast<std::uint8_t*>(std::memmove(buffer + to, buffer + from, size)) - to, to, from, size);
      }
    }
  return wrong;
}

void obey(std::uint32_t order) {
  switch (order) {
    case sample::kRun:
      sample::run();
      break;
    case sample::kCheckCopies:
      return HwWrite32(sample::kReport, checkCopies());
    case sample::kAbort:
      std::abort();
    case sample::kComputeForEver:
      for (;;) asm volatile("");
    case sample::kPairedAccess:
      asm volatile("stp xzr, xzr, [%0]" : : "r"(sample::kReport) : "memory");
      break;
    case sample::kJumpIntoRegisters:
      reinterpret_cast<void (*)()>(sample::kDevice)();
  }
}

}  // namespace

extern "C" void imageMain(std::uint64_t argument) {
  HwWrite32(sample::kReport, ++starts);
  HwWrite64(sample::kReport, argument);
  obey(HwRead32(sample::kOrder));
  HwWrite32(sample::kDone, 1);
  for (;;) HwWaitForInterrupt();
}

extern "C" void imageInterrupt() { sample::interrupt(); }
