#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/drivers/NVMParser/CalRecords.h"

// What a distortion record says of its lens, whatever the record's layout. Lengths are mm on the sensor, and centres
// are offsets from the sensor's centre.
struct LensModel {
  // The distortion in percent: an even polynomial of the radius in mm, whose coefficients change with the focus. The
  // coefficient of radius^2k is base[k] plus dynamic[k] times the lens-to-image distance in mm.
  struct Polynomial {
    static constexpr std::size_t kTerms = 8;

    double At(double radius, double imageDistance) const;

    double base[kTerms] = {};
    double dynamic[kTerms] = {};
  };

  static bool Knows(std::uint32_t version);
  static LensModel Of(const sDistortionCalData& record);  // of a version that it knows

  double efl = 0;
  double radius = 0;  // up to which the lens was measured
  double opticalCentre[2] = {};
  double distortionCentre[2] = {};
  double pixelSizeUm = 0;
  // A point at the distance r from the centre belongs at r / (1 + forward / 100). The inverse finds it from there.
  Polynomial inverse = {};
  Polynomial forward = {};
};
