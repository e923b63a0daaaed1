/*
 * Keeps the data cache in step with memory, line by line or, for long ranges, as a whole.
 * MVK_cache_init reads the geometry from the processor into one shared record that the other
 * functions consult. Until it has run, the record is zero and they do nothing.
 */
#include "sensfirm/kernel/MVK_cache.h"

#include <algorithm>

#include "sensfirm/kernel/MVK_system_register_arm.h"

// From Reset.S.
enum Operation : std::uint64_t { kClean = 1, kInvalidate = 2, kCleanInvalidate = 3 };
extern "C" void _mvk_cache_all(Operation operation);

namespace {

struct Caches {
  bool present;
  std::size_t data_line;  // the smallest, in bytes
  std::size_t largest;    // from here on, whole caches are quicker than lines
};
Caches caches;

enum CacheType : std::uint64_t { kData = 2 };  // or more: one for data, or for both

std::size_t bytes_of_level(std::uint64_t level) {
  // Selects the level that the next register describes; level 0 is the first cache. With 128 sets,
  // 4 ways and a line field of 2, which means 64 bytes, the result is 32768.
  MVK_WRITE_SYSTEM(csselr_el1, level << 1);
  const std::uint64_t geometry = MVK_READ_SYSTEM(ccsidr_el1);
  const std::size_t sets = (geometry >> 13 & 0x7fff) + 1;
  const std::size_t ways = (geometry >> 3 & 0x3ff) + 1;
  return sets * ways * (std::size_t{16} << (geometry & 7));
}

template <typename Operate>
void for_each_line(const void* address, std::size_t length, std::size_t line, Operate operate) {
  const auto start = reinterpret_cast<std::uintptr_t>(address);
  // Starts at the line that holds the first byte; line must be a power of two. With lines of 64,
  // 0x20 bytes at 0x1030 touch 0x1000 and 0x1040. The barrier then waits until the operations are
  // complete.
  for (std::uintptr_t next = start & ~(line - 1); next < start + length; next += line) operate(next);
  asm volatile("dsb sy" : : : "memory");
}

}  // namespace

void MVK_cache_init() {
  const std::uint64_t levels = MVK_READ_SYSTEM(clidr_el1);
  const std::uint64_t coherent = levels >> 24 & 7;
  caches = {coherent != 0, std::size_t{4} << (MVK_READ_SYSTEM(ctr_el0) >> 16 & 15), 0};
  for (std::uint64_t level = 0; level < coherent; ++level)
    if ((levels >> (3 * level) & 7) >= kData) caches.largest = std::max(caches.largest, bytes_of_level(level));
}

void MVK_cache_clean(const void* address, std::size_t length) {
  if (!caches.present) return;
  if (length >= caches.largest) return _mvk_cache_all(kClean);
  for_each_line(address, length, caches.data_line, [](std::uintptr_t line) {
    asm volatile("dc cvac, %0" : : "r"(line) : "memory");
  });
}

void MVK_cache_clean_invalidate(const void* address, std::size_t length) {
  if (!caches.present) return;
  if (length >= caches.largest) return _mvk_cache_all(kCleanInvalidate);
  for_each_line(address, length, caches.data_line, [](std::uintptr_t line) {
    asm volatile("dc civac, %0" : : "r"(line) : "memory");
  });
}

// Never the whole cache: others' changes would be lost.
void MVK_cache_invalidate(const void* address, std::size_t length) {
  if (!caches.present) return;
  // Lines at the edges are discarded whole, together with unwritten changes to neighbouring data,
  // so a buffer should begin and end on a line boundary.
  for_each_line(address, length, caches.data_line, [](std::uintptr_t line) {
    asm volatile("dc ivac, %0" : : "r"(line) : "memory");
  });
}

void MVK_cache_clean_all() {
  if (caches.present) _mvk_cache_all(kClean);
}

void MVK_cache_sync_code(const void* address, std::size_t length) {
  if (!caches.present) return;
  for_each_line(address, length, caches.data_line, [](std::uintptr_t line) {
    asm volatile("dc cvau, %0" : : "r"(line) : "memory");
  });
  // The new code has left the data cache by now. Old instructions are dropped next, and the last
  // barrier discards those already fetched.
  asm volatile("ic iallu\n\tdsb sy\n\tisb" : : : "memory");
}

std::size_t MVK_cache_line() { return caches.present ? caches.data_line : 1; }
