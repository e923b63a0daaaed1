/*
 * Turns blocks of raw acceleration into the sample windows and spectra that the consumers work on.
 * update() filters each block down to half its rate, halves that again for window25, and, once
 * align() has run, also keeps a copy rotated so that gravity lies along y. dispatchSpectra() then
 * walks the list of consumers and gives each the windows it accepts. update() must come first, as
 * the other steps read what it has stored.
 */
#include "sensfirm/Motion/Pelko/QvmMotionFrontEnd.h"

#include <cmath>
#include <iterator>
#include <utility>

#include "sensfirm/Audio/dsp/vdsp.h"

namespace {

template <std::size_t kCount>
QvmMotionFrontEnd::Moments momentsOfNewest(const QvmRunningStats3<kQvmWindowSamples>& samples) {
  QvmRunningStats3<kCount> newest;
  // Runs from the oldest of the chosen samples to the newest. The decrement sits in the condition
  // because an unsigned `back` can never fall below 0.
  for (std::size_t back = kCount; back--;) newest.push(samples.newest(back));
  return {newest.mean(), newest.variance()};
}

QvmSpectrum spectrumOf(const QvmRingBuffer<float, kQvmWindowSamples>& samples, bool windowed) {
  constexpr float kScale = 0.03125f;
  std::array<float, kQvmWindowSamples> input{};
  for (std::size_t i = 0; i < samples.count(); ++i)
    input[i] = windowed ? samples.at(i) * QvmHamming(i, input.size() - 1) : samples.at(i);
  std::array<float, kQvmWindowSamples> pairs;
  dsp_rfft256(input.data(), pairs.data());
  QvmSpectrum spectrum{};
  // Bin 0 stays zero, which keeps gravity's constant share out of every sum over the spectrum.
  for (std::size_t k = 1; k < spectrum.size(); ++k)
    spectrum[k] = std::sqrt(QvmSquare(pairs[2 * k]) + QvmSquare(pairs[2 * k + 1])) * kScale;
  return spectrum;
}

}  // namespace

void QvmMotionFrontEnd::update(const Block& block) {
  for (const QvmAccelSample& sample : block) raw.samples.push(sample.acceleration);
  raw.time = window50.time = window25.time = block.back().time;
  readBlock();
  sampleCount_ = (sampleCount_ + kNewSamples) % kQvmWindowSamples;
  if (aligned_) rotateBlock();
  for (std::size_t i = window50.samples.count() - kNewSamples; i < window50.samples.count(); ++i) {
    // Indices count from the oldest sample held, so the halving stays in step between blocks only
    // while each adds an even number of samples.
    if (i % 2 == 0) window25.samples.push(window50.samples.at(i));
    norms.push(QvmVector3::norm(window50.samples.at(i)));
  }
}

void QvmMotionFrontEnd::readBlock() {
  // The block must already be in `raw`: the start is an unsigned difference that would wrap with
  // fewer samples.
  for (std::size_t i = raw.samples.count() - kBlockSamples; i < raw.samples.count(); i += 2)
    window50.samples.push(lowPassed(i));
}

// A half-band filter of 41 taps that ends at this raw sample. Every other tap is zero.
QvmVector3f QvmMotionFrontEnd::lowPassed(std::size_t index) const {
  // With the centre tap of 0.5, and each of these used twice, the taps add up to about 0.9995, so
  // gravity passes almost unchanged.
  constexpr float kOddTaps[] = {0.31654f,   -0.10088f,  0.05526f,    -0.034322f, 0.022012f,
                                -0.013983f, 0.0085521f, -0.0048923f, 0.0025077f, -0.0010509f};
  constexpr std::size_t kDelay = 20;
  // Without 40 older samples the filter cannot be filled, so the sample passes unfiltered and
  // without the delay of 20.
  if (index < 2 * kDelay) return raw.samples.at(index);
  const std::size_t centre = index - kDelay;
  QvmVector3f sum = raw.samples.at(centre) * 0.5f;
  for (std::size_t i = 0; i < std::size(kOddTaps); ++i)
    sum += (raw.samples.at(centre - (2 * i + 1)) + raw.samples.at(centre + (2 * i + 1))) * kOddTaps[i];
  return sum;
}

