/*
 * Adds a vector to the field, scaled by a value from the host, and answers and takes both through
 * properties. setVectors chooses the mode and the vectors, and the value can be read or set when
 * that mode isn't kOff.
 */
#include "sensfirm/Vnx/compass/PolarCompensation.h"

#include "sensfirm/Vnx/compass/CompassProperty.h"

namespace {

enum Property : std::uint32_t { kVectors = 217, kValue = 218 };

struct Vectors {
  std::uint8_t mode;
  std::uint8_t unused[3];
  AxisVector negative;
};
static_assert(sizeof(Vectors) == 16);

struct TwoVectors {
  Vectors first;
  AxisVector positive;
};
static_assert(sizeof(TwoVectors) == 28);

}  // namespace

void PolarCompensation::apply(FieldVector& field) const {
  // A value of -0.5 adds -0.5 times negative_, so that vector too is given per positive unit.
  if (mode_ < kOff) field.add(value(), value_ < 0 ? negative_ : positive_);
}

VnxStatus PolarCompensation::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void*) {
  if (key == kVectors)
    return answerCompass(out, length, std::array{negative_.toFixed(), positive_.toFixed()}, source_, __LINE__);
  if (key != kValue || mode_ >= kOff) return VNX_ST_UNSUPPORTED;
  return answerCompass(out, length, value_, source_, __LINE__);
}

VnxStatus PolarCompensation::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void*) {
  if (key == kVectors) return setVectors(data, length);
  if (key != kValue || mode_ >= kOff) return VNX_ST_UNSUPPORTED;
  return readCompass(data, length, &value_, 0, source_, __LINE__) ? VNX_ST_OK : VNX_ST_BAD_ARGUMENT;
}

VnxStatus PolarCompensation::setVectors(const void* data, std::uint32_t length) {
  TwoVectors given;
  if (!readCompass(data, length, &given.first, 0, source_, __LINE__)) return VNX_ST_BAD_ARGUMENT;
  // With one vector, both signs use it.
  given.positive = given.first.negative;
  // Two vectors need exactly 28 bytes; for another length, 0 is passed on so that the read fails.
  if (given.first.mode == kTwoVectors &&
      !readCompass(data, length == sizeof given ? length : 0, &given, 0, source_, __LINE__))
    return VNX_ST_BAD_ARGUMENT;
  // Stored after both reads, so refused data leaves the old setting whole. A mode above 2 also
  // counts as off.
  mode_ = given.first.mode;
  negative_ = FieldVector::from(given.first.negative, kFixedUnit);
  positive_ = FieldVector::from(given.positive, kFixedUnit);
  return VNX_ST_OK;
}
