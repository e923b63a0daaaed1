#pragma once

#include "standins/senshost/I2CController.h"
#include "standins/senshost/Sequencer.h"
#include "standins/senshost/SpiBus.h"

namespace senshost {

// The buses to the sensors, each with a sequencer. Chips are attached to i2c[n].bus and to spi.
struct Buses {
  Buses(machine::Machine& machine, PowerManager& power, InterruptController& interrupts);

  I2CController i2c[2];
  SpiBus spi;
  Sequencer i2cSequencers[2];
  Sequencer spiSequencer;
};

}  // namespace senshost
