#pragma once

#include <cstdint>
#include <deque>
#include <functional>

#include "standins/machine/Clock.h"
#include "standins/senshost/RigidBody.h"
#include "standins/senshost/SpiBus.h"

namespace senshost {

// The inertial unit. While its sensors are on, its FIFO fills with what it feels; with a batch in it the unit raises
// its line.
class Imu : public SpiSlave {
 public:
  struct Counts {
    std::int16_t temperature = 0;
    std::int16_t accel[3] = {};
    std::int16_t gyro[3] = {};
  };

  Imu(machine::Clock& clock, std::function<void()> raiseLine);

  Counts feels;
  RigidBody* body = nullptr;  // if there is one, acceleration and rate are its own
  std::uint8_t marker = 0;    // of the frames to come
  std::uint8_t registers[128] = {0xe4, 12, 1};

  void select() override;
  std::uint32_t exchange(std::uint32_t word) override;

 private:
  void write(std::uint8_t address, std::uint8_t value);
  std::uint8_t read(std::uint8_t address);
  void schedule();
  void feelBody();
  void measure();

  machine::Clock& clock_;
  const std::function<void()> raiseLine_;
  machine::Clock::Key timer_{};
  std::deque<std::uint8_t> fifo_;   // whole frames
  std::size_t frameBytesRead_ = 0;  // of the first, since the chip was selected
  std::uint32_t measured_ = 0;      // frames
  std::uint8_t address_ = 0;
  bool addressed_ = false;
  bool reads_ = false;
};

}  // namespace senshost
