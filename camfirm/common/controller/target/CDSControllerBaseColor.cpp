// Starts and tunes white balance, and hands it the colour calibrations of the camera modules.

#include <algorithm>
#include <iterator>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"

namespace {

constexpr std::uint16_t kBias1x = 16384;
constexpr std::uint32_t kMaxBias = UINT16_MAX;
constexpr std::uint16_t kBothTemperatures = 2;  // kind of a second calibration: else it is of the high one only

// Low and high colour temperature, each R/G and B/G.
using Calibration = CAWBVorte::Calibration;
constexpr const char* kUnusable[] = {
    "WARNING: lowCCTrgBias defaulted to 1.0\n", "WARNING: lowCCTbgBias defaulted to 1.0\n",
    "WARNING: hiCCTrgBias defaulted to 1.0\n", "WARNING: hiCCTbgBias defaulted to 1.0\n"};

// The module's own ratios.
void AbsoluteCalibration(const sCICHwInfo& hardware, Calibration& ratio) {
  const sModuleColorCal& second = hardware.colorCal2;
  for (int i = 0; i < 4; ++i) {
    const bool isHigh = i >= 2;
    const bool replaced = second.kind == kBothTemperatures || (second.kind && isHigh);
    ratio[i] = replaced ? second.ratio[i] : hardware.colorCal.ratio[i];
  }
}

void PrintOverride(const sDSCWhiteBalance& whiteBalance, const sCICHwInfo& hardware, const Calibration& bias) {
  const std::uint16_t(&nvm)[4] = hardware.colorCal.ratio;
  const std::uint16_t(&over)[4] = whiteBalance.overrides;
  const std::uint16_t(&ideal)[4] = whiteBalance.ideal;
  CLogger::Print("WARNING: Overriding absolute color cal from NVM\n");
  CLogger::Print("abs nvm:   %04x  %04x  %04x  %04x  %04x\n", hardware.colorCal.kind, nvm[0], nvm[1], nvm[2], nvm[3]);
  CLogger::Print("abs over:  %04x  %04x  %04x  %04x  %04x\n", whiteBalance.overridden, over[0], over[1], over[2],
                 over[3]);
  CLogger::Print("ideal:     %04x  %04x  %04x  %04x  %04x\n", whiteBalance.hasIdeal, ideal[0], ideal[1], ideal[2],
                 ideal[3]);
  CLogger::Print("biases:    %04x  %04x  %04x  %04x\n", bias[0], bias[1], bias[2], bias[3]);
}

void TuningSet(CAWBVorte& awb, std::uint64_t channel, const sAWBTuningParams& params) {
  const sAWBTuningCurve& blending = params.lowLightBlending;
  const sAWBTuningCurve& strength = params.matrixStrength;
  awb.CCMDesatThresholdSet(channel, params.desaturationThreshold);
  awb.PFMixThresholdSet(channel, params.mixThreshold);
  awb.FDAWBEnableSet(channel, params.faces);
  awb.SpatialCCMEnableSet(channel, params.spatialMatrix);
  awb.FlickerAWBEnableSet(channel, params.flicker);
  awb.UnlockWPEnableSet(channel, params.unlockWhitePoint);
  awb.LowLightWPBlendingSet(channel, blending.points, blending.x, blending.y);
  awb.CCMStrengthTuningTableSet(channel, strength.points, strength.x, strength.y);
  awb.CCMDesatForSkinEnableSet(channel, params.desaturateSkin, params.skinStrength);
}

}  // namespace

int CDSControllerBase::AWBEnable(std::uint64_t channel, bool on) {
  sDSCChannelInfo& info = Channel(channel);
  if (!on) FlashCancel(info);  // It waits for white balance.
  info.whiteBalance.enabled = on;
  if (info.awb) on ? info.awb->ChannelStart(channel) : info.awb->ChannelStop(channel, kForEver);
  return 0;
}

