#pragma once

#include <array>
#include <cstdint>

#include "standins/machine/I2CBus.h"

namespace camhw {

// The emitter chip of the face module. It is on as soon as it is armed, and fires one pulse each time its settings are
// latched, with the sensor's next strobe. With its outputs off it still counts the strobes. An interrupt disarms it,
// and its status clears when it is read.
class ProjectorChip : public machine::I2CRegisters {
 public:
  static constexpr std::uint8_t kAddress = 0x55;
  enum Output { kDense = 0, kSparse = 1, kFlood = 2 };

  ProjectorChip();

  std::uint8_t readRegister(std::uint8_t number) override;
  void writeRegister(std::uint8_t number, std::uint8_t value) override;
  void losePower() override;

  bool armed() const;
  double milliamps(Output output) const;  // during a pulse
  double milliamps() const { return milliamps(kDense) + milliamps(kSparse) + milliamps(kFlood); }
  bool emits() const { return milliamps() > 0; }

  // Returns the current of the pulse that goes with the sensor's strobe, or 0 if none is due.
  double strobe();

  void setNtcSample(unsigned sample);  // of ten bits; it falls as the emitter gets warmer
  void interrupt(std::uint8_t statusRegister, std::uint8_t bits);

  using I2CRegisters::registers_;
  std::array<std::uint8_t, 80> memory = {};
  unsigned pulses = 0, darkPulses = 0;
  unsigned writes = 0;

 private:
  void setSamples(std::uint8_t first, unsigned sample);

  unsigned ntcSample_ = 560;
  unsigned pulsesBefore_ = 0;  // the chip was last switched on
  bool pulseDue_ = false;
};

}  // namespace camhw
