/*
 * Creates the simulated sensors, puts each on its bus, and gives each a callback that triggers its
 * sequence on a sequencer. Such a trigger starts a run only if the firmware has armed the
 * sequence.
 */
#include "standins/senshost/Sensors.h"

#include "sensfirm/Vnx/board/SensorWiring.h"

namespace senshost {
namespace {

constexpr unsigned kLightAddress = 0x29;
constexpr unsigned kLightSequence = 6;
constexpr unsigned kRadarAddress = 0x58;
constexpr unsigned kRadarSequence = 3;

}  // namespace

// The callbacks hold a reference to the chip, so it must outlive the sensors.
Sensors::Sensors(machine::Machine& machine, Chip& chip)
    : body(machine.clock),
      imu(machine.clock, [&chip] { chip.buses.spiSequencer.trigger(SensorWiring::kInertialUnit.streamingSequence); }),
      compass(machine.clock,
              [&chip] { chip.buses.i2cSequencers[1].trigger(SensorWiring::kCompass.streamingSequence); }),
      light(machine.clock, [&chip] { chip.buses.i2cSequencers[0].trigger(kLightSequence); }),
      barometer(machine.clock,
                [&chip] { chip.buses.i2cSequencers[1].trigger(SensorWiring::kSecondBarometer.streamingSequence); }),
      radar(machine.clock, [&chip] { chip.buses.i2cSequencers[0].trigger(kRadarSequence); }) {
  chip.buses.spi.attach(SensorWiring::kInertialUnit.chipSelect, imu);
  // The bus indices agree with the sequencer indices in the callbacks: 1 for the compass and this
  // barometer, 0 for light and radar.
  chip.buses.i2c[1].bus.attach(SensorWiring::kCompass.address, compass);
  chip.buses.i2c[1].bus.attach(SensorWiring::kSecondBarometer.address, barometer);
  chip.buses.i2c[0].bus.attach(kLightAddress, light);
  chip.buses.i2c[0].bus.attach(kRadarAddress, radar);
}

}  // namespace senshost
