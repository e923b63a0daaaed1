// What the filter's task does with each command.

#include <algorithm>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/drivers/Algorithm/3A/AEProperties.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/AECommandTable.h"
#include "camfirm/filters/Algorithm/3A/CFlickerDetection.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace AE;
using namespace AECmd;

namespace {

// Turns each command code into a call on one channel's record. CmdProcessor refuses a channel
// without a record and a code without a row, then gives the rest to deferredCommands_ together
// with Handlers::Run. Run looks the row up again and calls its handler with the record and the
// command block. The rows are split by what they touch: the algorithm alone, the channel's record
// too, or the filter. Handlers that begin brackets don't change the state themselves: they copy
// the request into the record and post an event to the channel's state machine. Photometer reports
// also arrive as a command and pass through the filtering helpers here before they change the
// flicker override.
constexpr char kLogSource[] = "filters/Algorithm/3A/CAEVorte";

// Frequencies are 16.16 fixed point.
constexpr std::uint32_t Hz(double hertz) { return static_cast<std::uint32_t>(hertz * 65536); }
// Read as 16.16 fixed point this is just under 65536 Hz.
constexpr std::uint32_t kNoFlicker = 0xffffffff;  // The algorithm lowers it to a period of a few lines.
// The report that shows the jump sets the counter to 4 and is itself passed over. The next three
// quiet reports bring it to 3, 2 and 1 and are passed over too. The fourth brings it to 0 and
// counts again.
constexpr std::uint32_t kFlickerHoldReports = 4;

// Returns 50 or 60 Hz for a frequency within half a hertz of it, and 0 for any other.
std::uint32_t NearestMains(std::uint32_t frequency) {
  // The two bands are inclusive and far apart, so the order of the loop doesn't matter: 59.5 Hz
  // gives 60, while 59.4 Hz gives 0.
  for (std::uint32_t mains : {Flicker::k50Hz, Flicker::k60Hz})
    if (AbsoluteDifference(frequency, mains) <= Hz(0.5)) return mains;
  return 0;
}

// In dim light the photometer reports low frequencies that are not there.
bool IsDimSceneArtefact(const sCAERec& rec, std::uint32_t frequency) {
  // At 45 lux the front channel counts as dim and the others don't.
  const std::uint32_t dimLux = rec.channel == kFrontChannel ? 60 : 30;
  // A reading near the mains frequency is kept even in the dark. On the front channel at 45 lux,
  // 40 Hz is dropped, while 50.2 Hz and anything from 70 Hz up stay.
  return rec.last.lux < dimLux && frequency < Hz(70) && NearestMains(frequency) == 0;
}

// A jump of the light disturbs the photometer's next reports.
void LuxJumpWatch(sCAERec& rec) {
  // The exchange makes this report's lux the reference for the next one, so the function must run
  // once per report. A second call would compare the value with itself and shorten the hold.
  const std::uint32_t lux = rec.last.lux, before = std::exchange(rec.previousLux, lux);
  const auto low = static_cast<float>(std::min(lux, before)), high = static_cast<float>(std::max(lux, before));
  // Dim light needs a larger relative change, since small readings vary more in proportion. The
  // limit falls from 4 at 0 lux to 2.75 at 10 lux and meets the constant 1.5 at 20 lux without a
  // step.
  const float threshold = low < 20 ? 4 - 0.125f * low : 1.5f;
  // Adding 1 avoids a division by zero in darkness. From 10 to 40 lux the ratio is 40 / 11 = 3.6,
  // above 2.75, so it is a jump. From 100 to 150 lux it is 150 / 101 = 1.49, just under 1.5, so it
  // isn't. Rise and fall count alike.
  if (high / (low + 1) > threshold) {
    // A further jump during the hold starts the count afresh.
    rec.flickerHoldCounter = kFlickerHoldReports;
  } else if (rec.flickerHoldCounter != 0) {
    --rec.flickerHoldCounter;
  }
}

// A report goes to the algorithm in full and then takes one of three ways: it is noted as a plain
// result, treated as steady light, or treated as flicker. If none applies, the earlier override
// stays in force.
void PhotometerReportTake(sCAERec& rec, const FlickerFreqSet& report) {
  rec.algorithm->StoreFlickerMetaData(report.status, report.count, report.frequencies, report.wordsA, report.wordsB);
  const std::uint32_t frequency = report.frequencies[0];
  // Only this local copy is downgraded below. The algorithm has already been given the status as
  // reported.
  eAEPhotometerDataStatus status = report.status;
  // Both checks rely on the lux of the channel's last output, so they wait until there is one.
  if (rec.last.hasOutput) {
    if (IsDimSceneArtefact(rec, frequency)) status = kPhotometerInvalid;
    LuxJumpWatch(rec);
  }

  // Such a report is stored whatever its status and leaves the override alone. ControlParamGet
  // later hands out flickerResult.
  if (!report.useAsOverride) {
    rec.flickerReported = rec.flickerResult = frequency;
  } else if (status == kPhotometerSteady && ThisBoard().heedsSteadyLight) {
    // Here tableMode is the mode of the last exposure table that ExpGainTableSet had accepted.
    // Steady light takes effect even while the hold counter runs.
    rec.flickerOverride = rec.tableMode != 0 ? kNoFlicker : Flicker::k60Hz;
  } else if (status == kPhotometerFlickers && rec.flickerHoldCounter == 0) {
    // The ends of both bands are exclusive. A report of 100 Hz or 108.5 Hz leaves the previous
    // override as it was, and does not clear it.
    const bool isIgnored =
        (frequency > Hz(108) && frequency < Hz(109)) || (frequency > Hz(99.5) && frequency < Hz(100.5));
    // A value close to the mains is snapped to it, so 59.8 Hz becomes exactly 60 Hz. One such as
    // 90 Hz is passed on unchanged.
    if (!isIgnored) rec.flickerOverride = NearestMains(frequency) != 0 ? NearestMains(frequency) : frequency;
  }
}

// The commands that only reach the channel's algorithm.
constexpr CommandRow kAlgorithmCommands[] = {
    // Convergence and stability.
    OnAlgorithm<ConvergenceSpeedSet>([](CAEAFE& ae, auto& c) {
      // The saved copy takes the same pair, so it can't differ from the live speeds after this
      // command. The order of the two values must match the fields: long to short comes first.
      ae.convergence.speeds = ae.convergence.gainConvSpeedSaved = {c.longToShort, c.shortToLong};
    }),
    OnAlgorithm<ConvergenceSpeedGet>([](CAEAFE& ae, auto& c) {
      c = {ae.convergence.speeds.gainConvSpeedL2S, ae.convergence.speeds.gainConvSpeedS2L};
    }),
    OnAlgorithm<ConvSpeedSet>([](CAEAFE&, auto&) {}),
    OnAlgorithm<StabilityToUnstableSet>([](CAEAFE& ae, auto& c) { ae.SetStabilityToUnstable(&c.value); }),
    OnAlgorithm<StabilityToUnstableGet>([](CAEAFE& ae, auto& c) { ae.GetStabilityToUnstable(&c.value); }),
    OnAlgorithm<StabilityToStableSet>([](CAEAFE& ae, auto& c) { ae.SetStabilityToStable(&c.value); }),
    OnAlgorithm<StabilityToStableGet>([](CAEAFE& ae, auto& c) { ae.GetStabilityToStable(&c.value); }),
    OnAlgorithm<StableGet>([](CAEAFE& ae, auto& c) {
      bool stable, down, up;
      // The getter fills down before up, but the reply holds up before down. Keep the swap when
      // either side changes.
      ae.GetStability(stable, down, up);
      c = {stable, up, down};
    }),
    OnAlgorithm<GainConvergenceNormalizationSet>(
        [](CAEAFE& ae, auto& c) { ae.SetGainConvergenceNormalization(c.value); }),
    OnAlgorithm<GainConvergenceNormalizationGet>(
        [](CAEAFE& ae, auto& c) { ae.GetGainConvergenceNormalization(&c.value); }),

    // Metering and target brightness.
    OnAlgorithm<OutlierClipCountSet>([](CAEAFE& ae, auto& c) { ae.SetOutlierClipCount(&c.value); }),
    OnAlgorithm<OutlierClipCountGet>([](CAEAFE& ae, auto& c) { ae.GetOutlierClipCount(&c.value); }),
    OnAlgorithm<ExposureBiasGet>([](CAEAFE& ae, auto& c) { ae.GetExposureBias(&c.value); }),
    OnAlgorithm<TargetBrightnessSet>([](CAEAFE& ae, auto& c) { ae.SetTargetBrightness(c.value); }),
    OnAlgorithm<TargetBrightnessGet>([](CAEAFE& ae, auto& c) { ae.GetTargetBrightness(&c.value); }),
    OnAlgorithm<LuxCalcParamsSet>([](CAEAFE& ae, auto& c) { ae.SetLuxCalcParams(&c.value); }),
    OnAlgorithm<FlickerDetectionDataSet>([](CAEAFE& ae, auto& c) { ae.SetFlickerDetectionData(c.frequency, c.clock); }),
    OnAlgorithm<PanoAELimitSet>([](CAEAFE& ae, auto& c) {
      // Index 0 holds the upward limit and index 1 the downward one.
      ae.target.evBias[0] = c.up;
      ae.target.evBias[1] = c.down;
    }),
    OnAlgorithm<DynamicSceneMeteringConfigSet>([](CAEAFE& ae, auto& c) { ae.SetSceneDynamicMeteringParams(&c.value); }),
    OnAlgorithm<DynamicSceneMeteringStart>([](CAEAFE& ae, auto&) { ae.StartSceneDynamicMetering(); }),
    OnAlgorithm<DynamicSceneMeteringStop>([](CAEAFE& ae, auto&) { ae.StopSceneDynamicMetering(); }),
    OnAlgorithm<TileWeightsSet>([](CAEAFE& ae, auto& c) { ae.SetTileWeights(c.columns, c.rows, c.weights); }),
    OnAlgorithm<MeteringModeSet>([](CAEAFE& ae, auto& c) { ae.SetMeteringMode(c.value); }),
    OnAlgorithm<WindowWeightSet>([](CAEAFE&, auto&) { CLogger::Print("CmdWindowWeightSet receuved \n"); }),
    OnAlgorithm<TilesMatrixMetaDataEnable>([](CAEAFE& ae, auto& c) { ae.EnableTilesMatrixMetaData(c.value); }),
    OnAlgorithm<PseudoYWeightSet>([](CAEAFE& ae, auto& c) { ae.SetPseudoYWeight(c.red, c.green, c.blue); }),

    // Faces and bodies.
    OnAlgorithm<StageDetectEnableSet>([](CAEAFE& ae, auto& c) { ae.StageDetectEnableSet(c.value); }),
    OnAlgorithm<StageDetectEnableGet>([](CAEAFE& ae, auto& c) {
      bool on;
      ae.StageDetectEnableGet(&on);
      c.value = on;
    }),
    OnAlgorithm<FdaeWeightMultiplierSet>([](CAEAFE& ae, auto& c) { ae.SetFdaeWeightMultiplier(c.value); }),
    OnAlgorithm<FDMeteringConfigSet>([](CAEAFE& ae, auto& c) { ae.SetFDMeteringParams(&c.value); }),
    OnAlgorithm<FDMeteringConfigGet>([](CAEAFE& ae, auto& c) { ae.GetFDMeteringParams(&c.value); }),
    OnAlgorithm<AeBodyDetectionSet>([](CAEAFE& ae, auto& c) { ae.face.bodyDetectionEnable = c.value == 1; }),

    // Limits of time and gain.
    OnAlgorithm<MaxIntegrationTimeSet>([](CAEAFE& ae, auto& c) { ae.SetMaxIntegrationTime(&c.value); }),
    OnAlgorithm<MaxIntegrationTimeGet>([](CAEAFE& ae, auto& c) { ae.GetMaxIntegrationTime(&c.value); }),
    OnAlgorithm<GainCapSet>([](CAEAFE& ae, auto& c) { ae.SetGainCap(&c.value); }),
    OnAlgorithm<GainCapGet>([](CAEAFE& ae, auto& c) { ae.GetGainCap(&c.value); }),
    OnAlgorithm<GainCapMinSet>([](CAEAFE& ae, auto& c) { ae.SetGainCapMin(0, &c.value); }),
    OnAlgorithm<GainCapMinGet>([](CAEAFE& ae, auto& c) { ae.GetGainCapMin(&c.value); }),
    OnAlgorithm<GainCapInIntegrationSet>([](CAEAFE& ae, auto& c) { ae.SetMaxGainCapInIntegration(&c.value); }),
    OnAlgorithm<GainCapInIntegrationGet>([](CAEAFE& ae, auto& c) { c.value = ae.limits.maxGainCapInIntegration; }),
    OnAlgorithm<GainCapMinOffExpTimeSet>([](CAEAFE& ae, auto& c) { ae.SetMinEITwGainCapInMicroSec(&c.value); }),
    OnAlgorithm<GainCapMinOffExpTimeGet>([](CAEAFE& ae, auto& c) { c.value = ae.limits.minEITwGainCapInMicroSec; }),
    OnAlgorithm<MaxFrameRateGainLimitSet>([](CAEAFE& ae, auto& c) { ae.SetMaxFrameRateGainLimit(&c.value); }),
    OnAlgorithm<MaxFrameRateGainLimitGet>([](CAEAFE& ae, auto& c) { ae.GetMaxFrameRateGainLimit(&c.value); }),
    OnAlgorithm<MaxDGSet>([](CAEAFE& ae, auto& c) { ae.limits.maxEITScaleDefault = ae.limits.maxEITScale = c.value; }),
    OnAlgorithm<AGCGet>([](CAEAFE& ae, auto& c) { ae.GetAGC(&c.value); }),
    OnAlgorithm<AGCsSet>([](CAEAFE& ae, auto& c) { ae.SetAGCs(c.maxGain, c.maxHighGain); }),
    OnAlgorithm<InitialEITSet>([](CAEAFE& ae, auto& c) { ae.SetInitialEIT(c.value); }),
    OnAlgorithm<MinimumEITSet>([](CAEAFE& ae, auto& c) { ae.SetMinimumEIT(c.value); }),
    OnAlgorithm<EVMinusMinMaxSet>([](CAEAFE& ae, auto& c) { ae.EVMinusMinMaxSet(c.min, c.max); }),
    OnAlgorithm<EVMinusMinMaxGet>([](CAEAFE& ae, auto& c) { ae.EVMinusMinMaxGet(c.min, c.max); }),
    OnAlgorithm<ExpGainTableGet>(
        [](CAEAFE& ae, auto& c) { ae.ExposureGainTableGet(c.table, &c.count, c.entries, &c.mode); }),

    // The sensor's frame and contexts.
    OnAlgorithm<VirtualFrameOffsetsSet>([](CAEAFE& ae, auto& c) { ae.SetVirtualFrameOffsets(c.first, c.second); }),
    OnAlgorithm<Configure>([](CAEAFE& ae, auto&) { ae.Configure(); }),
    OnAlgorithm<ContextSwitchConfig>([](CAEAFE& ae, auto& c) { ae.ConfigureContextSwitch(c.value); }),
    OnAlgorithm<ContextSwitchTransitionPointSet>(
        [](CAEAFE& ae, auto& c) { ae.SetContextSwitchTransitionPoint(c.value); }),
    OnAlgorithm<BinningGainLuxThresholdSet>(
        [](CAEAFE& ae, auto& c) { ae.SetBinningGainLuxThreshold(c.first, c.second); }),

    // Manual exposure, modes and flash.
    OnAlgorithm<GainSet>([](CAEAFE& ae, auto& c) { ae.SetGain(c.value); }),
    OnAlgorithm<ManualModeSet>([](CAEAFE& ae, auto& c) { ae.SetManualMode(c.value); }),
    OnAlgorithm<OperationModeGet>([](CAEAFE& ae, auto& c) { c.value = static_cast<eAEMode>(ae.target.aeMode); }),
    OnAlgorithm<PreFrameSet>([](CAEAFE& ae, auto& c) { ae.SetPreFrame(&c.value); }),
    OnAlgorithm<PreFrameGet>([](CAEAFE& ae, auto& c) { ae.GetPreFrame(&c.value); }),
    OnAlgorithm<SlowSyncFlashSet>([](CAEAFE& ae, auto& c) { ae.SetSlowSyncFlash(c.value); }),
    OnAlgorithm<SlowSyncFlashGet>([](CAEAFE& ae, auto& c) { ae.GetSlowSyncFlash(&c.value); }),
};

// The commands that also change the channel's record.
constexpr CommandRow kChannelCommands[] = {
    OnChannel<AlgorithmCmd::PropertyRead>([](sCAERec& rec, auto& c) {
      // CmdPropertyWrite keeps this flag in the record and doesn't pass it to the algorithm, so it
      // must be read from there as well.
      if (c.id == AE_PROPERTY_ASSUME_FACE) {
        c.value = rec.assumesFace;
      } else {
        rec.algorithm->PropertyRead(c.id, &c.value);
      }
    }),
    OnChannel<VirtualFrameSizeSet>([](sCAERec& rec, auto& c) {
      rec.algorithm->SetVirtualFrameSize(c.lineLength, c.minFrameSize, c.maxFrameSize, c.clock);
      rec.lineLength = c.lineLength;
      rec.minFrameSize = c.minFrameSize;
      rec.maxFrameSize = c.maxFrameSize;
      // What the host sets during a flash or a lock outlasts it.
      for (sFlashAEParams* saved : {&rec.saved, &rec.algorithm->flash.ambientParams}) {
        // Only the frame heights are replaced in the two saved sets; the exposure stored with them
        // stays.
        saved->virtFrmHeight = c.minFrameSize;
        saved->maxVirtFrmHeight = c.maxFrameSize;
      }
    }),
    OnChannel<EITBoundariesUpdate>([](sCAERec& rec, auto& c) {
      const sEITParams* boundaries = rec.algorithm->GetEITBoundaries(c.value);
      // Without boundaries for this context the command changes nothing, so the flicker detector
      // and the algorithm stay in step.
      if (!boundaries) return;
      rec.flickerDetection->Config(boundaries->clock, boundaries->lineLength);
      rec.algorithm->UpdateEITBoundaries(c.value);
    }),
    OnChannel<ControlParamGet>([](sCAERec& rec, auto& c) {
      rec.algorithm->GetControlParam(c.value);
      // This must follow GetControlParam, so that the record's own flicker result has the last
      // word.
      c.value->flickerFrequency = rec.flickerResult;
    }),
    OnChannel<ConfigurationInfoSet>([](sCAERec& rec, auto& c) {
      rec.algorithm->SetSensorBlanking(c.marginLines, 0);
      // ProcessPreflash passes this on when it works out the brightness difference for the main
      // flash.
      rec.configurationInfo = c.option;
    }),
    OnChannel<ExpGainTableSet>([](sCAERec& rec, auto& c) {
      // A table that the algorithm refuses leaves the old mode in place, and with it the choice
      // made for steady light in PhotometerReportTake.
      if (rec.algorithm->ExposureGainTableSet(rec.channel, c.table, c.count, c.entries, c.mode) == 0)
        rec.tableMode = c.mode;
    }),
    OnChannel<IntegrationTimeSet>(
        [](sCAERec& rec, auto& c) { rec.algorithm->SetIntegrationTime(c.value, rec.stopped); }),
    OnChannel<ManualExposureGainSet>([](sCAERec& rec, auto& c) {
      // The light of an earlier one stays.
      rec.manual = {kAEManualWhole | (rec.manual.parts & kAEManualProjector),
                    c.microseconds,
                    c.analogGain,
                    c.sensorDigitalGain,
                    c.ispGain,
                    c.frameRate,
                    c.tag,
                    rec.manual.projector};
    }),
    OnChannel<ManualExposureProjectorSet>([](sCAERec& rec, auto& c) {
      rec.manual = *c.manual;
      // The copy above brings the host's own parts, so this has to come second. It makes the whole
      // exposure and the light apply, whatever the host had marked.
      rec.manual.parts = kAEManualWhole | kAEManualProjector;
    }),
    OnChannel<ManualExposurePartSet>([](sCAERec& rec, auto& c) {
      // For the projector this command only takes the light away; its value is not used.
      if (c.part == kAEManualProjector) return rec.ManualLightForget();
      rec.manual.Set(c.part, c.value);
    }),
    OnChannel<MainFlashParamsSet>([](sCAERec& rec, auto& c) {
      // PreflashStart takes its frame limits from the record, and ForceToStable reads them there
      // too.
      std::ranges::copy(c.value.preflash, rec.preflashFrames);
      rec.algorithm->SetMainFlashParamsSet(&c.value);
    }),
    OnChannel<MainFlashParamsGet>([](sCAERec& rec, auto& c) {
      rec.algorithm->GetMainFlashParams(&c.value);
      // The record's frame limits replace whatever the algorithm has put in this part of the
      // reply, so the order matters.
      std::ranges::copy(rec.preflashFrames, c.value.preflash);
    }),
    OnChannel<ManualFlashExposureSet>([](sCAERec& rec, auto& c) {
      // ProcessPreflash looks at this copy: with a manual strobe it reports the preflash as done
      // without storing a measurement.
      rec.manualFlash = c.value;
      rec.algorithm->SetManualFlashExposure(&c.value);
    }),
    OnChannel<FlickerFreqSet>([](sCAERec& rec, auto& c) { PhotometerReportTake(rec, c); }),
    OnChannel<FlickerDetectionTuningParamsConfigure>(
        [](sCAERec& rec, auto& c) { rec.flickerDetection->Tune(c.value); }),
};

}  // namespace

