/*
 * Maps ranges of physical memory into this process and translates addresses to pointers. Without a
 * file, a range is placed at its own address; with one, it is a shared window at the file offset
 * equal to its base.
 */
#include "standins/machine/Memory.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace machine {

Memory::~Memory() {
  for (const Range& range : ranges_) munmap(range.memory, range.size);
  if (file_ >= 0) close(file_);
}

void Memory::map(std::uint64_t base, std::uint64_t size) {
  const bool native = file_ < 0;
  void* wanted = native ? reinterpret_cast<void*>(base) : nullptr;
  const int flags = native ? MAP_ANONYMOUS | MAP_FIXED_NOREPLACE : 0;
  void* memory = mmap(wanted, size, PROT_READ | PROT_WRITE, flags | MAP_SHARED | MAP_NORESERVE, file_,
                      native ? 0 : static_cast<off_t>(base));
  // Kernels that don't know MAP_FIXED_NOREPLACE take the address as a mere hint, so the result is
  // compared too.
  if (memory == MAP_FAILED || (native && memory != wanted)) {
    std::fprintf(stderr, "cannot map %#llx bytes at %#llx: %s\n", static_cast<unsigned long long>(size),
                 static_cast<unsigned long long>(base), std::strerror(errno));
    std::abort();
  }
  ranges_.push_back({base, size, static_cast<std::uint8_t*>(memory)});
}

std::uint8_t* Memory::at(std::uint64_t address, std::uint64_t size) const {
  for (const Range& range : ranges_) {
    // An address below the base wraps to a huge offset, so the one comparison below rejects both
    // sides.
    const std::uint64_t offset = address - range.base;
    if (offset < range.size && size <= range.size - offset) return range.memory + offset;
  }
  return nullptr;
}

std::uint8_t* Memory::ofFirmware(std::uint64_t address, std::uint64_t size) const {
  const bool native = file_ < 0;
  return native ? reinterpret_cast<std::uint8_t*>(address) : at(address, size);
}

}  // namespace machine
