#include "camfirm/ffw64_rtxc/ffw/CMsgQueue.h"

#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/CPool.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

CMsgQueue::CMsgQueue(CPool* pool, void* owner, std::uint64_t depth) : CFifo(depth), pool_(pool), owner_(owner) {}

int CMsgQueue::Put(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                   const void* context) {
  if (count > kBuffersMax || contextLength > kContextMax) return kFailed;
  auto* entry = static_cast<sEntry*>(pool_->Get());
  if (!entry) return kFailed;
  entry->type = eCListMsgCmdType::BufferRef;
  entry->first = pin;
  entry->second = count;
  entry->contextLength = contextLength;
  if (count) std::memcpy(entry->buffers, buffers, count * sizeof *buffers);
  if (contextLength) std::memcpy(entry->context, context, contextLength);
  return Put(entry);
}

int CMsgQueue::Put(std::uint64_t code, std::uint64_t length, const void* data, Callback callback) {
  if (length > kDataMax) return kFailed;
  auto* entry = static_cast<sEntry*>(pool_->Get());
  if (!entry) return kFailed;
  entry->type = eCListMsgCmdType::Command;
  entry->first = code;
  entry->second = length;
  entry->callback = callback;
  if (length) std::memcpy(entry->data, data, length);
  return Put(entry);
}

int CMsgQueue::Put(const sEntry* entry) {
  if (CFifo::Put(reinterpret_cast<std::uint64_t>(entry)) == 0) return 0;
  pool_->Return(const_cast<sEntry*>(entry));
  return kFailed;
}

CMsgQueue::sEntry* CMsgQueue::Get(eCListMsgCmdType* type) {
  auto* entry = reinterpret_cast<sEntry*>(CFifo::Get());
  if (entry) *type = entry->type;
  return entry;
}

CMsgQueue::sEntry* CMsgQueue::GetIf(eCListMsgCmdType type) {
  const sEntry* oldest = PeekByIndex(0);
  return oldest && oldest->type == type ? Get(&type) : nullptr;
}

CMsgQueue::sEntry* CMsgQueue::GetCmd() { return GetIf(eCListMsgCmdType::Command); }
CMsgQueue::sEntry* CMsgQueue::GetBuffRef() { return GetIf(eCListMsgCmdType::BufferRef); }

CMsgQueue::sEntry* CMsgQueue::PeekByIndex(std::uint64_t index) const {
  return reinterpret_cast<sEntry*>(CFifo::PeekByIndex(index));
}

void CMsgQueue::DropByIndex(std::uint64_t index) {
  if (const std::uint64_t entry = Remove(index)) pool_->Return(reinterpret_cast<void*>(entry));
}

void CMsgQueue::ProcessCmd() {
  while (sEntry* entry = GetCmd()) {
    entry->callback(owner_, entry->first, entry->second, entry->data);
    pool_->Return(entry);
  }
}
