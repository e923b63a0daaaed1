/*
 * Corrects a fixed-point field in two optional steps, first for the charger's current and then by
 * a matrix, and lets the host read and set their parameters by key. setProperty changes the
 * members that apply uses for its next sample, unless the lock is on.
 */
#include "sensfirm/Vnx/compass/HostCompensation.h"

#include "sensfirm/Vnx/compass/CompassProperty.h"

namespace {

enum Property : std::uint32_t { kUseMatrix = 219, kUseCharger = 220, kMatrix = 221, kCharger = 222, kLock = 223 };
constexpr std::uint32_t kHeader = 4;  // of the blocks that are set

}  // namespace

AxisVector HostCompensation::apply(AxisVector field, float chargerCurrent) const {
  if (usesCharger_) {
    const std::int32_t current = Vnx_float_to_fixed(chargerCurrent);
    // The first column of the matrix is charger_, so the product is charger_ times the current: 2
    // per unit at a current of 3 takes 6 off that axis.
    field = field - multiply({charger_.x, 0, 0, charger_.y, 0, 0, charger_.z, 0, 0}, {current, 0, 0});
  }
  return usesMatrix_ ? multiply(matrix_, field) : field;
}

VnxStatus HostCompensation::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void*) {
  switch (key) {
    case kUseMatrix:
      return answerCompass(out, length, usesMatrix_, source_, __LINE__);
    case kUseCharger:
      return answerCompass(out, length, usesCharger_, source_, __LINE__);
    case kMatrix:
      return answerCompass(out, length, matrix_, source_, __LINE__);
    case kCharger:
      return answerCompass(out, length, charger_, source_, __LINE__);
    case kLock:
      return answerCompass(out, length, isLocked_, source_, __LINE__);
    default:
      return VNX_ST_UNSUPPORTED;
  }
}

VnxStatus HostCompensation::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void*) {
  const auto set = [&](auto* value, std::uint32_t offset = 0) {
    return readCompass(data, length, value, offset, source_, __LINE__) ? VNX_ST_OK : VNX_ST_BAD_ARGUMENT;
  };
  // Handled before the lock is looked at, so that a locked instance can be unlocked.
  if (key == kLock) return set(&isLocked_);
  // Relies on the four keys from 219 to 222 being consecutive.
  if (key < kUseMatrix || key > kCharger) return VNX_ST_UNSUPPORTED;
  if (isLocked_) return VNX_ST_BUSY;

  if (key == kMatrix) return set(&matrix_, kHeader);
  if (key == kCharger) return set(&charger_, kHeader);
  if (const VnxStatus status = set(key == kUseMatrix ? &usesMatrix_ : &usesCharger_)) return status;
  // Switching off also forgets the matrix, so switching on again has no effect until a new one is
  // set.
  if (!usesMatrix_ && key == kUseMatrix) matrix_ = kIdentityMatrix;
  if (!usesCharger_ && key == kUseCharger) charger_ = {};
  return VNX_ST_OK;
}
