#include "camfirm/filters/DIDuv/cvsrc/BmMath.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

// The four source samples of a destination sample along one axis, with the weights of cubic convolution for a = -0.75.
struct Taps {
  Taps(std::uint32_t at, std::uint32_t destinationSize, std::uint32_t sourceSize) {
    const float position = destinationSize > 1 ? at / (destinationSize - 1.0f) * (sourceSize - 1.0f) : 0;
    const int whole = static_cast<int>(position);
    for (int tap = 0; tap < 4; ++tap) {
      const float d = std::abs(position - (whole - 1 + tap));
      index[tap] = std::clamp<int>(whole - 1 + tap, 0, sourceSize - 1);
      weight[tap] = d <= 1 ? (1.25f * d - 2.25f) * d * d + 1 : ((-0.75f * d + 3.75f) * d - 6) * d + 3;
    }
  }

  std::uint32_t index[4];
  float weight[4];
};

}  // namespace

int bmHeapsort(void* base, std::size_t count, std::size_t elementBytes, int (*compare)(const void*, const void*)) {
  constexpr std::size_t kHeapFrom = 7;
  if (elementBytes == 0) return -1;
  const auto at = [&](std::size_t i) { return static_cast<std::uint8_t*>(base) + i * elementBytes; };
  const auto after = [&](std::size_t a, std::size_t b) { return compare(at(a), at(b)) > 0; };
  const auto swap = [&](std::size_t a, std::size_t b) { std::swap_ranges(at(a), at(a + 1), at(b)); };
  if (count < kHeapFrom) {
    for (std::size_t i = 1; i < count; ++i)
      for (std::size_t j = i; j > 0 && after(j - 1, j); --j) swap(j - 1, j);
    return 0;
  }

  const auto siftDown = [&](std::size_t node, std::size_t end) {
    for (;;) {
      std::size_t largest = node;
      for (const std::size_t child : {2 * node + 1, 2 * node + 2})
        if (child < end && after(child, largest)) largest = child;
      if (largest == node) return;
      swap(node, largest);
      node = largest;
    }
  };
  for (std::size_t parent = count / 2; parent-- > 0;) siftDown(parent, count);
  for (std::size_t end = count - 1; end > 0; --end) {
    swap(0, end);
    siftDown(0, end);
  }
  return 0;
}

void bmSoftmax(std::span<const float> logits, float* probabilities) {
  const float largest = std::ranges::max(logits);
  float sum = 0;
  for (std::size_t i = 0; i < logits.size(); ++i) sum += probabilities[i] = std::exp(logits[i] - largest);
  for (std::size_t i = 0; i < logits.size(); ++i) probabilities[i] /= sum;
}

void bmBufferPartialResizeCHW(const BmBuffer& source, BmBufferResizeMode mode, std::uint32_t channels,
                              std::uint32_t rowBegin, std::uint32_t rowEnd, std::uint32_t columnBegin,
                              std::uint32_t columnEnd, const BmBuffer& destination) {
  if (mode != kBmResizeBicubic || channels == 0) return;
  const std::uint32_t sourceHeight = source.rows / channels;
  const std::uint32_t height = destination.rows / channels;
  std::memset(destination.Row(0), 0, destination.rowBytes * height * channels);
  for (std::uint32_t channel = 0; channel < channels; ++channel) {
    for (std::uint32_t y = rowBegin; y < std::min(rowEnd, height); ++y) {
      const Taps rows(y, height, sourceHeight);
      for (std::uint32_t x = columnBegin; x < std::min(columnEnd, destination.columns); ++x) {
        const Taps columns(x, destination.columns, source.columns);
        float sum = 0;
        for (int i = 0; i < 4; ++i)
          for (int j = 0; j < 4; ++j)
            sum += rows.weight[i] * columns.weight[j] *
                   source.Row(channel * sourceHeight + rows.index[i])[columns.index[j]];
        destination.Row(channel * height + y)[x] = sum;
      }
    }
  }
}
