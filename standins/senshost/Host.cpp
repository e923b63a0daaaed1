/*
 * Joins the parts of the simulated host and leads complaints from the crash log, the service
 * endpoints and unserved messages to one place.
 */
#include "standins/senshost/Host.h"

#include <cstdio>
#include <cstdlib>

namespace senshost {

Host::Host(machine::Machine& machine)
    : chip(machine),
      sensors(machine, chip),
      messages(machine, chip.mailbox),
      management(messages),
      memory(machine),
      crashLog(messages, memory),
      log(messages, memory),
      counters(messages, memory),
      endpoints(messages, memory, [this](const std::string& text) { complain(text); }) {
  // The callbacks hold this, so the host must stay where it was built.
  crashLog.onComplaint = [this](const std::string& text) { complain(text); };
  messages.onUnserved = [this](const Mailbox::Entry& entry) {
    complain("message " + std::to_string(entry.payload) + " for endpoint " + std::to_string(entry.endpoint) +
             ", which the host doesn't serve");
  };
}

void Host::complain(const std::string& text) {
  // Looked up at each complaint, so a handler set after construction still counts.
  if (onComplaint) return onComplaint(text);
  std::fprintf(stderr, "%s\n", text.c_str());
  std::abort();
}

}  // namespace senshost
