// The properties that only this sensor has, many of them for tests.

#include <algorithm>
#include <bit>
#include <cstring>

#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/XWQALSDrivers/ALSCT721.h"

namespace {

constexpr char kSet[] = "setProperty";

enum Property : std::uint32_t {
  kInterval = 0,
  kTestGain = 7,
  kCounts = 10,
  kTest = 13,
  kFirstConstant = 30,
  kSecondConstant = 46,
  kMode = 215,
  kAutomaticGain = 217,
  kFirstOverride = 218,  // and one for each further channel
  kOverrides = 224,
  kOcclusion = 226,
  kSynchronised = 228,
  kAutoZero = 229,
};

const char* onOrOff(bool on) { return on ? "on" : "off"; }

}  // namespace

VnxStatus ALSCT721::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  log_.note(__LINE__, "%s: get Property key = 0x%x", "getProperty", key);
  if (!out || !length) return VNX_ST_BAD_ARGUMENT;
  switch (key) {
    case kCounts:
      return Vnx_answer(out, length, reportsCounts_);
    case kTest:
      return Vnx_answer(out, length, isTesting_);
    case kFirstConstant:
      return Vnx_answer(out, length, std::uint32_t{1});
    case kSecondConstant:
      return Vnx_answer(out, length, std::uint32_t{5});
    case kMode:  // the length of the answer is what was asked for
      if (!*length) return VNX_ST_BAD_ARGUMENT;
      std::memset(out, 0, *length);
      *static_cast<std::uint8_t*>(out) = static_cast<std::uint8_t>(exposure_.mode);
      return VNX_ST_OK;
    default:
      return ALSXWQDriver::getProperty(key, out, length, extra);
  }
}

// Up to four bytes of the data become the value, and a shorter input leaves the remaining bytes
// zero. Switches look at the lowest byte alone, so 0x100 counts as off. Keys that aren't handled
// here go on to the base class with the data untouched.
VnxStatus ALSCT721::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  if (!data || !length) return VNX_ST_BAD_ARGUMENT;
  std::uint32_t value = 0;
  std::memcpy(&value, data, std::min<std::size_t>(length, sizeof value));
  const bool on = value & 0xff;
  switch (key) {
    case kInterval:
      return setReportInterval(value);
    case kTestGain:
      return setTestGain(value);
    case kCounts:
      reportsCounts_ = on;
      break;
    case kTest:
      return setTestMode(on);
    case kMode:
      log_.note(__LINE__, "%s: AP requested mode %d, current = %d", kSet, value & 0xff, exposure_.mode);
      exposure_.mode = value & 0xff;
      break;
    case kAutomaticGain:
      hasAutomaticGain_ = on;
      break;
    case kOverrides:
      // Switches the substitution for all six channels at once and leaves the values in overrides_
      // as they are. takeResult() then puts those values in place of the measured counts.
      isOverridden_.fill(on);
      log_.note(__LINE__, "%s: channel override turned %s \n", kSet, onOrOff(on));
      break;
    case kOcclusion:
      return setOcclusionDetection(on);
    case kSynchronised:
      return setSynchronised(on);
    case kAutoZero:
      reportsAutoZero_ = on;
      log_.note(__LINE__, "%s: AZ offsets reporting turned %s \n", kSet, onOrOff(on));
      break;
    default:
      // Keys 218 to 223 carry a replacement count for channels 0 to 5, so key 220 sets channel 2.
      // Writing a count also switches on the override of that channel.
      if (key < kFirstOverride || key >= kFirstOverride + kALSChannels)
        return ALSXWQDriver::setProperty(key, data, length, extra);
      overrides_[key - kFirstOverride] = static_cast<std::uint16_t>(value);
      isOverridden_[key - kFirstOverride] = true;
  }
  return VNX_ST_OK;
}

// Zero turns the sensor off and starts the report numbers again from 0. While a wake hint is being
// followed the interval is merely kept in wantedInterval_, and handleInterrupt() applies it once a
// report has gone out.
VnxStatus ALSCT721::setReportInterval(std::uint32_t interval) {
  log_.note(__LINE__, "%s: set report interval %d, _wakeHintMode = %d", kSet, interval, followsWakeHint_);
  if (!interval) {
    reports_ = 0;
    return switchOff();
  }
  if (followsWakeHint_) {
    wantedInterval_ = interval;
    return VNX_ST_OK;
  }
  // Intervals are compared by their integration code, so two that lead to the same code don't
  // cause a restart. A boosted sensor is restarted in any case, because its integration is longer
  // than the interval asked for.
  const bool isInForce = isPowered_ && !exposure_.isBoosted() && integrationCode(interval) == integrationCode_;
  return isInForce ? VNX_ST_OK : switchOn(interval);
}

// Bit n stands for a factor of 2^n.
VnxStatus ALSCT721::setTestGain(std::uint32_t mask) {
  constexpr std::uint32_t kFactors = 0x3fe;
  if (!isTesting_) return VNX_ST_OK;
  // The highest bit within 1 to 9 wins: 0x14 has bits 2 and 4, which gives index 4, a factor of
  // 16. The added bit 0 makes an empty mask end at index 0 instead of wrapping below it.
  exposure_.gain = static_cast<std::uint8_t>(std::bit_width((mask & kFactors) | 1) - 1);
  log_.note(__LINE__, "%s - newGain = 2^%d\n", kSet, exposure_.gain);
  return updateGain();
}

// Entering and leaving both go back to the reference gain, so a gain chosen with setTestGain()
// doesn't outlast the mode.
VnxStatus ALSCT721::setTestMode(bool on) {
  isTesting_ = on;
  exposure_.gain = exposure_.referenceGain;
  log_.note(__LINE__, "%s: test mode turned %s \n", kSet, onOrOff(on));
  return updateGain();
}

VnxStatus ALSCT721::setOcclusionDetection(bool on) {
  const std::uint32_t time = calibration_.occlusionTime() * 1000;
  log_.note(__LINE__, "%s: %s occlusion detection.", kSet, on ? "enable" : "disable");
  detectsOcclusion_ = on;
  if (!on) return switchOff();
  log_.note(__LINE__, "%s: occlusion detection: gain = %d, int time = %d", kSet, calibration_.occlusionGain(), time);
  return switchOn(time);
}

VnxStatus ALSCT721::setSynchronised(bool on) {
  isSynchronised_ = on;
  log_.note(__LINE__, "%s: SYNC mode turned %s \n", kSet, onOrOff(on));
  // Without power the flag is just stored, and there is nothing to restart.
  return isPowered_ ? restartSensor() : VNX_ST_OK;
}
