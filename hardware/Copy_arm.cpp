// The C library's functions go byte by byte. These move words where both sides allow it, and never access a word that
// is not aligned: before the address translation is on, that is a fault.

#include <cstddef>
#include <cstdint>

// Or the loops below would be compiled into calls of themselves.
#pragma GCC optimize("no-tree-loop-distribute-patterns")

namespace {

using Word = std::uint64_t;
constexpr std::size_t kWord = sizeof(Word);

std::uintptr_t misalignment(const void* address, std::size_t unit = kWord) {
  return reinterpret_cast<std::uintptr_t>(address) % unit;
}

template <typename Unit>
void copyUp(std::uint8_t* to, const std::uint8_t* from, std::size_t size) {
  for (; size && misalignment(to, sizeof(Unit)); --size) *to++ = *from++;
  for (; size >= sizeof(Unit); size -= sizeof(Unit), to += sizeof(Unit), from += sizeof(Unit))
    *reinterpret_cast<Unit*>(to) = *reinterpret_cast<const Unit*>(from);
  while (size--) *to++ = *from++;
}

template <typename Unit>
void copyDown(std::uint8_t* to, const std::uint8_t* from, std::size_t size) {
  for (; size && misalignment(to + size, sizeof(Unit)); --size) to[size - 1] = from[size - 1];
  for (; size >= sizeof(Unit); size -= sizeof(Unit))
    *reinterpret_cast<Unit*>(to + size - sizeof(Unit)) = *reinterpret_cast<const Unit*>(from + size - sizeof(Unit));
  while (size--) to[size] = from[size];
}

// Calls `copy` with a value of the widest type to which both addresses can be aligned together.
void withWidestUnit(const void* a, const void* b, auto copy) {
  if (misalignment(a) == misalignment(b)) return copy(Word{});
  if (misalignment(a, 4) == misalignment(b, 4)) return copy(std::uint32_t{});
  copy(std::uint8_t{});
}

}  // namespace

extern "C" {

void* memcpy(void* __restrict target, const void* __restrict source, std::size_t size) {
  withWidestUnit(target, source, [=]<typename Unit>(Unit) {
    copyUp<Unit>(static_cast<std::uint8_t*>(target), static_cast<const std::uint8_t*>(source), size);
  });
  return target;
}

void* memmove(void* target, const void* source, std::size_t size) {
  auto* to = static_cast<std::uint8_t*>(target);
  auto* from = static_cast<const std::uint8_t*>(source);
  withWidestUnit(to, from, [=]<typename Unit>(Unit) {
    to < from ? copyUp<Unit>(to, from, size) : copyDown<Unit>(to, from, size);
  });
  return target;
}

void* memset(void* target, int value, std::size_t size) {
  auto* to = static_cast<std::uint8_t*>(target);
  const Word word = Word{static_cast<std::uint8_t>(value)} * 0x0101'0101'0101'0101;
  for (; size && misalignment(to); --size) *to++ = value;
  for (; size >= kWord; size -= kWord, to += kWord) *reinterpret_cast<Word*>(to) = word;
  while (size--) *to++ = value;
  return target;
}
}
