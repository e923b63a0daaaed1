#include "sensfirm/kernel/MVK_cxx.h"

#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_panic.h"

namespace {

enum : unsigned { kInitialised = 0, kInProgress = 1 };  // bytes of a guard

MVK_lock guard_lock;  // one for all, so that initialisations may nest
std::uint32_t nesting = 0;

void enter() {
  const MVK_status status = MVK_lock_acquire(&guard_lock);
  MVK_assert(!MVK_ST_IS_ERROR(status), "!MVK_ST_IS_ERROR(status)");
  ++nesting;
}

void leave() {
  if (!--nesting) MVK_lock_release(&guard_lock);
}

}  // namespace

int MVK_cxa_guard_acquire(std::uint64_t* guard) {
  const auto* bytes = reinterpret_cast<const volatile std::uint8_t*>(guard);
  if (bytes[kInitialised]) return 0;
  enter();
  if (bytes[kInitialised]) {
    leave();
    return 0;
  }
  if (bytes[kInProgress]) MVK_panic("CXXGrdAcq");
  reinterpret_cast<volatile std::uint8_t*>(guard)[kInProgress] = 1;
  return 1;
}

void MVK_cxa_guard_release(std::uint64_t* guard) {
  reinterpret_cast<volatile std::uint8_t*>(guard)[kInitialised] = 1;
  leave();
}

void* MVK_cxx_new(std::size_t size) {
  void* memory = MVK_malloc(size);
  if (!memory) MVK_panic("CXXnew:%zu", size);
  return memory;
}

void* MVK_cxx_new_array(std::size_t size) {
  void* memory = MVK_malloc(size);
  if (!memory) MVK_panic("CXXnew[]:%zu", size);
  return memory;
}

void MVK_cxx_pure_virtual() { MVK_panic("CXXPureVirt"); }
