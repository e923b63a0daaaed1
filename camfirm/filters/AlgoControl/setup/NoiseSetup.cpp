// The temporal filter (CTF), and the spatial filters for luma (NF) and chroma (CNF).

#include "camfirm/IspEngine/driver/CISPNOIProcDrv.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/filters/DPC/CLuxAdaptiveController.h"

using namespace algoctl;

namespace {

// Areas are in 1024ths of the input's, so 1024 means unscaled and 256 means half the width and
// half the height.
constexpr std::uint32_t kUnitArea = 1024, kQuarterArea = 256;
constexpr sCLRProcColorRangeSetting kToYCbCr;

enum TfControl : std::uint32_t { kTfOn = 1, kTfKeep = 2, kTfKeepToo = 3 };

// Must run before the driver's bypass is set for this frame, because it reads the bypass that the
// previous frame left there. It may also reset the enable counter, which CTFSetup tests right
// afterwards.
bool IsTemporalFilterOff(const Frame& frame) {
  sAlgoControlChDescr& ch = frame.ch;
  if (IsHdrBracket(frame.meta)) return true;
  switch (frame.meta.tfControl) {
    case kTfKeep:
    case kTfKeepToo:
      return ch.drv.noiProcDrv->IsCTFBypass();
    case kTfOn:
      // A counter of 0 makes CTFSetup bypass this frame so that it fills the history, and then
      // count to 1. On the next frame the driver still reports the bypass, but the 1 prevents
      // another reset, and the filter can start. Without that exception it would be restarted on
      // each frame and stay bypassed.
      if (ch.drv.noiProcDrv->IsCTFBypass() && ch.noise.tfEnableCounter != 1) ch.noise.tfEnableCounter = 0;
      return false;
    default:
      // With no explicit control, a request turns the filter off, and so does following a master
      // in a mode other than full processing.
      return ch.noise.tfOffRequest || (frame.FollowsMaster() && ch.pair.slaveCamProcMode != kProcFull);
  }
}

// Loads the channel's own copy of the table, so it can be loaded again without computing it anew.
// The shift is 3 for computed tables and 0 for averaging.
void MotionTableLoad(sAlgoControlChDescr& ch, std::uint16_t shift) {
  std::uint16_t scale = 0;
  ch.drv.noiProcDrv->CTFMotionMemAccess(ch.noise.ctfMotionTable.data(), 0, ch.noise.ctfMotionTable.size(), shift, scale,
                                        true);
}

// By how much scaling has shrunk the picture's area, and with it the noise.
std::uint32_t AreaRatio(const sAlgoControlChDescr& ch, sRectSize output, sRectSize input) {
  if (ch.frame.sbsActive) return kQuarterArea;
  // An output of 2000 by 1500 from 4000 by 3000 gives 256. The products need 64 bits: 4000 * 3000
  // * 1024 is already above 12 billion.
  return Quotient(std::uint64_t{output.width} * output.height * kUnitArea, std::uint64_t{input.width} * input.height);
}

void SpatialProcess(const Frame& frame, const sNoiseTableRequest& noise, std::uint8_t luma, std::uint8_t chroma,
                    std::uint32_t area) {
  const sBTRGGB16 gains = WhiteBalanceOf(frame.meta);
  frame.ch.drv.noiProcDrv->NFProcess(
      {frame.meta.sensorId, noise, luma, chroma, area, frame.ch.frame.sbsActive, &gains, kToYCbCr.coefficient.data()});
}

// Returns false if the frame did not come from the host with a record of its settings.
bool SpatialReplay(const Frame& frame) {
  // All the records are checked before the driver is touched, so after a return of false the
  // caller can apply the ordinary settings from a clean start.
  const auto* input = frame.host.Get<sCIspMetaDataSharedInput>();
  const auto* raw = frame.host.Get<sCIspMetaDataSharedRawProc>();
  const auto* recorded = frame.host.Get<sCIspMetaDataSharedNoiseProc>();
  if (!frame.meta.rawPixelInfo.FromHost() || !input || !raw || !recorded) return false;

  // The frame's own conditions are the base, and the recorded gains and level scale then replace
  // theirs, so that the filter sees the noise level of the original capture.
  sNoiseTableRequest noise = NoiseConditionsOf(frame);
  noise.useModelB = false;
  noise.analogGain = recorded->gains[0];
  noise.digitalGain = recorded->gains[1];
  noise.otherGain = raw->blcRangeGain;
  noise.levelScale = recorded->gainRatio;
  SpatialProcess(frame, noise, recorded->nfKnob, recorded->cnfKnob,
                 AreaRatio(frame.ch, {input->sensorOutputWidth, input->sensorOutputHeight},
                           {input->sensorCrop.width, input->sensorCrop.height}));
  frame.ch.drv.noiProcDrv->EnableCNF(recorded->cnfEnabled);
  frame.ch.drv.noiProcDrv->NFApply();
  return true;
}

void SpatialRefresh(const Frame& frame) {
  sAlgoControlChDescr& ch = frame.ch;
  auto& noise = ch.noise;
  const sMetaData& meta = frame.meta;
  const sAEMetaData& ae = meta.ae;
  // MotionTableUpdate later takes its level scale from exposureGainA in this report. Between
  // refreshes it therefore works with the value of the last one.
  noise.nfReport = {
      ae.analogGain,     ae.sensorDigitalGain, ae.ispGain, 0, ae.curSceneBrightnessEstimate, ae.targetSceneBrightness,
      meta.exposureGainA};
  ch.luxController->laMode[LA_TABLE_SHARPNESS].manualLevel = noise.shKnob[ch.frame.stillInProgress];
  ch.luxController->laMode[LA_TABLE_CNF].manualLevel = noise.cnfKnob;
  // A frame that is not live counts as unscaled, since the front scaler's sizes in the metadata
  // are used for live frames alone.
  const std::uint32_t area =
      IsLive(frame) ? AreaRatio(ch, meta.fsclOutSize, {meta.fsclCrop.width, meta.fsclCrop.height}) : kUnitArea;
  SpatialProcess(frame, NoiseConditionsOf(frame), noise.nfKnob, noise.cnfKnob, area);
  ch.drv.noiProcDrv->NFApply();
}

}  // namespace

