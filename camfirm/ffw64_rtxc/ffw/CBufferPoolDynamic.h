#pragma once

#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"

class CBufferPoolDynamicManager;

// Buffers that the host lends. The manager decides what becomes of each after its last release.
class CBufferPoolDynamic : public CBufferPool {
 public:
  CBufferPoolDynamic(const char* name, CObject* parent, CBufferPoolDynamicManager* manager, bool cached,
                     std::uint32_t id, std::uint64_t capacity, bool skipWiring, bool synced, bool unwireWithBufferSizes,
                     bool callbackMode);
  CBufferPoolDynamic(const char* name, CObject* parent, CBufferPoolDynamicManager* manager, bool cached,
                     std::uint32_t id, std::uint64_t capacity, std::uint64_t blocks, const unsigned long* sizes,
                     const unsigned long* alignments, const unsigned long* strides, bool skipWiring, bool synced,
                     bool unwireWithBufferSizes, bool callbackMode);
  ~CBufferPoolDynamic() override;
  using CObject::Info;
  int Info() const override;
  void Return(CBuffer* buffer) override;
  void Add(std::uint64_t tag, const void* const* addresses);
  void Configure(std::uint64_t blocks, const unsigned long* sizes, const unsigned long* alignments,
                 const unsigned long* strides, const sCompressBufferConfig* compression = nullptr);
  bool IsRecycleModeSupported() const;
  bool IsSynced() const;

 protected:
  // Links a spare buffer over memory that no host lent; null when none is spare.
  CBuffer* LinkSpare(std::uint64_t tag, std::uint64_t planes, const void* const* addresses, const unsigned long* sizes,
                     const unsigned long* strides, const unsigned long* payloads);
};
