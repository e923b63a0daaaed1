#pragma once

#include <cstdint>

#include "camfirm/bases/sAEMetaData.h"
#include "camfirm/common/math/Arithmetic.h"

// Conversions between the records of auto-exposure.

// Makes `out` describe one entry of a bracket sequence; its other fields stay. The entry's focus offset counts from
// `focusPosition`. `projector` and `strobe` may be null, and are taken only if the entry's flags ask for them.
void GetEitParams(const EITUpdateParams& entry, sAEMetaData& out, std::uint32_t focusPosition,
                  const ProjectorMode* projector, const sAEStrobe* strobe);

// Builds the update that returns to the settings of `frame` after a bracket sequence. If `updateFlags` has one of the
// illuminator's flags, the update also ends the sequence's illumination, and with kAEUpdateStrobe it sets `exposure`.
void SaveEitParams(sAEMetaData& out, const sAEMetaData& frame, std::uint16_t focusPosition, std::uint16_t updateFlags,
                   std::uint32_t exposure);

// Like SaveEitParams without a strobe, but only the exposure settings are copied; the other fields of `out` stay.
void SaveExposureParams(sAEMetaData& out, const sAEMetaData& frame, std::uint16_t focusPosition);

namespace ic {

// Returns the bracket entries for a channel, or null if a sequence for several cameras has none for it.
const EITUpdateParams* BracketsOf(const sAEMetaDataExt& ae, std::uint64_t channel);

// The illuminator after a bracket sequence that begins at `frame`.
sAEStrobe StrobeAfterBrackets(const sAEMetaData& frame);

// Has the sensor apply the digital gain that the algorithm planned for the ISP.
inline void IspGainMoveToSensor(sAEMetaData& ae) {
  ae.sensorDigitalGain = ae.ispGain;
  ae.ispGain = kUnityGain;
}

// Returns the exposure multiplied by every gain, rounding down after each.
std::uint64_t TotalExposure(const sAEMetaData& ae);

// Returns frames per second, 8.8.
inline std::uint32_t FrameRate(std::uint32_t pixelClock, std::uint32_t frameLength, std::uint32_t lineLength) {
  return Saturate<std::uint32_t>(Quotient(std::uint64_t{pixelClock} << 8, std::uint64_t{frameLength} * lineLength));
}

// Returns the period of the light's flicker in ticks of the pixel clock, or 0 if there is none.
inline float FlickerPeriod(std::uint32_t pixelClock, std::uint32_t flickerFreq) {
  return Quotient(static_cast<float>(pixelClock) * 32768, static_cast<float>(flickerFreq));
}

}  // namespace ic
