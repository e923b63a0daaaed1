#pragma once

#include <cstddef>
#include <cstdint>

#include "sensfirm/kernel/MVK_crashlog.h"

struct _mvk_crash_section {
  std::uint32_t tag;
  std::uint32_t version;
  MVK_crashlog_section write;
};

// A record of a crash: a header, sections, and the finished header again. Everything is a multiple of 16 bytes.
class MVK_crash_record {
 public:
  static constexpr std::size_t kMinimumBytes = 1024;

  void place(void* memory, std::size_t size);
  bool has_memory() const { return memory_; }

  void begin(std::uint32_t type);
  void add(const _mvk_crash_section& section, void* context);
  void add_second_crash(std::uint32_t type, std::uint64_t address);  // while the record is written, or later
  void finish();                                                     // again after a second crash
  void clear();

  std::size_t used() const { return header_.used; }  // bytes; 0: there is no record

 private:
  struct Header {
    char magic[4];
    std::uint32_t version;
    std::uint32_t used;
    std::uint32_t type;  // of the crash, and flags
    std::uint64_t second_address;
    std::uint32_t second_type;
    std::uint32_t unfinished;  // all ones until it is finished
  };
  static_assert(sizeof(Header) == 32);

  std::size_t write_data(const _mvk_crash_section& section, void* context, std::uint8_t* data, std::size_t room);

  std::uint8_t* memory_ = nullptr;
  std::size_t size_ = 0;
  Header header_{};  // the host may change what lies in its memory
};
