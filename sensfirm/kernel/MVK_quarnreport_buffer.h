#pragma once

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_quarnreport.h"
#include "sensfirm/kernel/MVK_shared_buffer.h"

// The counters as the host reads them: a header, and a record for each group. The host can write there too, so what the
// firmware needs to know of a record it keeps for itself.
class MVK_quarnreport_buffer {
 public:
  struct Group {
    Group* next;
    std::uint64_t id;
    std::size_t offset;  // of the record
    std::uint32_t format;
    std::uint32_t channels;
    MVK_method read;  // of the type that belongs to the format
    void* context;
  };
  enum Format : std::uint32_t { kSimple = 1, kState = 2, kArray = 3 };

  static std::size_t record_size(std::uint32_t format, std::uint32_t channels);

  void place(void* memory, std::size_t size);  // empties the memory; null: there is none, and no group either
  bool exists() const { return memory_; }

  MVK_status add(const MVK_quarnreporter& reporter, MVK_method read, void* context);
  const Group* find(std::uint64_t id) const;
  void name(const Group& group, std::uint32_t channel, const char* name);
  void refresh();
  void stamp();  // the time and the number of records

 private:
  void write_record(const Group& group, const MVK_quarnreporter& reporter);
  void read_channels(const Group& group);
  std::uint64_t* words(const Group& group, std::uint32_t channel) const;

  std::uint8_t* memory_ = nullptr;
  std::size_t size_ = 0;
  std::size_t used_ = 0;
  std::uint32_t count_ = 0;
  Group* first_ = nullptr;
  Group** last_link_ = &first_;
};
