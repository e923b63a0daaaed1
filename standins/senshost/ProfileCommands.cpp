/*
 * Gives scripts a command that lays out a profile ring and two functions that look records up by
 * event. All three share one Profile, which drains the ring into a growing list at each lookup and
 * searches that list. The ring has to be laid out before the first lookup, which otherwise throws.
 */
#include "standins/senshost/ProfileCommands.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <optional>

#include "standins/senshost/ProfileRing.h"

namespace senshost {
namespace {

using script::Arguments;
using script::Error;
using script::number;
using script::Values;

struct Profile {
  std::vector<ProfileRing::Record> find(std::uint64_t event) {
    if (!ring) throw Error("the host has no ring for profile records yet");
    // Reading the ring consumes its records, so they are kept here. Without that, a lookup for one
    // event would lose the records of the others.
    for (const ProfileRing::Record& record : ring->read()) records.push_back(record);
    std::vector<ProfileRing::Record> found;
    std::ranges::copy_if(records, std::back_inserter(found),
                         [=](const ProfileRing::Record& record) { return record.event == event; });
    return found;
  }

  std::optional<ProfileRing> ring;
  std::vector<ProfileRing::Record> records;
};

}  // namespace

void addProfileCommands(script::Interpreter& interpreter, Host& host) {
  // The lambdas hold copies of this pointer, so the state lives as long as they do. The
  // interpreter and the host are captured by reference and have to outlive the commands.
  auto profile = std::make_shared<Profile>();
  interpreter.add({"profilering", "RECORDS",
                   "Lays out a ring for profile records. Its address and size are then named ring and ringsize.",
                   [=, &interpreter, &host](Arguments& arguments) {
                     // A second call replaces the ring and starts reading at its beginning, while
                     // records already collected from the old one still count in lookups.
                     profile->ring.emplace(host.memory, static_cast<std::uint32_t>(arguments.number()));
                     interpreter.scope.set("ring", std::uint64_t{profile->ring->address()});
                     interpreter.scope.set("ringsize", std::uint64_t{profile->ring->size()});
                   }});
  interpreter.scope.add({"profiles", "EVENT", "How many records of the event have come in the ring.",
                         [=](const Values& values) { return std::uint64_t{profile->find(number(values[0])).size()}; }});
  interpreter.scope.add(
      {"profile", "EVENT", "The address of what the event's last record holds.", [=, &host](const Values& values) {
         const auto found = profile->find(number(values[0]));
         if (found.empty()) throw Error("there are no such records");
         // Records are collected in the order they were read, so the last match is the newest one
         // read.
         const auto& payload = found.back().payload;
         // The payload is in the host program's own list, which the firmware's addresses do not
         // reach, so it is copied into shared memory. Each evaluation allocates a new piece.
         const std::uint32_t address = host.memory.allocate(sizeof payload);
         std::ranges::copy(payload, host.memory.at(address, sizeof payload));
         return std::uint64_t{address};
       }});
}

}  // namespace senshost
