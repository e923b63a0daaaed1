// The descriptors of all sensors with phase pixels. Their focus models are smooth maps that are computed at compile
// time.

#include "camfirm/bases/PDAF/SensorDescr.h"

#include <algorithm>
#include <initializer_list>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace PDAF {
namespace {

// Correlation scores up to 900 get no weight, and 975 gets the full one. The gain curves
// strengthen the correlation as noise grows: at a noise gain of 1.2, a score of 950 weighs 0.5 *
// 1.8 = 0.9. Each curve lists its points by ascending x and fills all eight, since a left-out
// point would leave a default one behind the last.
constexpr FocusTuning::Engine kEngine = {
    .blockSize0 = 1,
    .blockSize1 = 2,
    .crossCheck = {.on = true,
                   .scoreWeight = {{0, 0}, {850, 0}, {875, 0}, {900, 0}, {925, 0.25}, {950, 0.5}, {975, 1}, {1000, 1}},
                   .exponentSmaller =
                       {{1, -8}, {2, -3.25}, {4, -2.75}, {8, -2.25}, {16, -1.75}, {32, -1.25}, {64, -1}, {128, -1}},
                   .exponentLarger =
                       {{1, -8}, {2, -4}, {4, -2}, {8, -1}, {16, -0.5}, {32, -0.25}, {64, -0.125}, {128, -0.125}}},
    .scoreWeightGain = {{0, 1}, {0.5, 1}, {0.85, 1.4}, {1.2, 1.8}, {1.55, 2.2}, {1.9, 2.6}, {2.25, 3}, {10, 3}},
    .exponentGain =
        {{0, 0.3}, {0.5, 0.3}, {0.85, 0.26}, {1.2, 0.22}, {1.55, 0.18}, {1.9, 0.14}, {2.25, 0.1}, {10, 0.1}},
    .correlationChecks = 1,
    .correlationAvailable = true,
    .aggregationSize = 3};

// The levels ascend by the lens's distance from its target, and the correlation joins in from the
// third. Four of the five places are used, so levelCount must follow any change to the list. The
// gain limit is absent because TuningOf sets it for each sensor.
constexpr FocusTuning::Power kVideoPower = {.enabled = true,
                                            .dutyLimit = 16,
                                            .levelCount = 4,
                                            .levels = {{1, 72, false}, {8, 72, false}, {16, 72, true}, {256, 72, true}},
                                            .lowLight = {0, 56, true}};
// The last level's 65535 is the largest value its type can hold. The gain limit is set here, as
// TuningOf replaces only that of video.
constexpr FocusTuning::Power kPhotoPower = {
    .enabled = true,
    .dutyLimit = 22,
    .levelCount = 4,
    .levels = {{1, 128, false}, {8, 128, false}, {16, 128, true}, {256, 65535, true}},
    .gainLimit = 1,
    .lowLight = {0, 72, true}};

// A face is focused on wherever it is. Other objects must be larger towards the edges, and share the frame with the
// default region.
constexpr FocusTuning::ObjectParams kFace = {.minArea = 96 * 96, .sizeCurve = {}};
// An object must cover 36864 square pixels and be at least half visible, 128 of 256. Its smallest
// size grows from 80 thousandths in the centre to 240 at the edge, with a slack of 26 / 256, about
// a tenth.
constexpr FocusTuning::ObjectParams kSubject = {.minArea = 192 * 192,
                                                .addDefault = true,
                                                .sizeConstraint = true,
                                                .sizeCurve = {{0, 80}, {333, 100}, {666, 160}, {1000, 240}},
                                                .minVisible = 128,
                                                .sizeSlack = 26};

// The curves of smoothing and step run over the frame rate, so that a move takes about the same time at every rate.
constexpr FocusTuning::Control ControlOf(float settleSeconds, float stepsPerSecond) {
  // The rates must ascend, as the x values of both curves, and must not be 0, because the step is
  // divided by them.
  constexpr float kRates[kCurvePoints] = {1, 8, 15, 24, 30, 60, 120, 240};
  FocusTuning::Control control = {
      .blendCurve = {{0, 0.5}, {2, 0.5}, {4, 0.6}, {8, 0.7}, {16, 0.8}, {32, 0.9}, {64, 1}, {255, 1}},
      .smoothingCurve = {},
      .maxStepCurve = {},
      .minStep = 1};
  for (int i = 0; i < kCurvePoints; ++i) {
    // For video at 30 frames per second, the smoothing is 30 * 0.15 = 4.5 and the largest step 360
    // / 30 = 12. At 1 frame per second the step would be 360 and is cut to 255.
    control.smoothingCurve[i] = {kRates[i], kRates[i] * settleSeconds};
    control.maxStepCurve[i] = {kRates[i], std::min(stepsPerSecond / kRates[i], 255.0f)};
  }
  return control;
}

// Holds what the sensors have in common, and their descriptors overwrite single fields afterwards.
// The lists follow the enumerations: video before photo, and face, human, pet, saliency. The empty
// last entry keeps kDisabled as the smallest area, which leaves saliency out. The empty second
// region limit sets no limit for the alternative mode.
constexpr FocusTuning TuningOf(float videoGainLimit, float correlationNoiseGain) {
  FocusTuning tuning = {.minTileSize = {160, 160},
                        .defaultMinSize = {640, 480},
                        .defaultMaxSize = {2560, 1920},
                        .maxActiveSize = {1280, 960},
                        .roiLimits = {{{2560, 1920}, 256}, {}},
                        .engine = kEngine,
                        .power = {kVideoPower, kPhotoPower},
                        .objectParams = {{kFace, kFace}, {kSubject, kSubject}, {kSubject, kSubject}, {}},
                        .control = {ControlOf(0.15, 360), ControlOf(0.03, 1920)},
                        .tapControl = {ControlOf(0.08, 720), ControlOf(0.03, 1920)},
                        .focusMapSize = {},
                        .focusMapMergeMethod = 1,
                        .focusMapWorkload = -1};
  // The shared power and engine records are constants, so the sensor's own limits go into the
  // copies.
  tuning.power[VIDEO].gainLimit = videoGainLimit;
  tuning.engine.correlationNoiseGain = correlationNoiseGain;
  return tuning;
}

// An empty map size marks a sensor without a focus map, so this call is what gives a sensor one.
constexpr void FocusMapAdd(FocusTuning& tuning, std::uint32_t verticalMode) {
  tuning.focusMapSize = {4032, 3024};
  tuning.focusMapVerticalMode = verticalMode;
  tuning.focusMapCorrelation = true;
}

constexpr FocusLayout LayoutOf(std::initializer_list<FocusLayout::Entry> entries) {
  FocusLayout layout;
  // Nothing is sorted here: the descriptors below already list their grids by y and then x. A
  // seventeenth entry would not compile, because writing past the array is no constant expression.
  for (const auto& entry : entries) layout.entries[layout.count++] = entry;
  return layout;
}

// Equal values at all five angles make the distance independent of the lens's attitude.
constexpr FocusDistanceModel Flat(std::int16_t gain, std::int16_t infinity) {
  return {
      5,
      {{0, gain, infinity}, {45, gain, infinity}, {90, gain, infinity}, {135, gain, infinity}, {180, gain, infinity}}};
}

// The infinity position falls from 81 to 10 as the angle goes from 0 to 180 degrees. The leading
// count must match the number of points.
constexpr FocusDistanceModel kWideDistance = {
    5, {{0, 1243, 81}, {45, 1268, 70}, {90, 1258, 41}, {135, 1276, 17}, {180, 1339, 10}}};
// The infinity position moves by 80 here, from 122 to 42, against 71 in the model above.
constexpr FocusDistanceModel kTeleDistance = {
    5, {{0, 487, 122}, {45, 487, 110}, {90, 570, 84}, {135, 519, 54}, {180, 523, 42}}};

constexpr void WideDistancesAdd(SensorDescr& descr) {
  descr.distanceModels[0] = kWideDistance;
  descr.distanceModels[1] = Flat(1074, 78);
  descr.distanceModels[2] = Flat(1099, 85);
}

// A pixel responds most to a shift in the middle of the array, and only along its own direction. The two kinds of a
// pair respond with opposite signs. The response to distance grows with the chief ray's angle.
constexpr void FocusModelsAdd(SensorDescr& descr, int kinds, std::int16_t refDistance) {
  // With 17 nodes the middle is node 8, so the distance gain runs from -8 * 120 = -960 at one edge
  // to 960 at the other.
  constexpr int kMiddle = kGainNodes / 2, kDistanceGainPerNode = 120;
  constexpr int kEdgeRow[kGainNodes] = {2358,  4146,  6375,  8062, 9501, 10910, 11978, 12640, 12743,
                                        12686, 11765, 10532, 8954, 7790, 6191,  4098,  3273};
  constexpr int kRiseToMiddle = 2184, kVerticalEdge = 7012, kVerticalRise = 8400;
  // A parabola that is 0 at both edge nodes and reaches the height in the middle: for 2184, node 4
  // gives 2184 * 4 * 12 / 64 = 1638. The division comes last, since 4 * 12 / 64 alone would be 0
  // in integers.
  const auto bulge = [](int node, int height) { return height * node * (2 * kMiddle - node) / (kMiddle * kMiddle); };
  // The remaining kinds are left untouched, so a sensor with horizontal pixels only passes 2.
  for (int kind = 0; kind < kinds; ++kind) {
    FocusModel& model = descr.focusModel[kind];
    const int sign = kind % 2 ? -1 : 1;
    model.refDistance = refDistance;
    for (int row = 0; row < kGainNodes; ++row) {
      for (int column = 0; column < kGainNodes; ++column) {
        const int node = row * kGainNodes + column;
        // For H0, row 4 and column 8 give 12743 + 1638 = 14381, and H1 gets the negative of that.
        // The map of the other axis is not written, so a shift across the pixel's direction adds
        // no correction.
        if (IsHorizontal(kind)) model.oisX[node] = sign * (kEdgeRow[column] + bulge(row, kRiseToMiddle));
        // The rise is split between rows and columns, so the centre gets 7012 + 6216 + 2184 =
        // 15412, which is the edge plus the full 8400 and fits 16 bits.
        if (!IsHorizontal(kind))
          model.oisY[node] =
              sign * (kVerticalEdge + bulge(row, kVerticalRise - kRiseToMiddle) + bulge(column, kRiseToMiddle));
        model.distanceGain[node] = sign * kDistanceGainPerNode * ((IsHorizontal(kind) ? column : row) - kMiddle);
      }
    }
  }
}

// H0 and H1 alternate along a row, and V0 and V1 alternate down a column. Each 8 x 8 cell of the
// focus grid thus holds one horizontal and one vertical sample, and 2 * 262 columns by 2 * 187
// rows give its 524 x 374 cells. The noise gain of 0 means that a result never needs the
// correlation's confirmation.
constexpr SensorDescr Imx343() {
  SensorDescr descr = {.id = QFX_IMX343_1x1HVC,
                       .sizeX = 4224,
                       .sizeY = 3024,
                       .focusLayout = LayoutOf({{kH0, {18, 19, 262, 374, 16, 8}},
                                                {kH1, {26, 19, 262, 374, 16, 8}},
                                                {kV0, {22, 23, 524, 187, 8, 16}},
                                                {kV1, {22, 31, 524, 187, 8, 16}}}),
                       .focusGrid = {18, 18, 524, 374, 8, 8},
                       .patternAux = 2,
                       .pixelPattern = kPattern1x1HVC,
                       .distanceModels = {},
                       .focusModel = {},
                       .params = {0.3, 2.5, 3.4, 1},
                       .tuning = TuningOf(3.4, 0)};
  WideDistancesAdd(descr);
  FocusModelsAdd(descr, kPixelKinds, 227);
  // These replace common values of TuningOf, and the empty size lifts the upper limit of the
  // default region.
  descr.tuning.defaultMinSize = {500, 300};
  descr.tuning.defaultMaxSize = {};
  descr.tuning.maxActiveSize = {1280, 800};
  return descr;
}

// Two sensor ids share this layout and differ only in the defocus gain. H0 and H1 are direct
// neighbours, and each kind has two grids whose rows interleave: 3 and 11 with a pitch of 16 give
// a row every 8 pixels, 378 in all.
constexpr SensorDescr Imx353(SensorID id, float defocusGain) {
  SensorDescr descr = {.id = id,
                       .sizeX = 4224,
                       .sizeY = 3024,
                       .focusLayout = LayoutOf({{kH0, {2, 3, 528, 189, 8, 16}},
                                                {kH1, {3, 3, 528, 189, 8, 16}},
                                                {kH0, {2, 11, 528, 189, 8, 16}},
                                                {kH1, {3, 11, 528, 189, 8, 16}}}),
                       .focusGrid = {2, 2, 528, 378, 8, 8},
                       .patternAux = 2,
                       .pixelPattern = kPattern2x1HHC,
                       .distanceModels = {kTeleDistance, Flat(423, 71), Flat(312, 110)},
                       .focusModel = {},
                       .params = {0.55, 3.1, defocusGain, 1},
                       .tuning = TuningOf(1.9, 1.1)};
  FocusModelsAdd(descr, 2, 193);
  descr.tuning.defaultMinSize = {1280, 960};
  return descr;
}

// The vertical grids are half as dense as the horizontal ones on each axis, so a 16 x 16 cell
// holds one sample of each vertical kind and four of each horizontal kind. Without distance
// models, a lens position converts to distance 0.
constexpr SensorDescr Vd56g0() {
  SensorDescr descr = {.id = QWJ_VD56G0_1x1HV,
                       .sizeX = 1104,
                       .sizeY = 1315,
                       .focusLayout = LayoutOf({{kV0, {6, 4, 69, 82, 16, 16}},
                                                {kH0, {10, 6, 137, 164, 8, 8}},
                                                {kH1, {9, 9, 137, 164, 8, 8}},
                                                {kV1, {5, 11, 69, 82, 16, 16}}}),
                       .focusGrid = {8, 18, 68, 80, 16, 16},
                       .patternAux = 10,
                       .pixelPattern = kPattern1x1HVC,
                       .distanceModels = {},
                       .focusModel = {},
                       .params = {0, 0, 0, 1},
                       .tuning = TuningOf(0, 0)};
  FocusTuning& tuning = descr.tuning;
  tuning.defaultMinSize = {500, 300};
  tuning.defaultMaxSize = {};
  tuning.maxActiveSize = {640, 480};
  tuning.roiLimits[0] = {};
  // Both switches go off together: the cross-check needs a correlation result, which this sensor
  // does not provide.
  tuning.engine.crossCheck.on = tuning.engine.correlationAvailable = false;
  // A default record is disabled and has no levels, so the common ones, which ask for the
  // correlation, do not apply.
  tuning.power[VIDEO] = tuning.power[PHOTO] = FocusTuning::Power();
  return descr;
}

// The same alternation as in Imx343 with half the vertical pitch: a cell is 8 x 4 pixels, and V1
// at row 13 and V0 at row 17 interleave to 788 rows.
constexpr SensorDescr Imx403(SensorID id) {
  SensorDescr descr = {.id = id,
                       .sizeX = 4224,
                       .sizeY = 3176,
                       .focusLayout = LayoutOf({{kV1, {22, 13, 524, 394, 8, 8}},
                                                {kH0, {18, 15, 262, 788, 16, 4}},
                                                {kH1, {26, 15, 262, 788, 16, 4}},
                                                {kV0, {22, 17, 524, 394, 8, 8}}}),
                       .focusGrid = {18, 13, 524, 788, 8, 4},
                       .patternAux = 2,
                       .pixelPattern = kPattern1x1HVD,
                       .distanceModels = {},
                       .focusModel = {},
                       .params = {0.3, 2.5, 4.9, 1},
                       .tuning = TuningOf(2.4, 2)};
  WideDistancesAdd(descr);
  FocusModelsAdd(descr, kPixelKinds, 435);
  FocusMapAdd(descr.tuning, 1);
  // The common photo record leaves this limit at 0, which is none.
  descr.tuning.power[PHOTO].brightnessLimit = 6656;
  return descr;
}

// With horizontal pairs only, two focus models suffice. Just the first distance model is filled,
// and the empty ones convert any position to 0.
constexpr SensorDescr Imx405() {
  SensorDescr descr = {.id = GXD_IMX405_2x1HHC,
                       .sizeX = 4224,
                       .sizeY = 3176,
                       .focusLayout = LayoutOf({{kH0, {18, 15, 524, 394, 8, 8}}, {kH1, {19, 15, 524, 394, 8, 8}}}),
                       .focusGrid = {18, 14, 524, 394, 8, 8},
                       .patternAux = 2,
                       .pixelPattern = kPattern2x1HHC,
                       .distanceModels = {kWideDistance},
                       .focusModel = {},
                       .params = {0.428, 2.5, 5, 1},
                       .tuning = TuningOf(1.9, 1.1)};
  FocusModelsAdd(descr, 2, 122);
  return descr;
}

// Here both kinds of a pair touch: V0 lies above V1, and H0 left of H1. Each 8 x 8 cell therefore
// holds all four kinds. No focus models are computed for this sensor.
constexpr SensorDescr Imx714() {
  SensorDescr descr = {.id = JQV_IMX714_2x1HVC,
                       .sizeX = 4032,
                       .sizeY = 3024,
                       .focusLayout = LayoutOf({{kV0, {16, 16, 500, 374, 8, 8}},
                                                {kV1, {16, 17, 500, 374, 8, 8}},
                                                {kH0, {20, 20, 500, 374, 8, 8}},
                                                {kH1, {21, 20, 500, 374, 8, 8}}}),
                       .focusGrid = {16, 16, 500, 374, 8, 8},
                       .patternAux = 4,
                       .pixelPattern = kPattern2x1HVC,
                       .distanceModels = {},
                       .focusModel = {},
                       .params = {0.55, 3, 5, 1},
                       .tuning = TuningOf(1, 2)};
  WideDistancesAdd(descr);
  FocusMapAdd(descr.tuning, 0);
  descr.tuning.engine.aggregationSize = 5;
  return descr;
}

// Get uses the id as the index, so the order must be that of SensorID, and a new sensor belongs at
// the position of its id.
constexpr SensorDescr kDescriptors[] = {Imx343(),
                                        Imx353(ZVJ_IMX353_2x1HHC, 6.3),
                                        Vd56g0(),
                                        Imx403(XKQ_IMX403_1x1HVD),
                                        Imx405(),
                                        Imx353(ZVJ_IMX353_2x1HHC_Tq10, 5.5),
                                        Imx403(KJQ_IMX503_1x1HVD),
                                        Imx714()};
// Runs parallel to the table above: both need the same order and length for log to print the right
// name.
constexpr const char* kNames[] = {"QFX_IMX343_1x1HVC", "ZVJ_IMX353_2x1HHC", "QWJ_VD56G0_1x1HV",
                                  "XKQ_IMX403_1x1HVD", "GXD_IMX405_2x1HHC", "ZVJ_IMX353_2x1HHC_Tq10",
                                  "KJQ_IMX503_1x1HVD", "JQV_IMX714_2x1HVC"};

constexpr char kTag[] = "SENSORDESCR";

// Prints a row-major map, each row split into 12 and 5 values. The columns are written out for 17
// nodes, so a different kGainNodes needs new format strings, or values would be missed or read
// from the next row.
void MapLog(std::size_t channel, const char* axis, int kind, const FocusModel::Map& map) {
  CLogger::Print("CH%zu %-11s focusModel.ois%s[%s]:\n", channel, kTag, axis, kPixelKindNames[kind]);
  for (int row = 0; row < kGainNodes; ++row) {
    const std::int16_t* v = map + row * kGainNodes;
    CLogger::Print("CH%zu %-11s %02d:  %+6d %+6d %+6d %+6d %+6d %+6d %+6d %+6d %+6d %+6d %+6d %+6d\n", channel, kTag,
                   row, v[0], v[1], v[2], v[3], v[4], v[5], v[6], v[7], v[8], v[9], v[10], v[11]);
    CLogger::Print("CH%zu %-11s --:  %+6d %+6d %+6d %+6d %+6d\n", channel, kTag, v[12], v[13], v[14], v[15], v[16]);
  }
}

}  // namespace

