// Prints the limits, the latest exposure, and the weight of each tile.

#include <cstdio>

#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"

int CAEAFE::Info() const {
  CObject::Info();
  const auto wide = [](std::uint64_t value) { return static_cast<long long>(value); };
  const AE::TileGrid grid = metering.grid;
  const EITModeRanges& ranges = limits.modeRanges;
  outputter_("  numTilesX=%d, numTilesY=%d, numTilePixels=%d\n", grid.numTilesX, grid.numTilesY,
             metering.numTilePixels);
  outputter_("  Metering mode: %d, aeMode %d\n", metering.meteringMode, target.aeMode);
  outputter_("  floatingWindowEnabled: %d\n", metering.floatingWindowEnabled);
  outputter_("  virtFrmWidth=%d,  virtFrmHeight=%d maxVirtFrmHeight=%d\n", limits.virtFrmWidth, limits.virtFrmHeight,
             limits.maxVirtFrmHeight);
  outputter_("  outlierClipCnt=%d, brightnessConvSpeed=%d, flickerFreq=%d, stableRangeGoOut=%d, stableRangeGoIn=%d\n",
             metering.outlierClipCnt, metering.brightnessConvSpeed, flicker.flickerFreq, convergence.stableRangeGoOut,
             convergence.stableRangeGoIn);
  outputter_("  isStable: %s, exposureMode = %d, gainConvSpeed = (l2s %d, s2l %d)\n",
             convergence.isStable ? "YES" : "NO", split.exposureMode, convergence.speeds.gainConvSpeedL2S,
             convergence.speeds.gainConvSpeedS2L);
  outputter_("  contextSwitchMode %d\n", contextSwitch.contextSwitchMode);
  outputter_("  maxAGC=%d, maxHighAGC=%d, maxEITOfOneFrame=%lld\n", limits.maxAGC, limits.maxHighAGC,
             wide(limits.maxEITOfOneFrame));
  outputter_("  maxShutterEIT=%lld, maxFlickerEIT=%lld, maxAGCEIT=%lld, maxFrameEIT=%lld\n", wide(ranges.maxShutterEIT),
             wide(ranges.maxFlickerEIT), wide(ranges.maxAGCEIT), wide(ranges.maxFrameEIT));
  outputter_(" minAG = 0x%x, maxGainCapInIntegration= 0x%x minEITwGainCapInMicroSec %d \n", limits.minAG,
             limits.maxGainCapInIntegration, limits.minEITwGainCapInMicroSec);
  outputter_("  currentEIT=%lld, curSceneBrightnessEstimate=%d, targetSceneBrightness=%d\n", wide(currentEIT()),
             metering.curSceneBrightnessEstimate, target.targetSceneBrightness);
  outputter_("  exposure=%d, analogGain=%d, digitalGain=%d, vFrameSize=%d\n", eitUpdate.exposure, eitUpdate.analogGain,
             eitUpdate.ispGain, eitUpdate.vFrameSize);
  outputter_("  strobeManualOverride=%d, manualITime=%d, manualAnalogGain=%d, manualDigitalGain=%d\n",
             flash.manual.strobeManualOverride, flash.manual.manualITime, flash.manual.manualAnalogGain,
             flash.manual.manualDigitalGain);
  outputter_(" inputTargetBrightness = %d\n", target.inputTargetBrightness);
  if (face.fdAEBlock) {
    const auto words = face.fdAEBlock->debug.Words();
    for (const std::uint32_t* word : {&words[0], &words[6]})
      outputter_(" fdAEDebugParam %d %d %d %d %d %d\n", word[0], word[1], word[2], word[3], word[4], word[5]);
  }

  outputter_("  tileWeights (%d x %d): \n", grid.numTilesX, grid.numTilesY);
  for (std::uint32_t row = 0; row < grid.numTilesY; ++row) {
    char line[8 + AE::kTileColumnsMax * sizeof "-2147483648"];
    int length = std::snprintf(line, sizeof line, "   %s ", ":");
    for (std::uint32_t column = 0; column < grid.numTilesX; ++column)
      length += std::snprintf(line + length, sizeof line - length, "%04d ", metering.tileWeights[row][column]);
    outputter_("%s \n", line);
  }

  int index = 0;
  for (const sExposureGainLUTEntry& entry : tables.byType[AE_TABLE_OIS_LONG].Used())
    outputter_(" OIS_LONG expGain [%d] (exp %d, gain 0x%x)\n", index++, static_cast<int>(entry.eitTicks), entry.gain);
  return 0;
}
