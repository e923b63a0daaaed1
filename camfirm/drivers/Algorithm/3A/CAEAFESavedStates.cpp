// Saves the exposure before a flash and restores it afterwards, even if the sensor's context has changed meanwhile.

#include <algorithm>
#include <cstring>

#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"

using namespace AE;

// Keeps records of the exposure state around a flash sequence and brings one back when the
// sequence ends. StoreAEParams fills a record; the ambient and the flash-off records live in
// `flash`, where the later steps find them. Storing with the flash off may also limit the frame to
// the flash's line count, and flash.flashFrameExtended remembers this until EndFlashSequence
// undoes it. RestoreFlashOffAEParams restores a record, converting it if the sensor's context
// differs, reports the metadata and then ends the sequence.
void CAEAFE::StoreAEParams(sFlashAEParams* saved) const {
  *saved = {
      .luxMean = metering.luxMean,
      .luxP25 = metering.luxP25,
      .luxP75 = metering.luxP75,
      .weightedBrightness = metering.weightedBrightness,
      .virtFrmHeight = limits.virtFrmHeight,
      .maxVirtFrmHeight = limits.maxVirtFrmHeight,
      .evMinusGain = static_cast<std::uint16_t>(evMinus.evMinusGain),
      .binningFactor = contextSwitch.binningFactor,
      .csConfig = contextSwitch.csConfig,
      .inputTargetBrightness = target.inputTargetBrightness,
      .fdNonFilter = face.results.fdNonFilter,
      .fdDebugWord = face.fdAEBlock ? face.fdAEBlock->debug.Words().back() : 0,
  };
  CopyExposures(eitUpdate, saved->eitUpdate);
}

// The host may ask for a flash and then not fire it. That sequence's limit of the frame must not be saved.
void CAEAFE::StoreAEParamsAmbient() {
  const bool isLimited = flash.flashFrameExtended && limits.maxVirtFrmHeight == flash.params.flashFrameLines;
  // The old ambient record still holds the frame heights from before the limit, so it must be used
  // here before the next line overwrites it.
  if (isLimited) EndFlashSequence(flash.ambientParams);
  StoreAEParams(&flash.ambientParams);
}

void CAEAFE::StoreAEParamsWithFlashOff() {
  // Stored before the frame is limited below, so the record keeps the unlimited frame heights.
  StoreAEParams(&flash.flashOffParams);
  std::memcpy(flash.flashOffTiles, metering.tileBrightness, sizeof flash.flashOffTiles);
  std::ranges::copy(face.motion, flash.flashOffMotion);
  flash.flashOffFaceCount = face.fdFaceCountHold = face.fdAEBlock ? face.fdAEBlock->fdFaceDescr.faceCount : 0;

  const std::uint32_t lines = flash.params.flashFrameLines;
  // Zero lines means no limit. With a height of 3000 and a maximum of 6000, 4000 lines give a
  // frame of 3000 to 4000, 2000 lines give 2000 for both, and 6000 lines change nothing.
  flash.flashFrameExtended = lines != 0 && (lines <= limits.virtFrmHeight || lines < limits.maxVirtFrmHeight);
  if (flash.flashFrameExtended)
    SetVirtualFrameSize(limits.virtFrmWidth, std::min(limits.virtFrmHeight, lines), lines, 0);
  flash.preflashMetering = true;
}

void CAEAFE::RestoreAEParams(const sFlashAEParams* saved) {
  // Times in ticks and frame heights in lines hold only in the context they were saved in, so they
  // are copied back unchanged only when it is the same.
  if (saved->csConfig == contextSwitch.csConfig) {
    CopyExposures(saved->eitUpdate, eitUpdate);
    limits.virtFrmHeight = saved->virtFrmHeight;
    limits.maxVirtFrmHeight = saved->maxVirtFrmHeight;
    // What was saved before the first result has no frame length that the sensor could have.
    eitUpdate.vFrameSize = std::max(eitUpdate.vFrameSize, limits.virtFrmHeight);
  } else {
    CarryIntoContext(*saved);
  }
  sifr.boundariesChanged = true;
  convergence.isStable = false;
  evMinus.evMinusGain = saved->evMinusGain;
}

