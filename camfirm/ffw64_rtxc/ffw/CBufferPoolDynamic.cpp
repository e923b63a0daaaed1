#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"

#include <algorithm>
#include <functional>

#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CMMU.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

namespace {

constexpr char kLogSource[] = "ffw64_rtxc/ffw/CBufferPoolDynamic";

std::uint64_t Number(const void* address) { return reinterpret_cast<std::uintptr_t>(address); }

}  // namespace

struct CBufferPoolDynamic::Callbacks : ffwAllocated {
  static constexpr std::uint64_t kMax = 16;
  struct {
    Callback function;
    void* context;
  } entry[kMax];
  std::uint64_t count = 0;
  ResourceId lock = CResourcePool::instance->ObjectAcquire();

  Callbacks() { KS_defres(lock, 1); }
  ~Callbacks() { CResourcePool::instance->Return(lock); }
};

CBufferPoolDynamic::CBufferPoolDynamic(const char* name, CObject* parent, CBufferPoolDynamicManager* manager,
                                       bool cached, std::uint32_t id, std::uint64_t capacity, bool skipWiring,
                                       bool synced, bool unwireWithBufferSizes, bool callbackMode)
    : CBufferPool(name, parent, capacity, cached, id),
      manager_(manager),
      toBeWired_(CMMU::instance->IfDMASanityCheckEnabled() || (CMMU::instance->IsWiringEnabled() && !skipWiring)),
      synced_(synced),
      unwireWithBufferSizes_(unwireWithBufferSizes) {
  if (callbackMode) callbacks_ = new Callbacks;
  Fill<CBuffer>();
  manager_->Attach(id, this);
}

CBufferPoolDynamic::CBufferPoolDynamic(const char* name, CObject* parent, CBufferPoolDynamicManager* manager,
                                       bool cached, std::uint32_t id, std::uint64_t capacity, std::uint64_t blocks,
                                       const unsigned long* sizes, const unsigned long* alignments,
                                       const unsigned long* strides, bool skipWiring, bool synced,
                                       bool unwireWithBufferSizes, bool callbackMode)
    : CBufferPoolDynamic(name, parent, manager, cached, id, capacity, skipWiring, synced, unwireWithBufferSizes,
                         callbackMode) {
  Configure(blocks, sizes, alignments, strides);
}

CBufferPoolDynamic::~CBufferPoolDynamic() {
  manager_->Detach(Id());
  Recall();
  while (returning_ > 0) KS_delay(0, 1);
  delete callbacks_;
}

void CBufferPoolDynamic::Configure(std::uint64_t blocks, const unsigned long* sizes, const unsigned long* alignments,
                                   const unsigned long* strides, const sCompressBufferConfig* compression) {
  CInterruptLock lock;  // a detached pool would lose the buffers that the host is lending it
  ConfigureInternal(blocks, sizes, alignments, strides, compression);
}

CBufferPoolDynamic::eAdded CBufferPoolDynamic::Add(std::uint64_t tag, const void* const* addresses) {
  if (!LiesInHostMemory(addresses)) {
    if (LogsErrors())
      FFW_ERROR("buffer %#zx of %s: the pool has no layout, or a plane is outside the shared window\n", tag, Name());
    return eAdded::Refused;
  }
  if (!IsAligned(addresses)) {
    if (LogsErrors()) FFW_ERROR("buffer %#zx of %s: a plane is misaligned\n", tag, Name());
    return eAdded::Refused;
  }
  CBuffer* buffer = spare_.Get(0);
  if (!buffer) return eAdded::PoolFull;
  if (toBeWired_ && !Wire(blocks_, addresses, size_)) {
    Store(buffer, spare_);
    return eAdded::Refused;
  }
  BufferAssign(buffer, tag, addresses);
  buffer->PayloadSet(0);
  ++received_;
  Enqueue(buffer);
  if (callbacks_) CallBack();
  return eAdded::Yes;
}

// A pool without a layout has no use for a buffer yet.
bool CBufferPoolDynamic::LiesInHostMemory(const void* const* addresses) const {
  for (std::uint64_t i = 0; i < blocks_; ++i)
    if (size_[i] && !InSharedWindow(Number(addresses[i]), size_[i])) return false;
  return blocks_ > 0;
}

bool CBufferPoolDynamic::IsAligned(const void* const* addresses) const {
  return std::equal(addresses, addresses + blocks_, alignment_,
                    [](const void* address, unsigned long alignment) { return Number(address) % alignment == 0; });
}

