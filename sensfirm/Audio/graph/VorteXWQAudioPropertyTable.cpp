#include "sensfirm/Audio/graph/VorteXWQAudioPropertyTable.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "sensfirm/Audio/graph/AudioLog.h"
#include "sensfirm/kernel/MVK_heap.h"

namespace {
constexpr AudioLog kLog("VorteXWQAudioPropertyTable");
constexpr int kBlockDescriptors = 10;
constexpr std::uint32_t kMostHeapBlocks = 2;
}  // namespace

PropertyDescriptor::Result PropertyDescriptor::GetPropertyData(void* out, std::uint32_t* dataSize) const {
  if (access == kUninitialized) {
    AUDIO_LOG("this->access == kUninitialized");
    return kRefused;
  }
  const bool isArea = type == kDataType && data;
  if (isArea && *dataSize < size) {
    AUDIO_LOG("dataSize(%d) < size(%d)", *dataSize, size);
    *dataSize = 0;
    return kDoesNotFit;
  }
  if (!isArea && *dataSize < sizeof value) return kRefused;
  *dataSize = isArea ? size : sizeof value;
  std::memcpy(out, isArea ? data : &value, *dataSize);
  return kSuccess;
}

PropertyDescriptor::Result PropertyDescriptor::SetPropertyData(const void* in, std::uint32_t dataSize) {
  if (access != kReadWrite) {
    AUDIO_LOG("this->access != kReadWrite");
    return kRefused;
  }
  const bool isArea = type == kDataType && data;
  if (isArea && dataSize > size) {
    AUDIO_LOG("dataSize(%zu) > size(%hu)", std::size_t{dataSize}, size);
    return kDoesNotFit;
  }
  if (!isArea && dataSize != sizeof value) {
    AUDIO_LOG("kDataType with valuePtr == nullptr");
    return kDoesNotFit;
  }
  std::memmove(isArea ? data : &value, in, dataSize);
  size = static_cast<std::uint16_t>(dataSize);
  return kSuccess;
}

void PropertyDescriptor::refer(void* area, std::size_t dataSize, Access areaAccess) {
  audioRequire(dataSize <= std::numeric_limits<std::uint16_t>::max(),
               "dataSize > std::numeric_limits<uint16_t>::max()");
  type = kDataType;
  access = areaAccess;
  size = static_cast<std::uint16_t>(dataSize);
  data = area;
}

PropertyDescriptor& VorteXWQAudioPropertyTable::operator[](std::uint32_t key) {
  const MVK_lock_guard locked(&lock_);
  return lookup(key);
}

PropertyDescriptor* VorteXWQAudioPropertyTable::find(std::uint32_t key) {
  const MVK_lock_guard locked(&lock_);
  return search(key);
}

PropertyDescriptor& VorteXWQAudioPropertyTable::define(std::uint32_t key, std::uint32_t value) {
  PropertyDescriptor& descriptor = lookup(key);
  descriptor.value = value;
  return descriptor;
}

PropertyDescriptor* VorteXWQAudioPropertyTable::search(std::uint32_t key) {
  if (lastFound_ && lastFound_->key == key) return lastFound_;
  lastFound_ = buckets_[key % kBuckets];
  while (lastFound_ && lastFound_->key != key) lastFound_ = lastFound_->next;
  return lastFound_;
}

PropertyDescriptor& VorteXWQAudioPropertyTable::lookup(std::uint32_t key) {
  if (PropertyDescriptor* found = search(key)) return *found;
  if (unused_.empty() && !grow()) return inaccessible_ = {};

  PropertyDescriptor& added = unused_.back();
  unused_ = unused_.first(unused_.size() - 1);
  added.key = key;
  added.access = PropertyDescriptor::kReadWrite;
  added.size = sizeof added.value;
  PropertyDescriptor** end = &buckets_[key % kBuckets];
  while (*end) end = &(*end)->next;
  *end = &added;
  return added;
}

bool VorteXWQAudioPropertyTable::grow() {
  if (heapBlocks_ == kMostHeapBlocks) return false;
  AUDIO_LOG("Allocating %d PropertyDescriptor", kBlockDescriptors);
  auto* const block = static_cast<PropertyDescriptor*>(MVK_calloc(kBlockDescriptors, sizeof(PropertyDescriptor)));
  if (!block) return false;
  unused_ = {block, kBlockDescriptors};
  ++heapBlocks_;
  return true;
}

bool VorteXWQAudioPropertyTable::subscribe(std::uint32_t key, std::uint32_t identifier) {
  const MVK_lock_guard locked(&lock_);
  PropertyDescriptor& descriptor = lookup(key);
  if (&descriptor == &inaccessible_) return false;
  PropertySubscriber** end = &descriptor.subscribers;
  for (; *end; end = &(*end)->next)
    if ((*end)->identifier == identifier) return true;

  PropertySubscriber* const added = allocateSubscriber();
  if (!added) return false;
  added->identifier = identifier;
  *end = added;
  return true;
}

VorteXWQAudioPropertyTable::Statistics VorteXWQAudioPropertyTable::statistics() {
  const MVK_lock_guard locked(&lock_);
  Statistics result{0, 0, static_cast<std::uint32_t>(unused_.size())};
  for (const PropertyDescriptor* descriptor : buckets_) {
    std::uint32_t length = 0;
    for (; descriptor; descriptor = descriptor->next) ++length;
    result.descriptors += length;
    result.longestChain = std::max(result.longestChain, length);
  }
  return result;
}
