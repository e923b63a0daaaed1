#include "camfirm/ffw64_rtxc/ffw/CBufferPoolProxy.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/ffw/CBufferProxy.h"

CBufferPoolProxy::CBufferPoolProxy(const char* name, CObject* parent, std::uint64_t capacity, std::uint64_t blocks,
                                   const unsigned long* sizes, const unsigned long* alignments,
                                   const unsigned long* strides)
    : CBufferPool(name, parent, capacity, true) {
  Fill<CBufferProxy>();
  ConfigureInternal(blocks, sizes, alignments, strides);
}

void CBufferPoolProxy::Return(CBuffer* buffer) { TakeBack(buffer, spare_); }

CBuffer* CBufferPoolProxy::BufferLink(std::uint64_t tag, CBuffer* reference, std::uint64_t planes,
                                      const unsigned long* offsets, const unsigned long* sizes,
                                      const unsigned long* strides, const unsigned long* payloads) {
  auto* proxy = static_cast<CBufferProxy*>(spare_.Get(0));
  if (!proxy) return nullptr;
  planes = std::min(planes, CBuffer::kPlanesMax);
  const void* addresses[CBuffer::kPlanesMax];
  for (std::uint64_t i = 0; i < planes; ++i) addresses[i] = reinterpret_cast<void*>(reference->address[i] + offsets[i]);
  proxy->Link(tag, planes, addresses, sizes, strides, payloads);
  proxy->SetRef(reference);
  CountUse();
  return proxy;
}

void CBufferPoolProxy::Configure(std::uint64_t blocks, const unsigned long* sizes, const unsigned long* alignments,
                                 const unsigned long* strides, const sCompressBufferConfig* compression) {
  ConfigureInternal(blocks, sizes, alignments, strides, compression);
}

int CBufferPoolProxy::Info() const {
  CBufferPool::Info();
  outputter_("  available = %d\n", static_cast<int>(spare_.Count()));
  UsageInfo();
  return 0;
}
