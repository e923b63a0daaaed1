/*
 * Applies a few settings to the wrapper's registers and keeps a copy of them in the device. A
 * setter changes the copy and the register together, suspend refreshes the copy from the register,
 * and resume applies it again. MVK_DEV_INIT has to map the registers before any of these.
 */
#include "sensfirm/kernel/drivers/MVK_wrapper_configuration.h"

#include "sensfirm/kernel/MVK_register.h"
#include "sensfirm/kernel/MVK_wrapper.h"

namespace {

constexpr std::uint32_t kValues = 0x40;
constexpr std::uint32_t kOption = 0x400;
constexpr std::uint32_t kOptionBit = 1u << 10;
constexpr std::uint32_t kRegister80c = 0x80c;
constexpr std::uint32_t kBits80c = 0x60000003;

using Configuration = MVK_wrapper_configuration_device;

void write_bits(const MVK_device* self, std::uint32_t offset, std::uint32_t mask, std::uint32_t value) {
  MVK_write32(self, offset, (MVK_read32(self, offset) & ~mask) | value);
}

// The mask covers bit 0 and bits 8 to 19; the initial 1, 4 and 10 give 0xa0401. Nothing is cut to
// size here, so value_a must fit one bit and value_c four, or they spill into their neighbours.
void write_values(const Configuration* self) {
  write_bits(self, kValues, 0xfff01, self->value_a | self->value_b << 8 | self->value_c << 16);
}

void read_values(Configuration* self) {
  const std::uint32_t values = MVK_read32(self, kValues);
  self->value_a = values & 1;
  self->value_b = values >> 8 & 0xff;
  self->value_c = values >> 16 & 0xf;
}

MVK_status apply(const Configuration* self) {
  write_values(self);
  write_bits(self, kOption, kOptionBit, self->option_400 ? kOptionBit : 0);
  // The first two registers are written by now, so this status tells only that the third was left
  // alone. MVK_DEV_INIT and resume pass it on.
  if (self->skip_80c) return MVK_ST_NOT_SUPPORTED;
  write_bits(self, kRegister80c, kBits80c, kBits80c);
  return MVK_ST_OK;
}

MVK_status set(Configuration* self, std::uint8_t Configuration::*value, std::uint8_t to) {
  self->*value = to;
  write_values(self);
  return MVK_ST_OK;
}

MVK_status control(MVK_device* device, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  constexpr std::uint32_t kUnused = 22;
  auto* self = static_cast<Configuration*>(device);
  switch (function) {
    case MVK_DEV_INIT: {
      const MVK_status status = MVK_dev_map(self);
      return status == MVK_ST_OK ? apply(self) : status;
    }
    case MVK_DEV_RESUME:
      return apply(self);
    case MVK_DEV_SUSPEND:
      // Only the three values are read back; option_400 is applied again as the device has it.
      read_values(self);
      return MVK_ST_OK;
    case kUnused:
      return MVK_ST_OK;
    case MVK_WRAPPER_SET_A:
      // Compared at full width: 0x100 counts as 1, while a cut to eight bits would make it 0.
      return set(self, &Configuration::value_a, argument.as<std::uint64_t>() != 0);
    case MVK_WRAPPER_SET_B:
      return set(self, &Configuration::value_b, argument.as<std::uint8_t>());
    case MVK_WRAPPER_SET_C:
      return set(self, &Configuration::value_c, argument.as<std::uint8_t>() & 0xf);
    default:
      return MVK_dev_default_control(device, function, argument, out);
  }
}

MVK_METHOD_TABLE methods[] = {MVK_METHOD(MVK_DEV_CONTROL, control), MVK_unimplemented, MVK_unimplemented,
                              MVK_unimplemented};

}  // namespace

MVK_wrapper_configuration_device _mvk_wrapper_configuration{
    {methods, MVK_WRAPPER, MVK_WRAPPER_SIZE, 0}, 1, 4, 10, false, false};
