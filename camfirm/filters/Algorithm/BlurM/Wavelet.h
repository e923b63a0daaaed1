#pragma once

#include <span>

#include "camfirm/filters/Algorithm/BlurM/BlurMTypes.h"

// The steps of the blur measure. Arithmetic on samples wraps at 16 bits.
namespace BlurM {

// Rows of samples without gaps, in memory that belongs to the caller.
struct Block {
  std::span<Sample> Samples() const { return {data, static_cast<std::size_t>(width * height)}; }
  Sample& At(int x, int y) const { return data[y * width + x]; }
  Block Like(Sample* other) const { return {other, width, height}; }
  Block Halved(Sample* other) const { return {other, width / 2, height / 2}; }

  Sample* data;
  int width;
  int height;
};

struct Bands {
  Block a;  // Low in both directions, at twice the input's level.
  Block h;  // Vertical differences.
  Block v;  // Horizontal differences.
  Block d;  // Diagonal ones.
};

// One level of the Haar wavelet, by lifting. The sides of `x` are even, the bands have half of them, and the two work
// areas each hold half of `x`.
void hlwt2(const Block& x, const Bands& bands, Sample* evenCols, Sample* oddCols, const Log& log);

// The magnitude of the three detail bands.
void calcEmap(const Bands& bands, const Block& emap, const Log& log);

// Truncates towards zero; 0 for an empty block.
Sample Mean(const Block& x);

struct Noise {
  Sample madMean;  // The mean absolute deviation.
  Sample sigma;    // The standard deviation of Gaussian noise that would have it.
};
Noise calcNoiseMAD_Mean(const Block& x, Sample mean, Sample* scratch, const Log& log);

// Soft thresholding at mean + sigma / 2^shift.
void calcNoiseFilter(const Block& x, Sample mean, int shift, Sample sigma, const Block& out, const Log& log);

// The maximum of each 2 x 2 block.
void calcEmax(const Block& x, const Block& out, const Log& log);

struct Blur {
  float confidence;  // The share of edges that are strongest on the fine level.
  float extent;      // Of the edges that are strongest on the coarse level, the share that the fine level lacks.
};
// The maps have the same size. The threshold is in pixel levels.
Blur detectBlur(const Block& fine, const Block& coarse, float blurTh, const Log& log);

// Log the four corners of a block, 4 x 4 values each; nothing of a smaller block.
void print2dRoiDBL(const Block& x, const Log& log);
void printPyrRoiU8(const std::uint8_t* data, int width, int height, std::size_t stride, const Log& log);
// Logs a title, the corners and the end mark.
void Dump(const char* title, const Block& x, const Log& log);

template <typename T>
void CornersLog(const T* data, int width, int height, std::size_t stride, const char* line, const char* gap,
                const Log& log) {
  constexpr int kCorner = 4;
  if (!log || width < kCorner || height < kCorner) return;
  for (int i = 0; i < 2 * kCorner; ++i) {
    if (i == kCorner) log(gap);
    const T* left = data + stride * (i < kCorner ? i : height - 2 * kCorner + i);
    const T* right = left + width - kCorner;
    log(line, left[0], left[1], left[2], left[3], right[0], right[1], right[2], right[3]);
  }
}

}  // namespace BlurM
