#include "sensfirm/kernel/MVK_device.h"

void MVK_unimplemented() { MVK_panic("!Mthd"); }

MVK_method _mvk_method(const MVK_call& call, unsigned slot) {
  const MVK_device* device = call.device;
  const MVK_method method = device && device->methods ? device->methods[slot] : nullptr;
  MVK_assert(method, "_fn != 0", call.file, call.line);
  if (method == MVK_unimplemented) MVK_panic("!Mthd:%p", static_cast<const void*>(device));
  return method;
}

MVK_status MVK_dev_get_method(const MVK_device* device, MVK_argument slot, MVK_argument out) {
  *out.as<MVK_method*>() = device->methods[slot.as<unsigned>()];
  return MVK_ST_OK;
}
