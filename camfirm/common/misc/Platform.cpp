#include "camfirm/common/misc/Platform.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"

std::uint32_t PlatformId() { return CEnvironment::instance ? CEnvironment::instance->PlatformIdGet() : 0; }

bool PlatformIsOneOf(std::initializer_list<std::uint32_t> identifiers) {
  return std::ranges::count(identifiers, PlatformId()) != 0;
}

std::uint32_t BootArgOrZero(std::uint64_t index) {
  std::uint32_t value = 0;
  if (CEnvironment::instance) CEnvironment::instance->BootArg(index, &value);
  return value;
}
