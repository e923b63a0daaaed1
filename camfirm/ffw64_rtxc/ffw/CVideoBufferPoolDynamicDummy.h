#pragma once

#include "camfirm/ffw64_rtxc/ffw/CVideoBufferPoolDynamic.h"

// As CBufferPoolDynamicDummy.
class CVideoBufferPoolDynamicDummy : public CVideoBufferPoolDynamic {
 public:
  CVideoBufferPoolDynamicDummy(const char* name, CObject* parent, CBufferPoolDynamicManager* manager, bool cached,
                               std::uint32_t id, std::uint64_t capacity, bool skipWiring)
      : CVideoBufferPoolDynamic(name, parent, manager, cached, id, capacity, skipWiring, true) {}
  CBuffer* BufferLink(std::uint64_t tag, std::uint64_t planes, const void* const* addresses, const unsigned long* sizes,
                      const unsigned long* strides, const unsigned long* payloads) {
    return LinkSpare(tag, planes, addresses, sizes, strides, payloads);
  }
};
