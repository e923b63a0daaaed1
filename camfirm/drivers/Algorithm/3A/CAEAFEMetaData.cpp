// Takes in a frame's statistics, and reports the new settings and what was measured to the other filters and the host.

#include <algorithm>
#include <array>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"

using namespace AE;

namespace {

constexpr std::uint64_t kScaledHistogramPeak = 1024;

// The result and the host's section name the photometer's fields alike.
void ReportFlicker(const Flicker& flicker, auto& to) {
  to.flickerFreq = flicker.flickerFreq;
  to.flickerStatus = flicker.flickerStatus;
  for (std::uint32_t i = 0; i < flicker.flickerCount; ++i) {
    to.flickerFreqs[i] = flicker.flickerData[i].frequency;
    to.flickerWordA[i] = flicker.flickerData[i].wordA;
    to.flickerWordB[i] = flicker.flickerData[i].wordB;
  }
}

}  // namespace

void CAEAFE::NoteFrame(const sMetaData& meta) {
  frame.curMetaData = &meta;
  frame.isKnown = true;
  frame.camera = meta.chIndex;
  frame.activeLines = meta.frameHeight;
  frame.sifrEnabled = meta.ae.sifrEnabled;
  frame.sifrOn = meta.ae.sifrOn != 0;
}

void CAEAFE::SetStats(const sMetaData* meta, const _FE_3A_Stats_Tq11* stats, const sFEStatsSections& sections,
                      const std::uint16_t* thumbnail, std::uint32_t thumbnailChannels) {
  NoteFrame(*meta);
  frame.thumbnail = thumbnail;
  frame.thumbnailChannels = thumbnailChannels;
  frame.curStats = stats;
  frame.curTiles = sections.tiles;
  frame.windows = sections.aeawbWindows;
  frame.lumaHistogram = sections.hist0;
  if (!stats) return;

  const TileGrid grid{stats->tileCols, stats->tileRows};
  metering.grid = grid.Fits() ? grid : TileGrid{};
  metering.numTilePixels =
      Quotient(std::uint32_t{stats->tileRegionWidth} * stats->tileRegionHeight, metering.grid.numTiles()) >> 4;
  if (metering.meteringMode == kMeteringWindows) metering.floatingWindowEnabled = stats->aePresent;
}

void CAEAFE::ReleaseStats() {
  frame.curMetaData = nullptr;
  frame.curStats = nullptr;
  frame.curTiles = nullptr;
  frame.windows = nullptr;
  frame.lumaHistogram = nullptr;
  frame.thumbnail = nullptr;
}

void CAEAFE::GetMetaData(const sMetaData* meta, sAEMetaData* out, sCIspMetaDataSharedAE* hostAE, const sFlashMetaData*,
                         const sCIspMetaDataSharedCTMStats* ctm) {
  eitUpdate.bktUser0 = eitUpdate.bktUser1 = 0;
  eitUpdate.splitPd = 0;
  out->updateFlags |= eitUpdate.updateFlags;
  eitUpdate.updateFlags = 0;
  ReportSettings(*out);
  ReportMeasurements(*meta, *out);
  if (ctm && ctm->isMainFlash) out->targetSceneBrightness = flash.params.mainFlashTarget;
  if (hostAE) GetHostMetaData(meta, hostAE);

  const bool isRegular = !flash.manualFlashOverride && !out->bktValid && out->aeSequenceMode == kAESequenceRegular;
  if (out->updateFlags == 0 || !isRegular) return;
  updates.pendingUpdateValid = true;
  updates.pendingUpdateFrame = updates.updateFrameCounter + 1;
  updates.pendingUpdate = eitUpdate;
}

void CAEAFE::ReportSettings(sAEMetaData& out) const {
  out.exposure = eitUpdate.exposure;
  out.analogGain = eitUpdate.analogGain;
  out.ispGain = eitUpdate.ispGain;
  out.vFrameSize = eitUpdate.vFrameSize;
  out.currentEIT = currentEIT();
  out.binningFactor = contextSwitch.binningFactor;
  out.csTransition = contextSwitch.csTransition;
  out.hdrExposureRatio = target.hdrExposureRatio;
  out.evMinusGain = evMinus.evMinusGain;
  out.exposureBias = target.exposureBias;
  out.gainRatio = eitUpdate.gainRatio;
  out.requestId = out.expBiasState = target.expBiasState;

  out.sifrBlend = eitUpdate.sifrBlend;
  out.sifrBlankLines = eitUpdate.sifrBlankLines;
  out.sifrExposure = eitUpdate.sifrExposure;
  out.sifrAnalogGain = eitUpdate.sifrAnalogGain;
  out.sifrIspGain = eitUpdate.sifrIspGain;
  out.sifrOn = eitUpdate.sifrOn;
  out.sifrHeld = eitUpdate.sifrHeld;
  out.splitPd = 0;
  out.analogGainCeiling = 0;
  out.bktUser1 = 0;
}

