#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicManagerSynch.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CMMU.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"

namespace {

constexpr char kLogSource[] = "ffw64_rtxc/ffw/CBufferPoolDynamicManager";
constexpr std::uint32_t kDelivered = 0x1000'0000;  // in the second word, with the pin
constexpr std::uint32_t kPoolMask = 0x0fff'ffff;   // of a single buffer's second word

// Null for buffers that no host-fed pool owns.
const CBufferPoolDynamic* HostPoolOf(const CBuffer* buffer) {
  if (!buffer || !buffer->pool || buffer->pool->Id() == CBufferPool::kNoId) return nullptr;
  return static_cast<const CBufferPoolDynamic*>(buffer->pool);
}

// False when the host can't have meant it.
bool ReadMessage(const void* message, ffwInterProcMsg* copy) {
  const auto address = reinterpret_cast<std::uintptr_t>(message);
  if (!InSharedWindow(address, sizeof *copy) || CMMU::instance->WireShared(address, sizeof *copy, 0) != 0) return false;
  InvalidateDataCacheRange(message, sizeof *copy);
  std::memcpy(copy, message, sizeof *copy);
  CMMU::instance->UnwireShared(address, sizeof *copy, 0);
  const ffwInterProcMsgBuff& buffers = copy->buffers;
  return buffers.count <= ffwInterProcMsgBuff::kDescriptorsMax &&
         std::all_of(buffers.descriptor, buffers.descriptor + buffers.count,
                     [](const ffwInterProcBuffDescr& buffer) { return buffer.planes <= CBuffer::kPlanesMax; });
}

}  // namespace

struct CBufferPoolDynamicManagerSynch::Delivery : ffwAllocated {
  Delivery* next = nullptr;
  ffwInterProcMsg* message = nullptr;
  std::uint32_t pin = 0;
  std::uint32_t count = 0;                                           // of descriptors
  std::uint32_t awaited[ffwInterProcMsgBuff::kDescriptorsMax] = {};  // plane 0 of those in use; 0 for the others

  bool IsFull() const { return count == std::size(awaited); }
  std::uint32_t Awaited() const { return std::size(awaited) - std::ranges::count(awaited, 0u); }
  bool Awaits(std::uint32_t address) const { return address && std::ranges::count(awaited, address); }
  bool Released(std::uint32_t address) {
    if (!Awaits(address)) return false;
    *std::ranges::find(awaited, address) = 0;
    return true;
  }
};

CBufferPoolDynamicManagerSynch::CBufferPoolDynamicManagerSynch(const char* name, CObject* parent, int priority,
                                                               CChannelManager* h2t, std::uint64_t h2tIndex,
                                                               CChannelManager* t2h, std::uint64_t t2hIndex,
                                                               std::uint64_t pools, bool fillEmptyDescriptors)
    : CBufferPoolDynamicManager(name, parent, priority, h2t, h2tIndex, t2h, t2hIndex, pools, fillEmptyDescriptors),
      deliveries_(new Delivery[messages_.Count()]),
      lock_(CResourcePool::instance->ObjectAcquire()) {
  KS_defres(lock_, 1);
  Start();
}

CBufferPoolDynamicManagerSynch::~CBufferPoolDynamicManagerSynch() {
  End();
  CResourcePool::instance->Return(lock_);
  delete[] deliveries_;
}

void CBufferPoolDynamicManagerSynch::InstallCallback(DeliveryCallback callback, void* context) {
  const CResourceLock lock(lock_);
  callback_ = callback;
  callbackContext_ = context;
}

void CBufferPoolDynamicManagerSynch::ProcessH2T(void* address, std::uint32_t word1, std::uint32_t word2) {
  if (word2 & kList) return ProcessList(address);
  const void* planes[CBuffer::kPlanesMax] = {address};
  AddBuffer(word2 & kPoolMask, word1, 1, planes);
}

