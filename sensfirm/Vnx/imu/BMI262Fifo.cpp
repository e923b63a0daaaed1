// Reads the chip's FIFO in batches, works out when each frame was taken, and hands its samples to the two sensors.

#include <cstring>

#include "sensfirm/Vnx/imu/BMI262.h"
#include "sensfirm/Vnx/imu/BMI262Registers.h"
#include "sensfirm/Vnx/imu/ComboAccel.h"
#include "sensfirm/Vnx/imu/ComboGyro.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr std::uint8_t kInvalid = 0x7f;  // marker
enum Flag : std::uint8_t { kHasTemperature = 1, kHasAccel = 2, kHasGyro = 4 };

// Codes that the chip doesn't use mean the fastest rate.
constexpr std::uint8_t rateCodeOf(std::uint8_t flags) {
  const std::uint8_t code = flags >> 4 & 7;
  return code > 4 ? 0 : code;
}

}  // namespace

void BMI262::startStreaming() {
  constexpr std::uint32_t kCompletions = 1;  // a callback for each batch
  constexpr std::uint32_t kBatches = 2;      // that are kept
  constexpr std::uint32_t kTrigger = 1;
  stopStreaming();
  streaming_ = true;
  fifoRead_ = {QuarnSMBOperation::readRegister(BMI262Register::kFifo),
               QuarnSMBOperation::read(static_cast<std::uint16_t>(watermark_ * kFrameBytes))};
  const auto signal = [](MVK_device*, std::uint32_t, void* reader) {
    static_cast<FunctionRunLoopEventSource*>(reader)->signal();
  };
  device_.setupStreaming(signal, &reader_, fifoRead_, kCompletions, kBatches, kTrigger);
}

// Batches that wait are lost: their frames are of a length or rate that no longer holds.
void BMI262::stopStreaming() {
  if (!streaming_) return;
  streaming_ = false;
  device_.stopSequence(QuarnSMBDevice::kStreaming);
}

void BMI262::readFifo() {
  if (!streaming_) return;
  std::uint64_t first = 0;
  std::uint64_t completion = 0;
  while (streaming_ &&
         device_.readStreamData(QuarnSMBDevice::kStreaming, fifoRead_, frames_.data(), frames_.size(), &completion)) {
    if (!first) first = completion;
    takeBatch(completion);
  }
  if (first) forEachEnabled([=](PelkoSensor* sensor, Component) { sensor->notifySystick(Vnx_ticks_to_us(first)); });
  if (streaming_) device_.rearmSequence(QuarnSMBDevice::kStreaming);
}

// The last frame was taken when the batch was complete.
void BMI262::takeBatch(std::uint64_t completion) {
  const std::uint64_t period = framePeriod();
  const std::uint32_t count = watermark_;
  std::uint64_t time = completion - count * period;
  for (std::uint32_t i = 0; i < count; ++i) {
    Frame frame;
    std::memcpy(&frame, &frames_[i * kFrameBytes], sizeof frame);
    time += period;
    decoding_.begin();
    takeFrame(frame, Vnx_ticks_to_us(time));
    decoding_.stop();
  }
}

void BMI262::takeFrame(const Frame& frame, std::uint64_t time) {
  constexpr std::int32_t kReference = 25 << 16;  // °C, 16.16
  constexpr std::int32_t kPerCount = (1 << 16) / 512;
  if (frame.marker == kInvalid) ++invalidFrames_;
  if (rateCodeOf(frame.flags) != rateCode_) ++mismatchedFrames_;
  if (frame.flags & kHasTemperature) temperature_ = kReference + frame.temperature * kPerCount;
  const auto vector = [](const std::int16_t(&axes)[3]) { return AxisVector{axes[0], axes[1], axes[2]}; };
  if (frame.flags & kHasGyro && isEnabled(kGyro)) gyro_->processSample(time, temperature_, vector(frame.gyro));
  if (frame.flags & kHasAccel && isEnabled(kAccel)) accel_->processSample(time, temperature_, vector(frame.accel));
}
