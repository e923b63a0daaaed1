// The temporal filter's weights for the previous picture, by band and by the difference from it.

#include <bit>

#include "camfirm/common/math/Lookup.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"

using namespace algoctl;

namespace {

constexpr std::size_t kBands = 5, kBandEntries = 65;
constexpr float kFullWeight = 65535;

constexpr sCTFTuning kUntuned;

const sCTFTuning& MotionTuningOf(const sAlgoControlChDescr& ch) {
  CSensorTuningParam* sensor = TuningOf(ch.channel);
  const sCTFTuning* tuning = sensor ? sensor->CTFTuningParamGet() : nullptr;
  return tuning ? *tuning : kUntuned;
}

}  // namespace

// The weight falls with the cube of the difference, and the more slowly the noisier gain and exposure make the frame.
float CAlgoControl::MakeMotiontable(std::span<std::uint16_t> table, const Frame& frame, float scale, const float[5]) {
  const auto& noise = frame.ch.noise;
  const sAEMetaData& ae = frame.meta.ae;
  const sCTFTuning& tuning = MotionTuningOf(frame.ch);
  const auto curves = noise.ctfOverride ? std::bit_cast<sCTFTuning::Curves>(noise.ctfMotionParams) : tuning.curves;
  const float gain = 0x1p-24 * ae.analogGain * ae.sensorDigitalGain * ae.ispGain;
  const float steepness = PiecewiseLinear(curves.gains, curves.gainFactors, gain) * 0.15625f *
                          PiecewiseLinear(curves.exposures, curves.exposureFactors, ae.exposureTime) * scale;
  for (std::size_t band = 0; band < kBands; ++band) {
    for (std::size_t i = 0; i < kBandEntries; ++i) {
      const float y = tuning.slopes[band] * steepness * i;
      table[band * kBandEntries + i] = Saturate<std::uint16_t>(tuning.peaks[band] / (y * y * y + 1) * kFullWeight);
    }
  }
  return steepness;
}

// The weight falls with the fourth power of the difference, measured in the band's noise deviation.
float CAlgoControlTq11::MakeMotiontable(std::span<std::uint16_t> table, const Frame& frame, float scale,
                                        const float sigma[5]) {
  const sCTFTuning& tuning = MotionTuningOf(frame.ch);
  const float steepness = 2 * scale;
  for (std::size_t band = 0; band < kBands; ++band) {
    const float inverse = sigma[band] > 0 ? 1 / sigma[band] : 1;
    for (std::size_t i = 0; i < kBandEntries; ++i) {
      const float x = inverse * steepness * i;
      table[band * kBandEntries + i] =
          Saturate<std::uint16_t>(tuning.peaks[band] * 0.9f / (x * x * x * x + 1) * kFullWeight);
    }
  }
  return steepness;
}

void CAlgoControl::MakeAverageMotiontable(std::uint16_t* table, std::uint32_t count, std::uint32_t frames) {
  std::fill_n(table, count, Quotient(std::uint64_t{frames} << 16, frames + 1));
}
