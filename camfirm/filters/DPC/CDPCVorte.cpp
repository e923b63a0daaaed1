#include "camfirm/filters/DPC/CDPCVorte.h"

#include <algorithm>
#include <cstdlib>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/misc/NoiseModelCurve.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/DPC/DefectKernels.h"

namespace {

constexpr char kLogSource[] = "filters/DPC/CDPCVorte";
constexpr std::uint64_t kStackBytes = 5120;
constexpr std::uint32_t kIntensities = sRawProcDPCSettings::kIntensities;
constexpr std::uint32_t kUnity = kFixedOne<8>;

constexpr std::uint16_t kGainAt[CDPCVorte::kGainPoints] = {256, 512, 1024, 2048};
constexpr std::uint16_t kIntensityAt[kIntensities] = {0, 256, 512, 768, 1023};

// clang-format off
constexpr CDPCVorte::Coefficients kInitialCoefficients = {
     896,  368,  896, 672, -448,  368, -448, -16,
     768, 1008, 1152,   0, -576,  624, -384, 208,
    1152,  624,  768,   0, -384, 1008, -576, 208,
     896,  368,  896, 672, -448,  368, -448, -16};
constexpr CDPCVorte::Coefficients kLowGainCoefficients = {
    1365, -341, 1365, 1024, -341, -341, -341, -341,
    1365,  683, 1365,    0, -683,  683, -683,  341,
    1365,  683, 1365,    0, -683,  683, -683,  341,
    1365, -341, 1365, 1024, -341, -341, -341, -341};
constexpr CDPCVorte::Coefficients kHighGainCoefficients = {
    1024, 0, 1024, 1024, -341, 0, -341, -341,
    1707, 0, 1707,    0, -683, 0, -683,  683,
    1707, 0, 1707,    0, -683, 0, -683,  683,
    1024, 0, 1024, 1024, -341, 0, -341, -341};
// Each coefficient's index into dpc::WhiteBalanceRatios.
constexpr std::uint8_t kRatioOf[sRawProcDPCSettings::kCoefficients] = {
    0, 6, 1, 6, 1, 6, 0, 6,
    2, 6, 2, 4, 2, 6, 2, 6,
    3, 6, 3, 5, 3, 6, 3, 6,
    1, 6, 0, 6, 0, 6, 1, 6};
// clang-format on

}  // namespace

CDPCVorte::CDPCVorte(const char* name, CObject* parent, int priority, std::uint64_t channel)
    : CFilter(name, parent, priority, 1, 1, 1),
      channel_(channel),
      activeCoeffs_(kInitialCoefficients),
      coeffSetLow_{kLowGainCoefficients, kLowGainCoefficients},
      coeffSetHigh_{kHighGainCoefficients, kHighGainCoefficients} {
  FFW_ASSERT(channel < kChannels);
  inst[channel] = this;
  Spawn(kStackBytes, 0, nullptr, true);
  Setup();
}

CDPCVorte::~CDPCVorte() { inst[channel_] = nullptr; }

void CDPCVorte::Started() {
  frameNumber_ = ~0u;
  CFilter::Started();
}

void CDPCVorte::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t, void*) {
  if (const auto* statistics = pin == 0 && count ? BufferRecord<sDPCStatBuffer>(buffers[0]) : nullptr) {
    if (buffers[0]->invalidatePending) buffers[0]->Invalidate();
    const sDPCRequest& request = statistics->request;
    frameNumber_ = request.frameNumber;
    perFrame_ = {.rawSize = std::uint32_t{request.rawHeight} << 16 | request.rawWidth,
                 .lux = std::uint32_t{request.luxCompanion} << 16 | request.lux,
                 .exposure = request.exposure,
                 .frameSize = request.frameSize,
                 .gains = {request.analogGain, request.sensorDigitalGain, request.ispGain}};
    DpcBufferProcessor(request);
  }
  BuffersRelease({buffers, count});
}

CBufferRef CDPCVorte::OutputTake() { return CBufferRef::Adopt(Pool(0) ? Pool(0)->Get(kForEver) : nullptr); }

std::uint32_t CDPCVorte::StaticDefectsCopy(std::uint32_t* to) const {
  const std::uint32_t count = std::min(staticDefectCount_, kDPCOutputDefectsMax);
  std::copy_n(staticDefects_, count, to);
  WriteBackDataCacheRange(to, count * sizeof *to);
  return count;
}

// All ones means "no frame", so the count skips it.
std::uint32_t CDPCVorte::NextFrame() const { return frameNumber_ + 1 == ~0u ? 0 : frameNumber_ + 1; }

void CDPCVorte::OutputPost(CBuffer* buffer, std::uint32_t bytes) {
  buffer->PayloadSet(bytes);
  buffer->WriteBack();
  BuffersPost(0, {buffer});
}

void CDPCVorte::DpcBufferProcessor(const sDPCRequest& request) {
  Answer<sRawProcDPCSettings>([&](sDPCOutput& output) {
    output.knob = KnobAt(request.lux);
    Gain2Thresholds(request.analogGain, &output.settings);
    SetCorrectionCoefficients(request.analogGain, request.sensorDigitalGain, request.ispGain, request.lux,
                              &request.wbGains, &output.settings);
    SetConfiguration(&output.settings);
    OverridesApply(output.settings);
  });
}

int CDPCVorte::LinearInterpolate(const _dpcCoord* a, const _dpcCoord* b, int x) {
  const int toA = std::abs(a->x - x), toB = std::abs(b->x - x);
  return Quotient(toA * b->y + toB * a->y, toA + toB);
}

