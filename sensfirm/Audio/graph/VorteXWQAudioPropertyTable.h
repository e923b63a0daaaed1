#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "sensfirm/Audio/graph/FixedPool.h"
#include "sensfirm/kernel/MVK_lock.h"

// A node that is told when a property has been written.
struct PropertySubscriber {
  std::uint32_t identifier;
  PropertySubscriber* next;
};
using PropertySubscriberPool = FixedPool<PropertySubscriber, 5>;

// One property: a 32-bit value, or an area of its owner's memory.
struct PropertyDescriptor {
  enum Type : std::uint8_t { kValueType, kDataType };
  enum Access : std::uint8_t { kUninitialized, kReadWrite, kReadOnly };
  enum Result : std::uint32_t { kSuccess = 0, kRefused = 3, kDoesNotFit = 4 };

  // `dataSize` is the room, then the number of bytes copied.
  Result GetPropertyData(void* out, std::uint32_t* dataSize) const;
  // Data that is shorter than the area shrinks the property for good.
  Result SetPropertyData(const void* in, std::uint32_t dataSize);

  void refer(void* area, std::size_t dataSize, Access areaAccess = kReadWrite);

  Type type;
  Access access;
  std::uint16_t size;
  std::uint32_t key;
  std::uint32_t value;
  void* data;
  PropertyDescriptor* next;  // in the same bucket
  PropertySubscriber* subscribers;
};

// The settings, counters and state of a node by their keys. A key comes into being, as a value of 0, when it is first
// looked up. The table's lock covers the look-up only; writers of a property hold their node's lock.
//
// The owner's descriptors are static. Further ones come from the heap, but only a few blocks, because the host chooses
// the keys: after that a new key can be neither read nor written.
class VorteXWQAudioPropertyTable {
 public:
  VorteXWQAudioPropertyTable(const VorteXWQAudioPropertyTable&) = delete;
  VorteXWQAudioPropertyTable& operator=(const VorteXWQAudioPropertyTable&) = delete;

  PropertyDescriptor& operator[](std::uint32_t key);
  PropertyDescriptor* find(std::uint32_t key);  // creates nothing

  // For constructors, which run before there are threads and so cannot lock.
  PropertyDescriptor& define(std::uint32_t key, std::uint32_t value = 0);
  template <typename Area>
  void defineData(std::uint32_t key, Area* area, PropertyDescriptor::Access access = PropertyDescriptor::kReadWrite) {
    define(key).refer(area, sizeof *area, access);
  }

  // False when no entry is left for it. A subscriber is recorded once.
  bool subscribe(std::uint32_t key, std::uint32_t identifier);

  struct Statistics {
    std::uint32_t descriptors;
    std::uint32_t longestChain;
    std::uint32_t freeInBlock;
  };
  Statistics statistics();

 protected:
  VorteXWQAudioPropertyTable(std::span<PropertyDescriptor> storage, PropertySubscriberPool* pool)
      : unused_(storage), pool_(pool) {}

 private:
  static constexpr std::uint32_t kBuckets = 17;

  PropertyDescriptor* search(std::uint32_t key);
  PropertyDescriptor& lookup(std::uint32_t key);
  bool grow();
  PropertySubscriber* allocateSubscriber() { return pool_ ? pool_->take() : nullptr; }

  PropertyDescriptor* buckets_[kBuckets] = {};
  std::span<PropertyDescriptor> unused_;  // of the current block
  std::uint32_t heapBlocks_ = 0;
  PropertyDescriptor* lastFound_ = nullptr;
  PropertyDescriptor inaccessible_ = {};  // stands for every key that found no room
  MVK_lock lock_;
  PropertySubscriberPool* const pool_;
};

template <std::size_t kDescriptors>
class SizedPropertyTable : public VorteXWQAudioPropertyTable {
 public:
  explicit SizedPropertyTable(PropertySubscriberPool* pool = nullptr)
      : VorteXWQAudioPropertyTable({&storage_[0], kDescriptors}, pool) {}

 private:
  PropertyDescriptor storage_[kDescriptors] = {};
};
