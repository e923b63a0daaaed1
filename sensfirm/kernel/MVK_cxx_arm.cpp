#include <new>

#include "sensfirm/kernel/MVK_cxx.h"
#include "sensfirm/kernel/MVK_heap.h"

void* operator new(std::size_t size) { return MVK_cxx_new(size); }
void* operator new[](std::size_t size) { return MVK_cxx_new_array(size); }
void* operator new(std::size_t size, const std::nothrow_t&) noexcept { return MVK_malloc(size); }
void* operator new[](std::size_t size, const std::nothrow_t&) noexcept { return MVK_malloc(size); }
void operator delete(void* memory) noexcept { MVK_free(memory); }
void operator delete[](void* memory) noexcept { MVK_free(memory); }
void operator delete(void* memory, std::size_t) noexcept { MVK_free(memory); }
void operator delete[](void* memory, std::size_t) noexcept { MVK_free(memory); }

extern "C" {
void __cxa_pure_virtual() { MVK_cxx_pure_virtual(); }
int __cxa_guard_acquire(std::uint64_t* guard) { return MVK_cxa_guard_acquire(guard); }
void __cxa_guard_release(std::uint64_t* guard) { MVK_cxa_guard_release(guard); }
}
