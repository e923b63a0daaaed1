// Where the blur measure looks, and how strong an edge must be.

#include <algorithm>
#include <cmath>
#include <cstring>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/Algorithm/BlurM/BlurM.h"
#include "camfirm/protocol/CameraChannels.h"

namespace BlurM {
namespace {

constexpr float kThresholdMax = 30;

// The edge threshold of a camera grows with the light. The rear cameras have fixed values beside that line.
struct ThresholdTuning {
  float intercept;
  float slope;
  bool hasFixedValues = false;
  std::uint16_t darkLux = 0;
  float inDarkness = 0;
  float forSmallObjects = 0;
  float lowLimit = 0;
  float belowLowLimit = 0;
};
constexpr ThresholdTuning kWide = {5.32619619f, 1.052176f, true, 6, 0.4f, 0.5f, 4, 4};
constexpr ThresholdTuning kTele = {-1.93558383f, 0.957367539f, true, 31, 0.15f, 0.2f, 1, 0.4f};
constexpr ThresholdTuning kOther = {kWide.intercept, kWide.slope};

// One direction of one object in a set of ROIs.
struct Axis {
  double &start, &end, &length, &pitch, &tiles, &side;
  std::int32_t& placed;
  double* positions;

  void WindowSet(double from, double to) const {
    start = from;
    end = to;
    length = to - from;
    pitch = length / tiles;
  }
  double Margin() const { return (side - pitch) * 0.5; }
  double Span() const { return placed > 0 ? positions[placed - 1] + side - positions[0] + 1 : 0; }
};

Axis Across(sBlurMRoiSet& set, std::uint32_t object) {
  return {set.winStartX[object],
          set.winEndX[object],
          set.winW[object],
          set.AFTile_subWinWidth[object],
          set.tilesX[object],
          set.AFTile_subWinWidthNearestPow2[object],
          set.AFTile_TileNumX[object],
          set.starts[object].AFTile_TileStartX};
}

Axis Down(sBlurMRoiSet& set, std::uint32_t object) {
  return {set.winStartY[object],
          set.winEndY[object],
          set.winH[object],
          set.AFTile_subWinHeight[object],
          set.tilesY[object],
          set.AFTile_subWinHeightNearestPow2[object],
          set.AFTile_TileNumY[object],
          set.starts[object].AFTile_TileStartY};
}

// The coarsest level that still has enough pixels.
std::uint8_t LevelChoose(const Context& context) {
  const auto large = [&](int level) {
    return static_cast<float>(context.inputs[level].width * context.inputs[level].height) / 562900 >= 0.3f;
  };
  return !large(0) || !large(1) ? 0 : large(2) ? 2 : 1;
}

void WindowsSet(const Context& context, const Input& input, sBlurMRoiSet& set) {
  constexpr double kColumns[kBlurMObjects] = {5, 1, 4}, kRows[kBlurMObjects] = {3, 1, 4};
  std::memset(&set, 0, sizeof set);
  std::ranges::copy(kColumns, set.tilesX);
  std::ranges::copy(kRows, set.tilesY);
  std::ranges::fill(set.blurTh, kThresholdMax);

  // The central 55 % of the width and 44 % of the height.
  const float left = input.width * 0.45f * 0.5f, top = input.height * 0.56f * 0.5f;
  Across(set, BLURM_DEFAULT).WindowSet(left, double{input.width * 0.55f} + left);
  Down(set, BLURM_DEFAULT).WindowSet(top, input.height * 0.44 + top);
  set.enable[BLURM_DEFAULT] = 1;

  // From the first focus window to the far corner of another.
  const auto span = [&](eBlurMObject object, std::uint32_t last, double areaMax) {
    const auto x = [&](std::uint32_t perMille) -> double { return perMille * input.width / 1000; };
    const auto y = [&](std::uint32_t perMille) -> double { return perMille * input.height / 1000; };
    const double x0 = x(context.winX[0]), x1 = x(context.winX[last] + context.winWidth[last]);
    const double y0 = y(context.winY[0]), y1 = y(context.winY[last] + context.winHeight[last]);
    if ((x1 - x0) * (y1 - y0) > areaMax) return;
    Across(set, object).WindowSet(x0, x1);
    Down(set, object).WindowSet(y0, y1);
    set.enable[object] = 1;
  };
  if (context.isFD) span(BLURM_FD, 0, kRoiPixelsMax);
  if (context.isTTF) span(BLURM_TTF, kWindows - 1, INFINITY);
}

// Each ROI is centred on its tile, and moved into the image where it would leave it.
void TilesPlace(const Axis& axis, std::uint32_t extent) {
  for (double* value : {&axis.start, &axis.end, &axis.length, &axis.pitch})
    *value = std::round(static_cast<float>(*value));
  axis.pitch -= std::fmod(axis.pitch, 2);
  axis.side = axis.pitch > 0 ? 1 : 0;
  while (axis.side < std::min<double>(axis.pitch, kRoiSideMax)) axis.side *= 2;

  const double tiles = std::min<double>(axis.tiles, kBlurMTiles);
  int placed = 0;
  for (double x = std::trunc(axis.start - axis.Margin()); x <= axis.end + axis.Margin() && placed < tiles;
       x = std::trunc(x + axis.pitch))
    axis.positions[placed++] = Clamp(x, 0, extent - axis.side);
  axis.placed = placed;
}

void createROI(const Axis& across, const Axis& down, const Input& input, const Log& log) {
  TilesPlace(across, input.width);
  TilesPlace(down, input.height);
  if (!log) return;
  log("BlurM: AFTile_subWinWidth = %f\n", across.pitch);
  log("BlurM: AFTile_subWinHeight = %f\n", down.pitch);
  log("BlurM: AFTile_subWinWidthNearestPow2 = %f\n", across.side);
  log("BlurM: AFTile_subWinHeightNearestPow2 = %f\n", down.side);
  log("BlurM: AFTile_superWidthPow2Adjust = %f\n", across.Margin());
  log("BlurM: AFTile_superHeightPow2Adjust = %f\n", down.Margin());
  log("BlurM: AFTile_superWidthAdjust = %f\n", across.Span());
  log("BlurM: AFTile_superHeightAdjust = %f\n", down.Span());
}

// The line holds for a tile as large as the central window, and is scaled down with a smaller tile's area.
float Threshold(const ThresholdTuning& tuning, std::uint16_t lux, const sBlurMRoiSet& set, std::uint32_t object) {
  float threshold = tuning.intercept + tuning.slope * lux;
  const double area = set.AFTile_subWinWidth[object] * set.AFTile_subWinHeight[object];
  const double reference = set.winW[BLURM_DEFAULT] * set.winH[BLURM_DEFAULT];
  if (area < reference) threshold = Quotient(area, reference) * threshold;
  threshold = std::min(threshold, kThresholdMax);

  if (!tuning.hasFixedValues) return threshold;
  if (lux < tuning.darkLux) return tuning.inDarkness;
  if (object == BLURM_FD || object == BLURM_TTF) return tuning.forSmallObjects;
  return threshold < tuning.lowLimit ? tuning.belowLowLimit : threshold;
}

void PositionsLog(const Axis& axis, const char* countLine, const char* title, const Log& log) {
  log(countLine, axis.placed);
  log(title);
  for (int i = 0; i < axis.placed; ++i) log("BlurM: %.2f\n", axis.positions[i]);
  log("BlurM: \n ");
  log("BlurM: ];\n");
}

void ObjectLog(Context& context, std::size_t level, std::uint32_t object, const Log& log) {
  sBlurMRoiSet& set = context.config.roiSets[level];
  const Axis x = Across(set, object), y = Down(set, object);
  log("BlurM: CH%d #%08d PyrLvl[%zu]UseLvl[%d]:%dx%d [%.2f %.2f %.2f %.2f %.2f %.2f %.2f %.2f] - %s:%.2fx%.2f\n",
      context.channel, context.frameNumber, level, context.config.useLevel, context.inputs[level].width,
      context.inputs[level].height, x.start, y.start, x.end, y.end, x.length, y.length, x.pitch, y.pitch,
      kObjectNames[object], x.tiles, y.tiles);
  log("BlurM: blurTh = %f (lux = %d)\n", set.blurTh[object], context.lux);
  PositionsLog(x, "BlurM: AFTile_TileNumX = %d\n", "BlurM: AFTile_TileStartX = [\n", log);
  PositionsLog(y, "BlurM: AFTile_TileNumY = %d\n", "BlurM: AFTile_TileStartY = [\n", log);
  log("BlurM: AFTile = [\n");
  for (int row = 0; row < y.placed; ++row)
    for (int column = 0; column < x.placed; ++column)
      log("BlurM: [%.2f, %.2f, %.2f, %.2f];\n", x.positions[column], y.positions[row], x.side, y.side);
  log("BlurM: ];\n");
}

}  // namespace

void Prepare(Context* context, Log::Printer printer) {
  const Log log(printer, context->logFlags);
  context->version = kVersion;
  context->prepared = 1;
  context->result = kNotMeasured;

  sBlurMConfig& config = context->config;
  config.channel = context->channel;
  config.frameNumber = context->frameNumber;
  config.lensPosition = context->lensPosition;
  config.lensPositionFlag = context->lensPositionFlag;
  config.lux = context->lux;
  config.isDEFAULT = context->isDEFAULT;
  config.isFD = context->isFD;
  config.isTTF = context->isTTF;
  config.useLevel = LevelChoose(*context);
  const ThresholdTuning& tuning = context->channel == kWideChannel   ? kWide
                                  : context->channel == kTeleChannel ? kTele
                                                                     : kOther;
  config.thSlope = tuning.slope;
  config.thIntercept = tuning.intercept;

  for (std::size_t level = 0; level < kBlurMLevels; ++level) {
    sBlurMRoiSet& set = config.roiSets[level];
    WindowsSet(*context, context->inputs[level], set);
    for (std::uint32_t object = 0; object < kBlurMObjects; ++object) {
      if (set.enable[object] != 1) continue;
      createROI(Across(set, object), Down(set, object), context->inputs[level], log);
      set.blurTh[object] = Threshold(tuning, context->lux, set, object);
      if (log) ObjectLog(*context, level, object, log);
    }
  }
}

}  // namespace BlurM
