#pragma once

#include <array>
#include <cstdint>

#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/XWQALSDrivers/ALSLog.h"

inline constexpr std::uint32_t kALSChannels = 6;
using ALSCounts = std::array<std::uint16_t, kALSChannels>;
using ALSChannels = std::array<float, kALSChannels>;

// What the host knows of one light sensor, and how that turns its counts into light.
class ALSCalibration {
 public:
  static constexpr std::uint8_t kHighestGain = 9;  // an index; each step doubles the gain
  static constexpr std::uint32_t kModes = 4;       // by the report interval; 0 is off
  static constexpr float kMostLux = 150'000;

  // Refuses what it can't work with, and keeps what it had then.
  VnxStatus load(const void* block, std::uint32_t length);
  bool isLoaded() const { return isLoaded_; }
  void describe(const ALSLog& log) const;

  // `timeScale` is the reference integration time over the one of the counts.
  ALSChannels correct(const ALSCounts& counts, std::uint8_t gain, float timeScale) const;
  float combinedChannel(const ALSChannels& channels) const;  // that stands for channel 5 in reports
  float lux(const ALSChannels& channels) const;
  float colorTemperature(const ALSChannels& channels) const;  // K

  std::uint16_t gainStep(std::uint32_t channel, std::uint8_t gain) const;  // to the next one, in 2^-14

  std::uint32_t referenceTime() const { return block_.referenceTime; }  // ms, as the other times
  std::uint32_t secondModeTime() const { return block_.secondModeTime; }
  std::uint32_t wakeHintTime() const;
  std::uint32_t occlusionTime() const { return block_.occlusionTime; }
  std::uint8_t referenceGain() const { return block_.thirdModeGain; }
  std::uint8_t occlusionGain() const { return block_.occlusionGain; }
  std::uint8_t modeGain(std::uint32_t mode) const;

 private:
  struct [[gnu::packed]] Channel {
    std::uint8_t zeroOffset;
    std::int16_t darkOffset;  // 1/256 count
    std::uint8_t unused[3];
    std::uint16_t gainSteps[kHighestGain];
  };
  struct [[gnu::packed]] Block {
    std::uint8_t unused[5];
    std::uint32_t combination;
    std::uint8_t unused1[3];
    std::uint16_t fudgeFactor;  // 2^-14
    std::uint16_t referenceTime;
    std::uint16_t secondModeTime;
    std::uint16_t wakeHintTime;
    std::uint16_t occlusionTime;
    std::uint8_t thirdModeGain;
    std::uint8_t secondModeGain;
    std::uint8_t firstModeGain;
    std::uint8_t occlusionGain;
    std::uint8_t channelCount;
    std::uint8_t unused2;
    ALSChannels lux;
    ALSChannels colorTemperature;
    Channel channels[kALSChannels];
  };
  static_assert(sizeof(Block) == 220);
  enum Combination : std::uint32_t { kSeparate = 0, kDoubleLast = 1, kFirstAndLast = 2 };

  bool isLoaded_ = false;
  Block block_ = {};
  std::array<std::array<float, kHighestGain + 1>, kALSChannels> gains_ = {};  // relative to the lowest
};