void QvmMotionFrontEnd::rotateBlock() {
  const float cosAlpha = std::cos(alpha_);
  const float sinAlpha = std::sin(alpha_);
  const float cosBeta = std::cos(beta_);
  const float sinBeta = std::sin(beta_);
  for (std::size_t back = kNewSamples; back--;) {
    const auto [x, y, z] = window50.samples.newest(back);
    // The first turn, about y, brings gravity's x and z together in w, and the second moves w onto
    // y. For gravity (0.6, 0, 0.8), w is 1 and the result is (0, 1, 0).
    const float w = x * sinAlpha + z * cosAlpha;
    rotated_.push({x * cosAlpha - z * sinAlpha, w * sinBeta + y * cosBeta, w * cosBeta - y * sinBeta});
  }
  recent_ = momentsOfNewest<kNewSamples>(rotated_);
}

void QvmMotionFrontEnd::align() {
  const QvmVector3f gravity = momentsOfNewest<kNewSamples>(window50.samples).mean;
  // The second angle needs the first, as it measures the length that the first turn leaves in w.
  // Both take effect at the next rotateBlock(), and until then recent_ still belongs to the old
  // angles.
  alpha_ = std::atan2(gravity.x, gravity.z);
  beta_ = std::atan2(gravity.x * std::sin(alpha_) + gravity.z * std::cos(alpha_), gravity.y);
  alignmentTilt_ = QvmVector3::tilt(gravity);
  // Only the first alignment clears the rotated samples. Later ones leave those made with earlier
  // angles in place.
  if (!std::exchange(aligned_, true)) rotated_.clear();
}

bool QvmMotionFrontEnd::liesAsAligned() const {
  // Gravity was turned onto y, so a mean on x or z shows that the device has tilted since. At a
  // length of 1, 0.005 is about 0.3 degrees.
  return std::fabs(recent_.mean.x) < 0.005f && std::fabs(recent_.mean.z) < 0.005f &&
         recent_.variance.y < kMovingVariance;
}

void QvmMotionFrontEnd::updateTiltStatistics() {
  for (std::size_t i = 0; i < window50.samples.count(); ++i) tilts.push(QvmVector3::tilt(window50.samples.at(i)));
  // Each call closes 0.5 % of the gap: from 10 towards a mean of 30 it moves to 10.1, and half the
  // gap takes about 138 calls.
  slowTilt = 0.995f * slowTilt + 0.005f * tilts.mean();
}

void QvmMotionFrontEnd::dispatchSpectra(QvmSpectrumConsumer* consumers) const {
  for (const QvmSampleWindow* window : {&window25, &window50, &raw})
    for (const bool windowed : {true, false}) offerSpectra(*window, windowed, consumers);
}

void QvmMotionFrontEnd::offerSpectra(const QvmSampleWindow& window, bool windowed,
                                     QvmSpectrumConsumer* consumers) const {
  QvmSpectra spectra{};
  bool computed = false;
  for (QvmSpectrumConsumer* consumer = consumers; consumer; consumer = consumer->nextConsumer) {
    if (!consumer->accepts(window.rate) || consumer->wantsWindowed(window.rate) != windowed) continue;
    // The transforms run at the first consumer that wants them and are shared by the rest, so a
    // window nobody accepts costs none. The spectra live only for this call, so a consumer has to
    // copy what it keeps.
    if (!std::exchange(computed, true))
      for (std::size_t axis = 0; axis < 3; ++axis) {
        spectra.axes[axis] = spectrumOf(window.samples.axes[axis].values(), windowed);
        for (std::size_t k = 0; k < spectra.summed.size(); ++k) spectra.summed[k] += spectra.axes[axis][k];
      }
    consumer->consume(window, spectra);
  }
}
