#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// Numeric helpers of the detection algorithms. None of them allocates or keeps state.

enum eBmElementType : std::uint32_t { kBmS8 = 0, kBmU8 = 1, kBmHalf = 3, kBmFloat = 6 };

constexpr std::uint32_t bmElementBytes(eBmElementType type) {
  constexpr std::uint8_t kBytes[] = {1, 1, 0, 2, 2, 2, 4, 2};
  return type < std::size(kBytes) ? kBytes[type] : 0;
}

// The rows of the networks' tensors are padded to multiples of 64 bytes.
constexpr std::uint32_t bmRowBytes(std::uint32_t columns, eBmElementType type) {
  return (columns * bmElementBytes(type) + 63) / 64 * 64;
}

// A view of a tensor whose channels are stacked: it has channels x height rows.
struct BmBuffer {
  static BmBuffer OfTensor(std::uint64_t address, std::uint32_t rows, std::uint32_t columns, eBmElementType type) {
    return {address, rows, columns, bmRowBytes(columns, type), type};
  }
  static BmBuffer OfFloats(const float* data, std::uint32_t rows, std::uint32_t columns) {
    return {reinterpret_cast<std::uint64_t>(data), rows, columns, columns * std::uint32_t{sizeof(float)}, kBmFloat};
  }
  template <typename Element = float>
  Element* Row(std::uint32_t row) const {
    return reinterpret_cast<Element*>(address + std::uint64_t{row} * rowBytes);
  }
  std::uint32_t Bytes() const { return rows * rowBytes; }

  std::uint64_t address = 0;
  std::uint32_t rows = 0;
  std::uint32_t columns = 0;
  std::uint32_t rowBytes = 0;
  eBmElementType type = kBmS8;
};

enum BmBufferResizeMode : std::uint32_t { kBmResizeBicubic = 1 };

// Sorts in place; `compare` is positive when its first element belongs after its second. Up to six equal elements keep
// their order. Returns -1 for elements of no size.
int bmHeapsort(void* base, std::size_t count, std::size_t elementBytes, int (*compare)(const void*, const void*));

// `After` is a lambda without captures that tells whether its first element belongs after its second.
template <typename Element, typename After>
void bmSort(std::span<Element> elements, After) {
  bmHeapsort(elements.data(), elements.size(), sizeof(Element), [](const void* a, const void* b) -> int {
    return After{}(*static_cast<const Element*>(a), *static_cast<const Element*>(b));
  });
}

void bmSoftmax(std::span<const float> logits, float* probabilities);

// Resizes planes of floats with their corners aligned. Outside the window the destination becomes 0.
void bmBufferPartialResizeCHW(const BmBuffer& source, BmBufferResizeMode mode, std::uint32_t channels,
                              std::uint32_t rowBegin, std::uint32_t rowEnd, std::uint32_t columnBegin,
                              std::uint32_t columnEnd, const BmBuffer& destination);
