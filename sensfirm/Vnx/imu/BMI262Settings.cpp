// Translates ranges, bandwidths and power modes into the chip's registers and back.

#include <algorithm>

#include "sensfirm/Vnx/imu/BMI262.h"
#include "sensfirm/Vnx/imu/BMI262Registers.h"
#include "sensfirm/Vnx/util/TypedRecordWriter.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace reg = BMI262Register;

namespace {

constexpr TablePair kBandwidths[] = {{0, 16}, {25, 4}, {50, 3}, {100, 2}, {200, 1}, {400, 0}};
constexpr TablePair kGyroRanges[] = {{250, 3}, {500, 2}, {1'000, 1}, {2'000, 0}};
constexpr TablePair kAccelRanges[] = {{2, 3}, {4, 2}, {8, 1}, {16, 0}};
constexpr TablePair kAccelRanges16[] = {{3, 3}, {6, 2}, {13, 1}, {26, 0}};  // by revision
constexpr TablePair kAccelRanges33[] = {{4, 3}, {8, 2}, {16, 1}, {32, 0}};

constexpr std::uint8_t kRegisters[] = {reg::kManufacturer, reg::kChip,       reg::kInterrupt, reg::kMode,
                                       reg::kBandwidth,    reg::kAccelRange, reg::kSetup26,   reg::kGyroRange,
                                       reg::kDecimation,   reg::kSetup29,    reg::kFifo,      reg::kWatermark};

}  // namespace

VnxStatus BMI262::readRegister(std::uint32_t address, void* buffer, std::uint32_t length) {
  return device_.readRegister(address, buffer, length);
}

VnxStatus BMI262::writeRegister(std::uint32_t address, const void* data, std::uint32_t length) {
  return device_.writeRegister(address, data, length);
}

VnxStatus BMI262::write(std::uint8_t address, std::uint8_t value) {
  const VnxStatus status = writeRegister(address, &value, 1);
  if (status != VNX_ST_OK) Vnx_log_failure("BMI262", __LINE__, status);
  return status;
}

std::span<const std::uint8_t> BMI262::registerList() const { return kRegisters; }

PairTable BMI262::supported(Setting setting) const {
  if (setting == kBandwidth) return kBandwidths;
  if (setting == kGyroRange) return kGyroRanges;
  if (chip_ == kBMI282 || revision_ == 33 || revision_ == 49) return kAccelRanges33;
  return revision_ == 16 ? PairTable(kAccelRanges16) : PairTable(kAccelRanges);
}

VnxStatus BMI262::set(Setting setting, std::uint32_t* value) {
  Field& field = fields_[setting];
  TablePair pair;
  table_lookup_ceil(supported(setting), *value, &pair);
  *value = pair.key;
  field.value = (field.value & ~field.mask) | pair.code;
  return write(field.address, field.value);
}

VnxStatus BMI262::get(Setting setting, std::uint32_t* value) {
  const Field& field = fields_[setting];
  std::uint8_t code = 0;
  if (const VnxStatus status = readRegister(field.address, &code, 1)) return status;
  TablePair pair;
  if (!table_lookup_by_value(supported(setting), code & field.mask, &pair)) return VNX_ST_ERROR;
  *value = pair.key;
  return VNX_ST_OK;
}

std::int32_t BMI262::ditherAmplitude(Component component, std::uint32_t level) const {
  const Setting setting = component == kAccel ? kAccelRange : kGyroRange;
  const Field& field = fields_[setting];
  TablePair range;
  if (!table_lookup_by_value(supported(setting), field.value & field.mask, &range)) return 0;
  // In 1/65536 of the unit, as samples are; about the weight of a count.
  const std::uint64_t full = component == kAccel ? range.key * 2'000 / 1'000 : range.key * 3'997 / 2'000;
  return static_cast<std::int32_t>(full * level >> 16);
}

VnxStatus BMI262::readPowerModes(void* out, std::uint32_t* length) {
  enum Mode : std::uint32_t { kContinuous = 1, kDecimating = 2 };
  struct {
    std::uint32_t mode = kContinuous;
    std::uint32_t accelDecimation = 0;  // 0: none
    std::uint32_t gyroDecimation = 0;
  } modes;
  std::uint8_t mode = 0;
  std::uint8_t codes = 0;
  if (const VnxStatus status = readRegister(reg::kMode, &mode, 1)) return status;
  if (mode & (reg::kAccelDecimated | reg::kGyroDecimated)) modes.mode = kDecimating;
  if (*length < sizeof modes) return Vnx_answer(out, length, modes.mode);
  if (const VnxStatus status = readRegister(reg::kDecimation, &codes, 1)) return status;
  if (mode & reg::kAccelDecimated) modes.accelDecimation = 2u << (codes >> 4 & 3);
  if (mode & reg::kGyroDecimated) modes.gyroDecimation = 2u << (codes & 3);
  return Vnx_answer(out, length, modes);
}

void BMI262::dumpState(TypedRecordWriter& writer) {
  VorteAccelGyroCombo::dumpState(writer);
  const auto add = [&](const char* start, Component component) {
    const std::uint32_t factor = decimation(component);
    writer.addString(start).addInteger(factor > 1 ? 2 : 1).addString(", dc=").addInteger(factor);
  };
  writer.addString("power-mode=");
  add("[accel: pm=", kAccel);
  writer.addString("], ");
  add("[gyro: pm=", kGyro);
  writer.addString("]").addEnd();
}
