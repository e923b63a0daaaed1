#include "standins/senshost/Sensors.h"

#include "sensfirm/Vnx/board/SensorWiring.h"

namespace senshost {

Sensors::Sensors(machine::Machine& machine, Chip& chip)
    : imu(machine.clock, [&chip] { chip.buses.spiSequencer.trigger(SensorWiring::kInertialUnit.streamingSequence); }) {
  chip.buses.spi.attach(SensorWiring::kInertialUnit.chipSelect, imu);
}

}  // namespace senshost
