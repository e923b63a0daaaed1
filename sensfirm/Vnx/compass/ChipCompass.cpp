/*
 * Does for the chip drivers what doesn't depend on one chip: logged register access, correction of
 * the measured field and its publication. A driver calls readCrossAxis() while starting, then for
 * a sample compensate() and publishField(); from there Compass::processSample() calibrates the
 * field and comes back through adjustSample() for the host's own compensation. control_ mirrors
 * the control register, so drivers can change single bits without reading it first, as long as
 * they write it through writeControl().
 */
#include "sensfirm/Vnx/compass/ChipCompass.h"

#include "sensfirm/Vnx/compass/CompassProperty.h"

namespace {

enum Property : std::uint32_t { kHasCompensation = 211, kIsCoarse = 216, kOffsets = 26 };

// Goes with each sample while the host wants to see how it came about.
struct [[gnu::packed]] Diagnostics {
  std::uint32_t kind;
  std::uint32_t length;
  FieldVector measured;
  std::uint32_t chargerVersion;
  float chargerCurrent;
  FieldVector charger;
  std::uint32_t polarMode;
  float polarValue;
  FieldVector negative;
  FieldVector positive;
  std::uint32_t softIronMode;
  std::array<FieldVector, 3> crossAxis;
  FieldVector hardIron;
  std::uint8_t remap[9];
  std::uint8_t offsets[12];
  std::uint8_t softIron[36];
};
// The numbers take 124 bytes and the three byte arrays 57. Without packing, three bytes of padding
// would follow.
static_assert(sizeof(Diagnostics) == 181);

// The inverse of a matrix with ones on its diagonal and these elements beside them, row by row.
std::array<FieldVector, 3> invertCrossAxis(const std::array<float, 6>& k) {
  // The matrix is {1, k0, k1}, {k2, 1, k3}, {k4, k5, 1}. With elements from readCrossAxis(), at
  // most 0.064 in size, the determinant stays near 1, so the division can't fail. If k0 is 0.05
  // and the rest 0, the first row becomes {1, -0.05, 0}.
  const float determinant = 1 - k[3] * k[5] - k[0] * k[2] + k[0] * k[3] * k[4] + k[1] * k[2] * k[5] - k[1] * k[4];
  const float scale = 1 / determinant;
  return {{
      {scale * (1 - k[3] * k[5]), scale * (k[1] * k[5] - k[0]), scale * (k[0] * k[3] - k[1])},
      {scale * (k[3] * k[4] - k[2]), scale * (1 - k[1] * k[4]), scale * (k[1] * k[2] - k[3])},
      {scale * (k[2] * k[5] - k[4]), scale * (k[0] * k[4] - k[5]), scale * (1 - k[0] * k[2])},
  }};
}

}  // namespace

ChipCompass::ChipCompass(const Chip& chip) : chip_(chip), charger_(chip.hasChargerTable) {
  // As extensions they get their property calls through VnxService. The object holds them itself,
  // so the pointers last as long as it does.
  for (Compensation* compensation : std::initializer_list<Compensation*>{&charger_, &polar_, &host_})
    addCompensation(compensation);
}

void ChipCompass::addCompensation(Compensation* compensation) {
  compensation->logAs(chip_.source);
  addExtension(compensation);
}

// The compensations' keys are served even while a test locks the sensor's other properties.
VnxStatus ChipCompass::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  constexpr std::uint32_t kFirstCompensationKey = 212, kLastCompensationKey = 226;
  if (key >= kFirstCompensationKey && key <= kLastCompensationKey) {
    const VnxStatus status = VnxService::setProperty(key, data, length, extra);
    // Key 215, the hard iron, lies in the range but belongs to Compass. What no extension takes
    // goes on there, where the lock is checked.
    if (status != VNX_ST_UNSUPPORTED) return status;
  }
  return Compass::setProperty(key, data, length, extra);
}

VnxStatus ChipCompass::finishProbe(VnxStatus status, bool isKnown, std::uint8_t identity) {
  // The identity means something only after a successful read, so a bus failure is reported as
  // itself and not as an unknown device.
  if (status == VNX_ST_OK && !isKnown) {
    Vnx_log(3, chip_.source, __LINE__, "%s::probe -- Unknown device ID 0x%x", chip_.part, identity);
    return VNX_ST_NO_DEVICE;
  }
  if (status != VNX_ST_OK) Vnx_log_failure(chip_.source, __LINE__, status);
  Vnx_log(3, chip_.source, __LINE__, "%s device %sfound.", chip_.part, status == VNX_ST_OK ? "" : "NOT ");
  return status;
}

