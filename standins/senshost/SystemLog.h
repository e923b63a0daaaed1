#pragma once

#include <deque>
#include <string>

#include "standins/senshost/SharingEndpoint.h"

namespace senshost {

// The host's side of the system log. It reads entries as soon as it hears of them.
class SystemLog : public SharingEndpoint {
 public:
  struct Entry {
    std::uint32_t level;
    std::string source;  // file and line
    std::string text;
  };

  SystemLog(HostMessages& messages, machine::SharedMemory& memory);

  std::deque<Entry> entries;
  std::uint32_t count = 0;
  std::uint32_t textSize = 0;

  std::function<void(std::uint32_t place)> onEntry;  // instead of reading
  void read(std::uint32_t place);                    // and gives the entry back

 private:
  void take(std::uint64_t message) override;
};

}  // namespace senshost
