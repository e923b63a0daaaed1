#include "standins/senshost/Host.h"

#include <cstdio>
#include <cstdlib>

namespace senshost {

namespace {
constexpr std::uint32_t kMemoryBase = 0x4000'0000;
constexpr std::uint32_t kMemorySize = 0x1000'0000;
}  // namespace

Host::Host(machine::Machine& machine)
    : chip(machine),
      messages(machine, chip.mailbox),
      memory(machine, kMemoryBase, kMemorySize),
      endpoints(messages, memory, [this](const std::string& text) { complain(text); }) {
  messages.onUnserved = [this](const Mailbox::Entry& entry) {
    complain("message " + std::to_string(entry.payload) + " for endpoint " + std::to_string(entry.endpoint) +
             ", which the host doesn't serve");
  };
}

void Host::complain(const std::string& text) {
  if (onComplaint) return onComplaint(text);
  std::fprintf(stderr, "%s\n", text.c_str());
  std::abort();
}

}  // namespace senshost
