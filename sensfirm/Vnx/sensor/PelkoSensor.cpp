/*
 * Holds the part of a sensor that its drivers share: it tracks the interval and batching that the
 * chip really uses, and passes samples on. For each sample a driver asks shouldReport, which also
 * counts it, and then calls sendSample, which takes its number from that count. The controller
 * distributes the packet to the clients. Changes of interval are broadcast as property changes,
 * and the power logs follow along.
 */
#include "sensfirm/Vnx/sensor/PelkoSensor.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "sensfirm/Vnx/endpoint/HostEndpoint.h"
#include "sensfirm/Vnx/sensor/ComponentCheck.h"
#include "sensfirm/Vnx/sensor/SensorProperty.h"
#include "sensfirm/Vnx/service/VnxCommand.h"
#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr std::uint32_t kSecond = 1'000'000;

VnxServiceRow* systick = nullptr;  // null while there is none

}  // namespace

void PelkoSensor::ready(RunLoop*) {
  // Shared by all sensors: as long as it is null, each one that gets ready looks again.
  if (!systick) Vnx_service_find_by_name("systick", &systick);
  check_ = ComponentCheck::attach(record()->name, this);
  powerLogs_.registerReporters(record()->name, intervals_);
}

void PelkoSensor::setNames(std::uint32_t chip, const char* vendor, const char* part, const char* revision) {
  names_ = {.chip = chip, .vendor = vendor, .part = part, .revision = revision};
}

bool PelkoSensor::nearestInterval(std::uint32_t interval, TablePair* out) const {
  // With an empty table `out` is left untouched.
  return !intervals_.empty() && table_lookup_floor(intervals_, interval, out);
}

void PelkoSensor::setDriverInterval(std::uint32_t interval, std::uint32_t multiplier) {
  if (!multiplier) Vnx_panic_assert("PelkoSensor", 0, "no multiplier");
  // A chip interval of 5000 with a multiplier of 4 gives samples 20,000 apart.
  const std::uint32_t spacing = interval * multiplier;
  powerLogs_.setSampleInterval(spacing);
  powerLogs_.setMode(!interval         ? SensorPowerLogs::kOff
                     : multiplier == 1 ? SensorPowerLogs::kSingle
                                       : SensorPowerLogs::kMultiple);
  const bool isNew = std::exchange(sampleInterval_, interval) != interval;
  // The clients' due times depend on the spacing, which a new multiplier changes even at the same
  // interval. The new values are stored before the controller is called.
  if (std::exchange(sampleSpacing_, spacing) != spacing) controller_->realignClients();
  if (!isNew) return;
  // An interval of 5000 is sent as 200; one above a second becomes 0, just like off.
  const std::uint32_t rate = interval ? kSecond / interval : 0;  // Hz, although the property is the interval
  Vnx_service_broadcast(VNX_EVENT_PROPERTY_CHANGED, SensorProperty::kSampleInterval, &rate, sizeof rate, record());
}

void PelkoSensor::applyBatchPeriod(std::uint32_t period) {
  hardwareBatch_ = period;
  powerLogs_.setBatchInterval(sampleInterval_ ? period : 0);
  samplesPerHostBatch_ = 0;
  if (!endpoint()) return;
  const SensorClient* host = controller_->clients().find(endpoint());
  // Only whole hardware batches count: a host batch of 1,000,000 with a period of 300,000 is cut
  // to 900,000, which at a host interval of 20,000 makes 45 samples. The tests also keep both
  // divisors from being 0.
  if (period && sampleInterval_ && host && host->sampleInterval)
    samplesPerHostBatch_ = host->batchInterval / period * period / host->sampleInterval;
  // Also without samples: what else is reported must not wait for the rest of a batch.
  constexpr std::uint32_t kMost = std::numeric_limits<std::int16_t>::max();
  // The threshold is a signed 16-bit number, so 40,000 is held at 32,767 instead of turning
  // negative.
  endpoint()->setNotifyThreshold(static_cast<std::int16_t>(std::min(samplesPerHostBatch_, kMost)));
}

void PelkoSensor::broadcastInterval(std::uint32_t period) {
  publishedBatch_ = period;
  Vnx_service_broadcast(VNX_EVENT_PROPERTY_CHANGED, SensorProperty::kBatchPeriod, &period, sizeof period, record());
}

bool PelkoSensor::shouldReport(std::uint64_t time) {
  // A chip that is off may still deliver old samples; only a test lets them through.
  if (!sampleInterval_ && controller_->testMode == SensorController::kNoTest) return false;
  if (!reportEnable_ && !reportsSamples) return false;
  // Counted before the deadlines are tested, so samples held back while the sensor settles leave a
  // gap in the numbers. A second call for the same sample would do so too.
  ++counts_[kSamples];
  return time > settleDeadline_ && time > earliestSample_;
}

void PelkoSensor::noteSample(std::uint64_t time) {
  if (check_) check_->noteSample(time);
}

void PelkoSensor::sendSample(VnxReportCode code, std::uint64_t time, const VnxBuffer& payload, Stream stream,
                             std::uint32_t flags, const VnxBuffer& extra) {
  lastSampleTime_ = time;
  // Primary samples were counted by shouldReport; secondary ones are counted only here, so their
  // first number is 1.
  if (stream == kSecondary) ++counts_[kSecondary];
  // Starts over at 0 after 65,535.
  const auto sequence = static_cast<std::uint16_t>(counts_[stream]);
  VnxPacketHeader header;
  // The length includes the number in front: a payload of 20 bytes without extra makes 22.
  Vnx_packet_header_init(&header, code, sizeof sequence + payload.length + extra.length, VNX_KIND_REPORT, sequence);
  header.time = time;
  const VnxBuffer buffers[] = {{&sequence, sizeof sequence}, payload, extra};
  controller_->send(header, buffers, stream == kSecondary, flags);
}

void PelkoSensor::notifySystick(std::uint64_t time) {
  if (systick) Vnx_service_internal_command(systick, VNX_COMMAND_BROADCAST, VNX_EVENT_SAMPLED, &time, {}, {}, record());
}

void PelkoSensor::broadcast(std::uint32_t event, MVK_argument first, MVK_argument second, MVK_argument third,
                            void* extra) {
  if (event == VNX_EVENT_PROPERTY_CHANGED) return propertyChanged(first, second, third, extra);
  if (event != VNX_EVENT_SNAPSHOT || !check_) return;
  const auto registers = registerList();
  // The check has room for 16 registers, so a longer list is cut there and a shorter one leaves
  // the remaining places as they were.
  const std::size_t count = std::min(registers.size(), check_->registers.size());
  for (std::size_t i = 0; i < count; ++i) readRegister(registers[i], &check_->registers[i], 1);
}
