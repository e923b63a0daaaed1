#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

// How the monitor, which runs in the emulator beneath the image, asks the process that holds the machine. There is one
// request at a time, and the image stands still until it is answered.
namespace emulator {

inline constexpr std::uint64_t kRamBytes = 0xC000'0000;  // the image's memory, from address 0; all else is registers
inline constexpr std::uint64_t kExchange = kRamBytes;    // the monitor follows, see monitor.ld
inline constexpr std::uint64_t kHiddenBytes = 0x10'0000;

// How long a side stays awake: some 20 us, which is what it costs to wake a sleeper. And a full barrier.
#ifdef __aarch64__
inline constexpr unsigned kTurnsAwake = 10'000;
inline void fence() {
  // The emulator leaves a lone core's barriers out, but takes a lock to read its clock.
  std::uint64_t time;
  asm volatile("mrs %0, cntpct_el0" : "=r"(time) : : "memory");
}
#else
inline constexpr unsigned kTurnsAwake = 70'000;
inline void fence() { std::atomic_thread_fence(std::memory_order_seq_cst); }
#endif

// One side counts up and the other waits for it: awake at first, since most answers take less than a microsecond, then
// asleep. Each word is written by one side only: the emulator's read-modify-write is not atomic to a peer.
struct Signal {
  std::atomic<std::uint32_t> count;
  std::atomic<std::uint32_t> sleeper;

  template <typename Wake>
  void post(Wake wake) {
    count.store(count.load(std::memory_order_relaxed) + 1, std::memory_order_release);
    fence();
    if (sleeper.load(std::memory_order_relaxed)) wake();
  }

  // `sleep` may return too early.
  template <typename Sleep>
  void await(std::uint32_t wanted, Sleep sleep) {
    while (!reached(wanted)) {
      sleeper.store(1, std::memory_order_relaxed);
      fence();
      if (count.load(std::memory_order_relaxed) != wanted) sleep();
      sleeper.store(0, std::memory_order_relaxed);
    }
  }

 private:
  bool reached(std::uint32_t wanted) const {
    for (unsigned turn = 0; turn < kTurnsAwake; ++turn)
      if (count.load(std::memory_order_acquire) == wanted) return true;
    return false;
  }
};

enum class Request : std::uint32_t {
  kReady,  // the monitor is up and wants an image to start
  kRead,
  kWrite,
  kWait,  // until the interrupt line is raised
  kFault,
};

struct Exchange {
  // Written by the monitor.
  Signal requests;
  Request request;
  std::uint32_t bytes;
  std::uint64_t address;
  std::uint64_t value;     // kWrite: the value; kFault: the exception syndrome
  std::uint64_t location;  // of the instruction
  std::uint64_t caller;    // its link register

  // Written by the machine's process; the interrupt line holds until the next answer.
  alignas(64) Signal answers;
  std::uint32_t interruptLine;
  std::uint32_t start;  // not 0: leave what the image did and start it at `entry`
  std::uint64_t result;
  std::uint64_t entry;
  std::uint64_t argument;  // in the first argument register
};
static_assert(std::atomic<std::uint32_t>::is_always_lock_free);
static_assert(offsetof(Exchange, answers) == 64 && sizeof(Exchange) == 128);

}  // namespace emulator
