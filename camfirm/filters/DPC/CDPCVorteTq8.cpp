/*
 * Turns the gains, light and exposure of a frame into the settings of defect-pixel correction. A
 * request passes through three computations that write to the same settings: the noise thresholds,
 * then the kernels with the centre limits, then the control word with the remaining limits. The
 * first two also ask the sensor's tuning whether the frame counts as bright or dark. Objects
 * register themselves by channel in inst.
 */
#include "camfirm/filters/DPC/CDPCVorteTq8.h"

#include <algorithm>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/math/Lookup.h"
#include "camfirm/filters/DPC/DefectKernels.h"
#include "camfirm/service/CNoiseModel.h"
#include "camfirm/service/CTuningParamService.h"

namespace {

constexpr std::uint32_t kLutEntries = sRawProcDPCTq8Settings::kLutEntries;
// The 33 entries at this step run from 0 to 1024, the range of kNoiseLevels, and every eighth
// entry falls exactly on one of its levels.
constexpr std::uint32_t kLutStep = 32;
constexpr std::uint16_t kNoiseLevels[] = {0, 256, 512, 768, 1024};

// Bits of the control word.
constexpr std::uint32_t kDynamicCorrection = 0x21578;
constexpr std::uint32_t kStaticCorrection = 0x6;
// Covers bits 1 to 5 and so only part of kDynamicCorrection: clearing it from 0x2157e leaves
// 0x21540.
constexpr std::uint32_t kAllCorrections = 0x3e;

// What the sensor's tuning says about a frame.
constexpr std::uint8_t kModeBright = 1;
constexpr std::uint8_t kModeDark = 2;

// Falls back to bright without a tuning service or a tuning for the sensor. The ISP gain is
// limited to 16 bits, since a plain cast would wrap a large gain to a small one.
std::uint8_t TunedMode(std::uint32_t sensorId, std::uint16_t analogGain, std::uint16_t digitalGain,
                       std::uint32_t ispGain, std::uint16_t lux, std::uint32_t exposureTime) {
  std::uint8_t mode = kModeBright;
  const CTuningParamService* tunings = CTuningParamService::instance;
  if (CSensorTuningParam* tuning = tunings ? tunings->TuningParamsByID(sensorId) : nullptr)
    tuning->DPCSettings(analogGain, digitalGain, Saturate<std::uint16_t>(ispGain), lux, exposureTime, &mode);
  return mode;
}

// In the dark, the slope of dynamic detection rises over the second quarter of the intensities.
std::uint16_t DynamicSlope(std::uint8_t mode, std::uint32_t entry) {
  constexpr std::uint32_t kBase = 1536, kRise = 128, kRampStart = 8, kRampEnd = 16;
  // Clamping keeps the slope flat on both sides of the ramp and the subtraction from going below
  // zero. In the dark, entry 4 gives 1536, entry 12 gives 1536 + 4 x 128 = 2048, and entries from
  // 16 on give 2560.
  return kBase + (mode == kModeDark ? (std::clamp(entry, kRampStart, kRampEnd) - kRampStart) * kRise : 0);
}

// Takes a 16.16 deviation and returns a whole number, at most 65535. A deviation of 2.25 is
// 147456; five of them are 737280, which gives 11.
std::uint16_t Sigmas(std::uint64_t multiple, std::uint32_t sigma) {
  return Saturate<std::uint16_t>(FixedRound<16>(multiple * sigma));
}

}  // namespace

CDPCVorteTq8::CDPCVorteTq8(const char* name, CObject* parent, int priority, std::uint64_t channel)
    : CDPCVorte(name, parent, priority, channel) {
  inst[channel] = this;
}

// Clears the entry whatever it holds, so a channel should have one such filter at a time.
CDPCVorteTq8::~CDPCVorteTq8() { inst[channel_] = nullptr; }

void CDPCVorteTq8::DpcBufferProcessor(const sDPCRequest& request) {
  Answer<sRawProcDPCTq8Settings>([&](sDPCTq8Output& output) {
    Gain2ThresholdsTq8(request.sensorId, false, request.analogGain, request.sensorDigitalGain, request.ispGain,
                       request.rangeGain, request.exposureTime, request.lux, request.binned, request.slinEnable,
                       request.noiseModelFlag, request.exposureGainA, request.gainCapMode, &output.settings);
    SetCorrectionCoefficientsTq8(request.sensorId, request.analogGain, request.sensorDigitalGain, request.ispGain,
                                 request.exposureTime, request.lux, &request.wbGains, request.binned,
                                 request.firstPixel, &output.settings);
    SetConfigurationTq8(&output.settings);
    // Must follow SetConfigurationTq8, which assigns the whole control word and would set these
    // bits again.
    if (disableCorrection_) output.settings.config.flags &= ~kAllCorrections;
  });
}

