// The colour set-up of the statistics path, for each frame.
//
// The inverse black level applies the ISP gain and squeezes the signal by 256/289 onto a pedestal, so that noise below
// black survives. Every later stage takes the pedestal off and stretches by 289/256 again. What the inverse black level
// cannot hold of the gain ("overflow", 8.8) goes into the matrices, together with the shading and calibration gains.

#include <algorithm>
#include <array>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sCICConfigurationGet.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"
#include "camfirm/filters/FESTAT/CFEStatTq6.h"
#include "camfirm/filters/FESTAT/FocusKernels.h"

using namespace festat;

namespace {

constexpr std::int32_t kPedestal = 7483;
constexpr std::int32_t kWithoutPedestal[3] = {-kPedestal, -kPedestal, -kPedestal};
constexpr std::int32_t kNoOffsets[3] = {};
constexpr std::int32_t kWindowOffsets[6][3] = {{-kPedestal, -kPedestal, -kPedestal}};
constexpr std::int32_t kWindowGains[6][3] = {{18496, 18496, 18496}, {16384, 16384, 16384}, {16384, 16384, 16384},
                                             {16384, 16384, 16384}, {16384, 16384, 16384}, {16384, 16384, 16384}};

// The built-in linearisation leaves the signal as it is.
constexpr auto kFixedLinearisation = [] {
  std::array<std::uint32_t, sLinearisationCurve::kPoints> table{};
  for (std::uint32_t i = 0; i < table.size(); ++i) table[i] = i << 8;
  return table;
}();

constexpr std::uint64_t Squeezed(std::uint64_t value) { return QuotientNearest(value * 256, 289); }
constexpr std::uint64_t Stretched(std::uint64_t value) { return QuotientNearest(value * 289, 256); }

// The defaults are neutral.
struct FrameGains {
  std::uint32_t base = 8192;                           // 3.13
  std::uint32_t whiteBalance[3] = {4096, 4096, 4096};  // 4.12
  std::uint32_t calibrationRed = 16384;                // 2.14
  std::uint32_t calibrationBlue = 16384;
};

FrameGains GainsOf(const sMetaData& meta) {
  return {meta.shadingGain, {meta.wbGains[0], meta.wbGains[1], meta.wbGains[3]}, meta.awb.calGainR, meta.awb.calGainB};
}

// Red, green and blue in 2.14, scaled down together if one is too large.
std::array<std::int64_t, 3> ChannelGains(const FrameGains& gains, std::int64_t overflow, std::int64_t common) {
  constexpr std::int64_t kLargest = 131068, kGreenMask = 0x7FFFF;
  std::array<std::int64_t, 3> channel = {(gains.calibrationRed * overflow >> 8) * common >> 13,
                                         overflow * common >> 7 & kGreenMask,
                                         (gains.calibrationBlue * overflow >> 8) * common >> 13};
  if (const std::int64_t largest = std::ranges::max(channel); largest > kLargest)
    for (std::int64_t& gain : channel) gain = (kLargest << 8) / largest * gain >> 8;
  return channel;
}

// Returns the overflow.
std::uint32_t InverseBlackLevelWrite(CGOCDrv& block, std::uint16_t ispGain) {
  constexpr std::uint32_t kGainMax = 0xFFFF;
  const auto gain = static_cast<std::uint32_t>(Squeezed(ispGain * 16u));
  for (eColorChannel channel : {COLOR_R, COLOR_B, COLOR_GR, COLOR_GB}) {
    block.OffsetsSet(channel, 0, kPedestal);
    block.GainSet(channel, std::min(gain, kGainMax));
  }
  return gain <= kGainMax ? kUnityGain : gain * kUnityGain / kGainMax;
}

void LocalStatisticsWrite(CFEStatsDrvTq11& driver, const FrameGains& gains, const std::int16_t (&ccm)[9]) {
  constexpr std::int32_t kWeightSum = 2048;
  std::int32_t matrix[9] = {}, weights[3];
  for (int i = 0; i < 3; ++i) {
    matrix[4 * i] = static_cast<std::int32_t>(Stretched(gains.whiteBalance[i]));
    weights[i] = std::max(ccm[i] + ccm[3 + i] + ccm[6 + i], 0);
  }
  driver.LocalStatCCMSet(matrix);
  driver.LocalStatOffsetSet(kWithoutPedestal, kNoOffsets);
  const auto share = [&](int i) { return Quotient(weights[i] * kWeightSum, weights[0] + weights[1] + weights[2]); };
  driver.LTMCoeffAvgYSet(share(0), share(1), share(2));
}

void FocusWeightsWrite(CFEStatsDrvTq11& driver, const FocusBase& base, const std::array<std::int64_t, 3>& gains) {
  constexpr int kColourOfFilter[4] = {1, 0, 2, 1};
  FocusBase gained;
  for (int filter = 0; filter < 4; ++filter)
    for (int tap = 0; tap < 4; ++tap)
      gained.horizontal[filter][tap] =
          Saturate<std::int16_t>(base.horizontal[filter][tap] * gains[kColourOfFilter[filter]] >> 14);
  for (int i = 0; i < 3; ++i)
    gained.bayerToLuma[i] = Saturate<std::int16_t>(base.bayerToLuma[i] * (gains[i] / 2) >> 14);
  driver.AFHorzFiltCoefSet(gained.horizontal);
  driver.AFbayerYCSCCoeffSet(gained.bayerToLuma);
}

void MatricesWrite(CFEStatsDrvTq11& driver, const ColourBase& base, const std::array<std::int64_t, 3>& gains,
                   std::int64_t secondGain) {
  ColourBase gained;
  for (int i = 0; i < 9; ++i) {
    gained.ccm[i] = Saturate<std::int16_t>(base.ccm[i] * gains[i % 3] >> 14);
    gained.csc2[i] = Saturate<std::int16_t>(base.csc2[i] * secondGain >> 8);
  }
  driver.CCMCoefficientsSet(gained.ccm);
  driver.CCMOffsetSet(kWithoutPedestal, kNoOffsets);
  driver.AWBAEStatsDBOffsetSet(kWindowOffsets);
  driver.AWBAEStatsDBGainSet(kWindowGains);
  driver.csc2CoefficientsSet(gained.csc2);
  driver.CSC2OffsetSet(kWithoutPedestal, kNoOffsets);
}

void PartnerClipLevelsWrite(CFEStatsDrvTq11& driver, std::uint16_t ispGain) {
  constexpr std::uint16_t kBayerLumaClip = 65535, kCameraLumaClip = 62000;
  const auto horizontal = static_cast<std::uint16_t>(Quotient(kCameraLumaClip * kUnityGain, ispGain));
  driver.AFBayerYFiltClipThresSet(kBayerLumaClip);
  driver.AFCamYFiltClipThresSet(kCameraLumaClip);
  driver.AFHorzClipThresSet(horizontal, horizontal, horizontal);
}

}  // namespace