// The commands that concern the filter as a whole.
struct CAEVorte::Handlers {
  // Before the first frame there is no exposure that would be worth a lock.
  static void ModeTake(sCAERec& rec, std::uint32_t mode) {
    rec.filter.OperationModeTake(rec, mode);
    // Set anew on each mode command, so one that comes after the first processed frame clears the
    // wait again.
    rec.algorithm->target.lockAwaitsScene = rec.framesProcessed == 0;
  }

  static void CmdPropertyWrite(sCAERec& rec, std::uint32_t id, std::uint32_t value) {
    switch (id) {
      case AE_PROPERTY_INTERMEDIATE_GAIN:
        rec.sendsIntermediateGain = value != 0;
        break;
      case AE_PROPERTY_ASSUME_FACE:
        rec.assumesFace = value != 0;
        break;
      case AE_PROPERTY_MODE:
        ModeTake(rec, value);
        break;
      case AE_PROPERTY_EXPOSURE_SCALE:
        rec.filter.ExposureScaleSet(rec, value);
        break;
      default:
        // Any other id goes to the algorithm as it is, and no error is raised here.
        rec.algorithm->PropertyWrite(id, value);
    }
  }

  static void CmdMultiCamSessionSet(CAEVorte& filter, const AlgorithmCmd::SessionList& list) {
    for (sCAERec* rec : filter.records_) {
      // A channel without a record has a null entry.
      if (!rec) continue;
      rec->session = list.session[rec->channel];
      // A clock of 0 marks a sensor whose configuration can't be used. MultiChannelBracketsBuild
      // then takes the configuration of the requesting camera instead.
      if (!rec->IsInSession()) rec->sensor.clock = 0;
    }
  }

