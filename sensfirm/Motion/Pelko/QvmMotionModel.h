#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "sensfirm/Motion/Pelko/QvmMotionFeatureExtractor.h"
#include "sensfirm/Motion/Shared/QvmActivityRecords.h"

// The classifier's constants: a projection of the features onto eight discriminant coordinates, and a Gaussian in those
// for each class. QvmMotionModel.cpp is written by tools/fit-motion-model.cpp, which fits them to simulated motion.
// They are stand-ins for a model that is trained on people.
struct QvmMotionModel {
  static constexpr std::size_t kCoordinates = 8;
  static constexpr std::array<std::uint32_t, 9> kCodes{
      QvmActivity::kCyclingOnLeg,   QvmActivity::kCyclingOnFrame,    QvmActivity::kCyclingOnTorso,
      QvmActivity::kTypeDrivingArm, QvmActivity::kTypeDrivingStowed, QvmActivity::kRunning,
      QvmActivity::kWalking,        QvmActivity::kWalkingSlowly,     QvmActivity::kTypeSemiStationary};
  static constexpr std::size_t kClasses = kCodes.size();

  struct Class {
    float mean[kCoordinates];
    float inverseCovariance[kCoordinates][kCoordinates];
    float scale;  // the likelihood at the mean
    float prior;
  };

  float projection[kCoordinates][QvmMotionFeatureExtractor::kFeatures];
  Class classes[kClasses];
};

extern const QvmMotionModel kQvmMotionModel;