void CBufferPoolDynamicManagerSynch::ProcessList(const void* address) {
  ffwInterProcMsg message;
  if (!ReadMessage(address, &message)) {
    if (LogsErrors()) FFW_ERROR("the buffer message at %p is not valid\n", address);
    return;
  }
  std::for_each_n(message.buffers.descriptor, message.buffers.count, [this](const ffwInterProcBuffDescr& descriptor) {
    if (descriptor.planes == 0) return;
    const void* planes[CBuffer::kPlanesMax];
    std::ranges::transform(descriptor.planeAddress, planes,
                           [](std::uint32_t word) { return reinterpret_cast<void*>(std::uintptr_t{word}); });
    AddBuffer(descriptor.pool, std::uint64_t{descriptor.tag[1]} << 32 | descriptor.tag[0], descriptor.planes, planes);
  });
}

// What doesn't fit into one message goes into further ones. A delivery that is joined can't be sent meanwhile: the
// caller still holds one of its buffers.
void CBufferPoolDynamicManagerSynch::GiveAccessToHost(std::uint32_t pin, std::uint64_t count, CBuffer** buffers,
                                                      std::uint32_t metadataLength, const void* metadata) {
  CBuffer** const end = buffers + count;
  Delivery* joined = FindFirstSyncEntry(count, buffers);
  do {
    Delivery* delivery = joined ? joined : Open(pin);
    if (!delivery) return;
    buffers = Fill(delivery, buffers, end);
    ffwInterProcMsgBuff& content = delivery->message->buffers;
    const std::uint32_t length = std::min(metadataLength, ffwInterProcMsgBuff::kMetadataMax);
    content.metadataLength = length;
    std::copy_n(static_cast<const std::uint8_t*>(metadata), length, content.metadata);
    if (!joined) Await(delivery);
    joined = nullptr;
  } while (buffers != end);
}

// Null when there is no memory for messages.
CBufferPoolDynamicManagerSynch::Delivery* CBufferPoolDynamicManagerSynch::Open(std::uint32_t pin) {
  ffwInterProcMsg* message = deliveries_ ? messages_.Take(ffwInterProcMsg::kDelivery) : nullptr;
  if (!message) return nullptr;
  Delivery& delivery = deliveries_[messages_.IndexOf(message)];
  delivery = {};
  delivery.message = message;
  delivery.pin = pin;
  return &delivery;
}

// Answers the first buffer that has no room.
CBuffer** CBufferPoolDynamicManagerSynch::Fill(Delivery* delivery, CBuffer** buffers, CBuffer** end) const {
  for (; buffers != end; ++buffers) {
    CBuffer* buffer = *buffers;
    if (!IsListed(*delivery, buffer)) continue;
    if (delivery->IsFull()) break;
    const std::uint32_t index = delivery->count++;
    const CBufferPoolDynamic* pool = HostPoolOf(buffer);
    if (!pool) continue;  // an empty descriptor keeps its place
    BufferRefFill(&delivery->message->buffers.descriptor[index], buffer);
    delivery->awaited[index] = static_cast<std::uint32_t>(buffer->address[0]);
    // A delivery that doesn't wait for the buffer may be gone before it.
    if (pool->IsSynced() && delivery->awaited[index]) buffer->ipcSyncEntry = delivery;
  }
  return buffers;
}

bool CBufferPoolDynamicManagerSynch::IsListed(const Delivery& delivery, const CBuffer* buffer) const {
  if (!HostPoolOf(buffer)) return fillEmptyDescriptors_;
  return !buffer->ipcSyncEntry && !delivery.Awaits(static_cast<std::uint32_t>(buffer->address[0]));
}

void CBufferPoolDynamicManagerSynch::BufferRefFill(ffwInterProcBuffDescr* descriptor, CBuffer* buffer) {
  const std::uint32_t cleaned = buffer->writeBackPending ? ffwInterProcBuffDescr::kCleaned : 0;
  if (cleaned) buffer->WriteBack();
  const void* addresses[CBuffer::kPlanesMax];
  for (std::uint64_t i = 0; i < buffer->planes; ++i) {
    addresses[i] = reinterpret_cast<void*>(buffer->address[i]);
    descriptor->planeWord[i] = (buffer->payload[i] & ffwInterProcBuffDescr::kPayloadMask) | cleaned;
  }
  Describe(descriptor, buffer->pool->Id(), buffer->tag, buffer->planes, addresses);
}

