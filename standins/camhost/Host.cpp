/*
 * Builds the host's parts, each from ones declared before it in the class, and links file requests
 * and complaints between them.
 */
#include "standins/camhost/Host.h"

#include <cstdio>
#include <cstdlib>

namespace camhost {

Host::Host(machine::Machine& machine, std::ostream& transcript)
    : chip(machine),
      window(machine),
      log(transcript),
      logBuffer(machine, window, log),
      channels(machine, chip.port, window, log, [this](const std::string& text) { complain(text); }),
      debugFiles(window),
      handshake(machine, chip.port, window, channels, logBuffer) {
  channels.serve = [this](std::uint32_t record) { debugFiles.serve(record); };
}

// The handler is looked up at each complaint, so it can be set after construction.
void Host::complain(const std::string& text) {
  if (onComplaint) return onComplaint(text);
  std::fprintf(stderr, "%s\n", text.c_str());
  std::abort();
}

}  // namespace camhost
