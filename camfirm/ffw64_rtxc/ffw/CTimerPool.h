#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

struct _clkblk;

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
  bool Seek(const _clkblk* timer, std::uint64_t step);  // moves the cursor to the timer's slot; null: to an empty one

  long lock_;
  _clkblk** table_;
  std::uint64_t capacity_ = 0;
  std::uint32_t free_ = 0;
  std::uint32_t exchanged_ = 0;
  std::uint32_t watermark_ = 0;
  std::uint64_t cursor_ = 0;
};
