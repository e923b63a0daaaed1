#include "standins/senshost/Sensors.h"

#include "sensfirm/Vnx/board/SensorWiring.h"

namespace senshost {

Sensors::Sensors(machine::Machine& machine, Chip& chip)
    : imu(machine.clock, [&chip] { chip.buses.spiSequencer.trigger(SensorWiring::kInertialUnit.streamingSequence); }),
      compass(machine.clock,
              [&chip] { chip.buses.i2cSequencers[1].trigger(SensorWiring::kCompass.streamingSequence); }) {
  chip.buses.spi.attach(SensorWiring::kInertialUnit.chipSelect, imu);
  chip.buses.i2c[1].bus.attach(SensorWiring::kCompass.address, compass);
}

}  // namespace senshost
