#pragma once

#include <cstdint>
#include <cstring>

#include "sensfirm/Audio/graph/AudioLog.h"

// Nodes in the order in which they were added. Lists are filled at start-up and never change afterwards.
template <typename Node, std::uint32_t kCapacity = 16>
class NodeList {
 public:
  bool AddNode(Node* node) {
    if (!node || count_ == kCapacity) return false;
    items_[count_++] = node;
    return true;
  }

  std::uint32_t count() const { return count_; }
  Node* at(std::uint32_t index) const { return index < count_ ? items_[index] : nullptr; }
  Node* const* begin() const { return items_; }
  Node* const* end() const { return items_ + count_; }

  // Stops at the first failure, and returns it.
  template <typename Step>
  VnxStatus forEach(Step step) const {
    for (Node* node : *this) AUDIO_PASS(step(node));
    return VNX_ST_OK;
  }

  Node* findNode(std::uint32_t identifier) const {
    for (Node* node : *this)
      if (node->getIdentifier() == identifier) return node;
    return nullptr;
  }

  // Writes the count and then the identifiers. The buffer must be at least one byte longer than that.
  VnxStatus toSelector32Vec(void* out, std::uint32_t size) const {
    constexpr AudioLog kLog("VorteXWQAudioNodeBase");
    if (!out) return kLog.null("inoutData", VNX_ST_BAD_ARGUMENT);
    const std::uint32_t length = sizeof(std::uint32_t) * (count_ + 1);
    if (length >= size) return kLog.condition("sizeof(uint32_t) * (count+1) < inoutDataSize", VNX_ST_NO_ROOM);

    std::uint32_t words[kCapacity + 1] = {count_};
    for (std::uint32_t i = 0; i < count_; ++i) words[i + 1] = items_[i]->getIdentifier();
    std::memcpy(out, words, length);
    return VNX_ST_OK;
  }

 private:
  Node* items_[kCapacity] = {};
  std::uint32_t count_ = 0;
};
