#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <random>

#include "standins/machine/Clock.h"

namespace senshost {

struct Vector {
  double operator[](std::size_t axis) const { return axis == 0 ? x : axis == 1 ? y : z; }
  Vector operator+(const Vector& v) const { return {x + v.x, y + v.y, z + v.z}; }
  Vector operator*(double factor) const { return {x * factor, y * factor, z * factor}; }

  double x = 0, y = 0, z = 0;
};

// Turns the device's vectors into the world's, whose x axis points to magnetic north and whose z axis up.
struct Attitude {
  Attitude turned(const Vector& degrees) const;  // about the device's own axes
  Vector toDevice(const Vector& v) const;

  Vector axis;
  double w = 1;
};

// The device as a body in the world, which all motion sensors feel. It plays its segments one after the other, and
// otherwise holds still: at first face up, with its x axis to the north.
class RigidBody {
 public:
  // What perfect sensors read, in the device's axes.
  struct Reading {
    Vector acceleration;  // g; at rest the direction down
    Vector rate;          // degrees per second
    Vector field;         // µT
    double height = 0;    // m above the start
  };

  struct Segment {
    double seconds = 0;
    Vector turn = {};                                       // degrees about the device's axes
    double rise = 0;                                        // m
    bool eased = false;                                     // turn and rise start and end gently, and the rise is felt
    std::function<Vector(double seconds)> shake = nullptr;  // further acceleration in the world's axes, in g
    std::optional<Reading> recorded = std::nullopt;         // its acceleration and field replace the computed ones
  };

  // The sensors' faults, in the units of a reading. Noise is given as standard deviations.
  struct Faults {
    Vector gyroBias;
    Vector hardIron;
    double accelNoise = 0;
    double gyroNoise = 0;
    double fieldNoise = 0;
    double heightNoise = 0;
  };

  explicit RigidBody(machine::Clock& clock) : clock_(clock) {}

  // Steps at so many a second, each with a bounce of so many g, and with the sway of a stride.
  static Segment gait(unsigned steps, double cadence, double bounce, double rise);

  void add(Segment segment);
  double secondsLeft();
  Attitude attitude();

  // With the faults.
  Vector acceleration() { return truth().acceleration + noise(faults.accelNoise); }
  Vector rate() { return truth().rate + faults.gyroBias + noise(faults.gyroNoise); }
  Vector field() { return truth().field + faults.hardIron + noise(faults.fieldNoise); }
  double height() { return truth().height + noise(faults.heightNoise).x; }

  Faults faults;
  std::mt19937 random{1};

 private:
  double now() const;
  double advance();
  Reading truth();
  Vector noise(double deviation);

  machine::Clock& clock_;
  std::deque<Segment> segments_;
  // When the first segment began.
  double start_ = 0;
  Attitude attitude_;
  double height_ = 0;
};

// A value in a chip's counts, which end at its range.
std::int16_t toCounts(double value, double perCount);

}  // namespace senshost
