#include "camfirm/filters/Algorithm/BlurM/Wavelet.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "camfirm/common/math/Arithmetic.h"

namespace BlurM {
namespace {

constexpr int kPixelShift = 4;

// Turns a pair into its mean, rounded down, and half its difference.
void Lift(Sample& first, Sample& second) {
  second = static_cast<Sample>(second - first) >> 1;
  first += second;
}

// The areas of these loops never overlap, so that the compiler can take eight samples at a time.
using From = const Sample* __restrict;
using To = Sample* __restrict;

void ColumnsSplit(From x, int pairs, To even, To odd) {
  for (int i = 0; i < pairs; ++i) {
    even[i] = x[2 * i];
    odd[i] = x[2 * i + 1];
  }
}

void ColumnsLift(int pairs, To even, To odd) {
  for (int i = 0; i < pairs; ++i) Lift(even[i], odd[i]);
}

void RowsCombine(From upper, From lower, int width, To sum, To difference) {
  for (int i = 0; i < width; ++i) {
    sum[i] = upper[i] + lower[i];
    difference[i] = lower[i] - upper[i];
  }
}

void RowsLift(From upper, From lower, int width, To mean, To difference) {
  for (int i = 0; i < width; ++i) {
    mean[i] = upper[i];
    difference[i] = lower[i];
    Lift(mean[i], difference[i]);
  }
}

// The root is exact, so that every processor gets the same map: a first one in single precision may be off by one.
void Magnitude(From h, From v, From d, std::size_t count, To out) {
  const auto square = [](int value) { return static_cast<std::uint32_t>(value * value); };
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t energy = square(h[i]) + square(v[i]) + square(d[i]);
    const auto root = static_cast<std::uint32_t>(std::sqrt(static_cast<float>(energy)));
    out[i] = static_cast<Sample>(root - (root * root > energy) + ((root + 1) * (root + 1) <= energy));
  }
}

void BlocksMax(From upper, From lower, int width, To out) {
  for (int i = 0; i < width; ++i)
    out[i] = std::max(std::max(upper[2 * i], upper[2 * i + 1]), std::max(lower[2 * i], lower[2 * i + 1]));
}

}  // namespace

void print2dRoiDBL(const Block& x, const Log& log) {
  CornersLog(x.data, x.width, x.height, x.width, "BlurM: [%6d %6d %6d %6d ... %6d %6d %6d %6d]\n",
             "BlurM: [...... ...... ...... ...... ... ...... ...... ...... ......]\n", log);
}

void printPyrRoiU8(const std::uint8_t* data, int width, int height, std::size_t stride, const Log& log) {
  CornersLog(data, width, height, stride, "BlurM: [%3d %3d %3d %3d ... %3d %3d %3d %3d]\n",
             "BlurM: [... ... ... ... ... ... ... ... ...]\n", log);
}

void Dump(const char* title, const Block& x, const Log& log) {
  log(title);
  print2dRoiDBL(x, log);
  log("BlurM: ];\n");
}

void hlwt2(const Block& x, const Bands& bands, Sample* evenCols, Sample* oddCols, const Log& log) {
  log("BlurM: hlwt2\n");
  Dump("BlurM: img_data = [\n", x, log);
  const Block low = {evenCols, x.width / 2, x.height}, high = low.Like(oddCols);
  const auto halvesLog = [&](const char* step) {
    log(step);
    Dump("BlurM: L = [\n", low, log);
    Dump("BlurM: H = [\n", high, log);
  };
  const int pairs = low.width * low.height;
  ColumnsSplit(x.data, pairs, evenCols, oddCols);
  log("BlurM: h_cnt_split = %d\n", pairs);
  halvesLog("BlurM: Splitting\n");
  ColumnsLift(pairs, evenCols, oddCols);
  halvesLog("BlurM: Lifting\n");

  const auto [a, h, v, d] = bands;
  for (int row = 0; row < a.height; ++row) {
    RowsCombine(&low.At(0, 2 * row), &low.At(0, 2 * row + 1), a.width, &a.At(0, row), &h.At(0, row));
    RowsLift(&high.At(0, 2 * row), &high.At(0, 2 * row + 1), v.width, &v.At(0, row), &d.At(0, row));
  }
  log("BlurM: v_cnt_split = %d\n", a.width * a.height);
  Dump("BlurM: a = [\n", a, log);
  Dump("BlurM: h = [\n", h, log);
  Dump("BlurM: v = [\n", v, log);
  Dump("BlurM: d = [\n", d, log);
}

