#pragma once

#include "standins/camhost/Chip.h"
#include "standins/camhost/DebugFiles.h"
#include "standins/camhost/Handshake.h"

namespace camhost {

// The camera firmware's surroundings and its host's driver. The driver reacts within the machine's calls; what it does
// beyond that is up to a script or a test:
//
//   camhost::Host host(machine, std::cout);
//   host.handshake.start();  // before the firmware runs
class Host {
 public:
  Host(machine::Machine& machine, std::ostream& transcript);

  Chip chip;
  SharedWindow window;
  FirmwareLog log;
  LogBufferReader logBuffer;
  HostChannels channels;
  DebugFiles debugFiles;
  Handshake handshake;

  HostChannels::Complaint onComplaint;  // the firmware broke a rule; without this the process ends
  std::function<void()> restart;        // gives the processor its power back, where that can be done

 private:
  void complain(const std::string& text);
};

}  // namespace camhost
