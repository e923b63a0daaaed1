/*
 * Defines the events and histories that the modules share, and derives gravity from the stored
 * accelerometer samples.
 */
#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"

#include "sensfirm/Motion/Shared/Math/QvmMath.h"

[[gnu::section("__qvmevent")]] constinit QvmEvents qvmEvents;

constinit QvmHistories qvmHistories{
    .accel{qvmEvents.accel},
    .compass{qvmEvents.compass},
    .pressure{qvmEvents.pressure},
    .gyro{qvmEvents.gyro},
    .fastGyro{qvmEvents.fastGyro},
    .altitude{qvmEvents.altitude},
};

std::optional<QvmVector3f> qvmGravityInMotion() {
  constexpr std::uint64_t kLongestHistory = 1500 * kQvmMillisecond;
  constexpr float kLeastShaking = 0.1f;  // g, the deviation of the strength
  // Held to the end, so that no push changes the samples during the loop.
  const MVK_lock_guard guard(qvmEvents.accel.lock());
  const auto& samples = qvmHistories.accel.samples;
  if (!samples.full() || samples.newest().time - samples.oldest().time > kLongestHistory) return std::nullopt;
  QvmVector3f sum{};
  float strengths = 0, squares = 0;
  for (const QvmAccelSample& sample : samples) {
    const float strength = QvmVector3::norm(sample.acceleration);
    sum += sample.acceleration;
    strengths += strength;
    squares += strength * strength;
  }
  const float count = samples.count();
  // Mean of the squares less the square of the mean. Strengths of 0.8 and 1.2 g give 1.04 - 1 =
  // 0.04, above 0.01, so the average is returned.
  const float variance = squares / count - QvmSquare(strengths / count);
  return variance < QvmSquare(kLeastShaking) ? samples.newest().acceleration : sum / count;
}
