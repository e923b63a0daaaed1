#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"

#include <algorithm>

CBufferPoolStatic::CBufferPoolStatic(const char* name, CObject* parent, std::uint64_t capacity, std::uint64_t blocks,
                                     const unsigned long* sizes, const unsigned long* alignments,
                                     const unsigned long* strides)
    : CBufferPool(name, parent, capacity, true) {
  Fill<CBuffer>();
  const std::uint64_t size = PoolSizeGet(capacity, blocks, sizes, alignments);
  ownMemory_ = _ffwMalloc(size);
  Configure(ownMemory_, size, capacity, blocks, sizes, alignments, strides);
}

CBufferPoolStatic::CBufferPoolStatic(const char* name, CObject* parent, void* memory, std::uint64_t memorySize,
                                     std::uint64_t capacity, std::uint64_t blocks, const unsigned long* sizes,
                                     const unsigned long* alignments, const unsigned long* strides)
    : CBufferPool(name, parent, capacity, true) {
  Fill<CBuffer>();
  Configure(memory, memorySize, capacity, blocks, sizes, alignments, strides);
}

CBufferPoolStatic::~CBufferPoolStatic() {
  Recall();
  _ffwFree(ownMemory_);
}

void CBufferPoolStatic::Configure(void* memory, std::uint64_t memorySize, std::uint64_t count, std::uint64_t blocks,
                                  const unsigned long* sizes, const unsigned long* alignments,
                                  const unsigned long* strides) {
  Recall();
  if (memory != ownMemory_) {
    _ffwFree(ownMemory_);
    ownMemory_ = nullptr;
  }
  ConfigureInternal(blocks, sizes, alignments, strides);

  std::uint64_t starts[CBuffer::kPlanesMax];
  const std::uint64_t end = LayOut(memory, count, starts);
  if (!memory || end > reinterpret_cast<std::uint64_t>(memory) + memorySize) return;
  for (std::uint64_t i = 0; i < count; ++i) {
    CBuffer* buffer = spare_.Get(0);
    if (!buffer) return;
    const void* addresses[CBuffer::kPlanesMax];
    for (std::uint64_t j = 0; j < blocks_; ++j)
      addresses[j] = reinterpret_cast<void*>(size_[j] ? starts[j] + ContainerGet(size_[j], alignment_[j]) * i : 0);
    BufferAssign(buffer, 0, addresses);
    Enqueue(buffer);
  }
}

std::uint64_t CBufferPoolStatic::PoolSizeGet(std::uint64_t capacity, std::uint64_t blocks, const unsigned long* sizes,
                                             const unsigned long* alignments) {
  return AreaSizeGet(capacity, blocks, sizes, alignments);
}

int CBufferPoolStatic::Info() const {
  CBufferPool::Info();
  outputter_("  buffers internally allocated = %s\n", ownMemory_ ? "TRUE" : "FALSE");
  outputter_("  available = %d, %s\n", static_cast<int>(BufferInPoolGet()), InUse() == 0 ? "full" : "not full");
  UsageInfo();
  return 0;
}
