#include "sensfirm/Vnx/board/Vnx_platform.h"

#include <span>

#include "hardware/Hw.h"
#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/board/TargetConfig.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/serial/UartBasebandService.h"
#include "sensfirm/Vnx/service/VnxPelgarExt.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_patchbay.h"
#include "sensfirm/kernel/MVK_register.h"
#include "sensfirm/kernel/MVK_vm.h"
#include "sensfirm/kernel/drivers/MVK_force_wakeup.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"
#include "sensfirm/kernel/drivers/MVK_smb.h"

namespace {

constexpr std::uint64_t kPlatformControl = 0x2'4A81'2000;
constexpr std::uint32_t kPlatformOptions[] = {0x7dc3f020, 0xe0003c00};

// Fields of two bits, sixteen to a register.
constexpr std::uint64_t kPads = 0x2'4A81'4000;
constexpr std::uint64_t kPadsSize = 64;
struct Pad {
  std::uint32_t number;
  std::uint32_t function;
};
constexpr Pad kBoardPads[] = {{15, 1}, {16, 2}};

struct Pin {
  std::uint32_t number;
  std::uint32_t configuration;  // see MVK_GPIO_CONFIGURE
};
constexpr Pin kBoardPins[] = {{14, 0x807}, {16, 0x807}, {31, 0x200}};
constexpr std::span<const Pin> kPinsOfTargets[] = {kBoardPins};

std::uint64_t map(std::uint64_t physical, std::size_t size) {
  const std::uint64_t window = MVK_vm_map_io(physical, size);
  MVK_assert(window, "window != 0");
  return window;
}

void setPlatformOptions() {
  std::uint64_t next = map(kPlatformControl, sizeof kPlatformOptions);
  for (const std::uint32_t options : kPlatformOptions) {
    HwWrite32(next, options);
    next += sizeof options;
  }
}

void configurePins(std::uint32_t target) {
  if (target >= std::size(kPinsOfTargets)) return;
  for (const Pin& pin : kPinsOfTargets[target])
    MVK_dev_call(MVK_gpio, MVK_GPIO_CONFIGURE, pin.number, pin.configuration, nullptr);
}

void configurePads() {
  constexpr std::uint32_t kFieldBits = 2;
  constexpr std::uint32_t kFields = 32 / kFieldBits;
  const std::uint64_t window = map(kPads, kPadsSize);
  for (const Pad& pad : kBoardPads) {
    const std::uint64_t address = window + pad.number / kFields * sizeof(std::uint32_t);
    const std::uint32_t shift = pad.number % kFields * kFieldBits;
    HwWrite32(address, (HwRead32(address) & ~(3u << shift)) | pad.function << shift);
  }
}

}  // namespace

void Vnx_platform_setup() {
  setPlatformOptions();
  configurePins(MVK_patchbay_get<std::uint32_t>("XWQt"));
  configurePads();
  Vnx_platform_start_services();
}

void Vnx_platform_start_services() {
  constexpr std::uint64_t kControl = 0x1c;
  constexpr std::uint32_t kSequenced = 0x800;
  TargetConfig::shared()->startBuses(0);
  for (const MVK_device* controller : {&_mvk_smb_0, &_mvk_smb_1})
    MVK_write32(controller, kControl, MVK_read32(controller, kControl) | kSequenced);
  Vnx_baseband_link()->start(RunLoop::current());
  static VnxPelgarExt proximityStatistics(Services::proximity());
  static VnxPelgarExt touchStatistics(Services::touch());
}

VnxStatus Vnx_ap_force_wake(bool wake) {
  return Vnx_status_of(MVK_dev_control(MVK_force_wakeup_ap, wake ? MVK_FORCE_ASSERT : MVK_FORCE_RELEASE));
}

void Vnx_ap_power_hook(std::uint32_t hostState) {
  enum : std::uint32_t { kAsleep = 0, kAwake = 2 };
  if (hostState != kAsleep && hostState != kAwake) MVK_panic("unsupported %#x", hostState);
  MVK_dev_control(MVK_force_wakeup_ap, MVK_FORCE_ASSERT, hostState == kAsleep);
}