std::uint8_t CDPCVorte::KnobAt(std::uint16_t lux) const {
  const sDPCLux2KnobTable& table = lux2Knob_;
  if (table.count == 0 || lux <= table.lux[0]) return table.knob[0];
  for (std::uint32_t i = 1; i < table.count; ++i) {
    if (table.lux[i] < lux) continue;
    const _dpcCoord below{table.lux[i - 1], table.knob[i - 1]}, above{table.lux[i], table.knob[i]};
    return LinearInterpolate(&below, &above, lux);
  }
  return table.knob[table.count - 1];
}

void CDPCVorte::NoiseModelApply(const sSensorNoiseModel& model) {
  constexpr std::uint8_t kFractionBits = 8;
  noiseModel_ = model;
  for (std::uint32_t point = 0; point < kGainPoints; ++point) {
    std::uint32_t noise[kIntensities];
    computeNoiseModelCurve(&noiseModel_, kGainAt[point], kFractionBits, kIntensityAt, kIntensities, noise);
    for (std::uint32_t i = 0; i < kIntensities; ++i) gainThresholds_[i][point] = Saturate<std::uint16_t>(noise[i]);
  }
}

// Interpolates between the noise curves of the two gain points around the gain.
void CDPCVorte::Gain2Thresholds(std::uint16_t analogGain, sRawProcDPCSettings* settings) {
  constexpr std::uint16_t kDynamicSlope = 1536;
  constexpr std::uint16_t kDespeckleSlope = 3072;
  constexpr std::uint32_t kDespeckleFactor = 320;  // 1.25

  const std::uint32_t gain = std::clamp(analogGain, kGainAt[0], kGainAt[kGainPoints - 1]);
  std::uint32_t upper = 1;
  while (kGainAt[upper] < gain) ++upper;
  const std::uint32_t lowerWeight = (kGainAt[upper] - gain) * kUnity / (kGainAt[upper] - kGainAt[upper - 1]);
  for (std::uint32_t i = 0; i < kIntensities; ++i) {
    const std::uint32_t threshold =
        FixedRound<8>((kUnity - lowerWeight) * gainThresholds_[i][upper] + lowerWeight * gainThresholds_[i][upper - 1]);
    for (std::uint32_t channel = 0; channel < kDPCBayerChannels; ++channel) {
      settings->dynamic0[channel][i] = threshold;
      settings->dynamic1[channel][i] = kDynamicSlope;
      settings->despeckle0[channel][i] = Saturate<std::uint16_t>(FixedRound<8>(threshold * kDespeckleFactor));
      settings->despeckle1[channel][i] = kDespeckleSlope;
    }
  }
}

// Fades from the low-gain set at unity gain to the high-gain set at the gain cap.
void CDPCVorte::SetCorrectionCoefficients(std::uint16_t analogGain, std::uint16_t digitalGain, std::uint16_t ispGain,
                                          std::uint16_t, const sBTRGGB16* wbGains, sRawProcDPCSettings* settings) {
  constexpr std::int64_t kFullWeight = kFixedOne<12>;
  const bool set = digitalGain > kUnity;
  const std::int64_t gain = set ? digitalGain : dpc::TotalGain(analogGain, digitalGain, ispGain);
  const std::int64_t cap = gainCap_[set];
  const std::int64_t lowWeight =
      Quotient((cap - std::max<std::int64_t>(std::min(cap, gain), kUnity)) * kFullWeight, cap - kUnity);
  const auto ratios = dpc::WhiteBalanceRatios(*wbGains);
  for (std::size_t i = 0; i < activeCoeffs_.size(); ++i) {
    const std::int64_t blend = lowWeight * coeffSetLow_[set][i] + (kFullWeight - lowWeight) * coeffSetHigh_[set][i];
    activeCoeffs_[i] = Saturate<std::int16_t>(blend * ratios[kRatioOf[i]] >> 20);
  }
  std::ranges::copy(activeCoeffs_, settings->coefficients);
}

void CDPCVorte::SetConfiguration(sRawProcDPCSettings* settings) {
  constexpr std::uint32_t kDynamicCorrection = 0xc38;
  constexpr std::uint32_t kStaticCorrection = 0x6;
  constexpr std::uint32_t kModeBit = 0x200;
  settings->control =
      kDynamicCorrection | (settings->staticDefectCount ? kStaticCorrection : 0) | (correctionMode_ & 1 ? kModeBit : 0);
  settings->maxDynamicCount = 0;
  std::ranges::fill(settings->edgeLimit, 5);
  std::ranges::fill(settings->cornerLimit, 7);
  std::ranges::fill(settings->centerLimit, 0);
  std::ranges::fill(settings->saturation, 0xffff);
}

void CDPCVorte::OverridesApply(sRawProcDPCSettings& settings) const {
  using namespace dpc;
  if (ctrlOverride_.enable) settings.control = ctrlOverride_.value;
  if (maxDynCountOverride_.enable) settings.maxDynamicCount = maxDynCountOverride_.value;
  for (std::uint32_t channel = 0; channel < kDPCBayerChannels; ++channel) {
    const auto apply = [&](eChannelOverride which, auto* values, std::uint32_t count) {
      const ChannelOverride& override = channelOverrides_[which];
      if (override.mask >> channel & 1) std::fill_n(values, count, override.value[channel]);
    };
    apply(kDynamic0, settings.dynamic0[channel], kIntensities);
    apply(kDynamic1, settings.dynamic1[channel], kIntensities);
    apply(kDespeckle0, settings.despeckle0[channel], kIntensities);
    apply(kDespeckle1, settings.despeckle1[channel], kIntensities);
    apply(kCorner, &settings.cornerLimit[channel], 1);
    apply(kEdge, &settings.edgeLimit[channel], 1);
    apply(kCenter, &settings.centerLimit[channel], 1);
  }
}
