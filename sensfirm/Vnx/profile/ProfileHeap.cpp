#include "sensfirm/Vnx/profile/ProfileHeap.h"

#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_heap.h"

void ProfileHeap::allocate() {
  buffer = static_cast<std::uint8_t*>(MVK_malloc(kBytes));
  if (!buffer) Vnx_panic_assert("profile_heap", 24, kBytes);
  free = kBytes;
}

void* ProfileHeap::take(std::size_t bytes) {
  if (bytes > free) Vnx_panic_assert("profile_heap", 31, bytes);
  void* taken = buffer + (kBytes - free);
  free -= bytes;
  return taken;
}
