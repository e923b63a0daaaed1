/*
 * Exchanges messages over a ring in which the owner bit of an entry's word tells whose turn it is.
 * take and give each go round the ring in order, and held_ counts the entries in the host's hands.
 */
#include "standins/camhost/HostRing.h"

#include <algorithm>

namespace camhost {

HostRing::HostRing(sRingEntry* entries, std::uint32_t count, std::uint32_t type)
    : entries_(entries), count_(count), firmwareFlags_(sRingEntry::Flags(type)) {}

void HostRing::initialise() {
  sRingEntry empty{};
  empty.word = firmwareFlags_ ^ sRingEntry::kOwner;
  std::fill_n(entries_, count_, empty);
  held_ = count_;
}

std::optional<RingMessage> HostRing::take() {
  // After initialise the owner bits already name the host; without this test those empty entries
  // would be taken as messages.
  if (held_ == count_) return std::nullopt;
  const std::uint32_t index = taken_ % count_;
  const volatile sRingEntry& entry = entries_[index];
  const std::uint32_t word = entry.word;
  if ((word & sRingEntry::kOwner) == (firmwareFlags_ & sRingEntry::kOwner)) return std::nullopt;
  ++taken_;
  ++held_;
  return RingMessage{word & sRingEntry::kAddressMask, entry.first, entry.second, index};
}

bool HostRing::give(const RingMessage& message) {
  sRingEntry entry{};
  entry.word = (message.address & sRingEntry::kAddressMask) | firmwareFlags_;
  entry.first = message.first;
  entry.second = message.second;
  return give(entry);
}

bool HostRing::give(const sRingEntry& entry) {
  // With no entry in hand, giving would overwrite one that the host hasn't taken back yet.
  if (held_ == 0) return false;
  entries_[given_ % count_] = entry;
  ++given_;
  --held_;
  return true;
}

}  // namespace camhost
