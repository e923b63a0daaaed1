#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>

#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmServiceModule.h"
#include "sensfirm/Motion/Shared/QvmDeltaEncoder.h"

// Sends the host the samples of the accelerometer, the gyroscope and the barometer in compressed packets. The packet
// of a stream that is stopped goes on when the stream does.
class QvmBufferSampler final : public QvmServiceModule {
 public:
  enum Kind : std::uint8_t { kAccel = 1, kGyro = 2, kPressure = 5 };

  static constexpr QvmDeltaEncoder::Format kAccelFormat{{5, 6, 7, 8, 9, 10, 13, 24}, 982};
  static constexpr QvmDeltaEncoder::Format kGyroFormat{{4, 5, 6, 7, 8, 9, 11, 20}, 981};
  static constexpr QvmDeltaEncoder::Format kPressureFormat{{4, 5, 6, 7, 8, 10, 13, 17}, 988};

  void start(RunLoop* runLoop, QvmVnxService* service) override;
  void onCommand(const QvmCommand& command) override;

 private:
  struct Stream {
    bool takesNext() { return counter++ % divisor == 0; }

    Kind kind;
    QvmDeltaEncoder encoder;
    std::uint64_t counter = 0;
    std::uint8_t divisor = 0;  // 0 while stopped
  };

  template <typename Subscriber>
  static void setRate(Stream& stream, Subscriber& subscriber, std::uint32_t rate, std::uint32_t sensorRate);

  void onAccel();
  void onGyro();
  void onBias();
  void onPressure();
  void encode(Stream& stream, std::uint64_t time, std::initializer_list<float> values);

  QvmVnxService* service_ = nullptr;
  QvmAccelSubscriber accel_{qvmHistories.accel};
  QvmFastGyroSubscriber gyro_{qvmHistories.fastGyro};
  QvmSubscriber<QvmGyroBiasRecord> newBias_{qvmEvents.gyroBias};
  QvmPressureSubscriber pressure_{qvmHistories.pressure};
  Stream accelStream_{kAccel, QvmDeltaEncoder(kAccelFormat)};
  Stream gyroStream_{kGyro, QvmDeltaEncoder(kGyroFormat)};
  Stream pressureStream_{kPressure, QvmDeltaEncoder(kPressureFormat)};
  std::optional<QvmVector3f> bias_;  // degrees per second
};
