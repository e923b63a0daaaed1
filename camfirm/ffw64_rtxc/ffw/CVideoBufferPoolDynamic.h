#pragma once

#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"

// Deliveries to the host don't wait for its buffers.
class CVideoBufferPoolDynamic : public CBufferPoolDynamic {
 public:
  CVideoBufferPoolDynamic(const char* name, CObject* parent, CBufferPoolDynamicManager* manager, bool cached,
                          std::uint32_t id, std::uint64_t capacity, bool skipWiring, bool unwireWithBufferSizes)
      : CBufferPoolDynamic(name, parent, manager, cached, id, capacity, skipWiring, false, unwireWithBufferSizes,
                           false) {}
};
