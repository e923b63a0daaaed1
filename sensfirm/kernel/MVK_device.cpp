#include "sensfirm/kernel/MVK_device.h"

#include <algorithm>

#include "sensfirm/kernel/MVK_vm.h"

void MVK_unimplemented() { MVK_panic("!Mthd"); }

void _mvk_no_method(const MVK_device* device, unsigned slot, const char* file, int line) {
  MVK_assert(device && device->methods && device->methods[slot], "_fn != 0", file, line);
  MVK_panic("!Mthd:%p", static_cast<const void*>(device));
}

MVK_status MVK_dev_get_method(const MVK_device* device, MVK_argument slot, MVK_argument out) {
  *out.as<MVK_method*>() = device->methods[slot.as<unsigned>()];
  return MVK_ST_OK;
}

MVK_status MVK_dev_map(MVK_device* device) {
  MVK_assert(device, "handle != 0");
  if (device->flags & MVK_DEV_MAPPED) return MVK_ST_OK;
  if (device->window) {
    const std::uint64_t base = MVK_vm_map_io(device->window, std::max<std::uint64_t>(device->window_size, 1));
    if (!base) return MVK_ST_NO_MEMORY;
    device->window = base;
  }
  device->flags |= MVK_DEV_MAPPED;
  return MVK_ST_OK;
}

MVK_status MVK_dev_default_control(MVK_device* device, std::uint32_t function, MVK_argument argument,
                                   MVK_argument out) {
  switch (function) {
    case MVK_DEV_INIT:
      return MVK_dev_map(device);
    case MVK_DEV_STOP:
    case MVK_DEV_RESET:
    case MVK_DEV_SUSPEND:
    case MVK_DEV_RESUME:
      return MVK_ST_OK;
    case MVK_DEV_METHOD:
      return MVK_dev_get_method(device, argument, out);
    default:
      return MVK_ST_BAD_FUNCTION;
  }
}

MVK_METHOD_TABLE MVK_window_methods[] = {MVK_METHOD(MVK_DEV_CONTROL, MVK_dev_default_control),
                                         MVK_unimplemented,
                                         MVK_unimplemented,
                                         MVK_unimplemented,
                                         MVK_unimplemented,
                                         MVK_unimplemented,
                                         MVK_unimplemented,
                                         MVK_unimplemented};