VnxStatus ChipCompass::readCrossAxis() {
  constexpr float kUnit = 0.0005f;
  std::array<std::int8_t, 6> bytes;
  if (const VnxStatus status = readRegister(chip_.crossAxisRegister, bytes.data(), bytes.size())) {
    Vnx_log_failure(chip_.source, __LINE__, status);
    return status;
  }
  std::array<float, 6> elements;
  // Signed bytes in steps of 0.0005: 20 is 0.01 and the extreme, -128, is -0.064.
  for (std::size_t i = 0; i < bytes.size(); ++i) elements[i] = static_cast<float>(bytes[i]) * kUnit;
  crossAxis_ = invertCrossAxis(elements);
  return VNX_ST_OK;
}

void ChipCompass::nameChip(std::uint8_t identity) {
  setSupportedIntervals(chip_.rates);
  remap.init(1);
  setNames(identity, "ALPS", chip_.part, "0");
}

// Takes the caller's line so that the log entry points to the access that failed.
VnxStatus ChipCompass::read(std::uint8_t address, std::uint8_t* value, int line) {
  const VnxStatus status = readRegister8(address, value);
  if (status != VNX_ST_OK) Vnx_log_failure(chip_.source, line, status);
  return status;
}

VnxStatus ChipCompass::write(std::uint8_t address, std::uint8_t value, int line) {
  const VnxStatus status = writeRegister8(address, value);
  if (status != VNX_ST_OK) Vnx_log_failure(chip_.source, line, status);
  return status;
}

VnxStatus ChipCompass::writeControl(std::uint8_t value, int line) {
  const VnxStatus status = write(chip_.controlRegister, value, line);
  // A failed write leaves the mirror as it was, so the next change still starts from the last
  // value that arrived.
  if (status == VNX_ST_OK) control_ = value;
  return status;
}

void ChipCompass::compensate(FieldVector& field) const {
  charger_.apply(field);
  polar_.apply(field);
  // The host's soft-iron matrix takes the place of the chip's cross-axis correction; Compass
  // applies it later.
  if (hasSoftIron()) return;
  // The three products are built before the assignment, so each one sees the old field.
  field = {crossAxis_[0].dot(field), crossAxis_[1].dot(field), crossAxis_[2].dot(field)};
}

void ChipCompass::publishField(std::uint64_t time, std::uint32_t temperature, const FieldVector& measured,
                               const AxisVector& values) {
  if (!auxiliary()) return processSample(time, temperature, values);
  Diagnostics diagnostics{.kind = 2,
                          .length = sizeof diagnostics,
                          .measured = measured,
                          .chargerVersion = charger_.version(),
                          .chargerCurrent = charger_.current(),
                          .charger = charger_.coefficients(),
                          .polarMode = polar_.mode(),
                          .polarValue = polar_.value(),
                          .negative = polar_.negative(),
                          .positive = polar_.positive(),
                          .softIronMode = softIronMode(),
                          .crossAxis = crossAxis_,
                          .hardIron = FieldVector::from(hardIron(), kFixedUnit),
                          .remap = {},
                          .offsets = {},
                          .softIron = {}};
  // Goes through the virtual getProperty(), so the bytes are those the host would get for the same
  // key.
  const auto copy = [this](std::uint32_t key, auto& out) {
    std::uint32_t length = sizeof out;
    getProperty(key, out, &length, nullptr);
  };
  copy(kRemap, diagnostics.remap);
  copy(kOffsets, diagnostics.offsets);
  copy(kSoftIron, diagnostics.softIron);
  processSample(time, temperature, values, {&diagnostics, sizeof diagnostics});
}

AxisVector ChipCompass::adjustSample(const AxisVector& field) { return host_.apply(field, charger_.current()); }

std::int32_t ChipCompass::ditherAmplitude(std::uint32_t level) {
  return static_cast<std::int32_t>(static_cast<float>(level) * resolution_);
}

VnxStatus ChipCompass::readTestData(std::uint32_t* interval) {
  std::uint8_t control;
  // Asks the chip rather than control_, so that the test sees what the register really holds.
  if (const VnxStatus status = read(chip_.controlRegister, &control, __LINE__)) return status;
  TablePair rate{};
  const std::uint32_t code = control & chip_.rateBits;
  if (code && !table_lookup_by_value(chip_.rates, code, &rate)) return VNX_ST_ERROR;
  *interval = rate.key;
  return VNX_ST_OK;
}

VnxStatus ChipCompass::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  if (key == kHasCompensation) return answerCompass(out, length, std::uint8_t{1}, chip_.source, __LINE__);
  if (key != kIsCoarse) return Compass::getProperty(key, out, length, extra);
  // An exact comparison works since resolution_ is set by copying a constant, not by arithmetic.
  const bool isCoarse = resolution_ == kCoarseResolution;
  return answerCompass(out, length, std::uint8_t{isCoarse}, chip_.source, __LINE__);
}
