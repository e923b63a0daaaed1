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
[[gnu::always_inline]] inline void copyUp(std::uint8_t* to, const std::uint8_t* from, std::size_t size) {
  for (; size && misalignment(to, sizeof(Unit)); --size) *to++ = *from++;
  auto* target = reinterpret_cast<Unit*>(to);
  const auto* source = reinterpret_cast<const Unit*>(from);
  for (; size >= 4 * sizeof(Unit); size -= 4 * sizeof(Unit), target += 4, source += 4) {
    const Unit a = source[0], b = source[1], c = source[2], d = source[3];
    target[0] = a;
    target[1] = b;
    target[2] = c;
    target[3] = d;
  }
  for (; size >= sizeof(Unit); size -= sizeof(Unit)) *target++ = *source++;
  to = reinterpret_cast<std::uint8_t*>(target);
  from = reinterpret_cast<const std::uint8_t*>(source);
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
  if (misalignment(a) == misalignment(b)) [[likely]]
    return copy(Word{});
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
  for (; size >= 8 * kWord; size -= 8 * kWord, to += 8 * kWord)
#pragma GCC unroll 8
    for (unsigned i = 0; i < 8; ++i) reinterpret_cast<Word*>(to)[i] = word;
  for (; size >= kWord; size -= kWord, to += kWord) *reinterpret_cast<Word*>(to) = word;
  while (size--) *to++ = value;
  return target;
}
}