int CDSControllerBase::DefaultSetupAWB(std::uint64_t channel) {
  const sDSCChannelInfo& info = Channel(channel);
  if (!info.awb) return 0;
  sCICHwInfo hardware;
  info.capture->HwInfoGet(channel, &hardware, false);
  Calibration bias;
  std::ranges::transform(hardware.colorBias.ratio, bias,
                         [](std::uint16_t ratio) { return ratio != 0 ? ratio : std::uint16_t{kBias1x}; });
  info.awb->SensorCalBiasSet(channel, bias);
  for (std::uint64_t served = 0; served < channels_; ++served)
    if (info.awb->ChannelInMF(served)) info.awb->SensorCalBiasChannelSet(served, bias);

  if (const sAWBTuningParams* params = Tuning(info).AWBParameters()) TuningSet(*info.awb, channel, *params);
  info.awb->PreflashRunCntSet(channel, 1, 1, kApplyNow);
  constexpr sBTRGB16 kGainsUnderFlash = {6816, 4096, 6464};
  return info.awb->GainsUnderFlashSet(channel, &kGainsUnderFlash, kApplyNow);
}

bool CDSControllerBase::GetAbsColorCalBias(sDSCChannelInfo& info, const sCICHwInfo& hardware,
                                           std::uint16_t (&bias)[4]) {
  const sDSCWhiteBalance& whiteBalance = info.whiteBalance;
  Calibration ratio;
  AbsoluteCalibration(hardware, ratio);
  if (whiteBalance.overridden) std::copy(std::begin(whiteBalance.overrides), std::end(whiteBalance.overrides), ratio);

  for (int i = 0; i < 4; ++i) {
    bias[i] = kBias1x;
    if (!whiteBalance.hasIdeal) continue;
    const std::uint32_t ideal = whiteBalance.ideal[i];
    if (ratio[i] == 0) {
      CLogger::Print("%s", kUnusable[i]);
    } else {
      bias[i] = static_cast<std::uint16_t>(ideal ? std::min((ratio[i] * kBias1x) / ideal, kMaxBias) : 0);
    }
  }
  if (whiteBalance.overridden) PrintOverride(whiteBalance, hardware, bias);
  return whiteBalance.overridden || hardware.colorCal.kind != 0;
}

int CDSControllerBase::ConfigABSColorCal(sDSCChannelInfo& info) {
  int result = 0;
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    if (!IsCalibrated(info, channel)) continue;
    sDSCChannelInfo& served = Channel(channel);
    sCICHwInfo hardware;
    result = served.capture->HwInfoGet(channel, &hardware, false);
    Calibration bias;
    if (!GetAbsColorCalBias(served, hardware, bias)) continue;
    if (channel == info.channel) info.awb->SensorCalBiasSet(channel, bias);
    result = info.awb->SensorCalBiasChannelSet(channel, bias);
  }
  return result;
}

int CDSControllerBase::GetIdealColorCalData(sDSCChannelInfo& info) {
  int hasIdeal = 0;
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    if (!info.awb || !info.awb->ChannelInMF(channel)) continue;
    const sDSCWhiteBalance& whiteBalance = Channel(channel).whiteBalance;
    constexpr Calibration kNone = {};
    hasIdeal = whiteBalance.hasIdeal;
    info.awb->SensorCalIdealChannelSet(channel, hasIdeal ? whiteBalance.ideal : kNone);
  }
  return hasIdeal;
}

int CDSControllerBase::ConfigDualColorReCalData(sDSCChannelInfo& info) {
  int result = 0;
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    if (!IsCalibrated(info, channel)) continue;
    sCICHwInfo hardware;
    result = Channel(channel).capture->HwInfoGet(channel, &hardware, false);
    if (hardware.dualColorKind == 0) continue;
    const std::uint16_t(&low)[4] = hardware.colorCal.ratio;
    const std::uint16_t(&high)[4] =
        hardware.dualColorKind == kBothTemperatures ? hardware.colorCal2.ratio : hardware.colorCal.ratio;
    const Calibration ratio = {high[2], high[3], low[0], low[1]};
    result = info.awb->MultiSensorColorCalAbsSet(channel, ratio);
  }
  return result;
}

bool CDSControllerBase::IsCalibrated(const sDSCChannelInfo& info, std::uint64_t channel) const {
  const sDSCChannelInfo& served = Channel(channel);
  return info.awb && info.awb->ChannelInMF(channel) && served.capture && served.module.colorCalibration;
}