CBufferPoolDynamicManagerSynch::Delivery* CBufferPoolDynamicManagerSynch::FindFirstSyncEntry(std::uint64_t count,
                                                                                             CBuffer** buffers) {
  CBuffer** const end = buffers + count;
  CBuffer** found =
      std::find_if(buffers, end, [](CBuffer* buffer) { return HostPoolOf(buffer) && buffer->ipcSyncEntry; });
  return found == end ? nullptr : static_cast<Delivery*>((*found)->ipcSyncEntry);
}

void CBufferPoolDynamicManagerSynch::Await(Delivery* delivery) {
  const CResourceLock lock(lock_);
  delivery->next = pending_;
  pending_ = delivery;
  SendComplete();
}

// In the synchronous manager a buffer that wasn't delivered counts as empty.
bool CBufferPoolDynamicManagerSynch::Return(const CBufferPool* pool, std::uint64_t tag, std::uint64_t planes,
                                            const void** addresses, eRecycleMode keptFrom) {
  if (!Match(addresses[0]))
    return CBufferPoolDynamicManager::Return(pool, tag, planes, addresses, std::min(keptFrom, eRecycleMode::KeepEmpty));
  CountReturned(pool->Id());
  return false;
}

// Whether a delivery has waited for the buffer at this address.
bool CBufferPoolDynamicManagerSynch::Match(const void* address) {
  const CResourceLock lock(lock_);
  bool matched = false;
  for (Delivery* delivery = pending_; delivery; delivery = delivery->next)
    if (delivery->Released(AddressWord(address))) matched = true;
  if (matched) SendComplete();
  return matched;
}

// The lock is kept, so that deliveries reach the host in the order in which they are complete. The callback may release
// buffers, which comes back here.
void CBufferPoolDynamicManagerSynch::SendComplete() {
  Delivery** link = &pending_;
  while (*link) {
    Delivery& delivery = **link;
    if (delivery.Awaited()) {
      link = &delivery.next;
      continue;
    }
    *link = delivery.next;
    Send(delivery);
    link = &pending_;
  }
}

void CBufferPoolDynamicManagerSynch::Send(const Delivery& delivery) {
  ffwInterProcMsg* message = delivery.message;
  message->buffers.count = delivery.count;
  if (callback_ && callback_(callbackContext_, &message->buffers) != 0)
    messages_.PutBack(message);
  else
    messages_.Send(message, delivery.pin | kDelivered);
}

int CBufferPoolDynamicManagerSynch::Info() const {
  CBufferPoolDynamicManager::Info();
  const CResourceLock commandLock(commandLock_);
  const CResourceLock lock(lock_);
  outputter_("  Buffers waiting to be delivered:\n");
  if (!pending_) outputter_("    NONE\n");
  std::uint32_t number = 0;
  for (const Delivery* delivery = pending_; delivery; delivery = delivery->next) PrintDelivery(number++, *delivery);
  return 0;
}

void CBufferPoolDynamicManagerSynch::PrintDelivery(std::uint32_t number, const Delivery& delivery) const {
  outputter_("    [%02u] [pin = %u] Buffers %u, to be released %u\n", number, delivery.pin, delivery.count,
             delivery.Awaited());
  for (std::uint32_t i = 0; i < delivery.count; ++i) {
    const ffwInterProcBuffDescr& descriptor = delivery.message->buffers.descriptor[i];
    const CBufferPoolDynamic* pool = PoolGet(descriptor.pool);
    outputter_("      [%u] pool[%u] %p [%s], tag = %#08lx\n", i, descriptor.pool, static_cast<const void*>(pool),
               pool ? pool->Name() : "NULL", std::uint64_t{descriptor.tag[1]} << 32 | descriptor.tag[0]);
  }
}
