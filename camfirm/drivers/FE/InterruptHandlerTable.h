#pragma once

#include <atomic>
#include <cstdint>

#include "camfirm/drivers/FE/IspTypes.h"

// Up to 16 handlers for each interrupt source, called newest first. A handle is (source << 8) | n with n from 1 to 16.
//
// The table has no lock: callers serialise Add and Remove. A chain changes with a single store, so Call may interrupt
// either of them, and a handler may remove itself.
template <typename Handler>
class InterruptHandlerTable {
 public:
  static constexpr std::uint8_t kHandlersPerSource = 16;

  static constexpr eAispInterruptSource SourceOf(int handle) {
    return eAispInterruptSource{static_cast<std::uint32_t>(handle) >> 8 & 0xFF};
  }

  // Returns the handle, or 0 if the source is unknown or has no free entry.
  int Add(eAispInterruptSource source, Handler handler, void* context) {
    if (Number(source) >= kInterruptSources) return 0;
    Chains& chains = sources_[Number(source)];
    const std::uint8_t n = chains.firstFree;
    if (n == kEnd) return 0;
    chains.firstFree = chains.next[n - 1];
    chains.entries[n - 1] = {handler, context};
    chains.next[n - 1] = chains.firstActive;
    std::atomic_signal_fence(std::memory_order_release);
    chains.firstActive = n;
    return static_cast<int>(Number(source) << 8 | n);
  }

  // Returns false if the handle is not registered.
  bool Remove(int handle) {
    if (Number(SourceOf(handle)) >= kInterruptSources) return false;
    Chains& chains = sources_[Number(SourceOf(handle))];
    const auto n = static_cast<std::uint8_t>(handle);
    std::uint8_t* link = &chains.firstActive;
    while (*link != kEnd && *link != n) link = &chains.next[*link - 1];
    if (*link == kEnd) return false;
    *link = chains.next[n - 1];
    std::atomic_signal_fence(std::memory_order_release);
    chains.next[n - 1] = chains.firstFree;
    chains.firstFree = n;
    return true;
  }

  bool IsEmpty(eAispInterruptSource source) const { return sources_[Number(source)].firstActive == kEnd; }

  // Calls handler(context, arguments...) for every handler of the source.
  template <typename... Arguments>
  void Call(eAispInterruptSource source, Arguments... arguments) const {
    const Chains& chains = sources_[Number(source)];
    for (std::uint8_t n = chains.firstActive; n != kEnd;) {
      const Entry entry = chains.entries[n - 1];
      n = chains.next[n - 1];
      entry.handler(entry.context, arguments...);
    }
  }

 private:
  static constexpr std::uint8_t kEnd = 0;

  struct Entry {
    Handler handler = nullptr;
    void* context = nullptr;
  };
  // Entries are numbered from 1, and each is either in the free chain or in the active one.
  struct Chains {
    Entry entries[kHandlersPerSource];
    std::uint8_t next[kHandlersPerSource] = {2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, kEnd};
    std::uint8_t firstFree = 1;
    std::uint8_t firstActive = kEnd;
  };

  Chains sources_[kInterruptSources];
};
