#include "standins/senshost/SensorCommands.h"

namespace senshost {

void addSensorCommands(script::Interpreter& interpreter, Sensors& sensors) {
  interpreter.add({"move", "ACCELERATION ROTATION",
                   "What the inertial unit feels from now on: three numbers each, in its own counts. It no longer "
                   "feels how the device moves.",
                   [&](script::Arguments& arguments) {
                     sensors.imu.body = nullptr;
                     for (std::int16_t& axis : sensors.imu.feels.accel) axis = std::int16_t(arguments.number());
                     for (std::int16_t& axis : sensors.imu.feels.gyro) axis = std::int16_t(arguments.number());
                   }});
}

}  // namespace senshost