  static void CmdBracketingParamsSet(sCAERec& rec, const AECmd::BracketingParamsSet& command) {
    // The check comes before any copy, so a refused request can't disturb the settings of a
    // sequence under way. The handler returns nothing, so a refusal doesn't show in the command's
    // result; SequenceAllowedGet lets the host ask about the state beforehand.
    if (!rec.filter.MayStartBrackets(rec, command.settings.count)) return;
    rec.bracketing.settings = command.settings;
    // The command holds only pointers to these tables. The record needs its own copies because the
    // brackets are built on later frames.
    rec.bracketing.exposures = *command.exposures;
    rec.bracketing.focus = *command.focus;
    // The projector's table is read only for this kind of bracketing. Otherwise the pointer isn't
    // touched and the earlier table remains.
    if (command.settings.rgbIr) rec.bracketing.projector = *command.projector;
    // Posted last, since BracketingInit reads the settings on this event.
    rec.Post(kEventBracketingStart);
  }

  static const CommandRow* Find(std::int32_t code) {
    static constexpr CommandRow kCommands[] = {
        OnChannel<AlgorithmCmd::Reset>([](sCAERec& rec, auto&) { rec.filter.ChannelReset(rec); }),
        OnChannel<AlgorithmCmd::UpdateSuspend>([](sCAERec& rec, auto&) {
          rec.locked = true;
          rec.filter.HoldBegin(rec);
        }),
        OnChannel<AlgorithmCmd::UpdateResume>([](sCAERec& rec, auto&) {
          rec.locked = false;
          // The test needs the manual exposure that the next statement clears, so the two can't
          // trade places.
          if (rec.manual.HasProjector()) rec.algorithm->convergence.forceUpdate = true;  // It puts out the light.
          rec.manual = {};
          rec.filter.HoldFollow(rec, false);
        }),
        OnChannel<AECmd::PauseSet>([](sCAERec& rec, auto& c) { rec.filter.PauseTake(rec, c.value); }),
        OnChannel<AlgorithmCmd::PropertyWrite>([](sCAERec& rec, auto& c) { CmdPropertyWrite(rec, c.id, c.value); }),
        OnChannel<AlgorithmCmd::ProcessFreqSet>([](sCAERec& rec, auto& c) { rec.filter.processFrequency_ = c.value; }),
        OnChannel<AECmd::UpdateSuspendAutoResume>(
            [](sCAERec& rec, auto& c) { rec.filter.CmdSuspendAutoResume(c.master, c.slave); }),
        OnChannel<AECmd::suspendMaskGet>([](sCAERec& rec, auto& c) { c.value = rec.filter.autoResumeMask_; }),
        OnChannel<AECmd::ExposureBiasSet>([](sCAERec& rec, auto& c) {
          // Compared before SetExposureBias receives the new value. Sending the same bias again
          // therefore leaves a manual exposure in force.
          if (c.bias != rec.algorithm->target.hostExposureBias) rec.manual = {};  // The locked exposure follows again.
          rec.algorithm->SetExposureBias(c.bias, c.transition, rec.held);
          rec.biasTransition = c.transition;
        }),
        OnChannel<AECmd::OperationModeSet>([](sCAERec& rec, auto& c) { ModeTake(rec, c.value); }),
        OnChannel<AECmd::EITBoundariesSet>([](sCAERec& rec, auto& c) {
          // The sensor is configured only if the algorithm has accepted the boundaries, which it
          // reports with 0.
          if (rec.algorithm->SetEITBoundaries(c.context, &c.params) == 0) rec.filter.SensorConfigure(rec, c.params);
        }),
        OnChannel<AECmd::MultiCamSessionSet>([](sCAERec& rec, auto& c) { CmdMultiCamSessionSet(rec.filter, c.value); }),
        OnChannel<AECmd::SequenceAllowedGet>(
            [](sCAERec& rec, auto& c) { c.allowed = rec.filter.MayStartSequence(rec, c.sequence); }),
        OnChannel<AECmd::FlashCancel>([](sCAERec& rec, auto&) {
          // In these states no preflash frame has reached the channel. Once one has, the state
          // machine restores the exposure itself at the next ordinary frame. If convergence is
          // still going on, clearing awaitsFlash keeps ForceToStable from saving the flash-off
          // state when it ends.
          if (rec.State() == kStateNormal || rec.State() == kStateForceToStable) rec.filter.FlashForgo(rec);
        }),
        OnChannel<AECmd::ConvergeAndSaveAEParams>(
            [](sCAERec& rec, auto& c) { rec.filter.ConvergeAndSave(rec, c.value); }),
        OnChannel<AECmd::BracketingParamsSet>([](sCAERec& rec, auto& c) { CmdBracketingParamsSet(rec, c); }),
        OnChannel<AECmd::UnifiedBracketingParamsSet>([](sCAERec& rec, auto& c) {
          if (!rec.filter.MayStartBrackets(rec, c.value->count)) return;
          rec.unified = *c.value;
          // Fields not named here return to their defaults, so no time or gain limit of an earlier
          // request remains. BracketCount takes the count from either place depending on the mode,
          // so it is stored in both.
          rec.bracketing.settings = {.mode = c.value->mode, .count = c.value->count};
          rec.Post(kEventBracketingStart);
        }),
        OnChannel<AECmd::MultiChUnifiedBracketingParamsSet>([](sCAERec& rec, auto& c) {
          if (!rec.filter.MayStartBrackets(rec, c.value->numBrackets, c.value->numChannels)) return;
          rec.multiChannel = *c.value;
          // No count is needed here: in multichannel mode BracketCount reads numBrackets from the
          // copy above.
          rec.bracketing.settings = {.mode = c.value->mode};
          rec.Post(kEventBracketingStart);
        }),
    };
    return RowOf(kCommands, code);
  }

