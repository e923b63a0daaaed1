/*
 * Registers script commands that overwrite what the simulated inertial unit, light sensor and
 * radar sense. The handlers keep a reference to the sensors, which must therefore live as long as
 * the interpreter can call them.
 */
#include "standins/senshost/SensorCommands.h"

namespace senshost {

void addSensorCommands(script::Interpreter& interpreter, Sensors& sensors) {
  interpreter.add({"move", "ACCELERATION ROTATION",
                   "What the inertial unit feels from now on: three numbers each, in its own counts. It no longer "
                   "feels how the device moves.",
                   [&](script::Arguments& arguments) {
                     // Without a body the unit uses the counts below. The compass and the
                     // barometer stay attached to theirs, and followBody() attaches the unit
                     // again.
                     sensors.imu.body = nullptr;
                     // The acceleration's three numbers come before the rotation's, each cut to 16
                     // bits.
                     for (std::int16_t& axis : sensors.imu.feels.accel) axis = std::int16_t(arguments.number());
                     for (std::int16_t& axis : sensors.imu.feels.gyro) axis = std::int16_t(arguments.number());
                   }});
  interpreter.add({"light", "CHANNELS",
                   "What falls on the light sensor from now on: for each of its six channels, the counts that a cycle "
                   "gives at the lowest gain.",
                   [&](script::Arguments& arguments) {
                     for (float& channel : sensors.light.light) channel = static_cast<float>(arguments.real());
                   }});
  interpreter.add({"echo", "SUMS", "What the proximity radar receives from now on: the six sums of a measurement.",
                   [&](script::Arguments& arguments) {
                     for (std::uint32_t& sum : sensors.radar.echo) sum = std::uint32_t(arguments.number());
                   }});
}

}  // namespace senshost
