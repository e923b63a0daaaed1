#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

struct sApsCalData;
struct sOisCalData;

namespace Focus {

struct DacWindow;
struct FocusOffset;
struct LinearRange;
struct SensorOffsets;

// Prints an actuator's values, one line each. A paced dump waits 1 ms after each line, so that the log keeps up.
class Dump {
 public:
  using Outputter = int (*)(const char* format, ...);
  enum ePace { AT_ONCE, PACED };

  Dump(Outputter outputter, ePace pace) : outputter_(outputter), pace_(pace) {}

  template <typename... Values>
  void Line(const char* format, Values... values) const {
    outputter_(format, values...);
    Pause();
  }
  template <typename T>
  void operator()(const char* label, T value) const {
    Line(std::is_floating_point_v<T> ? "%-25s %f \n" : "%-25s %d \n", label, value);
  }
  template <typename T>
  void operator()(const char* label, T first, std::type_identity_t<T> second) const {
    Line(std::is_floating_point_v<T> ? "%-25s %f, %f \n" : "%-25s %d, %d \n", label, first, second);
  }
  void Z(const char* label, std::int32_t z) const { (*this)(label, z / 256.0); }
  // Each element's label has its number between `prefix` and `suffix`.
  template <typename T, std::size_t count>
  void Series(const char* prefix, int first, const char* suffix, const T (&values)[count]) const {
    for (const T value : values)
      Line(std::is_floating_point_v<T> ? "%s%d%-14s%f \n" : "%s%d%-6s%d \n", prefix, first++, suffix, value);
  }

  void Windows(DacWindow full, DacWindow limited, DacWindow gravity, float micrometresPerCode) const;
  void Gravity(float gravityZ, bool overridden, float overrideValue) const;
  void Ois(const sOisCalData& c, float hallUnit) const;  // `hallUnit` is the fixed-point one of gains and couplings
  void HallChannels(const sApsCalData& c) const;
  void Aps(const sApsCalData& c) const;  // all but the two hall channels
  void Offsets(const FocusOffset& focus, const SensorOffsets& sensor) const;
  void Range(const LinearRange& range) const;

 private:
  void Pause() const;

  Outputter outputter_;
  ePace pace_;
};

}  // namespace Focus