void CFEStatTq6::MetaDataProcess(const FrameSlot& frame) {
  sMetaData& meta = frame.Meta();
  ProcessAWBFDInput(meta);
  const std::uint32_t overflow = InverseBlackLevelWrite(*driver_->IBLCDrvGet(), meta.ae.ispGain);
  meta.postGain = overflow * meta.postGain >> 8;

  const auto* input = frame.Host().Get<sCIspMetaDataSharedInput>();
  const bool bypass =
      meta.rawPixelInfo.frameOrigin == sRawPixelInfo::kOriginReprocess && input && input->hostRawSettings == 1;
  driver_->BLCDrvGet()->Enable(stages_.blackLevel && !bypass);
  driver_->LSCDrvGet()->Enable(stages_.shading && !bypass);
  const FrameGains gains = bypass ? FrameGains{} : GainsOf(meta);
  LocalStatisticsWrite(*driver_, gains, meta.awb.ccm);
  if (!LinearisationProgram(meta, bypass)) return;

  const auto common = static_cast<std::int64_t>(Stretched(std::uint64_t{gains.base} * meta.exposureGainB >> 8));
  const auto channelGains = ChannelGains(gains, overflow, common);
  const bool defaultFocusFilters = !meta.afStatsHold && !meta.af.newStatsReport;
  if (defaultFocusFilters) FocusWeightsWrite(*driver_, focusBase_, channelGains);
  MatricesWrite(*driver_, colourBase_, channelGains, overflow * common >> 13);
  if (defaultFocusFilters) {
    MetaDataProcessAFBayerYFilter(meta);
    if (meta.chIndex != channel_ && meta.afClipInstance1) PartnerClipLevelsWrite(*driver_, meta.ae.ispGain);
  }
  UpdateHostMetaAFWindow(frame);
}

// Returns false for a partner's frame that needs no further set-up.
bool CFEStatTq6::LinearisationProgram(const sMetaData& meta, bool bypass) {
  const auto load = [this](bool on, const std::uint32_t* table) {
    if (on)
      driver_->SLinMemAccess(FE_STATS_ALL_CHANNELS, const_cast<std::uint32_t*>(table), 0, sLinearisationCurve::kPoints,
                             true);
    driver_->SlinEnable(on);
  };
  const bool hasCurve = !bypass && (meta.slinEnable || meta.statsUseSlin);
  if (meta.chIndex == channel_) {
    load(hasCurve, meta.slin.lut);
  } else if (!meta.afClipInstance1) {
    load(hasCurve, meta.slinSecond.lut);
    return false;
  }
  load(meta.statsUseSlin && meta.slinWhiteLevel, kFixedLinearisation.data());
  return true;
}

void CFEStatTq6::MetaDataProcessAFBayerYFilter(const sMetaData& meta) {
  const FocusKernels& kernels = meta.ae.csTransition == CONTEXT_HIGH_FPS ? kDifferenceKernels : kGradientKernels;
  driver_->SetAF2DFilterCoef(FE_AF_BAYER_LUMA, 0, kernels[0]);
  driver_->SetAF2DFilterCoef(FE_AF_BAYER_LUMA, 1, kernels[1]);
}
