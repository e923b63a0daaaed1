/*
 * Tracks how one camera's focus position follows the other's, one measurement at a time. update
 * predicts from the last accepted state and gates the miss against its expected variance; then it
 * corrects the offset or the slope, or turns to outlierTake. modeChoose picks which of the two the
 * next measurement corrects. setConfigParams has to come before reset, which reads the
 * configuration.
 */
#include "camfirm/drivers/Algorithm/3A/Focus/MasterSlaveAFEstimator.h"

#include <algorithm>

void MasterSlaveAFEstimator::setConfigParams(const MasterSlaveAFEstimatorConfigParams& params) {
  config_ = params;
  enabled_ = true;
  windowLength_ = std::clamp(params.outlierWindow, kWindowMin, kWindowMax);
  // A length of 7 is stored as 5 and flagged; windowSlope_ and windowEnabled_ then keep their
  // earlier values, while the rest of the configuration applies.
  if (windowLength_ != params.outlierWindow) {
    outputs_.diagnostics |= params.outlierWindow > kWindowMax ? kWindowTooLong : kWindowTooShort;
    return;
  }
  windowSlope_ = params.initialSlope;
  windowEnabled_ = true;
}

MasterSlaveAFEstimator::Estimate MasterSlaveAFEstimator::initialEstimate() const {
  return {config_.initialSlope, config_.initialOffset, config_.slopeVarianceMax, config_.offsetVarianceMax};
}

// The callers' time starts again after a reset, so that of the last measurement is forgotten too.
void MasterSlaveAFEstimator::reset() {
  outputs_.estimate = initialEstimate();
  outputs_.mode = kOffsetMode;
  outputs_.acceptedTime = largestMaster_ = 0;
  // With no outliers collected the diagnostics stay, so a window length that setConfigParams has
  // just flagged is still reported.
  if (outliers_.count != 0) outputs_.diagnostics = 0;
  outliers_ = {};
}

MasterSlaveAFEstimator::Estimate MasterSlaveAFEstimator::predict(float time) {
  // Overwriting state_ here is why reset need not touch it. Later predictions are returned
  // unstored: growth counts from the last accepted time, so storing it on a rejection would add it
  // twice.
  if (!(outputs_.acceptedTime > 0)) return state_ = initialEstimate();
  const auto grown = [&](float variance, float growth, float low, float high) {
    return std::max(std::min(variance + (time - outputs_.acceptedTime) * growth, high), low);
  };
  const MasterSlaveAFEstimatorConfigParams& c = config_;
  return {state_.slope, state_.offset,
          grown(state_.slopeVariance, c.slopeVarianceGrowth, c.slopeVarianceMin, c.slopeVarianceMax),
          grown(state_.offsetVariance, c.offsetVarianceGrowth, c.offsetVarianceMin, c.offsetVarianceMax)};
}

