// Measures the tiles of a prepared context.

#include <algorithm>
#include <bit>
#include <cstring>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/Algorithm/BlurM/BlurM.h"
#include "camfirm/filters/Algorithm/BlurM/Wavelet.h"

namespace BlurM {
namespace {

constexpr int kSampleScale = 16;
constexpr int kNoiseShift = 1;  // The noise floor lies half a standard deviation above the mean edge.

// The lines that one level of the transform logs.
struct LevelLines {
  const char *height, *width, *approximation, *diagonalMean, *diagonalHeight, *diagonalWidth, *diagonal, *deviation,
      *sigma, *edgeMean;
};
constexpr LevelLines kLevel1Lines = {
    "BlurM: height_l1 = %d\n",    "BlurM: width_l1 = %d\n",    "BlurM: a1 = [\n", "BlurM: d1_median = %d\n",
    "BlurM: height_d1 = %d\n",    "BlurM: width_d1 = %d\n",    "BlurM: d1 = [\n", "BlurM: d1_mad_median = %d\n",
    "BlurM: d1_mad_sigma = %d\n", "BlurM: emap1_median = %d\n"};
constexpr LevelLines kLevel2Lines = {
    "BlurM: height_l2 = %d\n",    "BlurM: width_l2 = %d\n",    "BlurM: a2 = [\n", "BlurM: d2_median = %d\n",
    "BlurM: height_d2 = %d\n",    "BlurM: width_d2 = %d\n",    "BlurM: d2 = [\n", "BlurM: d2_mad_median = %d\n",
    "BlurM: d2_mad_sigma = %d\n", "BlurM: emap2_median = %d\n"};

bool Holds(const Input& input) {
  return input.height != 0 && std::uint64_t{input.stride} * (input.height - 1) + input.width <= input.size;
}

bool Fits(double start, int side, std::uint32_t extent) {
  return side >= 4 && side <= int{kRoiSideMax} && std::has_single_bit<unsigned>(side) && start >= 0 &&
         start + side <= extent;
}

void PixelsTake(const std::uint8_t* __restrict from, int count, std::uint8_t* __restrict pixels,
                Sample* __restrict samples) {
  for (int i = 0; i < count; ++i) {
    pixels[i] = from[i];
    samples[i] = from[i] * kSampleScale;
  }
}

template <std::size_t samples>
Bands BandsOf(const Block& x, BandAreas<samples>& areas) {
  return {x.Halved(areas.a), x.Halved(areas.h), x.Halved(areas.v), x.Halved(areas.d)};
}

// Decomposes a block, and leaves its edge map without the noise floor in `filtered`. The diagonal band holds little
// but noise.
void EdgesFind(const Block& x, const Bands& bands, Sample* edgeArea, const Block& filtered, Buffers& work,
               const LevelLines& lines, const Log& log) {
  const bool splitFits = x.Samples().size() <= std::size(work.split);
  hlwt2(x, bands, work.split, splitFits ? work.split + Buffers::kLevel1 : reinterpret_cast<Sample*>(work.pixels), log);
  log(lines.height, bands.a.height);
  log(lines.width, bands.a.width);
  Dump(lines.approximation, bands.a, log);
  const Block edges = filtered.Like(edgeArea);
  calcEmap(bands, edges, log);

  const Sample diagonalMean = Mean(bands.d);
  log("BlurM: length = %d\n", bands.d.width * bands.d.height);
  Dump("BlurM: x = [\n", bands.d, log);
  log("BlurM: mean(x) = %d\n", diagonalMean);
  log(lines.diagonalMean, diagonalMean);
  log(lines.diagonalHeight, bands.d.height);
  log(lines.diagonalWidth, bands.d.width);
  Dump(lines.diagonal, bands.d, log);
  const Noise noise = calcNoiseMAD_Mean(bands.d, diagonalMean, work.deviations, log);
  log(lines.deviation, noise.madMean);
  log(lines.sigma, noise.sigma);

  const Sample edgeMean = Mean(edges);
  log(lines.edgeMean, edgeMean);
  calcNoiseFilter(edges, edgeMean, kNoiseShift, noise.sigma, filtered, log);
}

// The mean edge in pixel levels; 0 without edges.
float Sharpness(const Block& edges, const Log& log) {
  std::int32_t sum = 0, count = 0;
  for (const Sample edge : edges.Samples()) {
    sum += std::max<Sample>(edge, 0);
    count += edge > 0;
  }
  const float sharpness = Quotient<float>(static_cast<float>(sum) / kSampleScale, count);
  log("BlurM: sharpness = %f\n", sharpness);
  return sharpness;
}

void TileMeasure(const Block& roi, float threshold, Buffers& work, sBlurMTile& tile, std::uint32_t object,
                 const Log& log) {
  const Bands fine = BandsOf(roi, work.bands1), coarse = BandsOf(fine.a, work.bands2);
  const Block fineEdges = fine.a.Like(work.filtered1), fineMaxima = coarse.a.Like(work.maxima1);
  const Block coarseEdges = coarse.a.Like(work.filtered2);
  EdgesFind(roi, fine, work.edges1, fineEdges, work, kLevel1Lines, log);
  calcEmax(fineEdges, fineMaxima, log);
  tile.sharpnessL1[object] = Sharpness(fineMaxima, log);
  EdgesFind(fine.a, coarse, work.edges2, coarseEdges, work, kLevel2Lines, log);
  tile.sharpnessL2[object] = Sharpness(coarseEdges, log);
  const Blur blur = detectBlur(fineMaxima, coarseEdges, threshold, log);
  tile.blurConf[object] = blur.confidence;
  tile.blurExtent[object] = blur.extent;
}

void ObjectMeasure(Context& context, const sBlurMRoiSet& set, std::uint32_t object, const Input& input,
                   const std::uint8_t* image, const Log& log) {
  Buffers& work = context.buffers;
  const Block roi = {work.samples, Saturate<int>(set.AFTile_subWinWidthNearestPow2[object]),
                     Saturate<int>(set.AFTile_subWinHeightNearestPow2[object])};
  const int columns = Clamp<int>(set.AFTile_TileNumX[object], 0, kBlurMTiles);
  const int rows = Clamp<int>(set.AFTile_TileNumY[object], 0, kBlurMTiles);
  for (int tile = 0; tile < std::min<int>(columns * rows, kBlurMTiles); ++tile) {
    const int column = tile % columns, row = tile / columns;
    const double x = set.starts[object].AFTile_TileStartX[column], y = set.starts[object].AFTile_TileStartY[row];
    if (!Fits(x, roi.width, input.width) || !Fits(y, roi.height, input.height)) continue;

    const std::uint8_t* origin = image + static_cast<std::size_t>(y) * input.stride + static_cast<std::size_t>(x);
    for (int line = 0; line < roi.height; ++line)
      PixelsTake(origin + std::size_t{input.stride} * line, roi.width, work.pixels + line * roi.width,
                 &roi.At(0, line));
    log("BlurM: PYRYU8[%dx%df][OBJ=%d][Y=%d][X=%d]=[\n", roi.width, roi.height, object, row, column);
    printPyrRoiU8(origin, roi.width, roi.height, input.stride, log);
    log("BlurM: ];\n");
    log("BlurM: ROIS16[%dx%df][OBJ=%d][Y=%d][X=%d]=[\n", roi.width, roi.height, object, row, column);
    print2dRoiDBL(roi, log);
    log("BlurM: ];\n");
    TileMeasure(roi, set.blurTh[object], work, context.output.tiles[tile], object, log);
  }
}

void InputsLog(const Context& context, const std::uint8_t* const* levels, const Log& log) {
  log("BlurM: #%08d (%4d x %4d) inputCount = %d\n", context.frameNumber, context.frameWidth, context.frameHeight,
      context.inputCount);
  for (std::size_t i = 0; i < std::min(context.inputCount, kBlurMLevels); ++i) {
    const Input input = context.inputs[i];
    log("BlurM: input[%zu] = %p (level = %d) %d x %d, stride = %d, size = %d\n", i, levels[i], input.level, input.width,
        input.height, input.stride, input.size);
    if (!levels[i] || !Holds(input)) continue;
    CornersLog(levels[i], input.width, input.height, input.stride, "BlurM: %3d %3d %3d %3d ... %3d %3d %3d %3d\n",
               "BlurM: ... ... ... ... ... ... ... ... ...\n", log);
  }
}

void OutputLog(const Context::Output& output, std::uint32_t object, const Log& log) {
  static constexpr struct {
    const char* title;
    float (sBlurMTile::*values)[kBlurMObjects];
  } kValues[] = {{"BlurM: sharpnessL1 = [\n", &sBlurMTile::sharpnessL1},
                 {"BlurM: sharpnessL2 = [\n", &sBlurMTile::sharpnessL2},
                 {"BlurM: blurConf = [\n", &sBlurMTile::blurConf},
                 {"BlurM: blurExtent = [\n", &sBlurMTile::blurExtent}};
  log("BlurM: Output[OBJ=%s]:\n", kObjectNames[object]);
  for (const auto& [title, values] : kValues) {
    log(title);
    for (std::size_t tile = 0; tile < kBlurMTiles; ++tile)
      log("BlurM: [%2zu %010.6f];\n", tile, (output.tiles[tile].*values)[object]);
    log("BlurM: ];\n");
  }
}

}  // namespace

void Process(Context* context, const std::uint8_t* const* levels, Log::Printer printer) {
  const Log log(printer, context->logFlags);
  if (context->version != kVersion) {
    context->result = kIncompatibleVersion;
    log("BlurM: incompatible context version (expected %d, got %d)\n", kVersion, context->version);
    return;
  }
  if (log) InputsLog(*context, levels, log);
  std::memset(context->output.tiles, 0, sizeof context->output.tiles);
  std::memcpy(context->output.config, &context->config, sizeof context->config);

  const std::uint32_t level = std::min<std::uint32_t>(context->config.useLevel, kBlurMLevels - 1);
  const sBlurMRoiSet& set = context->config.roiSets[level];
  const Input input = context->inputs[level];
  for (std::uint32_t object = 0; levels[level] && Holds(input) && object < kBlurMObjects; ++object)
    if (set.enable[object] == 1) ObjectMeasure(*context, set, object, input, levels[level], log);
  for (std::uint32_t object = 0; log && object < kBlurMObjects; ++object)
    if (set.enable[object] == 1) OutputLog(context->output, object, log);
  context->result = kMeasured;
}

}  // namespace BlurM
