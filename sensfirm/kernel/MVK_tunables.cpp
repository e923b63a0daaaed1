#include "sensfirm/kernel/MVK_tunables.h"

#include "hardware/Hw.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_vm.h"
#include "sensfirm/kernel/drivers/MVK_pmgr.h"

namespace {

constexpr mvk_tunable kTunables[] = {
    {0x2'4A05'0000, 0x2000, 0x1c20, 64, 0xfffb'ffff'ffff'ffff, 0x4'0000'0000'0000},
    {0x2'4A80'0000, 0x1000, 0x0, 32, 0xfffff0fd, 0},
    {0x2'4A80'0000, 0x1000, 0x208, 32, 0xff0000ff, 0x1d8f00},
    {0x2'4A84'0000, 0x1000, 0x8, 32, 0xfe000000, 0x1249f00},
    {0x2'4A84'4000, 0x1000, 0x8, 32, 0xfe000000, 0x1249f00},
    {0x2'4A84'8000, 0x1000, 0x8, 32, 0xfe000000, 0x1249f00},
    {0x2'4A85'0000, 0x1000, 0x50, 32, 0xfffffffe, 1},
};

struct PowerTunable {
  std::uint32_t domain;
  std::uint32_t offset;  // in the window
  std::uint32_t changed;
  std::uint32_t value;
};
constexpr PowerTunable kPowerTunables[] = {
    {0x18, 0x0, 0x1ffffff, 0x1000060}, {0x08, 0x4, 0x1ffffff, 0x1000060},  {0x07, 0x8, 0x1ffffff, 0x10000c0},
    {0x4a, 0xc, 0x1ffffff, 0x10000c0}, {0x42, 0x10, 0x1ffffff, 0x1000030}, {0x4b, 0x14, 0x1000000, 0x1000000},
};
constexpr std::uint64_t kPowerWindow = 0x2'4A80'0100;
constexpr std::uint64_t kPowerWindowBytes = 0x18;

std::uint64_t map(std::uint64_t physical, std::uint64_t size) {
  const std::uint64_t window = MVK_vm_map_io(physical, size);
  MVK_assert(window, "window != 0");
  return window;
}

}  // namespace

void MVK_tunable_apply(const mvk_tunable& tunable) {
  const std::uint64_t window = map(tunable.block, tunable.block_size);
  const std::uint64_t address = window + tunable.offset;
  switch (tunable.bits) {
    case 32:
      HwWrite32(address, (HwRead32(address) & tunable.kept) | tunable.set);
      break;
    case 64:
      HwWrite64(address, (HwRead64(address) & tunable.kept) | tunable.set);
      break;
    default:
      MVK_panic("Invalid tunable size %d", static_cast<int>(tunable.bits));
  }
  MVK_vm_unmap(window, tunable.block_size);
}

void MVK_tunables_apply() {
  for (const mvk_tunable& tunable : kTunables) MVK_tunable_apply(tunable);
}

void MVK_power_tunables_apply() {
  const std::uint64_t window = map(kPowerWindow, kPowerWindowBytes);
  for (const PowerTunable& tunable : kPowerTunables) {
    MVK_dev_call(&_mvk_pmgr, MVK_PMGR_SET_SECOND_STATE, tunable.domain, 0);
    MVK_dev_call(&_mvk_pmgr, MVK_PMGR_SET_BIT_28, tunable.domain, 1);
    const std::uint64_t address = window + tunable.offset;
    HwWrite32(address, (HwRead32(address) & ~tunable.changed) | (tunable.value & tunable.changed));
  }
}
