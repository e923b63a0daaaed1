#pragma once

#include <algorithm>

#include "camfirm/common/controller/target/commands/ExposureValues.h"

namespace dsc {

// What the host sets by hand of the exposure has its home in the channel's record. These change it there and give it to
// whoever exposes by it, and nothing changes if that fails. The exposure filter keeps what it has been given until the
// lock ends or the host changes the bias, and capture until the first result of automatic exposure.
int ManualExposureSet(sDSCChannelInfo& info, eAEManualPart part, std::uint32_t value);
int ManualExposureSet(sDSCChannelInfo& info, const CAEManualExposureGainSet& manual);

// Automatic exposure has been switched on or off, locked or released, or a stream is about to begin. What is set by
// hand ends if automatic exposure runs, and otherwise whoever exposes by it gets it.
int ManualExposureFollow(sDSCChannelInfo& info);

}  // namespace dsc

// The host's manual exposure. Gains and the frame rate are 8.8 fixed point.
struct sCIspCmdChAEIntegrationGainSet {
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

  CAEManualExposureGainSet Settings() const {
    return {.parts = kAEManualWhole,
            .manualTimeUs = exposureUs,
            .analogGain = analogGain,
            .sensorDigitalGain = sensorDigitalGain,
            .ispGain = ispGain,
            .frameRate = frameRate,
            .hostTag = tag};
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
