// Hands a sample to the clients that are due for one, after noise was added to motion data.

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/sensor/AxisSample.h"
#include "sensfirm/Vnx/sensor/PelkoSensor.h"
#include "sensfirm/Vnx/service/Subscribers.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_random.h"

namespace {

constexpr char kSource[] = "SensorController";

enum NoiseMode : std::uint32_t { kAmplitude = 0, kNoiseOnly = 1 };

constexpr bool isMotion(std::uint16_t code) {
  return code == VNX_REPORT_GYRO || code == VNX_REPORT_ACCEL || code == VNX_REPORT_COMPASS ||
         code == VNX_REPORT_UNFILTERED_ACCEL;
}

// Each value from 1 - amplitude to amplitude - 1 is equally likely.
std::int32_t draw(std::int32_t amplitude) {
  return static_cast<std::int32_t>(Vnx_random_below(2 * amplitude - 1)) - (amplitude - 1);
}

}  // namespace

void SensorController::gather(const VnxPacketHeader& header, VnxBuffers payload, Packet* packet) {
  packet->header = header;
  std::uint32_t length = 0;
  for (const VnxBuffer& buffer : payload) {
    if (buffer.length > sizeof packet->payload - length) Vnx_panic_assert(kSource, 0, "packet too long");
    if (buffer.length) std::memcpy(packet->payload + length, buffer.data, buffer.length);
    length += buffer.length;
  }
  if (length != header.length) Vnx_panic_assert(kSource, 0, length);
}

void SensorController::send(const VnxPacketHeader& header, VnxBuffers payload, bool forced, std::uint32_t flags) {
  Packet packets[2];
  gather(header, payload, &packets[0]);
  if (header.code != VNX_REPORT_ACCEL) return deliver({packets, 1}, forced, flags);
  packets[1] = packets[0];
  packets[1].header.code = VNX_REPORT_UNFILTERED_ACCEL;
  deliver(packets, forced, flags);
}

void SensorController::deliver(std::span<Packet> packets, bool forced, std::uint32_t flags) {
  const auto time = static_cast<std::int64_t>(packets[0].header.time);
  if (!forced && !isAnyoneDue(time)) return;
  addNoise(packets);
  for (SensorClient& client : clients_.entries()) {
    if (!client.client || (!forced && !isDue(client, time, flags))) continue;
    if (!forced && client.rateLimited) {
      client.nextDue = time + client.sampleInterval - client.alignment / 2;
      nextDue_ = kUnknown;
    }
    if (client.client == sensor_->endpoint()) ++hostDeliveries;
    for (const Packet& packet : packets)
      Subscribers::deliverTo(client.client, sensor_->record(), &packet.header, &packet,
                             sizeof packet.header + packet.header.length, flags);
  }
}

bool SensorController::isAnyoneDue(std::int64_t time) {
  if (nextDue_ == kUnknown)
    for (const SensorClient& client : clients_.entries())
      if (client.isActive()) nextDue_ = std::min(nextDue_, client.nextDue);
  return time >= nextDue_;
}

bool SensorController::isDue(const SensorClient& client, std::int64_t time, std::uint32_t flags) const {
  if (!client.rateLimited) return true;
  if (!client.sampleInterval) return false;
  const bool decimated = control_ & kDecimation && testMode != kEverySample && !(flags & VNX_FLAG_WAKE);
  return !decimated || client.nextDue < time;
}

void SensorController::addNoise(std::span<Packet> packets) const {
  if (!isMotion(packets[0].header.code)) return;
  const std::int32_t amplitude = sensor_->ditherAmplitude(noiseLevel);
  if (amplitude == PelkoSensor::kNoDither) Vnx_panic_assert(kSource, 0, "no dither");
  if (amplitude <= 0) return;

  const AxisVector noise{draw(amplitude), draw(amplitude), draw(amplitude)};
  for (Packet& packet : packets) {
    auto* sample = reinterpret_cast<AxisSample*>(packet.payload + AxisSample::kOffset);
    if (testMode != kNoise)
      sample->setValues(sample->values() + noise);
    else if (noiseMode == kNoiseOnly)
      sample->setValues(noise);
    else if (noiseMode == kAmplitude)
      sample->setValues({amplitude, amplitude, amplitude});
  }
}