// An id past the table gives null, which callers have to expect. Other results point into constant
// data that lives as long as the program, so nobody frees them.
const SensorDescr* SensorDescr::Get(SensorID id) { return id < std::size(kDescriptors) ? &kDescriptors[id] : nullptr; }

// Leaves out the distance models, the distance gains and the tuning. The name is looked up only
// after a range check, so an unknown id still prints.
void SensorDescr::log(std::size_t channel) const {
  CLogger::Print("CH%zu %-11s id: %s\n", channel, kTag, id < std::size(kNames) ? kNames[id] : "UNKNOWN");
  CLogger::Print("CH%zu %-11s sizeX: %5d\n", channel, kTag, sizeX);
  CLogger::Print("CH%zu %-11s sizeY: %5d\n", channel, kTag, sizeY);
  CLogger::Print("CH%zu %-11s focusLayout:\n", channel, kTag);
  for (int i = 0; i < focusLayout.count; ++i) {
    const auto& [kind, grid] = focusLayout.entries[i];
    CLogger::Print("CH%zu %-11s %02d: [%s] @ (%4d, %4d), %4d x %4d, [%2d, %2d]\n", channel, kTag, i,
                   kPixelKindNames[kind], grid.x, grid.y, grid.countX, grid.countY, grid.stepX, grid.stepY);
  }
  CLogger::Print("CH%zu %-11s focusGrid: (%4d, %4d), %4d x %4d, [%2d, %2d]\n", channel, kTag, focusGrid.x, focusGrid.y,
                 focusGrid.countX, focusGrid.countY, focusGrid.stepX, focusGrid.stepY);
  // Goes through all kinds, including those that the sensor lacks, whose maps were never filled.
  for (int kind = 0; kind < kPixelKinds; ++kind) {
    MapLog(channel, "X", kind, focusModel[kind].oisX);
    MapLog(channel, "Y", kind, focusModel[kind].oisY);
  }
}

}  // namespace PDAF
