#pragma once

#include <functional>
#include <string>

#include "standins/senshost/AudioDevices.h"
#include "standins/senshost/Baseband.h"
#include "standins/senshost/Chip.h"
#include "standins/senshost/Counters.h"
#include "standins/senshost/CrashLog.h"
#include "standins/senshost/HostMemory.h"
#include "standins/senshost/HostMessages.h"
#include "standins/senshost/Management.h"
#include "standins/senshost/Sensors.h"
#include "standins/senshost/ServiceEndpoints.h"
#include "standins/senshost/SystemLog.h"
#include "standins/senshost/TouchController.h"

namespace senshost {

// The sensor firmware's surroundings and its host's driver. The host answers what it is asked; what it does beyond that
// is up to a script or a test.
class Host {
 public:
  explicit Host(machine::Machine& machine);

  Chip chip;
  Sensors sensors;
  AudioDevices audio{chip};
  TouchController touch{chip.owner, chip.touchPort, chip.pins};
  Baseband baseband{chip.owner, chip.basebandPort, chip.pins};
  HostMessages messages;
  Management management;
  HostMemory memory;
  CrashLog crashLog;
  SystemLog log;
  Counters counters;
  ServiceEndpoints endpoints;

  std::function<void(const std::string& text)> onComplaint;  // the firmware broke a rule; without this the process ends

 private:
  void complain(const std::string& text);
};

}  // namespace senshost
