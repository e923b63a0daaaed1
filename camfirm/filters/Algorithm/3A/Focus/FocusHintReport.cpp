// Copies the focus hint's state into the host's debug sections.

#include "camfirm/bases/FocusDebugSections.h"
#include "camfirm/filters/Algorithm/3A/Focus/FocusHint.h"

namespace af {

void FocusHint::UpdateFocusHintHostMetaData(sCIspMetaDataSharedCBAFDebug& debug) const {
  debug.hintWindowCount = hintWindowCount_;
  debug.hintSixteenWindows = hintWindowCount_ == kWindows;
  debug.gravityNow = gravityNow;
  debug.gravityPrev = gravityPrev;
  debug.motionRing = motionRing_;
  debug.motionIndex = motionIndex_;
  debug.orientationRing = orientationRing_;
  debug.orientationIndex = orientationIndex_;
  debug.deviceOrientation = deviceOrientation;
  debug.motionStability = motionStability_;
  debug.maxScanAngle = maxScanAngle_;
  debug.scanAngleLimit = scanAngleLimit;
  debug.motionLimit = motionLimit;
  debug.minMotion20 = minMotion20_;
  debug.maxMotion3 = maxMotion3_;
  debug.gravityLogCount = gravityLogCount_;
  debug.savedGravityLogCount = savedGravityLogCount_;
  for (std::uint32_t i = 0; i < kFocusDebugSteps; ++i) {
    debug.gravityLog[0][i] = gravityLog_[i].x;
    debug.gravityLog[1][i] = gravityLog_[i].y;
    debug.gravityLog[2][i] = gravityLog_[i].z;
  }

  debug.bandSigmaLowU = bandSigmaLowU;
  debug.bandSigmaHighU = bandSigmaHighU;
  debug.bandFloorU = bandFloorU;
  debug.meanToleranceU = meanToleranceU;
  debug.scoreHistory = score_.history;
  debug.scoreMean = score_.mean;
  debug.prevScoreMean = score_.prevMean;
  debug.bandScoreMean = score_.bandMean;
  debug.bandScoreSd = score_.bandSd;
  debug.bandLowU = score_.low;
  debug.bandHighU = score_.high;
  debug.weightSteadyU = score_.weightSteady;
  debug.stableScoreFrames = score_.stableFrames;

  debug.bandSigmaLowF = bandSigmaLowF;
  debug.bandSigmaHighF = bandSigmaHighF;
  debug.bandFloorF = bandFloorF;
  debug.meanToleranceF = meanToleranceF;
  debug.sharpnessHistory = sharpness_.history;
  debug.sharpMean = sharpness_.mean;
  debug.prevSharpMean = sharpness_.prevMean;
  debug.bandSharpMean = sharpness_.bandMean;
  debug.bandSharpSd = sharpness_.bandSd;
  debug.bandLowF = sharpness_.low;
  debug.bandHighF = sharpness_.high;
  debug.weightSteadyF = sharpness_.weightSteady;
  debug.stableSharpFrames = sharpness_.stableFrames;

  debug.windowWeight = windowWeight_;
  debug.weightTotal = weightTotal_;
  debug.weightOutSteady = weightOutSteady_;
  debug.stableFraction = stableFraction;
  debug.hintArmed = hintArmed;
  debug.readyCount = readyCount_;
  debug.readyFrames = readyFrames;
  debug.warmupCount = warmupCount_;
  debug.warmupFrames = warmupFrames;
  debug.unusedCount = 0;
  debug.outOfBandFrames = outOfBandFrames_;
  debug.outOfBandRequired = outOfBandRequired;
  debug.hintGainProduct = hintGainProduct;
  debug.hintLowLight = hintLowLight_;
  debug.hintGateLevel = hintGateLevel_;
  debug.hintSizePct = hintSizePct;
  debug.hintBandFactor = hintBandFactor;
  debug.hintFrameMult = hintFrameMult;
  debug.objectSizeMatch = objectSizeMatch_;

  debug.hintRefocus = hintRefocus;
  debug.preFlashFocusNeeded = preFlashFocusNeeded;
  debug.hintPairRequest = hintPairRequest;
  debug.hintPairPending = hintPairPending;
  debug.constants = {};
  debug.hintRefocusHold = hintRefocusHold;
  debug.hintRefocusSum = hintRefocusSum;
  debug.hintRefocusFrames = hintRefocusFrames;
  debug.hintRefocusFrameLimit = hintRefocusFrameLimit;
  debug.hintScanPrepared = hintScanPrepared;

  debug.lastScanStart = lastScanStart_;
  debug.lastScanFinish = lastScanFinish;
  debug.lastScanFrames = lastScanDurationUs_;
  debug.holdStart = holdStart_;
  debug.holdEnd = holdEnd_;
  debug.holdDurationUs = holdDurationUs_;
  debug.hintFreezeTime = hintFreezeTime;
  debug.hintFreezeDurationUs = hintFreezeDurationUs;
  debug.hintRefocusTime = hintRefocusTime;
  debug.hintTriggerTime = hintTriggerTime;
  debug.hintTriggerLatencyUs = hintTriggerLatencyUs;
  debug.hintTriggerFocused = hintTriggerFocused;
}

void FocusHint::UpdateFocusHintHostMetaData(sCIspMetaDataSharedBlurAFDebug& debug, bool assistActive) const {
  const double parameters[] = {bandSigmaA, bandSigmaAHigh, bandSigmaBLow, bandSigmaBC, bandFloorBC};
  debug.version = 1;
  debug.blurMAssistActive = assistActive;
  debug.bandParameters = parameters;
  debug.hintMotionFlag = hintMotionFlag_;
  for (std::uint32_t i = 0; i < kBlurSeries; ++i) {
    const HintSeries<double>& series = blur_[i];
    debug.series[i].history = series.history;
    debug.series[i].mean = series.mean;
    debug.series[i].prevMean = series.prevMean;
    debug.armed[i].mean = series.bandMean;
    debug.armed[i].sd = series.bandSd;
    debug.bands[i].low = series.low;
    debug.bands[i].high = series.high;
    debug.stableSeriesFrames[i] = series.stableFrames;
    debug.weightOut[i] = series.weightOut;
    debug.weightSteady[i] = series.weightSteady;
  }
}

}  // namespace af
