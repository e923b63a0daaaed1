#pragma once

#include "standins/script/Interpreter.h"
#include "standins/senshost/Sensors.h"

namespace senshost {

// What happens to the device, as far as its sensors notice.
void addSensorCommands(script::Interpreter& interpreter, Sensors& sensors);

}  // namespace senshost
