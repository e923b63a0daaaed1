#pragma once

#include <array>
#include <cstdint>

// What one client asks of a sensor. Intervals are in microseconds.
struct SensorClient {
  enum Request : std::uint32_t {
    kRateLimited = 1,  // 0: the client gets whatever is delivered to anybody
    kSampleInterval = 2,
    kBatchInterval = 3,
    kMode = 4,
    kMotionThreshold = 256,  // of the accelerometer only
    kMotionTime = 257,
  };

  bool isActive() const { return client && sampleInterval; }
  std::uint32_t get(Request request) const;
  void set(Request request, std::uint32_t value);

  const void* client = nullptr;  // with which it subscribes to the sensor's data; null in a free entry
  std::uint32_t sampleInterval = 0;
  std::uint32_t batchInterval = 0;
  std::uint8_t rateLimited = 1;
  std::uint8_t mode = 0;
  std::uint32_t motionThreshold = 0;
  std::uint32_t motionTime = 0;

  std::uint32_t alignment = 0;  // the spacing of the sensor's samples that `nextDue` allows for
  std::int64_t nextDue = 0;     // microseconds; may lie before the system's start
};

// The requests of a sensor's clients.
class ClientMux {
 public:
  static constexpr std::uint32_t kClients = 8;  // one more stops the system

  SensorClient* find(const void* client);
  SensorClient& findOrAdd(const void* client);
  void setRequest(SensorClient::Request request, std::uint32_t value, const void* client);  // null: nothing happens
  // The smallest that isn't 0; 0 when there is none.
  std::uint32_t minimum(SensorClient::Request request, bool activeOnly) const;

  std::array<SensorClient, kClients>& entries() { return entries_; }

 private:
  std::array<SensorClient, kClients> entries_;
};
