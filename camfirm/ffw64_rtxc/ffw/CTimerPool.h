#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

struct _clkblk;

// Hands out the kernel's timers, at most so many at a time.
class CTimerPool : public CObject {
 public:
  CTimerPool(const char* name, CObject* parent, std::uint64_t count);
  ~CTimerPool() override;
  using CObject::Info;
  int Info() const override;
  _clkblk* Acquire();  // null when none is left
  void Return(_clkblk* timer);
  static CTimerPool* instance;

 private:
  ResourceId lock_;
  _clkblk** table_;  // those in use; null in free slots
  std::uint64_t capacity_ = 0;
  std::uint32_t free_ = 0;
  std::uint32_t exchanged_ = 0;
  std::uint32_t watermark_ = 0;
};
