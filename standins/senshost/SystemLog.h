#pragma once

#include <deque>
#include <string>

#include "standins/senshost/HostMessages.h"
#include "standins/senshost/SharedBuffer.h"

namespace senshost {

// The host's side of the system log. It gives the memory that it is asked for, and reads entries as soon as it hears of
// them.
class SystemLog {
 public:
  struct Entry {
    std::uint32_t level;
    std::string source;  // file and line
    std::string text;
  };

  SystemLog(HostMessages& messages, machine::SharedMemory& memory);

  std::deque<Entry> entries;
  SharedBuffer buffer;  // where the entries lie
  std::uint32_t count = 0;
  std::uint32_t textSize = 0;

  std::function<void(std::uint64_t size)> onRequest;  // instead of giving memory
  std::function<void(std::uint32_t place)> onEntry;   // instead of reading
  void give(SharedBuffer memory);
  void read(std::uint32_t place);  // and gives the entry back

 private:
  void take(std::uint64_t message);

  HostMessages& messages_;
  machine::SharedMemory& memory_;
};

}  // namespace senshost
