#pragma once

#include <string>
#include <vector>

#include "standins/senshost/SharingEndpoint.h"

namespace senshost {

// The host's side of the counters that the firmware publishes.
class Counters : public SharingEndpoint {
 public:
  struct Channel {
    std::uint64_t value;
    std::uint64_t second;
    std::string name;
  };
  struct Group {
    std::string id;
    std::string name;
    std::string subgroup;
    std::uint32_t kind;
    std::uint64_t unit;
    bool namesChanged;
    std::vector<Channel> channels;
  };

  Counters(HostMessages& messages, machine::SharedMemory& memory);

  std::vector<Group> groups() const;        // as they stand in the memory; those that make no sense are left out
  Group find(const std::string& id) const;  // without channels when it isn't there
  void refresh();                           // asks for new values

  std::uint32_t added = 0;  // what the host has heard
  std::uint32_t refreshed = 0;
  std::uint32_t ready = 0;

 private:
  void take(std::uint64_t message) override;
};

}  // namespace senshost
