#pragma once

#include "sensfirm/kernel/MVK_shared_buffer.h"

// An entry as the host reads it. The text follows.
struct _mvk_syslog_entry {
  std::uint32_t level;  // the caller's, or one of the values below
  std::uint32_t reserved;
  char source[24];  // the end of the file's name, a colon and the line

  char* text() { return reinterpret_cast<char*>(this + 1); }
};
static_assert(sizeof(_mvk_syslog_entry) == 32);
inline constexpr std::uint32_t _MVK_SYSLOG_UNUSED = 0xffffffff;
inline constexpr std::uint32_t _MVK_SYSLOG_TRUNCATED = 1u << 31;  // flag

// Entries that wait for the host, which may give them back in any order. They are numbered from the first on, and lie
// at the place that is their number modulo the count.
struct _mvk_syslog_ring {
  MVK_shared_buffer buffer{};
  std::uint32_t count = 0;  // one stays free
  std::uint32_t text_size = 0;
  std::uint64_t written = 0;
  std::uint64_t read = 0;

  std::size_t entry_size() const { return sizeof(_mvk_syslog_entry) + text_size; }
  std::size_t size() const { return count * entry_size(); }
  std::uint32_t place(std::uint64_t number) const { return static_cast<std::uint32_t>(number % count); }
  _mvk_syslog_entry* at(std::uint32_t place) const;
  bool is_full() const { return written - read + 1 >= count; }

  void clear();                              // the next entry lies at the first place
  std::uint32_t claim(std::uint32_t level);  // a place; the ring must not be full
  bool give_back(std::uint32_t place);       // false when nothing waits there
};