// Returns the scale of the new table.
float CAlgoControlTq11::MotionTableUpdate(const Frame& frame) {
  constexpr std::uint16_t kTableShift = 3;
  Channel& ch = frame.ch;
  auto& noise = ch.noise;
  const auto* input = frame.host.Get<sCIspMetaDataSharedInput>();
  sNoiseTableRequest conditions = NoiseConditionsOf(frame);
  conditions.levelScale = IsReplayed(frame) && input ? input->hdrRatio : noise.nfReport.exposureGainA;

  float sigma[5] = {}, scale = 0;
  // The driver supplies the noise deviation of the five bands and a scale, and the table is built
  // from both, so this call has to come first.
  ch.drv.noiProcDrv->CTFProcess(
      {static_cast<std::uint8_t>(ch.channel), conditions, DigitalGainRatioOf(ch), frame.meta.ae.ispGain,
       Saturate<std::uint32_t>(noise.lumaScale * 1024), TunedKnobs(frame).Or(TunedKnobs::kTemporal, kKnobNeutral),
       noise.tfConfigFlag2, noise.ctfColourFrame},
      sigma, &scale);
  // This class's MakeMotiontable returns twice the scale it is given. With a scale of 0.5 and a
  // deviation of 4, entry 4 of a band holds half the weight of entry 0, if neither saturates.
  scale = MakeMotiontable(noise.ctfMotionTable, frame, scale, sigma);
  noise.ctfMotionLoaded = true;
  MotionTableLoad(ch, kTableShift);
  return scale;
}

