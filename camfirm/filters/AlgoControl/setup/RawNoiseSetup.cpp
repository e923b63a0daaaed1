// The filters of the raw image: noise (RNF), vertical (RVF), and that of highlight recovery (HRD).

#include "camfirm/IspEngine/driver/CISPRawProcDrv.h"
#include "camfirm/bases/LensShadingCommands.h"
#include "camfirm/bases/RawTuningRecords.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/filters/AlgoControl/setup/RadialGains.h"

using namespace algoctl;

namespace {

void RnfProcess(const Frame& frame, bool configA, bool configB, const sRNFProcessInput& input) {
  const auto& raw = frame.ch.raw;
  CISPRawProcDrv& drv = *frame.ch.drv.rawProcDrv;
  drv.RNFConfig(configA, configB, raw.rnfBinningA, raw.rnfBinningB);
  drv.RNFRadiusScaleSet(RadiusScaleOf(frame));
  drv.RNFProcess(input);
}

void RnfReplay(const Frame& frame, const sCIspMetaDataSharedRawProc& recorded) {
  CISPRawProcDrv& drv = *frame.ch.drv.rawProcDrv;
  const bool bypass = !recorded.rnfEnabled || (RecordedBypassesOf(frame) && recorded.rnfBypassed);
  drv.RNFBypass(bypass);
  if (bypass) return;

  sNoiseTableRequest noise = NoiseConditionsOf(frame);
  noise.useModelB = false;
  noise.analogGain = recorded.analogGain;
  noise.digitalGain = recorded.sensorDigitalGain;
  noise.otherGain = recorded.blcRangeGain;
  noise.levelScale = recorded.exposureGainA;
  const auto& gains = recorded.noiseWbGains;
  RnfProcess(frame, recorded.rnfBypassA, recorded.rnfBypassB,
             {frame.meta.sensorId,
              noise,
              recorded.ispGain,
              recorded.totalSensorGain,
              recorded.rnfKnob,
              {gains[0], gains[1], gains[2]},
              frame.ch.colour.sqrtToneCurveActive});
  drv.RNFApply(IsTemporalFilterRunning(frame.ch));
}

bool IsRnfDue(const Frame& frame) {
  const sMetaData& meta = frame.meta;
  if (IsFirstOfItsKind(frame) || frame.ch.frame.cropReportHold) return true;
  if (!Slots::instance) return false;
  return IsRefreshDue(Slots::kRawNoiseFilter, meta) || meta.ae.bktValid || meta.ae.bktStartsNext;
}

void RnfRefresh(const Frame& frame) {
  auto& raw = frame.ch.raw;
  const sMetaData& meta = frame.meta;
  const sAEMetaData& ae = meta.ae;
  const auto& gains = meta.awb.gains;
  const std::uint16_t sensorGain = std::uint32_t{ae.analogGain} * ae.sensorDigitalGain >> 8;
  raw.rnfKnobActive = TunedKnobs(frame).Or(TunedKnobs::kRawNoise, raw.rnfKnobActive);
  raw.rnfReport = {
      sensorGain,         ae.analogGain,     ae.sensorDigitalGain, ae.ispGain, 0, {gains[0], gains[1], gains[3]},
      meta.exposureGainB, meta.exposureGainA};
  RnfProcess(frame, raw.rnfConfigA, raw.rnfConfigB,
             {meta.sensorId,
              NoiseConditionsOf(frame),
              ae.ispGain,
              sensorGain,
              raw.rnfKnobActive,
              {gains[0], gains[1], gains[3]},
              frame.ch.colour.sqrtToneCurveActive});
}

}  // namespace

void CAlgoControlTq11::RNFSetup(const Frame& frame) {
  const Channel& ch = frame.ch;
  CISPRawProcDrv* drv = ch.drv.rawProcDrv;
  if (!drv) return;
  const auto* recorded = frame.host.Get<sCIspMetaDataSharedRawProc>();
  if (IsReplayed(frame) && recorded) return RnfReplay(frame, *recorded);

  if (ch.raw.rnfEnable && IsRnfDue(frame)) RnfRefresh(frame);
  drv->RNFBypass(!HasOwnSettings(frame) && (IsNeutralPass(frame.meta) || !ch.raw.rnfEnable));
  drv->RNFApply(IsTemporalFilterRunning(ch));
}

void CAlgoControlTq11::ComputeRNFRadialGain(Channel& ch) {
  if (const sLSCalibrationHead* calibration = ch.shading.lsParamsFullImage)
    RadialGainsResample(ch.raw.rnfRadialGains, {calibration->width, calibration->height}, ch.raw.rnfRadiusScale,
                        ch.raw.rnfRadialGainsActive);
  if (ch.drv.rawProcDrv) ch.drv.rawProcDrv->RNFRadialGainsInit(ch.raw.rnfRadialGainsActive.data());
}

void CAlgoControlTq11::RVFSetup(const Frame& frame) {
  auto& raw = frame.ch.raw;
  CISPRawProcDrv* drv = frame.ch.drv.rawProcDrv;
  if (!drv) return;
  CSensorTuningParam* tuning = SensorTuningOf(frame.meta);
  const sRVFSetting* setting = tuning ? tuning->RVFSetting() : nullptr;
  if (setting && !std::exchange(raw.rvfTuningLoaded, true)) drv->RVFConfig(setting);
  drv->RVFBypass(!raw.rvfEnable || !setting || !setting->enable);
}

void CAlgoControlTq11::HRDSetup(const Frame& frame) {
  static constexpr sBCFPurpleFringeCoeff kNoFringes = {};
  auto& raw = frame.ch.raw;
  const sMetaData& meta = frame.meta;
  CISPRawProcDrv* drv = frame.ch.drv.rawProcDrv;
  if (!drv) return;
  CSensorTuningParam* tuning = SensorTuningOf(meta);
  if (const sHRDSetting* setting = tuning ? tuning->HRDSetting(IsBinned(meta)) : nullptr) {
    const sBCFPurpleFringeCoeff* fringes = IsBinned(meta) ? nullptr : tuning->BCFPurpleFringeCoeffGet();
    if (!fringes) fringes = &kNoFringes;
    drv->HRDConfig(setting, fringes, eFEFirstPixelType{meta.rawPixelInfo.firstPixel}, meta.hrActive);
    raw.hrdTuningLoaded = true;
  }
  drv->HRDBypass(!meta.hrActive && !raw.hrdEnable);
  drv->HRDProcess(&meta, raw.hrdParam);
}