void CBufferPoolDynamic::CallBack() {
  const CResourceLock lock(callbacks_->lock);
  if (callbacks_->count == 0) {
    if (LogsErrors()) FFW_ERROR("callbackList is empty!!!\n");
    return;
  }
  CBuffer* buffer = Get(kForEver);
  std::for_each_n(callbacks_->entry, callbacks_->count,
                  [buffer](const auto& entry) { entry.function(entry.context, buffer); });
  buffer->Release();
}

int CBufferPoolDynamic::InstallCallback(Callback callback, void* context) {
  if (!callbacks_) return kFailed;
  const CResourceLock lock(callbacks_->lock);
  if (callbacks_->count == Callbacks::kMax) return kFailed;
  callbacks_->entry[callbacks_->count++] = {callback, context};
  return 0;
}

// The buffer object is spare before the manager decides, which may add the host's memory again.
void CBufferPoolDynamic::Return(CBuffer* buffer) {
  const std::uint64_t tag = buffer->tag;
  const std::uint64_t planes = buffer->planes;
  const void* addresses[CBuffer::kPlanesMax] = {};
  unsigned long sizes[CBuffer::kPlanesMax];
  for (std::uint64_t i = 0; i < planes; ++i) {
    addresses[i] = reinterpret_cast<void*>(buffer->address[i]);
    sizes[i] = unwireWithBufferSizes_ ? buffer->size[i] : size_[i];
  }
  const bool empty = std::all_of(buffer->payload, buffer->payload + planes, [](std::uint32_t bytes) { return !bytes; });
  // The pool would take memory that was lent for a smaller layout to have the size of the present one.
  const bool fits = planes == blocks_ && std::equal(buffer->size, buffer->size + planes, size_, std::greater_equal());
  const eRecycleMode keptFrom = !fits   ? eRecycleMode::GiveBack
                                : empty ? eRecycleMode::KeepEmpty
                                        : eRecycleMode::KeepAll;
  buffer->ipcSyncEntry = nullptr;
  {
    CInterruptLock lock;
    ++returning_;
    ++exchanged_;
    Store(buffer, spare_);
  }
  manager_->RoomMade();

  if (toBeWired_) Unwire(planes, addresses, sizes);
  const bool kept = manager_->Return(this, tag, planes, addresses, keptFrom);

  // The pool may be deleted from here on.
  CInterruptLock lock;
  const SemaphoreId semaphore = returnSemaphore_;
  if (!kept) ++returned_;
  --returning_;
  if (semaphore) KS_signal(semaphore);
}

CBuffer* CBufferPoolDynamic::LinkSpare(std::uint64_t tag, std::uint64_t planes, const void* const* addresses,
                                       const unsigned long* sizes, const unsigned long* strides,
                                       const unsigned long* payloads) {
  CBuffer* buffer = spare_.Get(0);
  if (!buffer) return nullptr;
  if (toBeWired_ && !Wire(planes, addresses, sizes)) {
    Store(buffer, spare_);
    return nullptr;
  }
  Link(buffer, tag, planes, addresses, sizes, strides, payloads);
  CountUse();
  return buffer;
}

// All planes or none.
bool CBufferPoolDynamic::Wire(std::uint64_t planes, const void* const* addresses, const unsigned long* sizes) const {
  for (std::uint64_t i = 0; i < planes; ++i) {
    if (CMMU::instance->WireShared(Number(addresses[i]), sizes[i], 0) == 0) continue;
    Unwire(i, addresses, sizes);
    return false;
  }
  return true;
}

void CBufferPoolDynamic::Unwire(std::uint64_t planes, const void* const* addresses, const unsigned long* sizes) const {
  for (std::uint64_t i = 0; i < planes; ++i) CMMU::instance->UnwireShared(Number(addresses[i]), sizes[i], 0);
}

int CBufferPoolDynamic::Info() const {
  const auto text = [](bool flag) { return flag ? "TRUE" : "FALSE"; };
  CBufferPool::Info();
  outputter_("  Dynamic manager = %p, [%s], id = %d\n", static_cast<const void*>(manager_), manager_->Name(),
             static_cast<int>(Id()));
  outputter_("  To be wired flag = %s\n", text(toBeWired_));
  outputter_("  To be synced flag = %s\n", text(synced_));
  outputter_("  received = %zu\n", std::uint64_t{received_});
  outputter_("  returned = %zu (not necessarily all delivered yet)\n", std::uint64_t{returned_});
  outputter_("  available = %d\n", static_cast<int>(BufferInPoolGet()));
  UsageInfo();
  return 0;
}
