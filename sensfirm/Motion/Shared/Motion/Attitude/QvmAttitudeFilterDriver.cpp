// When the filter takes a sample, and how far it trusts it.

#include "sensfirm/Motion/Shared/Motion/Attitude/QvmAttitudeFilter.h"

#include <algorithm>
#include <cmath>

using namespace QvmVector3;

namespace {

// Maps a sign of disturbance to a standard deviation of the measured direction.
struct Gate {
  // Linear between two limits. For kMagnitude, 0.03 g off gives 0.09, an exact 1 g gives the floor
  // 0.07, and 0.06 g or more gives the upper limit 0.12.
  float operator()(float x) const { return std::min(std::max(slope * x + offset, lower), upper); }

  float lower;
  // strongVariance() treats reaching this limit as a refusal; for the weak gates it is only a cap.
  float upper;
  float slope;
  float offset;
};
// The strong gates reach their upper limits at a deviation of 0.1 g, at 0.06 g off 1 g and at
// about 0.26 rad/s. Changing a slope or offset moves these points too.
constexpr Gate kSpread{0.00893f, 0.10373f, 1.0533f, -0.0016f};
constexpr Gate kMagnitude{0.07f, 0.12f, 1, 0.06f};
constexpr Gate kRotation{0.01049f, 0.0225f, 0.1375f, -0.0135f};
// Is kMagnitude times the square root of 2, which doubles the variance.
constexpr Gate kWeakMagnitude{0.098995f, 0.1697f, 1.4142f, 0.08485f};
constexpr Gate kWeakRotation{0, 5, 1, -2.8303f};

float offUnit(QvmVector3f acceleration) { return std::fabs(norm(acceleration) - 1); }

}  // namespace

QvmVector3f QvmAttitudeFilter::userAcceleration() const {
  return tracker_.accelerations().empty() ? zero() : tracker_.accelerations().newest() - down();
}

float QvmAttitudeFilter::intervalUntil(std::uint64_t time) const {
  // The comparison comes before the unsigned subtraction, so a repeated or older time gives 0
  // instead of a huge interval.
  return isReady() && tracker_.lastTime() < time ? QvmSeconds(time - tracker_.lastTime()) : 0;
}

void QvmAttitudeFilter::feedGyro(QvmVector3f rate, std::uint64_t time) {
  constexpr float kRandomWalk = 8e-9f;  // rad²/s
  const float dt = intervalUntil(time);
  if (dt <= 0) return;
  // The mean of the two rates is integrated over the interval: 1.0 and 1.2 rad/s with a bias of
  // 0.1 over 0.01 s give 0.01 rad. Random walk grows with time, but a bias error holds for the
  // whole interval, so its variance grows with the square.
  propagate(((tracker_.previousRate() + rate) / 2 - tracker_.bias()) * dt,
            all(dt * kRandomWalk) + tracker_.biasVariance() * (dt * dt));
}

// While the device is calm, a sample from the middle of the window is a strong measurement. When it hasn't been calm
// for a while, the slow average serves as a weak one.
bool QvmAttitudeFilter::correctWithAccel() {
  constexpr std::size_t kMiddleSample = 7;
  constexpr float kQuiescentVariance = 0.1f;
  if (!initialized_) {
    initialize();
    return false;
  }
  // Fed on each call after initialisation, corrected or not, so that it stays comparable with the
  // tracker's slow average.
  averages_.down.feed(down());
  const bool hasNewPair = takeDirectionPair();
  const std::optional<float> strong = strongVariance();
  averages_.strongShare.feed(strong ? 1 : 0);
  if (!strong && !tracker_.isQuiescent()) return hasNewPair && tryWeakUpdate();

  // A strong variance implies a full window, but quiescence alone does not.
  if (!tracker_.accelerations().full()) return false;
  const QvmVector3f sample = tracker_.accelerations().at(kMiddleSample);
  if (norm(sample) == 0) return false;  // in free fall
  // Past the test above, strong is set whenever the tracker isn't quiescent, so the dereference
  // holds. The quiescent variance is far larger than a strong one, which lies between 0.0049 and
  // 0.0144.
  vectorUpdate(normalized(sample), down(), kWithMinimum, tracker_.isQuiescent() ? kQuiescentVariance : *strong);
  return true;
}

bool QvmAttitudeFilter::takeDirectionPair() {
  constexpr std::uint32_t kDecimation = 4;
  // The second operand counts, so samples without a last time are not counted. One pair in four
  // samples means that 32 samples at least are needed to fill the eight places.
  if (!tracker_.lastTime() || ++averages_.samples < kDecimation) return false;
  averages_.samples = 0;
  if (norm(tracker_.slowAcceleration()) == 0 || norm(averages_.down.state()) == 0) return false;
  const QvmVector3f measured = normalized(tracker_.slowAcceleration());
  // The distance between two unit vectors, which for small angles is the angle in radians.
  averages_.disagreement.push(norm(normalized(averages_.down.state()) - measured));
  // The first pair has no predecessor and counts as no change.
  averages_.change.push(norm(measured - averages_.previousDirection.value_or(measured)));
  averages_.previousDirection = measured;
  return true;
}

std::optional<float> QvmAttitudeFilter::strongVariance() const {
  constexpr float kLargestRateVariance = 0.09f;
  const auto& window = tracker_.accelerations();
  const auto& rates = tracker_.rateMagnitudes();
  const bool quiescent = tracker_.isQuiescent();
  // A quiescent tracker needs no full window of rates, because rotation is then taken as 0.
  if (!window.full() || !(quiescent || rates.full())) return std::nullopt;

  const float spread = kSpread(std::sqrt(QvmRingBuffer3::peakVariance(window)));
  const float magnitude = kMagnitude(offUnit(QvmRingBuffer3::mean(window)));
  const float rotation = kRotation(quiescent ? 0 : rates.mean());
  const bool isSteady = quiescent || rates.variance() < kLargestRateVariance;
  if (!(spread < kSpread.upper && magnitude < kMagnitude.upper && rotation < kRotation.upper && isSteady))
    return std::nullopt;
  // The worst sign decides; they are not added. A spread of 0.05 g, 0.02 g off 1 g and no rotation
  // give 0.051, 0.08 and 0.0105, hence 0.0064.
  return QvmSquare(std::max({spread, magnitude, rotation}));
}

bool QvmAttitudeFilter::tryWeakUpdate() {
  constexpr float kLargestChangeVariance = 0.00010966227f;       // (0.6°)²
  constexpr float kLargestDisagreementVariance = 0.0012184697f;  // (2°)²
  const Averages& a = averages_;
  if (!tracker_.rateMagnitudes().full() || !a.disagreement.full()) return false;
  // A steady disagreement is the very error to be corrected, so only its scatter counts against
  // the update, not its mean.
  const bool isRegular = a.change.mean() < kQvmRadiansPerDegree && a.change.variance() < kLargestChangeVariance &&
                         a.disagreement.variance() < kLargestDisagreementVariance;
  if (a.strongShare.state() >= 0.1f || !isRegular) return false;

  const QvmVector3f slow = tracker_.slowAcceleration();
  const float deviation = std::max(kWeakMagnitude(offUnit(slow)), kWeakRotation(tracker_.rateMagnitudes().mean()));
  // Neither average can be zero here, since the caller asks only after takeDirectionPair() has
  // accepted both. Comparing two averages with the same lag keeps the motion itself from looking
  // like an error.
  vectorUpdate(normalized(slow), normalized(a.down.state()), kAsEstimated, QvmSquare(deviation));
  return true;
}
