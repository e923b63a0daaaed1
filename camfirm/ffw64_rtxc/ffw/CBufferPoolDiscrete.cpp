#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDiscrete.h"

CBufferPoolDiscrete::CBufferPoolDiscrete(const char* name, CObject* parent, std::uint64_t capacity,
                                         std::uint64_t blocks, const unsigned long* sizes,
                                         const unsigned long* alignments, const unsigned long* strides)
    : CBufferPool(name, parent, capacity, true) {
  Fill<CBuffer>();
  ConfigureInternal(blocks, sizes, alignments, strides);
}

void CBufferPoolDiscrete::Add(void* memory, std::uint64_t tag) {
  CBuffer* buffer = spare_.Get(kForEver);
  std::uint64_t starts[CBuffer::kPlanesMax];
  LayOut(memory, 1, starts);
  const void* addresses[CBuffer::kPlanesMax];
  for (std::uint64_t i = 0; i < blocks_; ++i) addresses[i] = reinterpret_cast<void*>(starts[i]);
  BufferAssign(buffer, tag, addresses);
  Enqueue(buffer);
}

void CBufferPoolDiscrete::Configure(std::uint64_t blocks, const unsigned long* sizes, const unsigned long* alignments,
                                    const unsigned long* strides, const sCompressBufferConfig* compression) {
  Recall();
  ConfigureInternal(blocks, sizes, alignments, strides, compression);
}

std::uint64_t CBufferPoolDiscrete::BufferSizeGet(std::uint64_t blocks, const unsigned long* sizes,
                                                 const unsigned long* alignments) {
  return AreaSizeGet(1, blocks, sizes, alignments);
}

int CBufferPoolDiscrete::Info() const {
  CBufferPool::Info();
  outputter_("  available = %d\n", static_cast<int>(BufferInPoolGet()));
  UsageInfo();
  return 0;
}
