// The C library's functions go byte by byte. These move words where both sides allow it, and never access a word that
// is not aligned: before the address translation is on, that is a fault.

#include <cstddef>
#include <cstdint>

// Or the loops below would be compiled into calls of themselves.
#pragma GCC optimize("no-tree-loop-distribute-patterns")

namespace {

using Word = std::uint64_t;
constexpr std::size_t kWord = sizeof(Word);

std::uintptr_t misalignment(const void* address) { return reinterpret_cast<std::uintptr_t>(address) % kWord; }

void copyUp(std::uint8_t* to, const std::uint8_t* from, std::size_t size) {
  if (misalignment(to) == misalignment(from)) {
    for (; size && misalignment(to); --size) *to++ = *from++;
    for (; size >= kWord; size -= kWord, to += kWord, from += kWord)
      *reinterpret_cast<Word*>(to) = *reinterpret_cast<const Word*>(from);
  }
  while (size--) *to++ = *from++;
}

void copyDown(std::uint8_t* to, const std::uint8_t* from, std::size_t size) {
  if (misalignment(to) == misalignment(from)) {
    for (; size && misalignment(to + size); --size) to[size - 1] = from[size - 1];
    for (; size >= kWord; size -= kWord)
      *reinterpret_cast<Word*>(to + size - kWord) = *reinterpret_cast<const Word*>(from + size - kWord);
  }
  while (size--) to[size] = from[size];
}

}  // namespace

extern "C" {

void* memcpy(void* __restrict target, const void* __restrict source, std::size_t size) {
  copyUp(static_cast<std::uint8_t*>(target), static_cast<const std::uint8_t*>(source), size);
  return target;
}

void* memmove(void* target, const void* source, std::size_t size) {
  auto* to = static_cast<std::uint8_t*>(target);
  auto* from = static_cast<const std::uint8_t*>(source);
  if (to < from)
    copyUp(to, from, size);
  else
    copyDown(to, from, size);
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
