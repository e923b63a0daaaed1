#pragma once

#include <cstdint>

#include "camfirm/drivers/LensCtrlDrv/LensCtrlState.h"

// What the lens drivers conclude from the camera project in a module's memory.
namespace Lens {

inline constexpr std::uint32_t kFirstWideProject = 13;

// These actuators are driven one way only, so their lens rests at the middle of the drive's range.
constexpr bool HasUnipolarDrive(std::uint32_t project) { return IsOneOf(project, 14, 26); }

constexpr bool IsWideProject(std::uint32_t project) {
  return IsOneOf(project, kFirstWideProject, 23, 25, 35, 44, 49, 57, 88);
}
constexpr bool IsTeleProject(std::uint32_t project) {
  return HasUnipolarDrive(project) || IsOneOf(project, 24, 36, 54, 60, 63);
}
constexpr bool RecalibratesWithShift(std::uint32_t project) {
  return (IsWideProject(project) || IsTeleProject(project)) && project != kFirstWideProject &&
         !HasUnipolarDrive(project);
}

}  // namespace Lens
