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
      handshake(machine, chip.port, window, channels, logBuffer) {}

void Host::complain(const std::string& text) {
  if (onComplaint) return onComplaint(text);
  std::fprintf(stderr, "%s\n", text.c_str());
  std::abort();
}

}  // namespace camhost
