#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Accounts for the semaphores that interrupt handlers signal. May be used from interrupt context.
class CSignalPool : public CObject {
 public:
  CSignalPool(const char* name, CObject* parent, std::uint64_t count);
  ~CSignalPool() override;
  using CObject::Info;
  int Info() const override;
  bool Acquire();
  void Return();
  std::uint64_t Available() const { return available_; }
  std::uint64_t Total() const { return capacity_; }
  static CSignalPool* instance;

 private:
  std::uint64_t capacity_;
  std::uint64_t available_;
  std::uint64_t exchanged_ = 0;
  std::uint64_t watermark_ = 0;
};
