#include "sensfirm/kernel/MVK_syslog_ring.h"

#include "sensfirm/kernel/MVK_cache.h"
#include "sensfirm/kernel/MVK_interrupt.h"

_mvk_syslog_entry* _mvk_syslog_ring::at(std::uint32_t place) const {
  return reinterpret_cast<_mvk_syslog_entry*>(static_cast<char*>(buffer.address) + place * entry_size());
}

void _mvk_syslog_ring::clear() {
  for (std::uint32_t i = 0; i < count; ++i) at(i)->level = _MVK_SYSLOG_UNUSED;
  MVK_cache_clean(buffer.address, size());
  written = read = (written + count - 1) / count * count;  // numbers never go back, since threads may wait for one
}

std::uint32_t _mvk_syslog_ring::claim(std::uint32_t level) {
  const std::uint32_t claimed = place(written);
  at(claimed)->level = level;  // before it counts as written, or give_back() would pass it
  ++written;
  return claimed;
}

bool _mvk_syslog_ring::give_back(std::uint32_t returned) {
  const MVK_interrupt_guard masked;  // writers withdraw entries while the host gives back others
  if (returned >= count || (returned + count - place(read)) % count >= written - read) return false;
  if (at(returned)->level == _MVK_SYSLOG_UNUSED) return false;
  at(returned)->level = _MVK_SYSLOG_UNUSED;
  MVK_cache_clean(at(returned), sizeof(std::uint32_t));
  while (read != written && at(place(read))->level == _MVK_SYSLOG_UNUSED) ++read;
  return true;
}
