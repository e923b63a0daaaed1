#include "sensfirm/Motion/Pelko/Vnx/QvmBufferSampler.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>

#include "sensfirm/Motion/Pelko/Vnx/QvmMessages.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxService.h"

namespace {

constexpr std::uint32_t kUnchanged = 1;  // as a rate

}  // namespace

void QvmBufferSampler::start(RunLoop* runLoop, QvmVnxService* service) {
  service_ = service;
  accel_.attach<&QvmBufferSampler::onAccel>(runLoop, this);
  gyro_.attach<&QvmBufferSampler::onGyro>(runLoop, this);
  newBias_.attach<&QvmBufferSampler::onBias>(runLoop, this);
  pressure_.attach<&QvmBufferSampler::onPressure>(runLoop, this);
}

template <typename Subscriber>
void QvmBufferSampler::setRate(Stream& stream, Subscriber& subscriber, std::uint32_t rate, std::uint32_t sensorRate) {
  if (rate == kUnchanged) return;
  if (rate) subscriber.skipStored();
  subscriber.setEnabled(rate);
  stream.divisor = rate ? std::max(sensorRate / rate, 1u) : 0;
  stream.counter = 0;
}

void QvmBufferSampler::onCommand(const QvmCommand& command) {
  if (command.code() != QvmCommand::kBufferSampling) return;
  const auto wanted = command.as<QvmBufferSamplingCommand>();
  QVM_LOG("Accel Buffer sampling,%d", wanted.accelRate);
  setRate(accelStream_, accel_, wanted.accelRate, 100);

  QVM_LOG("Gyro Buffer sampling,%d", wanted.gyroRate);
  setRate(gyroStream_, gyro_, wanted.gyroRate, 200);
  if (wanted.gyroRate != kUnchanged) newBias_.setEnabled(wanted.gyroRate);
  if (wanted.gyroRate > kUnchanged) onBias();

  QVM_LOG("Pressure Buffer sampling,%d", wanted.pressureRate);
  setRate(pressureStream_, pressure_, wanted.pressureRate, 0);  // every sample, whatever the rate
}

void QvmBufferSampler::onAccel() {
  constexpr float kPerG = 4096;
  if (!accelStream_.divisor) return;
  while (const auto sample = accel_.next()) {
    const QvmVector3f counts = sample->acceleration * kPerG;
    if (accelStream_.takesNext()) encode(accelStream_, sample->time, {counts.x, counts.y, counts.z});
  }
}

void QvmBufferSampler::onGyro() {
  constexpr float kPerDegreePerSecond = 16;
  if (!gyroStream_.divisor) return;
  while (const auto sample = gyro_.next()) {
    if (!gyroStream_.takesNext() || !bias_) continue;
    const QvmVector3f counts = (sample->rate - *bias_) * kPerDegreePerSecond;
    encode(gyroStream_, sample->time, {counts.x, counts.y, counts.z, 0});
  }
}

void QvmBufferSampler::onBias() {
  const QvmGyroBiasRecord record = newBias_.read();
  bias_ = record.ready ? std::optional(record.bias * kQvmDegreesPerRadian) : std::nullopt;
}

void QvmBufferSampler::onPressure() {
  constexpr float kBaseKilopascals = 90;
  constexpr float kOne = 4096;
  if (!pressureStream_.divisor) return;
  while (const auto sample = pressure_.next())
    encode(pressureStream_, sample->time,
           {(sample->pressure * 0.001f - kBaseKilopascals) * kOne, sample->temperature * 0.1f * kOne});
}

void QvmBufferSampler::encode(Stream& stream, std::uint64_t time, std::initializer_list<float> values) {
  std::array<std::int32_t, QvmDeltaEncoder::kMostComponents> counts;
  std::ranges::transform(values, counts.begin(), QvmTruncate<std::int32_t>);
  if (!stream.encoder.add(time, std::span(counts).first(values.size()))) return;

  QvmMessage::SampleChunk chunk{.sequence = service_->nextPacketSequence(), .time = time, .kind = stream.kind};
  for (std::span<const std::uint8_t> rest = stream.encoder.finish(); !rest.empty(); ++chunk.index) {
    chunk.length = std::min(rest.size(), sizeof chunk.data);
    std::memcpy(chunk.data, rest.data(), chunk.length);
    rest = rest.subspan(chunk.length);
    chunk.isLast = rest.empty();
    service_->postMessage(chunk);
  }
}
