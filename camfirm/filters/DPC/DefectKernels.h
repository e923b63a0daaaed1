#pragma once

#include <array>
#include <cstdint>

#include "camfirm/bases/DefectRecords.h"

// The kernels with which the hardware replaces a defective pixel by a weighted sum of its neighbours.
namespace dpc {

// The product of three 8.8 gains, limited to 16 bits.
std::uint32_t TotalGain(std::uint32_t analog, std::uint32_t digital, std::uint32_t isp);

// The factors that bring a neighbour of another colour to the level of the pixel being corrected, 8.8. They are R/G,
// B/G, G/R, G/B, B/R, R/B and 1; a ratio over a gain of 0 is 0.
std::array<std::uint32_t, 7> WhiteBalanceRatios(const sBTRGGB16& gains);

// Which two pairs of kernels are blended, and the weight of the sharper pair out of 256.
struct KernelBlend {
  bool noisy;
  std::int32_t weight;
};
KernelBlend KernelBlendAt(std::uint32_t analogGain, std::uint32_t digitalGain, std::uint32_t ispGain, std::uint32_t lux,
                          std::uint32_t lowLightLux);

// Fills `settings.coefficients`.
void KernelsCompute(KernelBlend blend, const sBTRGGB16& wbGains, bool binned, eFEFirstPixelType firstPixel,
                    sRawProcDPCTq8Settings& settings);

}  // namespace dpc
