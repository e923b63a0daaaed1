#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Memory that the host can read at any time, for counters and addresses that help to find faults.
class CMemoryDump : public CObject {
 public:
  CMemoryDump(const char* name, CObject* parent, std::uint64_t size);
  ~CMemoryDump() override;
  using CObject::Info;
  int Info() const override;

  std::uint32_t* Words() const { return words_; }
  std::uint64_t Size() const { return size_; }  // in bytes

  static CMemoryDump* instance;  // null when the host granted no memory

 private:
  const std::uint64_t size_;
  std::uint32_t* const words_;
};
