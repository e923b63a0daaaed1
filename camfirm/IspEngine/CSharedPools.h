#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

class CBufferPool;

// One block of shared memory, carved into static pools of cache-line-aligned buffers in its cached view. The pools are
// its children; deleting it waits until all their buffers are back.
class CSharedPools : public CObject {
 public:
  static std::uint64_t Bytes(std::uint32_t buffers, std::uint32_t bufferBytes);           // that one pool takes
  static CSharedPools* Create(const char* name, std::uint32_t tag, std::uint64_t bytes);  // null if the host refuses
  ~CSharedPools() override;

  CBufferPool* Add(const char* name, std::uint32_t buffers, std::uint32_t bufferBytes);

 private:
  CSharedPools(const char* name, void* memory, std::uint64_t bytes);

  void* const memory_;
  const std::uint64_t bytes_;
  std::uint64_t used_ = 0;
};
