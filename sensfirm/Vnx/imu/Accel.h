#pragma once

#include <array>
#include <cstdint>

#include "sensfirm/Vnx/imu/InertialSensor.h"

// The accelerometer, in g. Its packets go to subscribers; programs on the host may open buffers of their own, which get
// every sample.
class Accel : public InertialSensor {
 public:
  Accel();

  void processSample(std::uint64_t time, std::int32_t temperature, const AxisVector& counts);

  VnxStatus openClient(VnxClient* client) override;
  VnxStatus closeClient(VnxClient* client) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  VnxStatus setPropertyByName(const char* name, const void* data, std::uint32_t length, void* extra) override;
  void dumpState(std::uint32_t kind, TypedRecordWriter& writer) override;

 private:
  struct Motion {
    std::uint32_t on = 0;
    std::uint32_t threshold = 0;  // g, 16.16
    std::uint32_t time = 0;       // microseconds above the threshold
    std::uint32_t spare = 0;
  };
  static_assert(sizeof(Motion) == 16);

  VnxClient** findClient(const VnxClient* client);
  void sendToClients(std::uint64_t time, std::int32_t temperature, const AxisVector& values);
  VnxStatus setMotion(const Motion& wanted, const void* client);
  bool isMotion(std::uint64_t time, const AxisVector& values);

  Motion motion_;
  std::uint64_t motionStart_ = 0;
  std::array<VnxClient*, 16> clients_ = {};
};
