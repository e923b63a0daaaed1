#include "camfirm/common/misc/Platform.h"

#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"

std::uint32_t PlatformId() { return CEnvironment::instance ? CEnvironment::instance->PlatformIdGet() : 0; }

std::uint32_t BootArgOrZero(std::uint64_t index) {
  std::uint32_t value = 0;
  if (CEnvironment::instance) CEnvironment::instance->BootArg(index, &value);
  return value;
}
