#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CMMU.h"

// The host's memory is mapped while this lives, where it isn't always.
class CWired {
 public:
  CWired(const void* memory, std::uint64_t length)
      : address_(reinterpret_cast<std::uintptr_t>(memory)), length_(length), wires_(CMMU::instance->IsWiringEnabled()) {
    if (wires_) CMMU::instance->WireShared(address_, length_, 0);
  }
  ~CWired() {
    if (wires_) CMMU::instance->UnwireShared(address_, length_, 0);
  }
  CWired(const CWired&) = delete;
  CWired& operator=(const CWired&) = delete;

 private:
  std::uint64_t address_;
  std::uint64_t length_;
  bool wires_;
};
