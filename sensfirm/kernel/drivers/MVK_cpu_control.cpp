#include "sensfirm/kernel/drivers/MVK_cpu_control.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "sensfirm/kernel/MVK_core.h"
#include "sensfirm/kernel/MVK_crashlog.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_register.h"
#include "sensfirm/kernel/MVK_tag.h"
#include "sensfirm/kernel/drivers/MVK_cpu_errors.h"

namespace {

constexpr std::uint64_t bit(unsigned number) { return std::uint64_t{1} << number; }

constexpr std::uint32_t kControl = 0x150000;
constexpr std::uint64_t kAsleep = bit(37);
constexpr std::uint64_t kBit44 = bit(44);
constexpr std::uint32_t kRegister120010 = 0x120010;
constexpr std::uint32_t kRegister120008 = 0x120008;

// Registers that only some kinds of cores have.
struct KindOption {
  std::uint32_t kind;
  std::uint32_t offset;
  std::uint64_t bit;
};
constexpr KindOption kKindOptions[] = {{2, 0x51838, bit(20)}, {6, 0x51c18, bit(46)}, {7, 0x51c18, bit(46)}};

constexpr std::size_t kDumpWords = 6;
struct KindDump {
  std::uint32_t kind;
  std::uint32_t offsets[kDumpWords];  // 0: nothing
};
constexpr KindDump kKindDumps[] = {{2, {0x140008, 0x140010, 0x140018, 0x52038, 0x52058, 0x52068}},
                                   {6, {0x140008, 0x140010, 0x140018, 0x52138, 0x52158, 0}}};

template <typename Row, std::size_t kRows>
const Row* of_this_core(const Row (&rows)[kRows]) {
  const Row* row = std::ranges::find(rows, MVK_core_kind(), &Row::kind);
  return row == std::end(rows) ? nullptr : row;
}

MVK_cpu_control_device* cpu_control(MVK_device* device) { return static_cast<MVK_cpu_control_device*>(device); }

void write_bit(const MVK_device* self, std::uint32_t offset, std::uint64_t mask, bool on) {
  const MVK_interrupt_guard masked;
  const std::uint64_t others = MVK_read64(self, offset) & ~mask;
  MVK_write64(self, offset, others | (on ? mask : 0));
}

MVK_status set_bit_44(MVK_device* self, std::uint32_t value) {
  constexpr std::uint32_t kNone = 0xffffffff;
  cpu_control(self)->saved_bit_44 = value != kNone && value & 1;
  write_bit(self, kControl, kBit44, cpu_control(self)->saved_bit_44);
  return MVK_ST_OK;
}

std::uint32_t get_bit_44(MVK_device* self) { return (MVK_read64(self, kControl) & kBit44) != 0; }

template <std::uint32_t kOffset, std::uint32_t MVK_cpu_control_device::*kSaved>
MVK_status set_register(MVK_device* self, std::uint32_t value) {
  cpu_control(self)->*kSaved = value;
  MVK_write32(self, kOffset, value);
  return MVK_ST_OK;
}

template <std::uint32_t kOffset>
std::uint32_t get_register(MVK_device* self) {
  return MVK_read32(self, kOffset);
}

std::uint32_t set_kind_option(MVK_device* self, std::uint32_t on) {
  if (const KindOption* option = of_this_core(kKindOptions)) {
    cpu_control(self)->saved_kind_option = on;
    write_bit(self, option->offset, option->bit, on);
  }
  return MVK_core_kind();
}

std::uint32_t get_kind_option(MVK_device* self) {
  const KindOption* option = of_this_core(kKindOptions);
  return option && MVK_read64(self, option->offset) & option->bit;
}

MVK_status dump(MVK_device* self, std::uint64_t* words) {
  std::fill_n(words, kDumpWords, 0);
  const KindDump* registers = of_this_core(kKindDumps);
  if (!registers) return MVK_ST_OK;
  for (std::size_t i = 0; i < kDumpWords; ++i)
    if (registers->offsets[i]) words[i] = MVK_read64(self, registers->offsets[i]);
  return MVK_ST_OK;
}

constexpr std::uint32_t kCrashSectionVersion = 0x100;

std::size_t write_crash_section(void* device, void* destination, std::size_t room) {
  std::uint64_t words[kDumpWords];
  if (room < sizeof words) return MVK_CRASHLOG_NO_ROOM;
  dump(static_cast<MVK_device*>(device), words);
  std::memcpy(destination, words, sizeof words);
  return sizeof words;
}

MVK_status open(MVK_cpu_control_device* self) {
  if (self->flags & MVK_DEV_MAPPED) return MVK_ST_OK;  // opened again
  MVK_status status = MVK_dev_map(self);
  if (status != MVK_ST_OK) return status;
  _mvk_cpu_watch_errors();
  status =
      MVK_crashlog_register(MVK_tag("CasC"), kCrashSectionVersion, write_crash_section, static_cast<MVK_device*>(self));
  if (status != MVK_ST_OK) return status;
  self->saved_bit_44 = get_bit_44(self);
  self->saved_120010 = get_register<kRegister120010>(self);
  self->saved_120008 = get_register<kRegister120008>(self);
  self->saved_kind_option = get_kind_option(self);
  write_bit(self, kControl, kBit44, true);
  write_bit(self, kControl, kAsleep, false);
  return MVK_ST_OK;
}

void suspend(const MVK_device* self) {
  write_bit(self, kControl, kBit44, false);
  write_bit(self, kControl, kAsleep, true);
}

void resume(MVK_cpu_control_device* self) {
  MVK_core_configure();
  write_bit(self, kControl, kBit44, self->saved_bit_44);
  MVK_write32(self, kRegister120010, self->saved_120010);
  MVK_write32(self, kRegister120008, self->saved_120008);
  set_kind_option(self, self->saved_kind_option);
  write_bit(self, kControl, kAsleep, false);
}

MVK_status control(MVK_device* device, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  const bool loses_settings = argument.as<std::uint32_t>() <= MVK_POWER_RETENTION_8;
  switch (function) {
    case MVK_DEV_INIT:
      return open(cpu_control(device));
    case MVK_DEV_SUSPEND:
      if (loses_settings) suspend(device);
      return MVK_ST_OK;
    case MVK_DEV_RESUME:
      if (loses_settings) resume(cpu_control(device));
      return MVK_ST_OK;
    default:
      return MVK_dev_default_control(device, function, argument, out);
  }
}

MVK_METHOD_TABLE methods[] = {
    MVK_METHOD(MVK_DEV_CONTROL, control),
    MVK_unimplemented,
    MVK_unimplemented,
    MVK_METHOD(MVK_CPU_SET_BIT_44, set_bit_44),
    MVK_METHOD(MVK_CPU_GET_BIT_44, get_bit_44),
    MVK_METHOD(MVK_CPU_SET_120010, (set_register<kRegister120010, &MVK_cpu_control_device::saved_120010>)),
    MVK_METHOD(MVK_CPU_GET_120010, get_register<kRegister120010>),
    MVK_METHOD(MVK_CPU_SET_120008, (set_register<kRegister120008, &MVK_cpu_control_device::saved_120008>)),
    MVK_METHOD(MVK_CPU_GET_120008, get_register<kRegister120008>),
    MVK_METHOD(MVK_CPU_SET_KIND_OPTION, set_kind_option),
    MVK_METHOD(MVK_CPU_GET_KIND_OPTION, get_kind_option),
    MVK_METHOD(MVK_CPU_DUMP, dump),
};

}  // namespace

MVK_cpu_control_device _mvk_cpu_control{{methods, 0x2'4A00'0000, 0x400000, 0}, false, 0, 0, false};
