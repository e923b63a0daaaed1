#pragma once

#include <cstddef>
#include <optional>

#include "sensfirm/Motion/Shared/Math/QvmRingBuffer.h"
#include "sensfirm/Motion/Shared/Motion/Compass/QvmCompassCalibrationRecord.h"

// An undisturbed field keeps its strength, so the samples of a compass that is turned about lie on a sphere. Its centre
// is the device's own field, the hard-iron offset. All in µT.
namespace QvmSphereFit {

using Samples = QvmRingBuffer<QvmVector3f, 256>;

struct Sphere {
  QvmVector3f centre;
  float radius;
};

// The sum of the samples' squared distances from the surface.
float radiusError(const Samples& samples, const Sphere& sphere);

// An algebraic fit, refined by the Gauss-Newton method. Needs four samples; nothing when they admit no sphere.
std::optional<Sphere> fit(const Samples& samples);

// The mean distance of the newest calibrated samples from the unit sphere.
float normalisedResidual(const Samples& samples, const QvmAffine3x4f& matrix, std::size_t newest = Samples::kCapacity);

// Fills in how well the samples fit the record's matrix and how much of the sphere they cover, from its matrix and
// gravity.
void measure(const Samples& samples, QvmCompassCalibrationRecord& record);

}  // namespace QvmSphereFit
