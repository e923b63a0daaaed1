#pragma once

#include <cstdint>

// How one camera stands to another. Factories measure that in one of three coordinate models; the firmware uses
// model 3.
namespace Nvm {

struct Coordinate3D {
  double x, y, z;
};

enum CoordinateModel : std::uint8_t { kModelMirroredX = 1, kModelMirroredZ = 2, kModelNative = 3 };
constexpr bool IsCoordinateModel(std::uint8_t model) { return model >= kModelMirroredX && model <= kModelNative; }

// Converts a pose with angles in degrees into model 3, which it returns. An unknown model changes nothing.
std::uint8_t CoordinateConvertByModel(std::uint8_t model, Coordinate3D& translation, Coordinate3D& rotation);

// The matrix Rz * Ry * Rx of three angles in radians. Sines and cosines have single precision.
void Euler2Rot(const Coordinate3D& angles, double (*matrix)[3]);

}  // namespace Nvm
