#pragma once

#include <cstdint>

#include "camfirm/bases/sAEMetaData.h"

// The arithmetic that turns one rear camera's exposure into the other's. Exposures are in ticks of the slave's pixel
// clock, and gains are 8.8 fixed point. They are wider than a record's, since the total gain is split afterwards.
namespace ic {

struct ExposureGain {
  std::uint32_t exposure;
  std::uint32_t gain;
  bool operator==(const ExposureGain&) const = default;
};

struct RatioPolicy {
  float ratio;                  // The light that the slave needs over the leader's.
  float exposureShare;          // The most of it that goes into the exposure; the rest is gain.
  std::uint32_t longestScaled;  // An exposure above this is not made longer.
  std::uint32_t frameLimit;
};

// For a slave that needs less light: the gain falls first, and at unity the exposure.
ExposureGain ExposureReduce(ExposureGain leader, float ratio);
// For a slave that needs more.
ExposureGain ExposureRaise(ExposureGain leader, const RatioPolicy& policy);
// Shortens the exposure to at most `limit`, in whole flicker periods if it is longer than one, and raises the gain to
// make up for it. A shortfall of `tolerance` periods still counts as a whole one.
ExposureGain ExposureShorten(ExposureGain settings, std::uint32_t limit, std::uint32_t flicker, double tolerance);

// Gives the record a second exposure with `share` of the main one's light, no longer than `limit`.
//
// A second exposure below one flicker period would show bands. It is therefore raised to a whole period if the main
// exposure has that much light, and blended towards the main one's from half a period on. A longer one takes equal
// parts of the share from exposure and gain, as far as the gain stays above unity, in whole periods.
void SetSifrParam(sAEMetaData& ae, float share, std::uint32_t limit, std::uint32_t flicker);

}  // namespace ic
