#pragma once

#include <cstdint>
#include <limits>
#include <span>

#include "sensfirm/Vnx/sensor/ClientMux.h"
#include "sensfirm/Vnx/service/VnxBuffer.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"

class PelkoSensor;

// Keeps what the clients of a sensor ask for and hands them its samples, each at its own rate. Every sensor has one:
//
//   Pressure pressure;
//   SensorController pressureController(&pressure);
class SensorController {
 public:
  enum TestMode : std::uint32_t {
    kNoTest = 0,
    kEverySample = 1,  // for every client
    kTestLock = 2,
    kTestStream = 4,
    kOff = 5,
    kSignals = 7,  // made up in place of the sensor's, or added to them
    kNoise = 8,
    kHostRate = 9,  // only the host's sample interval counts
  };
  enum Control : std::uint8_t {
    kFilterEnabled = 1,
    kFilterActive = 2,
    kFastSampling = 4,
    kDecimation = 8,  // to each client's interval; without it all follow the one that is due first
  };

  explicit SensorController(PelkoSensor* sensor, std::uint8_t control = kDecimation);
  SensorController(const SensorController&) = delete;
  SensorController& operator=(const SensorController&) = delete;

  virtual std::uint32_t currentSampleInterval();  // that the clients need; 0 for none
  std::uint32_t effectiveBatchInterval();
  std::uint32_t minClientMode() const { return clients_.minimum(SensorClient::kMode, true); }
  void setClientSampleInterval(std::uint32_t interval, const void* client);
  void realignClients();  // to the sensor's new sample interval

  // A packet whose header is complete; up to VNX_POSTED_BYTES of payload. `forced`: to every client, whatever its rate.
  virtual void send(const VnxPacketHeader& header, VnxBuffers payload, bool forced, std::uint32_t flags);

  ClientMux& clients() { return clients_; }
  std::uint8_t control() const { return control_; }
  void setControl(Control bit, bool on);

  TestMode testMode = kNoTest;
  std::uint32_t noiseMode = 0;
  std::uint32_t noiseLevel = 0x8000;  // 1/65536

  std::uint32_t hostDeliveries = 0;  // for a debugger

 protected:
  struct [[gnu::packed]] Packet {
    VnxPacketHeader header;
    std::uint8_t payload[VNX_POSTED_BYTES];
  };

  static void gather(const VnxPacketHeader& header, VnxBuffers payload, Packet* packet);
  void deliver(std::span<Packet> packets, bool forced, std::uint32_t flags);
  PelkoSensor* sensor() const { return sensor_; }

  std::uint8_t control_;

 private:
  static constexpr std::int64_t kUnknown = std::numeric_limits<std::int64_t>::max();

  bool isAnyoneDue(std::int64_t time);
  bool isDue(const SensorClient& client, std::int64_t time, std::uint32_t flags) const;
  void addNoise(std::span<Packet> packets) const;

  PelkoSensor* sensor_;
  std::int64_t nextDue_ = kUnknown;  // of all clients
  ClientMux clients_;
};
