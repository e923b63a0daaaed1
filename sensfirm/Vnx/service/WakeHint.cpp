#include "sensfirm/Vnx/service/WakeHint.h"

#include <string_view>

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/util/VnxData.h"

VnxService* Services::wakeHint() {
  static WakeHint service;
  return &service;
}

VnxStatus WakeHint::getPropertyByName(const char* name, void* out, std::uint32_t* length, void* extra) {
  if (std::string_view(name) != "XWQSupportsAggregateDictionary")
    return VnxService::getPropertyByName(name, out, length, extra);
  const VnxStatus status = Vnx_answer(out, length, std::uint32_t{1});
  if (status == VNX_ST_OK) *length = 1;  // as its clients know it
  return status;
}

// One input field of a byte.
VnxStatus WakeHint::getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) {
  static constexpr std::uint8_t kDescriptor[] = {0x06, 0x00, 0xff, 0x0a, 0xff, 0x00, 0xa1, 0x01, 0x15, 0x00,
                                                 0x26, 0xff, 0x00, 0x75, 0x08, 0x95, 0x01, 0x81, 0x02, 0xc0};
  *length = capacity;
  return Vnx_answer(out, length, kDescriptor);
}
