/*
 * Adds a correction to each axis of the stabiliser's target while the input state is degraded,
 * working from motion samples. A sample passes from inputTake to statisticsUpdate, which feeds
 * delayed sums of the rates and their squares and, at intervals, a ring of window means. The
 * change from the normal to a degraded state makes periodStart freeze a bias from these
 * statistics, and later samples go through correction, which measures motion against it. Nothing
 * runs until the parameters are valid, and a state outside the known three clears the estimate but
 * keeps the configuration.
 */
#include "camfirm/drivers/LensCtrlDrv/DegradedOISMode.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"

// Divides the coefficients by a[0], so that update() needs no division, and zeroes those above the
// order. A rejected set leaves the old coefficients in place but unused.
bool DegradedOISModeIIRFilter::setParams(const DegradedOISModeIIRFilterConfigParams* params) {
  constexpr float kSmallestDivisor = 1e-12f;
  configured_ = (params->order == 1 || params->order == 2) && std::fabs(params->a[0]) >= kSmallestDivisor;
  if (!configured_) errors |= DEGRADED_OIS_BAD_FILTER;
  for (std::uint32_t k = 0; configured_ && k < std::size(a_); ++k) {
    b_[k] = k <= params->order ? params->b[k] / params->a[0] : 0;
    a_[k] = k <= params->order ? params->a[k] / params->a[0] : 0;
  }
  return configured_;
}

void DegradedOISModeIIRFilter::inputShift(float x) { history_.x2 = std::exchange(history_.x1, x); }

float DegradedOISModeIIRFilter::update(float x) {
  if (!configured_) {
    errors |= DEGRADED_OIS_FILTER_UNCONFIGURED;
    return history_.y1;
  }
  const float y = b_[0] * x + b_[1] * history_.x1 + b_[2] * history_.x2 - a_[1] * history_.y1 - a_[2] * history_.y2;
  inputShift(x);
  history_.y2 = std::exchange(history_.y1, y);
  return y;
}

bool DegradedOISModeBuffer::configure(std::uint32_t length, std::uint32_t delay) {
  // The sum is taken in 64 bits so that huge values cannot wrap past the check.
  if (delay >= length || std::uint64_t{length} + delay >= kCapacity) {
    errors |= DEGRADED_OIS_BAD_BUFFER;
    return false;
  }
  // The write position and the sum fit only one layout, so samples survive only if both lengths
  // stay the same.
  if (length != length_ || delay != delay_) clear();
  length_ = length;
  delay_ = delay;
  return true;
}

void DegradedOISModeBuffer::clear() {
  std::ranges::fill(samples_, 0);
  write_ = fill_ = errors = 0;
  sum_ = 0;
}

void DegradedOISModeBuffer::exchange(float sample) {
  if (length_ == 0) {
    errors |= DEGRADED_OIS_BUFFER_UNCONFIGURED;
    return;
  }
  // Slot write_ + length_ was written delay_ calls ago: with 200 and 60, a write to slot 0 brings
  // in slot 200 and drops what slot 0 held 260 calls ago. The new sample is stored first because,
  // with no delay, it is itself the one that enters.
  const std::uint32_t size = length_ + delay_;
  const float leaving = std::exchange(samples_[write_], sample);  // 0 until the buffer is full.
  if (fill_ >= delay_) sum_ += samples_[(write_ + length_) % size] - leaving;
  fill_ = std::min(fill_ + 1, size);
  write_ = (write_ + 1) % size;
}

bool DegradedOISModeRing::configure(std::uint32_t length) {
  if (length == 0 || length > kCapacity) {
    errors |= DEGRADED_OIS_BAD_RING;
    return false;
  }
  if (std::exchange(length_, length) != length) clear();
  return true;
}

void DegradedOISModeRing::push(float value) {
  if (length_ == 0) {
    errors |= DEGRADED_OIS_RING_UNCONFIGURED;
    return;
  }
  samples_[write_] = value;
  count_ = std::min(count_ + 1, length_);
  write_ = (write_ + 1) % length_;
}

float DegradedOISModeRing::range() const {
  if (count_ == 0) return 0;
  const auto [low, high] = std::ranges::minmax(std::span(samples_, count_));
  return high - low;
}

DegradedOISMode::DegradedOISMode(const char* name, CObject* parent) : CObject(name, parent) {
  setParams(&params_);
  reset();
}

