/*
 * Classifies a feature vector by Bayes' rule. classify() projects the features, computes a
 * Gaussian likelihood for each class, multiplies it by the prior carried over from the last call,
 * and lets decide() choose a code or none. Codes, model classes, priors and likelihoods all share
 * one index. vehicleEvidence() reads the likelihoods that the last classify() left behind.
 */
#include "sensfirm/Motion/Pelko/QvmMotionClassifierPelko2.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

using Model = QvmMotionModel;

constexpr std::size_t indexOf(std::uint32_t code) {
  // A code that is absent yields the size of kCodes, which the assertions below turn into a build
  // error.
  return std::ranges::find(Model::kCodes, code) - Model::kCodes.begin();
}

constexpr std::size_t kSemiStationary = indexOf(QvmActivity::kTypeSemiStationary);
constexpr std::size_t kDrivingArm = indexOf(QvmActivity::kTypeDrivingArm);
constexpr std::size_t kDrivingStowed = indexOf(QvmActivity::kTypeDrivingStowed);
static_assert(kSemiStationary < Model::kClasses, "No motion features exist for kTypeSemiStationary.");
static_assert(kDrivingArm < Model::kClasses, "No motion features exist for kTypeDrivingArm.");
static_assert(kDrivingStowed < Model::kClasses, "No motion features exist for indexOfDrivingStowed.");

}  // namespace

// Only a reference is kept, so the model must outlive the classifier.
QvmMotionClassifierPelko2::QvmMotionClassifierPelko2(const Model& model) : model_(model) { resetPrior(); }

void QvmMotionClassifierPelko2::resetPrior() {
  for (std::size_t j = 0; j < Model::kClasses; ++j) prior_[j] = model_.classes[j].prior;
}

void QvmMotionClassifierPelko2::blendPrior(float kept) {
  for (std::size_t j = 0; j < Model::kClasses; ++j) prior_[j] = kept * prior_[j] + (1 - kept) * model_.classes[j].prior;
}

void QvmMotionClassifierPelko2::computeLikelihoods(const QvmMotionFeatureExtractor::Features& features) {
  std::array<float, Model::kCoordinates> point{};
  for (std::size_t i = 0; i < point.size(); ++i)
    for (std::size_t k = 0; k < features.size(); ++k) point[i] += model_.projection[i][k] * features[k];

  for (std::size_t j = 0; j < Model::kClasses; ++j) {
    const Model::Class& each = model_.classes[j];
    float distance = 0;
    // This is the squared Mahalanobis distance from the class mean. A distance of 4 leaves
    // exp(-2), about 0.14, of the class's scale.
    for (std::size_t i = 0; i < point.size(); ++i)
      for (std::size_t k = 0; k < point.size(); ++k)
        distance += (point[i] - each.mean[i]) * each.inverseCovariance[i][k] * (point[k] - each.mean[k]);
    likelihoods_[j] = each.scale * std::exp(-distance / 2);
  }
}

std::uint32_t QvmMotionClassifierPelko2::classify(const QvmMotionFeatureExtractor::Features& features,
                                                  std::uint64_t now) {
  constexpr std::uint64_t kFadesAfter = 12'800 * kQvmMillisecond;
  constexpr std::uint64_t kFadeSeconds = 128;
  constexpr double kUnderflow = 1e-40;
  constexpr float kAllButCertain = 0.9999999f;
  computeLikelihoods(features);
  // Up to 12.8 s the prior is kept whole, then it fades towards the model's. A gap of 140.8 s
  // gives an exponent of -128 / 128, so about 37 % is kept.
  if (const std::uint64_t age = now - std::exchange(updateTime_, now); age > kFadesAfter)
    blendPrior(std::exp(-QvmSeconds((age - kFadesAfter) / kFadeSeconds)));

  Probabilities posterior;
  for (std::size_t j = 0; j < Model::kClasses; ++j) posterior[j] = prior_[j] * likelihoods_[j];
  const float sum = QvmSum(posterior);
  std::uint32_t code = QvmActivity::kUnknown;
  // Also false for NaN, so broken features end as kUnknown with a fresh prior instead of spoiling
  // the calls that follow.
  if (sum >= kUnderflow) {
    for (float& probability : posterior) probability /= sum;
    code = decide(posterior);
  }
  if (code == QvmActivity::kUnknown) {
    resetPrior();
    return code;
  }
  prior_ = posterior;
  blendPrior(kAllButCertain);  // or a class whose probability sank to 0 could never return
  return code;
}

// A class that shares the lead with a vehicle class wins if the two are probable together.
std::uint32_t QvmMotionClassifierPelko2::decide(const Probabilities& posterior) {
  using namespace QvmActivity;
  const auto leaderOf = [](const Probabilities& p) { return std::ranges::max_element(p) - p.begin(); };
  const std::size_t best = leaderOf(posterior);
  const std::uint32_t code = Model::kCodes[best];
  // The class at index 0 needs only more than a quarter, the others more than half.
  if (posterior[best] > (best == 0 ? 0.25f : 0.5f)) return code;

  Probabilities others = posterior;
  // Lies below any probability, so the search finds a different class.
  others[best] = -1;
  const std::size_t second = leaderOf(others);
  const bool areKin = isInVehicle(Model::kCodes[second]) && (isInVehicle(code) || isOnFoot(code));
  // A vehicle code at 0.45 with another at 0.35 wins, since 0.80 exceeds 0.75. With an on-foot
  // class second it would be kUnknown.
  return areKin && posterior[best] + posterior[second] > 0.75f ? code : kUnknown;
}

// These are likelihoods rather than posteriors, so earlier windows and the prior have no say in
// them.
QvmVehicleEvidence QvmMotionClassifierPelko2::vehicleEvidence() const {
  return {likelihoods_[kSemiStationary], likelihoods_[kDrivingArm], likelihoods_[kDrivingStowed]};
}
