#pragma once

#include <cstdint>

// What the radar is used for.
enum class TarvekMode : std::uint8_t {
  kOff = 0,
  kIdle = 1,
  kMonitor = 2,
  kActive = 3,
  kTriggered = 4,  // something is near; chosen by the service itself, as the next
  kHighFrequency = 5,
  kLow = 6,
  kClient = 7,
  kContinuous = 15,
};

constexpr bool isScanning(TarvekMode mode) {
  return (mode >= TarvekMode::kMonitor && mode <= TarvekMode::kClient) || mode == TarvekMode::kContinuous;
}

constexpr bool mayBeRequested(std::uint8_t mode) {
  const auto wanted = static_cast<TarvekMode>(mode);
  return mode <= 1 || (isScanning(wanted) && wanted != TarvekMode::kTriggered && wanted != TarvekMode::kHighFrequency);
}

// Microseconds from one scan to the next.
constexpr std::uint64_t scanPeriod(TarvekMode mode, bool hasClients) {
  constexpr std::uint64_t kUsual = 16'667;
  if (hasClients) return kUsual;
  switch (mode) {
    case TarvekMode::kMonitor:
      return 50'000;
    case TarvekMode::kTriggered:
    case TarvekMode::kHighFrequency:
      return 13'333;
    case TarvekMode::kLow:
      return 333'333;
    default:
      return kUsual;
  }
}

// What the host is told when something is near.
constexpr std::uint8_t detectionValue(TarvekMode mode) {
  switch (mode) {
    case TarvekMode::kMonitor:
    case TarvekMode::kLow:
      return 2;
    case TarvekMode::kActive:
    case TarvekMode::kTriggered:
      return 1;
    case TarvekMode::kClient:
      return 16;
    default:
      return 0;
  }
}
