#include "camfirm/common/controller/target/commands/ManualExposure.h"

#include <utility>

namespace {

// No light burns before a camera has started.
int GiveToFilter(const sDSCChannelInfo& info, const CAEManualExposureGainSet& manual, std::uint32_t parts) {
  if (manual.HasProjector() && info.flow.HasStarted()) return info.ae->ManualExposureProjectorSet(info.channel, manual);
  if (manual.IsWhole())
    return info.ae->ManualExposureGainSet(info.channel, manual.manualTimeUs, manual.analogGain, manual.ispGain,
                                          manual.sensorDigitalGain, manual.frameRate, manual.hostTag, kApplyNow);
  int result = 0;
  const auto give = [&](eAEManualPart part, std::uint32_t value) {
    if (parts & part) result |= info.ae->ManualExposurePartSet(info.channel, part, value);
  };
  give(kAEManualTime, manual.manualTimeUs);
  give(kAEManualAnalogGain, manual.analogGain);
  give(kAEManualSensorDigitalGain, manual.sensorDigitalGain);
  give(kAEManualIspGain, manual.ispGain);
  give(kAEManualFrameRate, manual.frameRate);
  return result;
}

// Automatic exposure continues from the time and gain that the sensor gets.
int GiveToCapture(const sDSCChannelInfo& info, const CAEManualExposureGainSet& manual, std::uint32_t parts) {
  CICBase& capture = *info.capture;
  const std::uint64_t channel = info.channel;
  const bool isWhole = (parts & kAEManualWhole) == kAEManualWhole;
  int result = 0;
  const auto give = [&](std::uint32_t part, auto operation) {
    if (result == 0 && (parts & part)) result = operation();
  };
  if (isWhole) {
    result = manual.HasProjector()
                 ? capture.ManualExposureGainProjectorSet(channel, manual.manualTimeUs, manual.analogGain,
                                                          manual.ispGain, manual.sensorDigitalGain, manual.frameRate,
                                                          &manual.projector, manual.hostTag, kApplyNow)
                 : capture.ManualExposureGainSet(channel, manual.manualTimeUs, manual.analogGain, manual.ispGain,
                                                 manual.sensorDigitalGain, manual.frameRate, manual.hostTag, kApplyNow);
  } else {
    give(kAEManualTime, [&] { return capture.ManualExposureTimeSet(channel, manual.manualTimeUs, kApplyNow); });
    give(kAEManualAnalogGain, [&] { return capture.ManualAnalogGainSet(channel, manual.analogGain, kApplyNow); });
    give(kAEManualSensorDigitalGain,
         [&] { return capture.ManualSensorDigitalGainSet(channel, manual.sensorDigitalGain, kApplyNow); });
    give(kAEManualIspGain, [&] { return capture.ManualDigitalGainSet(channel, manual.ispGain, kApplyNow); });
    give(kAEManualFrameRate,
         [&] { return capture.ManualFrameRateSet(channel, manual.frameRate, MANUAL_FRAME_RATE_FIXED, kApplyNow); });
  }
  const std::uint32_t gain = isWhole ? manual.TotalGain() : manual.analogGain;
  give(kAEManualTime, [&] { return info.ae->IntegrationTimeSet(channel, manual.manualTimeUs, kApplyNow); });
  give(kAEManualAnalogGain, [&] { return info.ae->GainSet(channel, static_cast<std::uint16_t>(gain), kApplyNow); });
  return result;
}

// The exposure filter exposes by it under the host's lock, and capture while automatic exposure is off. A locked camera
// that hasn't started has its first exposure from capture.
int Give(const sDSCChannelInfo& info, std::uint32_t parts) {
  CAEManualExposureGainSet manual = info.exposure.manual;
  // A frame rate gives way to an exposure that is longer than its frames, whichever came first. These then follow that.
  if (manual.frameRate != 0 && manual.manualTimeUs > dsc::FramePeriodUs(manual.frameRate)) {
    manual.frameRate = 0;
    parts |= kAEManualTime;
  }
  const bool isLocked = info.exposure.enabled && info.exposure.suspendedByHost;
  const int result = isLocked ? GiveToFilter(info, manual, parts) : 0;
  return result != 0 || (isLocked && info.flow.HasStarted()) ? result : GiveToCapture(info, manual, parts);
}

int Change(sDSCChannelInfo& info, const CAEManualExposureGainSet& manual, std::uint32_t parts) {
  CAEManualExposureGainSet& wish = info.exposure.manual;
  const CAEManualExposureGainSet before = std::exchange(wish, manual);
  const int result = Give(info, parts);
  if (result != 0) wish = before;
  if (info.exposure.Runs()) wish = {};
  wish.Set(kAEManualProjector, 0);  // Who has got the light knows when it ends.
  return result;
}

}  // namespace

int dsc::ManualExposureSet(sDSCChannelInfo& info, eAEManualPart part, std::uint32_t value) {
  CAEManualExposureGainSet manual = info.exposure.manual;
  manual.Set(part, value);
  return Change(info, manual, part);
}

int dsc::ManualExposureSet(sDSCChannelInfo& info, const CAEManualExposureGainSet& manual) {
  return Change(info, manual, manual.parts);
}

int dsc::ManualExposureFollow(sDSCChannelInfo& info) {
  if (info.exposure.Runs()) {
    info.exposure.manual = {};
    if (!info.flow.HasStarted())  // Automatic exposure begins with its own frame rate.
      info.capture->ManualFrameRateSet(info.channel, 0, MANUAL_FRAME_RATE_FIXED, kApplyNow);
  }
  return Give(info, info.exposure.manual.parts);
}
