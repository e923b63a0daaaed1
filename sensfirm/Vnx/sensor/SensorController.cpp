#include "sensfirm/Vnx/sensor/SensorController.h"

#include <algorithm>

#include "sensfirm/Vnx/sensor/PelkoSensor.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

SensorController::SensorController(PelkoSensor* sensor, std::uint8_t control) : control_(control), sensor_(sensor) {
  sensor->setController(this);
}

void SensorController::setControl(Control bit, bool on) { control_ = on ? control_ | bit : control_ & ~bit; }

std::uint32_t SensorController::currentSampleInterval() {
  if (testMode == kOff) return 0;
  if (testMode != kHostRate) return clients_.minimum(SensorClient::kSampleInterval, true);
  const SensorClient* host = sensor_->endpoint() ? clients_.find(sensor_->endpoint()) : nullptr;
  return host ? host->sampleInterval : 0;
}

std::uint32_t SensorController::effectiveBatchInterval() {
  std::uint32_t smallest = 0;
  for (const SensorClient& client : clients_.entries()) {
    if (!client.isActive() || !client.batchInterval) continue;
    const std::uint32_t interval = std::max(client.sampleInterval, client.batchInterval);
    smallest = smallest ? std::min(smallest, interval) : interval;
  }
  return smallest ? smallest : clients_.minimum(SensorClient::kSampleInterval, true);
}

void SensorController::setClientSampleInterval(std::uint32_t interval, const void* client) {
  nextDue_ = kUnknown;
  if (!client) return;
  SensorClient& entry = clients_.findOrAdd(client);
  entry.sampleInterval = interval;
  entry.alignment = sensor_->sampleSpacing();
  entry.nextDue = static_cast<std::int64_t>(Vnx_get_current_timestamp()) - entry.alignment / 2;
}

void SensorController::realignClients() {
  const std::uint32_t alignment = sensor_->sampleSpacing();
  for (SensorClient& client : clients_.entries()) {
    if (!client.isActive()) continue;
    client.nextDue += std::int64_t{client.alignment / 2} - alignment / 2;
    client.alignment = alignment;
  }
  nextDue_ = kUnknown;
}