// Rejected parameters are stored all the same, but period_ keeps its old value.
void DegradedOISMode::setParams(const DegradedOISModeConfigParams* params) {
  params_ = *params;
  const std::uint32_t error = configure();
  errors_ |= error;
  valid_ = error == 0;
  if (valid_) period_ = 1.0f / params_.sampleRate;
}

// Returns the first error, or 0.
std::uint32_t DegradedOISMode::configure() {
  const DegradedOISModeConfigParams& p = params_;
  for (Axis& axis : axes_) {
    for (DegradedOISModeBuffer* buffer : {&axis.rates, &axis.squares})
      if (!buffer->configure(p.windowLength, p.windowDelay)) return DEGRADED_OIS_BAD_BUFFER;
    if (!axis.means.configure(p.ringLength)) return DEGRADED_OIS_BAD_RING;
    if (!axis.correctionFilter.setParams(&p.highPassFilter)) return DEGRADED_OIS_BAD_FILTER;
  }
  // Written as positive tests so that a NaN fails too. The rate must pass before setParams divides
  // by it.
  if (p.sampleRate > 0 && p.varianceThreshold > 0 && p.rangeThreshold > 0 && p.highVarianceThreshold > 0) return 0;
  return DEGRADED_OIS_BAD_THRESHOLD;
}

void DegradedOISMode::reset() {
  for (Axis& axis : axes_) {
    // Only the plain state is replaced, so buffers and filters keep their configuration.
    static_cast<AxisState&>(axis) = {};
    axis.rates.clear();
    axis.squares.clear();
    axis.means.clear();
    for (DegradedOISModeIIRFilter* filter : {&axis.correctionFilter, &axis.inputFilter}) {
      filter->clear();
      filter->errors = 0;
    }
    // Starting at twice the thresholds keeps either set of statistics from being trusted before
    // real ones replace it.
    axis.current.range = axis.best.range = 2 * params_.rangeThreshold;
    axis.best.variance = 2 * params_.varianceThreshold;
    axis.bestScore = std::sqrt(axis.best.variance) + axis.best.range;
  }
  elapsed_ = 0;
  previousState_ = evaluationCounter_ = errors_ = 0;
  biasValid_ = usesDrift_ = false;
  resetDone_ = true;
}

bool DegradedOISMode::isDriftOnly() const {
  return params_.mode == params_.kDriftOnly || params_.mode == params_.kTestRampDriftOnly;
}

void DegradedOISMode::inputTake(Axis& axis, float motion, float rampRate) {
  axis.previousInput = std::exchange(axis.input, motion);
  if (params_.mode != params_.kTestRamp && params_.mode != params_.kTestRampDriftOnly) return;
  axis.input = (params_.prefilterRampInputs ? axis.inputFilter.update(motion) : motion) + axis.ramp;
  // Grows after its use, so the first sample after a reset carries no ramp. At 107.97 per second
  // and 200 Hz it gains about 0.54 per sample.
  axis.ramp += period_ * rampRate;
}

// Returns false while no sample has reached the window.
bool DegradedOISMode::statisticsUpdate() {
  for (Axis& axis : axes_) {
    axis.rate = params_.inputsAreRates ? axis.input : (axis.input - axis.previousInput) * params_.sampleRate;
    axis.rates.exchange(axis.rate);
    axis.squares.exchange(axis.rate * axis.rate);
    // Sample variance from running sums: the rates 1, 2 and 3 give 3 * 4 + 14 - 2 * 6 * 2 = 2, and
    // 2 / 2 = 1.
    const auto count = static_cast<float>(axis.rates.summed());
    const float sum = axis.rates.sum();
    const float mean = axis.current.mean = Quotient(sum, count);
    // Rounding can take the difference of the large sums below 0.
    const float deviations = std::max(count * mean * mean + axis.squares.sum() - 2 * sum * mean, 0.0f);
    axis.current.variance = count > 1 ? deviations / (count - 1) : 0;
  }
  // Both axes take their samples in step, so the count of one stands for both.
  if (axes_[0].rates.summed() == 0) return false;
  if (++evaluationCounter_ >= params_.evaluationPeriod) {
    evaluationCounter_ = 0;
    for (Axis& axis : axes_) evaluate(axis);
  }
  return true;
}

// With the defaults a mean enters every 15 samples, so a full ring of ten shows slow wander across
// 135 samples. The lowest score since the reset marks the best statistics.
void DegradedOISMode::evaluate(Axis& axis) {
  axis.means.push(axis.current.mean);
  if (!axis.means.isFull()) return;
  axis.current.range = axis.means.range();
  if (!params_.useBestStatistics) return;
  const float score = std::sqrt(axis.current.variance) + 2 * axis.current.range;
  if (score >= axis.bestScore) return;
  axis.bestScore = score;
  axis.best = axis.current;
}

