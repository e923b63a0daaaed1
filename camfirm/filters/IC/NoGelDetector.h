#pragma once

#include <algorithm>
#include <cstdint>

namespace ic {

// The latest position samples of one axis of the stabiliser.
struct OisSampleRing {
  static constexpr int kSamples = 250;

  OisSampleRing() { std::ranges::fill(samples, 1); }
  // Returns a sample less the mean. Index 0 is the oldest.
  float Deviation(int index) const { return samples[(position + 1 + index) % kSamples] - sum / kSamples; }

  std::int16_t samples[kSamples];
  int position = 0;  // Of the newest sample.
  float sum = 1.0f;
};

// Returns true if the lens rings as it does without its damping gel.
//
// Each axis is scanned for crossings of its mean. A half period counts if the sample in its middle lies more than 20
// codes from the mean. The lens rings if an axis has 23 to 54 of them in the 250 samples. The scan gives up half way if
// neither axis has five by then.
bool IsOisRinging(const OisSampleRing& x, const OisSampleRing& y);

}  // namespace ic