void CAlgoControlTq11::CTFSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  auto& noise = ch.noise;
  bool& off = noise.tfFlags.bypass;
  CISPNOIProcDrv* drv = ch.drv.noiProcDrv;
  if (!drv) return;
  // This exit leaves the enable counter and tfWasOff as they were.
  if (noise.tfDisabled || !IsLive(frame)) {
    off = true;
    return drv->CTFBypass(true);
  }
  noise.ctfColourFrame = frame.meta.frameType == 0;
  noise.ctfMetaMode = frame.meta.ctfMode & 0xF;

  // The first frame after a pause only fills the history.
  const auto* bypasses = RecordedBypassesOf(frame);
  off = IsTemporalFilterOff(frame) || (bypasses && bypasses->ctfBypassed);
  // The filter is also bypassed on the first frame after an off frame, which is why tfWasOff is
  // updated after this line and not before.
  drv->CTFBypass(off || noise.tfEnableCounter == 0 || noise.tfWasOff);
  noise.tfWasOff = off;

  float motionScale = 0;
  if (noise.tnrAverageEnable) {
    drv->CTFConfig(0, 0, false, false, eNoiProcMLUTMode{0}, 0, 0, 0, 0);
    // Averaging computes no weights here. It loads the channel's table again, and does so once a
    // motion table has been loaded before.
    if (!off && noise.ctfMotionLoaded) MotionTableLoad(ch, 0);
  } else {
    drv->CTFConfig(0, 0, noise.tfConfigFlag2, false, eNoiProcMLUTMode{2}, 1, 1, 0, 0);
    if (ch.frame.AreSettingsDue()) motionScale = MotionTableUpdate(frame);
  }
  // The report is in 65536ths, so 0.5 becomes 32768. It is 0 for a frame that computed no new
  // table.
  if (auto* report = frame.host.Get<sCIspMetaDataSharedRawProc>())
    report->motionScale = Saturate<std::uint32_t>(motionScale * 65536);
  drv->CTFDataFormatConfig(noise.ctfPixFmt, !noise.ctfUnpacked, noise.tfConfigFlag2, false, false, false);
  ++noise.tfEnableCounter;
}

void CAlgoControlTq11::NFSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  auto& noise = ch.noise;
  const sMetaData& meta = frame.meta;
  CISPNOIProcDrv* drv = ch.drv.noiProcDrv;
  if (!drv) return;
  const bool likeStill = meta.flashActive || meta.ae.bktValid || frame.IsStill() || meta.ae.bktStartsNext;
  // Frames treated like stills have their own chroma switch, and a flash pass turns chroma
  // filtering off for them.
  const bool chroma = noise.msMbnrFlagB && (likeStill ? noise.cnfEnableAlt && !ch.frame.flashPass : noise.cnfEnable);

  // A successful replay has already programmed the filters from the record, so everything in this
  // block would overwrite it.
  if (noise.msMbnrFlagB && !SpatialReplay(frame)) {
    const bool enable = HasOwnSettings(frame) ? meta.recorded.cnfEnable : chroma;
    drv->EnableCNF(enable);
    if (auto* report = frame.host.Get<sCIspMetaDataSharedNoiseProc>()) report->cnfEnabled = enable;
    // Between refreshes the switch for chroma is still updated, but the knobs and the noise tables
    // stay as they are.
    if (IsFirstOfItsKind(frame) || IsRefreshDue(Slots::kSharpening, meta)) {
      if (HasOwnSettings(frame)) {
        noise.shKnob[ch.frame.stillInProgress] = meta.recorded.shKnob;
        noise.cnfKnob = meta.recorded.nfLuxKnob;
      } else {
        // The knobs have to be settled in either branch before SpatialRefresh, which reads them.
        GenerateLuxAdaptiveParams(ch, meta);
      }
      SpatialRefresh(frame);
    }
  }
  // The bypass is set for replayed frames too, and it follows the channel's own chroma setting,
  // the sub-band path and the kind of camera.
  drv->NFBypass(!chroma || ch.frame.subBandActive || meta.IsFromIRCamera());
}