void DegradedOISMode::periodStart() {
  status_ = kStarted;
  elapsed_ = 0;
  biasValid_ = false;
  for (Axis& axis : axes_) {
    axis.reference = params_.inputsAreRates ? 0 : axis.input;
    axis.drift = axis.integral = 0;
    if (params_.highPass) axis.correctionFilter.clear();
  }
  if (!axes_[0].means.isFull() || !axes_[0].rates.isFull()) return;

  bool trusted = true;
  bool calm = true;
  for (Axis& axis : axes_) {
    // The best statistics win if their means spread no more than the current ones, or if the
    // current window is too agitated to be trusted.
    const bool takesBest = params_.useBestStatistics && (axis.best.range <= axis.current.range ||
                                                         axis.current.variance >= params_.varianceThreshold);
    const Statistics& chosen = takesBest ? axis.best : axis.current;
    axis.bias = chosen.mean;
    // One unfit axis rejects the bias for both.
    trusted &= chosen.variance < params_.varianceThreshold && chosen.range < params_.rangeThreshold;
    calm &= axis.current.variance < params_.highVarianceThreshold;
  }
  biasValid_ = trusted;
  if (!trusted) usesDrift_ = params_.driftFallback && calm;
}

// Computes one axis's correction for a sample within a degraded period, and sets the status.
float DegradedOISMode::correction(Axis& axis) {
  // Unlike the frozen bias, this mean keeps following the window, so a steady rate adds no more
  // drift once it fills the window.
  if (params_.driftFallback || isDriftOnly()) axis.drift += (axis.rate - axis.current.mean) * period_;
  if (isDriftOnly() || (!biasValid_ && params_.driftFallback)) {
    status_ = isDriftOnly() || usesDrift_ ? kDrift : kNoBias;
    return status_ == kDrift ? axis.drift : 0;
  }

  float moved = axis.input - axis.reference;
  if (biasValid_ && !params_.inputsAreRates) {
    // The bias is a rate, so its share of a position grows with time: 10 per second over half a
    // second takes off 5.
    if (params_.subtractBias) moved -= elapsed_ * axis.bias;
  } else if (biasValid_) {
    moved = params_.subtractBias ? axis.integral += (axis.input - axis.bias) * period_ : axis.input * elapsed_;
  }
  if (!params_.highPass) {
    status_ = biasValid_ ? kBiasCorrected : kNoBias;
    return moved;
  }
  status_ = biasValid_ ? kBiasCorrectedHighPassed : kHighPassed;
  // The default b coefficients sum to 0, so a constant offset dies away by a factor of 0.9906 per
  // sample, halving in about 73 samples.
  return axis.correctionFilter.update(moved);
}

void DegradedOISMode::update(const DegradedOISModeInputs* in, float* outX, float* outY) {
  if (!valid_) {
    status_ = kInvalidParams;
    errors_ |= DEGRADED_OIS_INVALID;
    return;
  }
  const bool normal = in->state == in->kStateNormal;
  if (!normal && in->state != in->kStateDegraded && in->state != in->kStateDegradedAlt) {
    // Runs once on entering such a state, not for each sample.
    if (!resetDone_) reset();
    status_ = kInactive;
    return;
  }

  const bool first = std::exchange(resetDone_, false);
  Axis& x = axes_[0];
  Axis& y = axes_[1];
  inputTake(x, in->motionX, params_.rampRate[0]);
  inputTake(y, in->motionY, params_.rampRate[1]);
  // The first sample after a reset has no predecessor, so a rate taken from its difference would
  // be false. Until the delayed window holds a sample, the outputs keep their last values.
  if (!first && statisticsUpdate()) {
    x.output = in->baseX;
    y.output = in->baseY;
    if (normal) {
      status_ = kNormal;
      for (Axis& axis : axes_)
        if (params_.highPass) axis.correctionFilter.inputShift(axis.input);
    } else if (previousState_ == in->kStateNormal) {
      periodStart();
    } else {
      // Time advances before the loop so that both axes use the same value.
      elapsed_ += period_;
      for (Axis& axis : axes_) axis.output += correction(axis);
    }
  }
  *outX = x.output;
  *outY = y.output;
  previousState_ = in->state;
}
