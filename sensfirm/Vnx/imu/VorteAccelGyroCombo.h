#pragma once

#include <cstdint>
#include <span>

#include "sensfirm/Vnx/sensor/AxisRemap.h"
#include "sensfirm/Vnx/service/VnxService.h"
#include "sensfirm/Vnx/util/PairTable.h"

class ComboAccel;
class ComboGyro;
class PelkoSensor;
class TypedRecordWriter;

// A chip with an accelerometer and a gyroscope that share a clock and a FIFO. The two sensors are services of their own
// and reach the chip only through this one, which also keeps the calibration of their clock. Intervals are in
// microseconds.
class VorteAccelGyroCombo : public VnxService {
 public:
  enum Component : std::uint32_t { kAccel = 1, kGyro = 2 };
  enum Setting : std::uint32_t { kAccelRange, kGyroRange, kBandwidth };  // g, degrees per second, Hz
  enum Property : std::uint32_t { kRateCalibration = 25, kClientTest = 240 };

  VorteAccelGyroCombo(ComboAccel* accel, ComboGyro* gyro) : accel_(accel), gyro_(gyro) {}

  // What the chip does.
  virtual VnxStatus readRegister(std::uint32_t address, void* buffer, std::uint32_t length) = 0;
  virtual VnxStatus writeRegister(std::uint32_t address, const void* data, std::uint32_t length) = 0;
  virtual std::span<const std::uint8_t> registerList() const = 0;
  virtual VnxStatus setActive(Component component, bool on) = 0;
  virtual PairTable supported(Setting setting) const = 0;
  virtual VnxStatus set(Setting setting, std::uint32_t* value) = 0;  // to the next larger one, if need be
  virtual VnxStatus get(Setting setting, std::uint32_t* value) = 0;
  virtual std::int32_t ditherAmplitude(Component component, std::uint32_t level) const = 0;
  virtual VnxStatus readPowerModes(void* out, std::uint32_t* length) = 0;
  virtual void dumpState(TypedRecordWriter& writer);

  // For the two sensors.
  VnxStatus setEnabled(Component component, bool on);
  VnxStatus configure(Component component, std::uint32_t interval, std::uint32_t batch);

  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;

 protected:
  struct Rate {
    std::uint32_t interval;  // of the FIFO
    std::uint32_t batch;
    std::uint32_t accelInterval;  // 0: off
    std::uint32_t gyroInterval;
  };
  virtual VnxStatus enable(std::uint32_t components) = 0;
  virtual VnxStatus setRate(const Rate& rate) = 0;
  virtual std::uint32_t decimation(Component component) const = 0;  // of the FIFO's frames that hold a sample

  bool isEnabled(Component component) const { return enabled_ & component; }
  template <typename Action>
  void forEachEnabled(Action action) const {
    for (const Component component : {kAccel, kGyro})
      if (isEnabled(component)) action(sensor(component), component);
  }
  void announceInterval() const;      // to the enabled sensors
  std::uint64_t framePeriod() const;  // in ticks of the hub's timebase, as calibrated

  ComboAccel* const accel_;
  ComboGyro* const gyro_;
  std::uint32_t enabled_ = 0;       // components
  std::uint32_t fifoInterval_ = 0;  // nominal

 private:
  // How long a second of the chip really is: a value times the multiplier is that in microseconds.
  struct Calibration {
    std::uint32_t type = 0;  // only rises
    std::uint32_t withGyro = 5'000;
    std::uint32_t accelOnly = 5'000;
    std::uint32_t multiplier = 200;
  };

  PelkoSensor* sensor(Component component) const;
  std::uint32_t calibrationInUse() const;
  VnxStatus calibrateRate(const void* data, std::uint32_t length);
  VnxStatus testClients(const void* data, std::uint32_t length, const void* client);

  Calibration calibration_;
};
