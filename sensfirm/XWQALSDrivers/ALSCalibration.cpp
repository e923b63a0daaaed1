/*
 * Checks a block of calibration data and uses it to turn raw counts into corrected channels, lux
 * and color temperature. load() must succeed first, since it also builds the table of gain factors
 * that correct() looks up. Results then pass through correct(), whose output is the input of
 * lux(), colorTemperature() and combinedChannel(). The block's combination decides how the last of
 * these treat channels 0 and 5. The gain and time settings in the block also steer ALSExposure.
 */
#include "sensfirm/XWQALSDrivers/ALSCalibration.h"

#include <algorithm>

#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr char kSource[] = "ALSCT721";
constexpr char kLoad[] = "loadALSCalibrationData";
constexpr float kRatioUnit = 1.0f / (1 << 14);

VnxStatus refuse(int line) {
  Vnx_log_failure(kSource, line, VNX_ST_ERROR);
  return VNX_ST_ERROR;
}

}  // namespace

VnxStatus ALSCalibration::load(const void* data, std::uint32_t length) {
  Block block;
  if (!data || length != sizeof block || !Vnx_read(data, length, &block)) {
    Vnx_log(3, kSource, __LINE__, "%s: Unexpected calibration data size %d.", kLoad, length);
    return VNX_ST_ERROR;
  }
  if (block.channelCount != kALSChannels) {
    Vnx_log(3, kSource, __LINE__, "%s: Unexpected number of channels (%d) in calibration data.", kLoad,
            block.channelCount);
    return VNX_ST_ERROR;
  }
  const std::uint8_t gains[] = {block.thirdModeGain, block.secondModeGain, block.firstModeGain, block.occlusionGain};
  // The gains are used as indexes into a table of ten factors, so one above 9 would read past its
  // end. A reference time of zero would become a divisor in ALSExposure::calibrated().
  if (std::ranges::max(gains) > kHighestGain || !block.referenceTime) return refuse(__LINE__);

  block_ = block;
  isLoaded_ = true;
  for (std::uint32_t channel = 0; channel < kALSChannels; ++channel) {
    auto& ladder = gains_[channel];
    ladder[0] = 1;
    // Each factor builds on the one before, relative to gain 0. Steps of 32768, which is 2.0 in
    // units of 2^-14, give 1, 2, 4 and so on; real steps may differ by channel.
    for (std::uint8_t i = 0; i < kHighestGain; ++i) ladder[i + 1] = ladder[i] * gainStep(channel, i) * kRatioUnit;
  }
  return VNX_ST_OK;
}

void ALSCalibration::describe(const ALSLog& log) const {
  const auto dark = [this](std::uint32_t channel) { return int{block_.channels[channel].darkOffset}; };
  log.note(__LINE__, "%s: _fudgeFactor=%d/1000", kLoad, block_.fudgeFactor * 1000 >> 14);
  log.note(__LINE__,
           "%s: Channel offset compensation enabled: CH0=%d/255 CH1=%d/255 CH2=%d/255 CH3=%d/255 CH4=%d/255 "
           "CH5=%d/255",
           kLoad, dark(0), dark(1), dark(2), dark(3), dark(4), dark(5));
  log.note(__LINE__, "%s: ALS sensor is calibrated \n", kLoad);
}

std::uint16_t ALSCalibration::gainStep(std::uint32_t channel, std::uint8_t gain) const {
  return block_.channels[channel].gainSteps[gain];
}

// The hint time must be shorter than that of the second mode, otherwise half of the latter is
// taken. With 100 ms for the mode, 60 stays 60, while 100 becomes 50.
std::uint32_t ALSCalibration::wakeHintTime() const {
  return block_.wakeHintTime < block_.secondModeTime ? block_.wakeHintTime : block_.secondModeTime / 2;
}

// Mode 0 and modes above 3 give 0, the lowest gain, so ALSExposure may then lower the gain all the
// way.
std::uint8_t ALSCalibration::modeGain(std::uint32_t mode) const {
  const std::uint8_t gains[kModes] = {0, block_.firstModeGain, block_.secondModeGain, block_.thirdModeGain};
  return mode < kModes ? gains[mode] : 0;
}

ALSChannels ALSCalibration::correct(const ALSCounts& counts, std::uint8_t gain, float timeScale) const {
  constexpr float kDarkUnit = 1.0f / 256;
  ALSChannels corrected;
  for (std::uint32_t i = 0; i < kALSChannels; ++i) {
    const Channel& channel = block_.channels[i];
    const float offset = channel.darkOffset * kDarkUnit - channel.zeroOffset;
    // Counts are brought to the reference gain, then shifted by the offset, then scaled for time.
    // With factors 256 and 128, 100 counts become 200; an offset of -2.5 leaves 197.5, and a time
    // scale of 0.5 makes that 98.75. A dark offset of -128 and a zero offset of 2 add up to that
    // -2.5.
    const float light = gains_[i][referenceGain()] / gains_[i][gain] * counts[i] + offset;
    corrected[i] = std::max(0.0f, timeScale * light);
  }
  return corrected;
}

float ALSCalibration::combinedChannel(const ALSChannels& c) const {
  if (block_.combination == kFirstAndLast) return c[0] + c[5];
  return block_.combination == kDoubleLast ? 2 * c[5] : c[5];
}

// With separate channels six weights apply to six channels. Otherwise channel 0 has no weight of
// its own: four weights go to channels 1 to 4 and the fifth to the combined channel. An unknown
// combination gives 0, and the result stays within 0 and kMostLux.
float ALSCalibration::lux(const ALSChannels& c) const {
  if (block_.combination > kFirstAndLast) return 0;
  const ALSChannels l = block_.lux;
  float sum = 0;
  if (block_.combination == kSeparate)
    for (std::uint32_t i = 0; i < kALSChannels; ++i) sum += l[i] * c[i];
  else
    sum = l[0] * c[1] + l[1] * c[2] + l[2] * c[3] + l[3] * c[4] + l[4] * combinedChannel(c);
  return std::min(std::max(0.0f, sum * block_.fudgeFactor * kRatioUnit), kMostLux);
}

float ALSCalibration::colorTemperature(const ALSChannels& c) const {
  if (block_.combination > kFirstAndLast) return 0;
  const float last = combinedChannel(c);
  const float brightness = block_.combination == kSeparate ? c[0] : last + c[1] + c[2] + c[3] + c[4];
  // Complete darkness would otherwise divide by zero.
  if (brightness == 0) return 0;
  const ALSChannels k = block_.colorTemperature;
  return std::max(0.0f, (k[0] * c[1] + k[1] * c[2] + k[2] * c[3] + k[3] * c[4] + k[4] * last) / brightness);
}
