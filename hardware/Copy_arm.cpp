// The C library's functions go byte by byte. These take up to 16 bytes at once where both sides allow it, and never
// access a word that is not aligned: before the address translation is on, that is a fault.

#include <algorithm>
#include <cstddef>
#include <cstdint>

// Or the loops below would be compiled into calls of themselves.
#pragma GCC optimize("no-tree-loop-distribute-patterns")

namespace {

using Vector [[gnu::vector_size(16)]] = std::uint64_t;

std::uintptr_t misalignment(const void* address, std::size_t unit = sizeof(Vector)) {
  return reinterpret_cast<std::uintptr_t>(address) % unit;
}

template <typename Unit>
[[gnu::always_inline]] inline void copyUp(std::uint8_t* to, const std::uint8_t* from, std::size_t size) {
  constexpr std::size_t kHalf = sizeof(std::uint64_t);
  const auto copyHalf = [&] {
    *reinterpret_cast<std::uint64_t*>(to) = *reinterpret_cast<const std::uint64_t*>(from);
    to += kHalf;
    from += kHalf;
    size -= kHalf;
  };
  for (; size && misalignment(to, std::min(sizeof(Unit), kHalf)); --size) *to++ = *from++;
  if (sizeof(Unit) > kHalf && size >= kHalf && misalignment(to)) copyHalf();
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
  if (sizeof(Unit) > kHalf && size >= kHalf) copyHalf();
  while (size--) *to++ = *from++;
}

template <typename Unit>
void copyDown(std::uint8_t* to, const std::uint8_t* from, std::size_t size) {
  for (; size && misalignment(to + size, sizeof(Unit)); --size) to[size - 1] = from[size - 1];
  for (; size >= sizeof(Unit); size -= sizeof(Unit))
    *reinterpret_cast<Unit*>(to + size - sizeof(Unit)) = *reinterpret_cast<const Unit*>(from + size - sizeof(Unit));
  while (size--) to[size] = from[size];
}

// Passes over units that are equal, four at a time. Returns how many bytes they hold.
template <typename Unit>
std::size_t equalUp(const std::uint8_t* a, const std::uint8_t* b, std::size_t size) {
  std::size_t done = 0;
  for (; done < size && misalignment(a + done, sizeof(Unit)); ++done)
    if (a[done] != b[done]) return done;
  for (; size - done >= 4 * sizeof(Unit); done += 4 * sizeof(Unit)) {
    const auto* left = reinterpret_cast<const Unit*>(a + done);
    const auto* right = reinterpret_cast<const Unit*>(b + done);
    if ((left[0] ^ right[0]) | (left[1] ^ right[1]) | (left[2] ^ right[2]) | (left[3] ^ right[3])) break;
  }
  return done;
}

// Calls `copy` with a value of the widest type to which both addresses can be aligned together.
void withWidestUnit(const void* a, const void* b, auto copy) {
  if (misalignment(a) == misalignment(b)) [[likely]]
    return copy(Vector{});
  if (misalignment(a, 8) == misalignment(b, 8)) return copy(std::uint64_t{});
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
  const std::uint64_t word = std::uint64_t{static_cast<std::uint8_t>(value)} * 0x0101'0101'0101'0101;
  const Vector vector = {word, word};
  for (; size && misalignment(to, 4); --size) *to++ = value;
  for (; size >= 4 && misalignment(to); size -= 4, to += 4) *reinterpret_cast<std::uint32_t*>(to) = word;
  for (; size >= 8 * sizeof vector; size -= 8 * sizeof vector, to += 8 * sizeof vector)
#pragma GCC unroll 8
    for (unsigned i = 0; i < 8; ++i) reinterpret_cast<Vector*>(to)[i] = vector;
  for (; size >= sizeof vector; size -= sizeof vector, to += sizeof vector) *reinterpret_cast<Vector*>(to) = vector;
  for (; size >= 4 && !misalignment(to, 4); size -= 4, to += 4) *reinterpret_cast<std::uint32_t*>(to) = word;
  while (size--) *to++ = value;
  return target;
}

int memcmp(const void* a, const void* b, std::size_t size) {
  const auto *left = static_cast<const std::uint8_t*>(a), *right = static_cast<const std::uint8_t*>(b);
  std::size_t i = 0;
  if (misalignment(a, 8) == misalignment(b, 8))
    i = equalUp<std::uint64_t>(left, right, size);
  else if (misalignment(a, 4) == misalignment(b, 4))
    i = equalUp<std::uint32_t>(left, right, size);
  while (i < size && left[i] == right[i]) ++i;
  return i < size ? left[i] - right[i] : 0;
}
}
