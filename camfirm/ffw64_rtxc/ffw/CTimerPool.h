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
};
