/*
 * Computes what ideal motion sensors would read while a body plays queued segments against the
 * machine's clock, and draws the noise that is added. Queries go through advance(), which folds
 * finished segments into attitude, height and start time, so the state catches up only when asked.
 * The generator has a fixed seed, so the same order of queries repeats the same readings.
 */
#include "standins/senshost/RigidBody.h"

#include <cmath>
#include <numbers>
#include <utility>

namespace senshost {
namespace {

constexpr double kTurn = 2 * std::numbers::pi;
constexpr double kGravity = 9.80665;         // m/s²
constexpr Vector kEarthField{20, 0, -43.6};  // µT

double dot(const Vector& a, const Vector& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
Vector cross(const Vector& a, const Vector& b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

// How much of a segment's way is done, and its derivatives by the time.
struct Progress {
  Progress(const RigidBody::Segment& segment, double seconds)
      : done(seconds / segment.seconds), speed(1 / segment.seconds) {
    if (!segment.eased) return;
    const double angle = kTurn * done;
    // Needs the plain speed, so it comes before the next line scales it. Halfway the angle is pi:
    // done stays 0.5, the speed doubles and the acceleration is 0.
    acceleration = kTurn * std::sin(angle) * speed * speed;
    speed *= 1 - std::cos(angle);
    done -= std::sin(angle) / kTurn;
  }

  double done;
  double speed;
  double acceleration = 0;
};

}  // namespace

Attitude Attitude::turned(const Vector& degrees) const {
  const double angle = std::sqrt(dot(degrees, degrees));
  // No turn has no axis, and the division by the angle below would give NaN.
  if (angle == 0) return *this;
  const double half = angle / 360 * kTurn / 2;
  const Attitude by{degrees * (std::sin(half) / angle), std::cos(half)};
  return {by.axis * w + axis * by.w + cross(axis, by.axis), w * by.w - dot(axis, by.axis)};
}

Vector Attitude::toDevice(const Vector& v) const {
  // The operands are swapped against the usual rotation by a quaternion, which gives the inverse:
  // from the world to the device. The quaternion must have length 1.
  const Vector twice = cross(v, axis) * 2;
  return v + twice * w + cross(twice, axis);
}

RigidBody::Segment RigidBody::gait(unsigned steps, double cadence, double bounce, double rise) {
  const auto shake = [=](double seconds) {
    const double step = kTurn * cadence * seconds;
    const double up = std::sin(step) + 0.2 * std::sin(2 * step + 1) + 0.08 * std::sin(3 * step);
    return Vector{0.4 * std::sin(step + 0.8), 0.3 * std::sin(step / 2), up} * bounce;
  };
  return {.seconds = steps / cadence, .rise = rise, .shake = shake};
}

double RigidBody::now() const { return static_cast<double>(clock_.now()) / machine::Clock::kHz; }

// Leaves the segments that are over behind, and returns the time within the first of the others.
double RigidBody::advance() {
  for (; !segments_.empty() && now() >= start_ + segments_.front().seconds; segments_.pop_front()) {
    // Moves on by the planned length and not to the present, so a late query loses no time of the
    // next segment.
    start_ += segments_.front().seconds;
    attitude_ = attitude_.turned(segments_.front().turn);
    height_ += segments_.front().rise;
  }
  // While nothing is queued the start follows the clock, so add() makes a new segment begin now
  // instead of in the past.
  if (segments_.empty()) start_ = now();
  return now() - start_;
}

void RigidBody::add(Segment segment) {
  advance();
  segments_.push_back(std::move(segment));
}

double RigidBody::secondsLeft() {
  double seconds = -advance();
  for (const Segment& segment : segments_) seconds += segment.seconds;
  return seconds;
}

Attitude RigidBody::attitude() {
  const double seconds = advance();
  return segments_.empty() ? attitude_
                           : attitude_.turned(segments_.front().turn * Progress(segments_.front(), seconds).done);
}

RigidBody::Reading RigidBody::truth() {
  // Its length of 1 keeps Progress from dividing by 0.
  static const Segment kRest{.seconds = 1};
  const double seconds = advance();
  const Segment& segment = segments_.empty() ? kRest : segments_.front();
  const Progress progress(segment, seconds);
  Vector acceleration{0, 0, segment.rise * progress.acceleration / kGravity};
  if (segment.shake) acceleration = acceleration + segment.shake(seconds);
  return {
      .acceleration = segment.recorded ? segment.recorded->acceleration
                                       : attitude().toDevice((acceleration + Vector{0, 0, 1}) * -1),
      .rate = segment.turn * progress.speed,
      .field = segment.recorded ? segment.recorded->field : attitude().toDevice(kEarthField),
      .height = height_ + segment.rise * progress.done,
  };
}

// By the Box-Muller transform, since the library's own distributions differ from one library to the next.
Vector RigidBody::noise(double deviation) {
  // The half keeps the number above 0, where the logarithm is finite.
  const auto uniform = [this] { return (random() + 0.5) / 0x1p32; };
  const auto normal = [&] {
    const double radius = std::sqrt(-2 * std::log(uniform()));
    return deviation * radius * std::cos(kTurn * uniform());
  };
  // Without noise no numbers are drawn, so the generator's sequence stays as it was.
  return deviation == 0 ? Vector{} : Vector{normal(), normal(), normal()};
}

std::int16_t toCounts(double value, double perCount) {
  // Clamped before the cast: 40000 counts become 32767 rather than wrapping.
  return static_cast<std::int16_t>(std::fmin(std::fmax(std::round(value / perCount), INT16_MIN), INT16_MAX));
}

}  // namespace senshost
