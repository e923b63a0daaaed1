#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "sensfirm/Motion/Pelko/QvmMotionModel.h"

// Likelihoods that speak for or against a vehicle.
struct QvmVehicleEvidence {
  float semiStationary = 0;
  float arm = 0;
  float stowed = 0;
};
inline constexpr std::array kQvmEvidenceKinds{&QvmVehicleEvidence::semiStationary, &QvmVehicleEvidence::arm,
                                              &QvmVehicleEvidence::stowed};
inline constexpr std::size_t kQvmEvidenceWindows = 24;

// A Bayesian classifier of activities. The posterior of one window is the prior of the next, so that a class has to be
// outweighed, not merely beaten, and it starts afresh whenever no class is probable enough.
class QvmMotionClassifierPelko2 {
 public:
  using Probabilities = std::array<float, QvmMotionModel::kClasses>;

  explicit QvmMotionClassifierPelko2(const QvmMotionModel& model);

  // The activity's code, or QvmActivity::kUnknown.
  std::uint32_t classify(const QvmMotionFeatureExtractor::Features& features, std::uint64_t now);
  static std::uint32_t decide(const Probabilities& posterior);
  void resetPrior();

  QvmVehicleEvidence vehicleEvidence() const;  // of the last classification

 private:
  void computeLikelihoods(const QvmMotionFeatureExtractor::Features& features);
  void blendPrior(float kept);

  const QvmMotionModel& model_;
  Probabilities likelihoods_{};
  Probabilities prior_;
  std::uint64_t updateTime_ = 0;
};