void CAEAFE::ReportMeasurements(const sMetaData& meta, sAEMetaData& out) const {
  out.avgBrightness = RoundAway(metering.avgBrightness.mean);
  out.luxMean = Saturate<std::uint16_t>(metering.luxMean);
  out.luxP25 = Saturate<std::uint16_t>(metering.luxP25);
  out.luxP75 = Saturate<std::uint16_t>(metering.luxP75);
  out.curSceneBrightnessEstimate = metering.curSceneBrightnessEstimate;
  out.targetSceneBrightness = target.targetSceneBrightness;
  out.meteringMode = metering.meteringMode;
  out.luxCalcScale = options.luxCalcScale;
  out.luxCalcShift = options.luxCalcShift;
  std::ranges::copy(metering.pseudoYWeights, out.pseudoYWeights);

  out.numTilesX = metering.grid.numTilesX;
  out.numTilesY = metering.grid.numTilesY;
  for (std::uint32_t row = 0; row < sAEMeasurements::kTileRowsMax; ++row)
    std::copy_n(metering.tileBrightness[row], sAEMeasurements::kTileColumnsMax, out.tileBrightness[row]);
  out.maxTileChange = metering.maxTileChange;
  out.minTileBrightness = metering.minTileBrightness;
  out.maxTileBrightness = metering.maxTileBrightness;

  out.maxHighAGC = Saturate<std::uint16_t>(limits.maxHighAGC);
  out.isStable = convergence.isStable;
  out.gainAtCap = split.gainAtCap;
  out.csFlag = contextSwitch.csFlag;
  out.evMinusSettled = !evMinus.evMinusConverging;
  out.sifrEnabled = meta.ae.sifrEnabled;
  out.lockedEITRatio =
      target.aeMode == AE_MODE_AROUND_LOCKED ? Saturate<std::uint16_t>(GainFor(target.lockedEIT, prevEIT())) : 0;

  out.flickerCount = flicker.flickerCount;
  ReportFlicker(flicker, out);
  out.fdExposureRatio = face.results.fdExposureRatio;
  if (face.fdAEBlock) std::ranges::copy(face.fdAEBlock->debug.Words(), out.faceDebug);
  ReportFlash(meta, out);
}

void CAEAFE::GetHostMetaData(const sMetaData* meta, sCIspMetaDataSharedAE* hostAE) const {
  sCIspMetaDataSharedAE& host = *hostAE;
  host.written = 1;
  if (meta->statMS) host.isStable = convergence.isStable;
  host.sceneChangeRecompute = flicker.sceneChangeRecompute;
  ReportFlicker(flicker, host);

  host.curSceneBrightnessEstimate = metering.curSceneBrightnessEstimate;
  host.prevSceneBrightnessEstimate = metering.prevSceneBrightnessEstimate;
  host.targetSceneBrightness = target.targetSceneBrightness;
  host.avgBrightness = RoundAway(metering.avgBrightness.mean);
  host.luxMean = metering.luxMean;
  host.luxP25 = metering.luxP25;
  host.luxP75 = metering.luxP75;
  host.meteringMode = metering.meteringMode;
  host.maxTileChange = metering.maxTileChange;
  const SceneResult& scene = metering.sceneAEResult;
  std::ranges::copy(
      std::array{scene.centreMean, scene.brightZones, scene.overallMean, scene.brightZoneWeight, scene.reserved},
      host.sceneAEResult);
  metering.grid.Pack(metering.sceneZoneWeights, host.sceneZoneWeights);
  ReportTileMatrix(host);

  host.exposureMode = split.exposureMode;
  host.exposureAtFrameMax = split.exposureAtFrameMax;
  host.frameSizeAtMax = split.frameSizeAtMax;
  host.gainAtCap = split.gainAtCap;
  host.exposureBias = target.exposureBias;
  host.prevEIT = prevEIT();
  host.aeMode = target.aeMode;
  host.lockedEITRatio = Saturate<std::uint16_t>(GainFor(prevEIT(), target.lockedEIT));
  host.lockedEIT = target.lockedEIT;
  ReportFacesToHost(host);
  ReportFlashToHost(*meta, host);
}

// The matrix holds the tiles, and behind them as much of the luminance histogram as fits.
void CAEAFE::ReportTileMatrix(sCIspMetaDataSharedAE& host) const {
  host.numTilesX = metering.grid.numTilesX;
  host.numTilesY = metering.grid.numTilesY;
  host.tileMatrixEnabled = metering.tilesMatrixMetaDataEnable;
  std::ranges::fill(host.tileMatrix, 0);
  if (!metering.tilesMatrixMetaDataEnable) return;
  metering.grid.Pack(metering.tileBrightness, host.tileMatrix);

  const std::uint32_t* histogram = frame.lumaHistogram;
  if (!histogram) return;
  const std::uint32_t peak = *std::max_element(histogram, histogram + kHistogramBins);
  const std::uint32_t first = metering.grid.numTiles();
  for (std::uint32_t bin = 0; bin < std::min(kHistogramBins, kTilesMax - first); ++bin)
    host.tileMatrix[first + bin] = peak <= UINT16_MAX ? histogram[bin] : histogram[bin] * kScaledHistogramPeak / peak;
}

// A new time takes effect a frame later than a new gain. That frame gets the gain that brings it halfway.
void CAEAFE::GetIntermediateGain(const sMetaData* meta, sAEMetaData* out) {
  if (!(out->updateFlags & kAEUpdateExposure)) return;
  const sAEMetaData& now = meta->ae;
  const auto factor = [](std::uint16_t gain) { return static_cast<float>(gain) / kUnityGain; };
  const float before = factor(now.analogGain) * now.exposure * factor(now.ispGain) * factor(now.sensorDigitalGain);
  const auto halfway = Saturate<std::uint64_t>((before + factor(out->analogGain) * out->exposure) * 0.5f);
  if (halfway <= now.exposure) return;
  out->updateFlags |= kAEUpdateIntermediateGain;
  out->intermediateGain =
      Saturate<std::uint16_t>(std::min<std::uint64_t>(GainFor(halfway, now.exposure), limits.maxHighAGC));
  out->intermediateEIT = WithGain(WithGain(now.exposure, out->intermediateGain), evMinus.evMinusGain);
}
