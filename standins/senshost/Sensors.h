#pragma once

#include "standins/senshost/Barometer.h"
#include "standins/senshost/Chip.h"
#include "standins/senshost/FifoCompass.h"
#include "standins/senshost/Imu.h"
#include "standins/senshost/LightSensor.h"
#include "standins/senshost/Radar.h"

namespace senshost {

// The sensors on the processor's buses.
struct Sensors {
  Sensors(machine::Machine& machine, Chip& chip);

  // From now on the motion sensors feel the body, and not the counts that a test gives them.
  void followBody() { imu.body = compass.body = barometer.body = &body; }

  RigidBody body;
  Imu imu;
  FifoCompass compass;
  LightSensor light;
  Barometer barometer;
  Radar radar;
};

}  // namespace senshost