void calcEmap(const Bands& bands, const Block& emap, const Log& log) {
  Magnitude(bands.h.data, bands.v.data, bands.d.data, emap.Samples().size(), emap.data);
  log("BlurM: calcEmap\n");
  log("BlurM: height=%d\n", emap.height);
  log("BlurM: width=%d\n", emap.width);
  Dump("BlurM: emap = [\n", emap, log);
}

Sample Mean(const Block& x) {
  const std::span samples = x.Samples();
  static_assert(kRoiPixelsMax <= 1 << 16);  // so that the sum fits
  return Quotient<std::int32_t>(std::accumulate(samples.begin(), samples.end(), 0), samples.size());
}

Noise calcNoiseMAD_Mean(const Block& x, Sample mean, Sample* scratch, const Log& log) {
  std::ranges::transform(x.Samples(), scratch,
                         [mean](Sample value) { return std::abs(static_cast<Sample>(value - mean)); });
  const Sample deviation = Mean(x.Like(scratch));
  const Noise noise = {deviation, static_cast<Sample>(5 * deviation >> 2)};
  log("BlurM: length = %d\n", x.width * x.height);
  log("BlurM: x_mean = %d\n", mean);
  Dump("BlurM: x = [\n", x, log);
  Dump("BlurM: abs(x-mean(x)) = [\n", x.Like(scratch), log);
  log("BlurM: mean(x) = %d\n", deviation);
  log("BlurM: x_tmp_mean = %d\n", deviation);
  log("BlurM: x_mad_mean = %d\n", noise.madMean);
  log("BlurM: x_mad_sigma = %d\n", noise.sigma);
  return noise;
}

void calcNoiseFilter(const Block& x, Sample mean, int shift, Sample sigma, const Block& out, const Log& log) {
  const Sample threshold = mean + (sigma >> shift);
  std::ranges::transform(x.Samples(), out.data,
                         [threshold](Sample value) { return value > threshold ? value - threshold : 0; });
  log("BlurM: length = %d\n", x.width * x.height);
  log("BlurM: x_median = %d\n", mean);
  log("BlurM: noise_factor = %d\n", shift);
  log("BlurM: x_sigma = %d\n", sigma);
  log("BlurM: sft_thr = %d\n", threshold);
  Dump("BlurM: x = [\n", x, log);
  Dump("BlurM: x_th = [\n", out, log);
}

void calcEmax(const Block& x, const Block& out, const Log& log) {
  for (int row = 0; row < out.height; ++row)
    BlocksMax(&x.At(0, 2 * row), &x.At(0, 2 * row + 1), out.width, &out.At(0, row));
  Dump("BlurM: xmax = [\n", out, log);
}

Blur detectBlur(const Block& fine, const Block& coarse, float blurTh, const Log& log) {
  const int threshold = Saturate<int>(blurTh);
  int edges = 0, sharp = 0, gradual = 0, blurred = 0;  // The last two count double.
  for (std::size_t i = 0; i < fine.Samples().size(); ++i) {
    const int a = fine.data[i] >> kPixelShift, b = coarse.data[i] >> kPixelShift;
    if (std::max(a, b) <= threshold) continue;
    ++edges;
    if (a > b) ++sharp;
    if (b > a) gradual += 2;
    if (b > a && a < threshold) blurred += 2;
  }
  const Blur blur = {Quotient<float>(sharp, edges), gradual != 0 ? static_cast<float>(blurred) / gradual : 1};
  log("BlurM: Nedge      = %d\n", edges);
  log("BlurM: Nda        = %d\n", sharp);
  log("BlurM: Nrg        = %d\n", gradual);
  log("BlurM: Nbrg       = %d\n", blurred);
  log("BlurM: blurConf   = %f\n", blur.confidence);
  log("BlurM: blurExtent = %f\n", blur.extent);
  return blur;
}

}  // namespace BlurM