void MasterSlaveAFEstimator::update(const MasterSlaveAFEstimatorInputs& inputs) {
  Outputs& out = outputs_;
  if (!enabled_) {
    out.errors |= kDisabled;
    return;
  }
  ++out.updates;
  const Estimate predicted = predict(inputs.time);
  // NaN fails these comparisons and so counts as out of range.
  const bool masterFits = inputs.master >= config_.masterMin && inputs.master <= config_.masterMax;
  if (!masterFits || !(inputs.slave >= config_.slaveMin && inputs.slave <= config_.slaveMax)) {
    out.errors |= masterFits ? kSlaveOutOfRange : kMasterOutOfRange;
    return;
  }

  const float master = inputs.master - config_.masterReference, slave = inputs.slave - config_.slaveReference;
  // Enters the gains' denominators but not the stored variances, so it acts as measurement noise.
  // The master's share reaches the slave through the slope, hence the square.
  const double noise =
      config_.offsetProcessNoise + double{predicted.slope} * predicted.slope * config_.slopeProcessNoise;
  const double variance = predicted.offsetVariance + noise;
  const double slopeSpread = double{predicted.slopeVariance} * master;
  // With a predicted variance of 3 and a noise of 1 the gain is 0.75: a miss of 4 moves the offset
  // by 3, and the variance shrinks to 0.75 unless its minimum is higher.
  out.offsetGain = out.mode == kOffsetMode ? predicted.offsetVariance / variance : 0;
  out.slopeGain = out.mode == kSlopeMode ? slopeSpread / (slopeSpread * master + noise) : 0;
  out.innovation = slave - (predicted.offset + predicted.slope * master);
  out.innovationVariance = variance;
  out.normalisedInnovation = out.innovation * out.innovation / out.innovationVariance;

  if (out.normalisedInnovation <= config_.innovationGate) {
    state_ = predicted;
    if (out.mode == kOffsetMode) {
      state_.offset += out.offsetGain * out.innovation;
      state_.offsetVariance = std::max(state_.offsetVariance * (1 - out.offsetGain), config_.offsetVarianceMin);
    } else {
      state_.slope += out.slopeGain * out.innovation;
      state_.slopeVariance = std::max(state_.slopeVariance * (1 - out.slopeGain * master), config_.slopeVarianceMin);
    }
    largestMaster_ = std::max(largestMaster_, inputs.master);
    outliers_ = {};
    out.acceptedTime = inputs.time;
    out.status = kAccepted;
  } else {
    // Beyond the range that has been seen, a miss may be the slope's fault and says nothing about the offset.
    out.status = kRejected;
    if (inputs.master <= largestMaster_) outlierTake(inputs);
  }
  // Runs after the correction, so the mode in the outputs is for the next measurement while the
  // gains belong to this one.
  modeChoose();
  out.estimate = state_;
}

void MasterSlaveAFEstimator::outlierTake(const MasterSlaveAFEstimatorInputs& inputs) {
  if (!windowEnabled_) {
    outputs_.diagnostics |= kWindowDisabled;
    return;
  }
  // count keeps rising while the outliers disagree, so with n = 3 the fourth one replaces the
  // oldest, in slot 0.
  const std::uint32_t n = windowLength_, slot = outliers_.count++ % n;
  outliers_.master[slot] = inputs.master;
  outliers_.slave[slot] = inputs.slave;
  if (outliers_.count < n) {
    outputs_.diagnostics |= kWindowNotFull;
    return;
  }

  double sum = 0, squares = 0;
  for (std::uint32_t i = 0; i < n; ++i) {
    const double residual = outliers_.slave[i] - windowSlope_ * outliers_.master[i];
    sum += residual;
    squares += residual * residual;
  }
  const double mean = outliers_.meanResidual = sum / n;
  // Residuals 4, 5 and 6 give (77 - 150 + 75) / 2 = 1. Rounding can leave a small negative value,
  // hence the floor at 0.
  outliers_.residualVariance = std::max((squares - 2 * mean * sum + mean * mean * n) / (n - 1), 0.0);
  if (!(outliers_.residualVariance < config_.outlierVarianceThreshold)) return;

  state_.offset = outliers_.meanResidual;
  state_.offsetVariance =
      std::min(outliers_.residualVariance * config_.reinitVarianceFactor, config_.reinitVarianceCap);
  outliers_ = {};
  outputs_.acceptedTime = inputs.time;
  outputs_.status = kReinitialised;
}

void MasterSlaveAFEstimator::modeChoose() {
  constexpr std::uint32_t kAutomatic = 0, kOffsetOnly = 1;
  eMode& mode = outputs_.mode;
  if (config_.modeLock == kOffsetOnly) mode = kOffsetMode;
  if (config_.modeLock != kAutomatic) return;
  // The quantity being corrected yields once its variance is low enough; the other's grows in
  // predict meanwhile.
  if (mode == kOffsetMode && state_.offsetVariance < config_.offsetVarianceThreshold)
    mode = kSlopeMode;
  else if (mode == kSlopeMode && state_.slopeVariance < config_.slopeVarianceThreshold)
    mode = kOffsetMode;
}
