#pragma once

#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"

// Puts buffers over memory that isn't the pool's, for as long as they are in use.
class CBufferPoolDynamicDummy : public CBufferPoolDynamic {
 public:
  CBufferPoolDynamicDummy(const char* name, CObject* parent, CBufferPoolDynamicManager* manager, bool cached,
                          std::uint32_t id, std::uint64_t capacity, bool skipWiring)
      : CBufferPoolDynamic(name, parent, manager, cached, id, capacity, skipWiring, /*synced=*/true,
                           /*unwireWithBufferSizes=*/true, /*callbackMode=*/false) {}
  CBuffer* BufferLink(std::uint64_t tag, std::uint64_t planes, const void* const* addresses, const unsigned long* sizes,
                      const unsigned long* strides, const unsigned long* payloads) {
    return LinkSpare(tag, planes, addresses, sizes, strides, payloads);
  }
};
