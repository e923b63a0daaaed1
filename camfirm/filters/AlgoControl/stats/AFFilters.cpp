/*
 * Loads the default focus filters into one statistics instance. The stored coefficients for Bayer
 * pixels are multiplied by the frame's colour factors, while the two-dimensional kernels are fixed
 * tables chosen by frame rate. One instance can also get clip thresholds, which depend on the
 * frame's gain.
 */
#include "camfirm/filters/AlgoControl/stats/AFFilters.h"

#include "camfirm/bases/sCICConfigurationGet.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/filters/AlgoControl/stats/StatUnit.h"
#include "camfirm/filters/FESTAT/FocusKernels.h"

namespace algoctl {
namespace {

constexpr std::uint32_t kFactorBits = 14;

}  // namespace

void AfGainedFiltersProgram(const StatUnit& unit, const ChannelFactors& factors) {
  const StatInstance& stat = unit.stat;
  // The rows follow a quad of green, red, blue and green, so each row takes the factor of its own
  // colour. A factor of 16384 is 1.0 and leaves the coefficients as they are.
  const std::uint32_t byRow[] = {factors.green, factors.red, factors.blue, factors.green};
  std::int16_t rows[4][4];
  for (std::size_t row = 0; row < 4; ++row)
    for (std::size_t tap = 0; tap < 4; ++tap)
      rows[row][tap] = byRow[row] * stat.afHorzFiltCoef[4 * row + tap] >> kFactorBits;
  unit.drv.AFHorzFiltCoefSet(rows);

  const std::uint32_t byColour[] = {factors.red, factors.green, factors.blue};
  std::int16_t weights[3];
  for (std::size_t colour = 0; colour < 3; ++colour)
    weights[colour] = byColour[colour] / 2 * stat.afBayerYBase[colour] >> kFactorBits;
  unit.drv.AFbayerYCSCCoeffSet(weights);
}

void AfDefaultKernelsProgram(const StatUnit& unit, const sMetaData& meta) {
  constexpr std::uint16_t kNoClip = 0xFFFF, kClip = 62000;
  using namespace festat;
  const FocusKernels& bayer = meta.ae.csTransition == CONTEXT_HIGH_FPS ? kDifferenceKernels : kGradientKernels;
  for (std::uint16_t filter : {0, 1}) {
    unit.drv.SetAF2DFilterCoef(FE_AF_BAYER_LUMA, filter, bayer[filter]);
    unit.drv.SetAF2DFilterCoef(FE_AF_CAMERA_LUMA, filter, kGradientKernels[filter]);
  }
  if (unit.instance != 1 || !meta.afClipInstance1) return;
  // This clip acts before the gain, so it is divided by it: unity gain gives 62000, and twice that
  // gives 31000.
  const std::uint16_t beforeGain = Quotient<std::uint32_t>(kClip * kUnityQ8, meta.ae.ispGain);
  unit.drv.AFBayerYFiltClipThresSet(kNoClip);
  unit.drv.AFCamYFiltClipThresSet(kClip);
  unit.drv.AFHorzClipThresSet(beforeGain, beforeGain, beforeGain);
}

}  // namespace algoctl