// Finds the exposure that gives the saved brightness in the sensor's present context.
void CAEAFE::CarryIntoContext(const sFlashAEParams& saved) {
  const sEITParams& now = eitParams[contextSwitch.csConfig];
  const sEITParams& then = eitParams[saved.csConfig];
  const EITUpdateParams& old = saved.eitUpdate;
  const std::uint64_t ticks = Scaled(old.eit, Quotient<float>(now.clock, then.clock));
  const std::uint64_t eit = WithGain(ticks, GainFor(now.binning, then.binning));
  const std::uint64_t period = FlickerGrid{flicker.flickerFreq, now.clock}.Period();
  // A time under one period is kept, as rounding it down would give 0. The period must not be 0
  // here.
  const auto wholePeriods = [period](std::uint64_t time) {
    return time < period ? time : time - Remainder(time, period);
  };

  const std::uint64_t longest = std::min(eit, std::uint64_t{now.lineLength} * now.minFrameSize);
  const std::uint64_t time = period != 0 ? wholePeriods(longest) : longest;
  eitUpdate.eit = eitUpdate.prevEit = eit;
  eitUpdate.exposure = Saturate<std::uint32_t>(time);
  // The gain makes up what the rounding took: an EIT of 2.5 periods that fits into the frame
  // becomes 2 periods at a gain of 1.25.
  eitUpdate.analogGain = Saturate<std::uint16_t>(std::min<std::uint64_t>(limits.maxHighAGC, GainFor(eit, time)));
  eitUpdate.ispGain = kUnityGain;
  eitUpdate.vFrameSize = limits.virtFrmHeight = now.minFrameSize;
  limits.maxVirtFrmHeight = now.maxFrameSize;

  eitUpdate.sifrOn = old.sifrOn;
  if (!old.sifrOn) return;
  const float ratio = Quotient<float>(WithGain(WithGain(old.sifrExposure, old.sifrAnalogGain), old.sifrIspGain),
                                      ComputeEIT(&old, kUnityGain));
  const std::uint64_t second = Scaled(time, ratio);
  // At a ratio of 0.3, a main time of 4 periods gives 1.2, rounded to 1 period with 1.2 times the
  // main gain.
  const std::uint64_t rounded = period != 0 && time >= period ? std::max(wholePeriods(second), period) : second;
  eitUpdate.sifrExposure = Saturate<std::uint32_t>(rounded);
  eitUpdate.sifrAnalogGain = Saturate<std::uint16_t>(Quotient(second * eitUpdate.analogGain, rounded));
  eitUpdate.sifrIspGain = kUnityGain;
  eitUpdate.sifrBlankLines = now.minFrameSize / 2;
}

void CAEAFE::RestoreFlashOffAEParams(const sMetaData* meta, sAEMetaDataExt* out, sCIspMetaDataSharedAE* hostAE,
                                     const sFlashAEParams* saved, const sFlashMetaData* flashMeta) {
  EstimateCurrentBrightness();
  contextSwitch.csTransition = kAENoContextTransition;
  if (saved) target.inputTargetBrightness = saved->inputTargetBrightness;
  // csConfig itself stays as it is, so RestoreAEParams still sees that the two contexts differ and
  // converts the record.
  if (saved && saved->csConfig != contextSwitch.csConfig) {
    contextSwitch.csTransition = saved->csConfig;
    contextSwitch.binningFactor = saved->binningFactor;
  }

  const sFlashAEParams& record = saved ? *saved : flash.ambientParams;
  RestoreAEParams(&record);
  out->BracketsClear();
  GetMetaData(meta, out, hostAE, flashMeta, nullptr);
  out->luxMean = Saturate<std::uint16_t>(record.luxMean);
  out->luxP25 = Saturate<std::uint16_t>(record.luxP25);
  out->luxP75 = Saturate<std::uint16_t>(record.luxP75);
  EndFlashSequence(record);
}

// Also ends a sequence that never reached its main flash.
void CAEAFE::EndFlashSequence(const sFlashAEParams& before) {
  if (flash.flashFrameExtended)
    SetVirtualFrameSize(limits.virtFrmWidth, before.virtFrmHeight, before.maxVirtFrmHeight, 0);
  flash.flashFrameExtended = flash.manualFlashOverride = flash.preflashMetering = false;
  convergence.oneStepConvergence = false;
}
