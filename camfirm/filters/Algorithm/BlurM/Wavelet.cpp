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
  for (int i = 0; i < pairs; ++i) {
    evenCols[i] = x.data[2 * i];
    oddCols[i] = x.data[2 * i + 1];
  }
  log("BlurM: h_cnt_split = %d\n", pairs);
  halvesLog("BlurM: Splitting\n");
  for (int i = 0; i < pairs; ++i) Lift(evenCols[i], oddCols[i]);
  halvesLog("BlurM: Lifting\n");

  const auto [a, h, v, d] = bands;
  for (int row = 0; row < a.height; ++row) {
    for (int column = 0; column < a.width; ++column) {
      const Sample upper = low.At(column, 2 * row), lower = low.At(column, 2 * row + 1);
      a.At(column, row) = upper + lower;
      h.At(column, row) = lower - upper;
      v.At(column, row) = high.At(column, 2 * row);
      d.At(column, row) = high.At(column, 2 * row + 1);
      Lift(v.At(column, row), d.At(column, row));
    }
  }
  log("BlurM: v_cnt_split = %d\n", a.width * a.height);
  Dump("BlurM: a = [\n", a, log);
  Dump("BlurM: h = [\n", h, log);
  Dump("BlurM: v = [\n", v, log);
  Dump("BlurM: d = [\n", d, log);
}

// The root is exact, so that every processor gets the same map.
void calcEmap(const Bands& bands, const Block& emap, const Log& log) {
  const auto square = [](int value) { return static_cast<std::uint32_t>(value * value); };
  for (std::size_t i = 0; i < emap.Samples().size(); ++i) {
    const double energy = square(bands.h.data[i]) + square(bands.v.data[i]) + square(bands.d.data[i]);
    emap.data[i] = static_cast<Sample>(static_cast<int>(std::sqrt(energy)));
  }
  log("BlurM: calcEmap\n");
  log("BlurM: height=%d\n", emap.height);
  log("BlurM: width=%d\n", emap.width);
  Dump("BlurM: emap = [\n", emap, log);
}

Sample Mean(const Block& x) {
  const std::span samples = x.Samples();
  return Quotient<std::int64_t>(std::accumulate(samples.begin(), samples.end(), std::int64_t{0}), samples.size());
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
  std::ranges::transform(x.Samples(), out.data, [threshold](Sample value) { return std::max(value - threshold, 0); });
  log("BlurM: length = %d\n", x.width * x.height);
  log("BlurM: x_median = %d\n", mean);
  log("BlurM: noise_factor = %d\n", shift);
  log("BlurM: x_sigma = %d\n", sigma);
  log("BlurM: sft_thr = %d\n", threshold);
  Dump("BlurM: x = [\n", x, log);
  Dump("BlurM: x_th = [\n", out, log);
}

void calcEmax(const Block& x, const Block& out, const Log& log) {
  for (int row = 0; row < out.height; ++row) {
    for (int column = 0; column < out.width; ++column) {
      const Sample *upper = &x.At(2 * column, 2 * row), *lower = upper + x.width;
      out.At(column, row) = std::max({upper[0], upper[1], lower[0], lower[1]});
    }
  }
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
