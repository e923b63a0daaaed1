#pragma once

#include <cstddef>
#include <cstdint>

// The framework heap. Null means exhausted; nothing is thrown.
void* _ffwMalloc(std::size_t size);
void* _ffwCalloc(std::size_t count, std::size_t size);
void _ffwFree(void* memory);

// The first region, which makes the heap, and further ones. All ones: it has no room for a block.
int _ffwHeapInit(std::uintptr_t start, std::size_t size);
int _ffwHeapAddExtra(std::uintptr_t start, std::size_t size);
int BSP_heap_init(std::uintptr_t start, std::size_t size);
int BSP_heap_append(std::uintptr_t start, std::size_t size);

std::uint64_t heap_space_free();
std::uint64_t heap_space_allocated();
void heap_stats(int (*outputter)(const char* format, ...));

// Base of every class whose objects live on the framework heap. `new` gives null when the heap is exhausted, and then
// constructs nothing. The memory is zeroed: the host may ask for a dump of an object whose constructor still waits.
struct ffwAllocated {
  static void* operator new(std::size_t size) noexcept { return _ffwCalloc(1, size); }
  static void* operator new[](std::size_t size) noexcept { return _ffwMalloc(size); }
  static void* operator new(std::size_t, void* place) noexcept { return place; }
  static void operator delete(void* memory) noexcept { _ffwFree(memory); }
  static void operator delete[](void* memory) noexcept { _ffwFree(memory); }
};
