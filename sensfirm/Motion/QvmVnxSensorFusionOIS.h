#pragma once

#include <cstdint>

struct AxisSample;
struct VnxPacketHeader;
struct VnxServiceRow;

// Tells the camera firmware how the device moves, for as long as it wants to know. There is no attitude filter yet: the
// records hold the measured rates and say that the attitude is uncertain.
class QvmVnxSensorFusionOIS {
 public:
  void setUp();                                            // when all services are there
  void configure(bool hasClient, std::uint32_t interval);  // microseconds from one record to the next

 private:
  static void receive(void* self, VnxServiceRow* gyro, const VnxPacketHeader* header, std::uint32_t headerLength,
                      const void* data, std::uint32_t length, std::uint32_t flags);

  // Null when missing.
  VnxServiceRow* gyro_ = nullptr;
  VnxServiceRow* link_ = nullptr;
};
