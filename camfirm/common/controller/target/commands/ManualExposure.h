#pragma once

#include <algorithm>

#include "camfirm/common/controller/target/commands/ExposureValues.h"

namespace dsc {

// Returns true if the exposure filter holds the exposure, and so keeps what the host sets by hand. Otherwise capture
// does.
inline bool IsExposureHeld(const sDSCChannelInfo& info) {
  return info.exposure.enabled && info.exposure.suspendedByHost && info.flow.HasStarted();
}

// Sets a part of the manual exposure, with capture's operation for it or in the exposure that is held.
template <auto operation, typename T>
int ManualPartSet(const sDSCChannelInfo& info, eAEManualPart part, T value) {
  return IsExposureHeld(info) ? info.ae->ManualExposurePartSet(info.channel, part, value)
                              : (info.capture->*operation)(info.channel, value, kApplyNow);
}

}  // namespace dsc

// The host's manual exposure. Gains and the frame rate are 8.8 fixed point.
struct sCIspCmdChAEIntegrationGainSet {
  // The product of the three gains.
  std::uint32_t TotalGain() const {
    return (std::uint64_t{analogGain} * ispGain >> 8) * sensorDigitalGain >> 8 & 0xffffff;
  }

  // Limits the exposure to the longest frame. Fails for a frame rate that the sensor or the exposure does not allow.
  int FitTo(const sDSCChannelInfo& info) {
    sCICConfigurationGet configuration;
    if (const int result = dsc::SelectedConfigurationGet(info, &configuration)) return result;
    const std::uint32_t highestRate = (configuration.maxFrameRate + 128u) & 0xff00;
    const bool fits = frameRate <= highestRate && frameRate >= configuration.minFrameRate &&
                      exposureUs <= dsc::FramePeriodUs(frameRate);
    if (frameRate != 0 && !fits) return kFailed;
    exposureUs = std::min(exposureUs, dsc::FramePeriodUs(configuration.minFrameRate));
    return 0;
  }

  // Tells the exposure filter what capture has been given, so that it continues from there.
  int ReportToFilter(const sDSCChannelInfo& info) const {
    const int result = info.ae->IntegrationTimeSet(info.channel, exposureUs, kApplyNow);
    return result | info.ae->GainSet(info.channel, static_cast<std::uint16_t>(TotalGain()), kApplyNow);
  }

  sCIspControllerCmdHdrCh header;
  std::uint32_t exposureUs;
  std::uint16_t analogGain;
  std::uint16_t ispGain;
  std::uint16_t sensorDigitalGain;
  std::uint32_t tag;
  std::uint32_t frameRate;  // 0 keeps it.
};
static_assert(sizeof(sCIspCmdChAEIntegrationGainSet) == 32);
