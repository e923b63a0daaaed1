/*
 * Takes from a field the share that the charger's current adds, either as the current times a
 * coefficient vector or as a fixed vector from a table of current steps. The host has to write the
 * version first: setCurrent() files a current under the version then in force and refuses it while
 * compensation is off.
 */
#include "sensfirm/Vnx/compass/ChargerCompensation.h"

#include "sensfirm/Vnx/compass/CompassProperty.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

enum Property : std::uint32_t { kVersion = 212, kCurrent = 213, kCoefficients = 214 };
// When written, the coefficients follow four bytes that are skipped; when read back, they come
// without them.
constexpr std::uint32_t kCoefficientsOffset = 4;

struct Bin {
  std::uint32_t highestCurrent;
  FieldVector field;
};
// Bounds are inclusive and must ascend, since apply() takes the first bin that fits: 300 to 519
// gives the second one. A current above 5000 fits none and leaves the field as it is.
constexpr Bin kBins[] = {
    {299, {}},
    {519, {0.8f, 0.3f, 1.4f}},
    {749, {1.3f, 0.4f, 2.1f}},
    {999, {1.6f, 0.6f, 2.7f}},
    {5000, {1.8f, 0.6f, 3.0f}},
};

}  // namespace

void ChargerCompensation::apply(FieldVector& field) const {
  if (version_ == kLinear) return field.add(-current(), coefficients_);
  if (version_ != kTable || !hasTable_) return;
  for (const Bin& bin : kBins)
    if (tableCurrent_ <= bin.highestCurrent) return field.add(-1, bin.field);
}

VnxStatus ChargerCompensation::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void*) {
  if (key == kCoefficients) return answerCompass(out, length, coefficients_.toFixed(), source_, __LINE__);
  if (key != kCurrent) return VNX_ST_UNSUPPORTED;
  if (version_ == kLinear) return answerCompass(out, length, current_, source_, __LINE__);
  if (version_ == kTable && hasTable_) return answerCompass(out, length, tableCurrent_, source_, __LINE__);
  return VNX_ST_UNSUPPORTED;
}

VnxStatus ChargerCompensation::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void*) {
  switch (key) {
    case kVersion:
      // The value isn't checked against the known versions; another number acts as off.
      if (!Vnx_read(data, length, &version_)) return VNX_ST_BAD_ARGUMENT;
      Vnx_log(1, source_, __LINE__, "Enable Charger Compensation - Version %u", version_);
      return VNX_ST_OK;
    case kCurrent:
      return setCurrent(data, length);
    case kCoefficients: {
      AxisVector fixed;
      if (!readCompass(data, length, &fixed, kCoefficientsOffset, source_, __LINE__)) return VNX_ST_BAD_ARGUMENT;
      coefficients_ = FieldVector::from(fixed, kFixedUnit);
      return VNX_ST_OK;
    }
    default:
      return VNX_ST_UNSUPPORTED;
  }
}

VnxStatus ChargerCompensation::setCurrent(const void* data, std::uint32_t length) {
  // Generic because the two currents differ in width: 64 bits for the linear version, 32 for the
  // table.
  const auto set = [&](auto* value) {
    return readCompass(data, length, value, 0, source_, __LINE__) ? VNX_ST_OK : VNX_ST_BAD_ARGUMENT;
  };
  if (version_ == kLinear) return set(&current_);
  return version_ == kTable && hasTable_ ? set(&tableCurrent_) : VNX_ST_UNSUPPORTED;
}