// The noise model gives the standard deviation at five intensities, which is interpolated linearly to the tables' 33.
// Dynamic detection allows four deviations; despeckling and highlight detection allow five.
void CDPCVorteTq8::Gain2ThresholdsTq8(std::uint32_t sensorId, bool useModelB, std::uint16_t analogGain,
                                      std::uint16_t digitalGain, std::uint32_t ispGain, std::uint16_t rangeGain,
                                      std::uint32_t exposureTime, std::uint16_t lux, bool binned, bool slinEnable,
                                      bool noiseModelFlag, std::uint16_t exposureGainA, std::uint16_t gainCapMode,
                                      sRawProcDPCTq8Settings* settings) {
  constexpr std::uint16_t kDespeckleSlope = 3584;
  constexpr std::uint32_t kFirstHighlightEntry = 3;  // nothing darker counts as a highlight

  std::uint32_t sigmas[std::size(kNoiseLevels)] = {};  // 16.16
  const sNoiseTableRequest conditions = {.useModelB = useModelB,
                                         .quarterDigitalGain = binned,
                                         .allowPrecomputed = slinEnable,
                                         .flag = noiseModelFlag,
                                         .word = gainCapMode,
                                         .analogGain = analogGain,
                                         .digitalGain = digitalGain,
                                         .otherGain = rangeGain,
                                         .levelScale = exposureGainA};
  // Without a noise model the deviations stay 0, and so do the thresholds made from them.
  if (CNoiseModel::instance)
    CNoiseModel::instance->GetStdTableByID(sensorId, conditions, kNoiseLevels, std::size(kNoiseLevels), sigmas);
  const std::uint8_t mode = TunedMode(sensorId, analogGain, digitalGain, ispGain, lux, exposureTime);

  for (std::uint32_t entry = 0; entry < kLutEntries; ++entry) {
    // Entry 10 stands for intensity 320, a quarter of the way from level 256 to 512, so it takes
    // three quarters of the second deviation and a quarter of the third.
    const std::uint32_t sigma = PiecewiseLinear(kNoiseLevels, sigmas, entry * kLutStep);
    for (std::uint32_t channel = 0; channel < kDPCBayerChannels; ++channel) {
      settings->dynamic.offset[channel][entry] = 0;
      settings->dynamic.slope[channel][entry] = DynamicSlope(mode, entry);
      settings->dynamic.noise[channel][entry] = Sigmas(4, sigma);
      settings->despeckle.offset[channel][entry] = 0;
      settings->despeckle.slope[channel][entry] = kDespeckleSlope;
      settings->despeckle.noise[channel][entry] = Sigmas(5, sigma);
      settings->highlight[channel][entry] = entry < kFirstHighlightEntry ? 0xffff : Sigmas(5, sigma);
    }
  }
  for (auto& limits : settings->highlightLimits) std::ranges::fill(limits, 15);
  settings->highlightWeight = 16;
}

void CDPCVorteTq8::SetCorrectionCoefficientsTq8(std::uint32_t sensorId, std::uint16_t analogGain,
                                                std::uint16_t digitalGain, std::uint32_t ispGain,
                                                std::uint32_t exposureTime, std::uint16_t lux, const sBTRGGB16* wbGains,
                                                bool binned, eFEFirstPixelType firstPixel,
                                                sRawProcDPCTq8Settings* settings) {
  // The mode number is itself the limit: kModeBright gives 1 and kModeDark 2.
  std::ranges::fill(settings->centerLimit, TunedMode(sensorId, analogGain, digitalGain, ispGain, lux, exposureTime));
  // With an analog gain of 4 (1024), the other gains at 1 (256) and lux not below lowLightLux_,
  // the weight is (2048 - 1024) x 256 / 1792 = 146: the sharp kernels count for 146 parts of 256
  // and the soft ones for 110.
  const dpc::KernelBlend blend = dpc::KernelBlendAt(analogGain, digitalGain, ispGain, lux, lowLightLux_);
  dpc::KernelsCompute(blend, *wbGains, binned, firstPixel, *settings);
}

void CDPCVorteTq8::SetConfigurationTq8(sRawProcDPCTq8Settings* settings) {
  // Earlier flags are lost here: the word becomes 0x21578 without static defects and 0x2157e with
  // them.
  settings->config.flags = kDynamicCorrection | (settings->staticDefectCount ? kStaticCorrection : 0);
  settings->maxDynamicCount = 0;
  std::ranges::fill(settings->edgeLimit, 5);
  std::ranges::fill(settings->cornerLimit, 7);
  std::ranges::fill(settings->saturation, 0xffff);
}