  static void Run(void* owner, std::uint64_t code, std::uint64_t, void* data) {
    // A void pointer must be cast back to the type it was made from, here the base class, before
    // the step down to the filter. A direct cast would go wrong if the base did not lie at the
    // filter's start.
    const auto& filter = *static_cast<CAEVorte*>(static_cast<CAlgorithmFrontEnd*>(owner));
    const CChannelCmd block(data);
    // Neither the row nor the record is tested for null. This relies on CmdProcessor having
    // refused both cases before the dispatch.
    filter.CommandFind(static_cast<std::int32_t>(code))->run(*filter.Record(block.Channel()), block);
  }
};

// The first match wins, so a code listed in two tables would run only the earlier row. An unknown
// code gives null, which CmdProcessor tests for.
const CommandRow* CAEVorte::CommandFind(std::int32_t code) const {
  if (const CommandRow* row = RowOf(kAlgorithmCommands, code)) return row;
  if (const CommandRow* row = RowOf(kChannelCommands, code)) return row;
  return Handlers::Find(code);
}

int CAEVorte::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) {
  // The code is widened to match the %zu of the messages below.
  const std::size_t channel = CommandChannelClamp(data), number = code;
  if (!Record(channel)) {
    if (LogsErrors()) FFW_ERROR("%s: command (%zu) send to wrong channel %zu\n", Name(), number, channel);
    return kFailed;
  }
  // Checked before the dispatch so that the sender gets the failure directly.
  if (!CommandFind(code)) {
    if (LogsErrors()) FFW_ERROR("%s: Unknown command (%zu)", Name(), number);
    return kFailed;
  }
  // The result tells whether the dispatch worked, not what the handler decided, since handlers
  // return nothing.
  const int result =
      deferredCommands_.Dispatch(CChannelCmd(data).Now(), code, length, replyCapacity, data, Handlers::Run);
  if (result != 0 && LogsErrors()) FFW_ERROR("%s: no room to queue command (%zu)", Name(), number);
  return result;
}
