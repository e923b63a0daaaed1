#include "sensfirm/Vnx/sensor/TestSignal.h"

#include <cstdlib>

#include "sensfirm/Vnx/util/FixedPoint.h"

namespace {

enum Kind : std::uint32_t { kTurnOff = 2, kTurnOn = 3 };
enum Operation : std::uint32_t { kReplace = 0, kAdd = 1, kMultiply = 2 };

std::uint32_t noise;

std::int32_t nextNoise() {
  noise = noise * 1103515245 + 12345;
  return static_cast<std::int32_t>(noise);
}

}  // namespace

void TestSignal::seed(std::uint32_t value) {
  noise = value;
  nextNoise();
}

void TestSignal::configure(const Settings& settings) {
  if (settings.kind == kTurnOn) {
    on_ = true;
    operation_ = settings.operation;
    level_ = Vnx_fixed_to_float(settings.level);
    amplitude_ = settings.amplitude;
  } else if (settings.kind == kTurnOff) {
    on_ = false;
    operation_ = kReplace;
  }
}

// Without an amplitude there is no signal, whatever the level.
float TestSignal::next() const {
  if (!on_ || !amplitude_) return 0;
  const std::int64_t random = std::llabs(nextNoise());
  return level_ + Vnx_fixed_to_float(static_cast<std::int32_t>(random % amplitude_ - amplitude_ / 2));
}

float TestSignal::apply(float value) const {
  const float signal = next();
  switch (operation_) {
    case kReplace:
      return signal;
    case kAdd:
      return value + signal;
    case kMultiply:
      return value * signal;
    default:
      return value;
  }
}
