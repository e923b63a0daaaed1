// Geometric distortion correction. The lens model says, as an even polynomial of the radius on the sensor, by how many
// percent the lens has moved a point outwards, so dividing by it gives the corrected radius. The warp needs the
// opposite direction: the model is sampled at 256 radii and inverted by linear interpolation.
#include <algorithm>
#include <bit>
#include <cmath>

#include "camfirm/IspEngine/driver/GdcTypes.h"
#include "camfirm/IspEngine/driver/Tq11/CISPBESProcDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/WarpTiles.h"
#include "camfirm/common/AlgoMisc/AlgoMisc.h"
#include "camfirm/common/math/Lookup.h"
#include "camfirm/common/misc/sGdcCfg.h"

namespace {

constexpr std::uint32_t kEntries = GDCTable::kEntries;
constexpr float kSubpixels = 16;

enum Direction { kInverse, kForward };

// Radii are in mm.
double Corrected(const sGdcCfg& lens, Direction direction, double radius, double strength) {
  const auto polynomial = [&](const sGdcCfg::Model& model) {
    double sum = 0;
    for (int i = std::size(model.polynomial[direction]); i-- > 0;)
      sum = sum * radius * radius + model.polynomial[direction][i];
    return sum;
  };
  return Quotient(radius, (polynomial(lens.model[0]) + polynomial(lens.model[1]) * lens.weight) * strength / 100 + 1);
}

// One direction of the picture, from the unbinned sensor through the scaler's input to its output.
struct Axis {
  float last;  // the sensor's last pixel
  float centre;
  float cropStart, cropSize;
  float inputSize;
  float regionStart, regionSize;
  std::uint32_t outputSize;

  float SensorPerInput() const { return Quotient(cropSize, inputSize); }
  float ToSensor(float input) const { return Quotient(input * cropSize, inputSize) + cropStart; }
  float ToInput(float sensor) const { return Quotient((sensor - cropStart) * inputSize, cropSize); }
  float ToOutput(float input) const { return Quotient((input - regionStart) * outputSize, regionSize); }
  float TiledEnd() const { return regionStart + WarpTiledSpan(regionSize, outputSize); }
};

struct Frame {
  Frame(const sGdcCfg& lens, const sGdcMetaInfo& g) : pitch(lens.pitch * 0.001f) {
    const auto axis = [&](std::int32_t sensor, std::uint16_t binShift, float offset, std::int32_t cropStart,
                          std::uint32_t cropSize, float input, float regionStart, float regionSize,
                          std::uint32_t output) {
      const float last = (ShiftLeft(sensor, binShift) & 0xFFFF) - 1;
      return Axis{last,
                  last / 2 + Quotient(offset, pitch),
                  static_cast<float>(ShiftLeft(cropStart, binShift)),
                  static_cast<float>(ShiftLeft(cropSize, binShift)),
                  input,
                  regionStart,
                  regionSize,
                  output};
    };
    x = axis(g.sensorW, g.binShiftX, lens.centreX, g.cropX, g.cropW, g.inW, g.regionX, g.regionW, g.outW);
    y = axis(g.sensorH, g.binShiftY, lens.centreY, g.cropY, g.cropH, g.inH, g.regionY, g.regionH, g.outH);
  }

  float pitch;  // mm for each sensor pixel
  Axis x, y;
};

// Along one axis, the farthest of some positions from a centre. The farthest corner lies at those of both axes.
float Reach(float centre, std::initializer_list<float> positions) {
  float reach = 0;
  for (const float position : positions) reach = std::max(reach, std::abs(position - centre));
  return reach;
}

float Length(float x, float y) { return std::sqrt(x * x + y * y); }

// The radius in mm up to which the model is trusted: it includes the sensor's corners and the region's.
float ModelRadius(const Frame& frame) {
  const auto sensor = [](const Axis& axis) { return Reach(axis.centre, {0, axis.last}); };
  const auto region = [](const Axis& axis) {
    return Reach(axis.centre,
                 {std::trunc(axis.ToSensor(axis.regionStart)), std::trunc(axis.ToSensor(axis.TiledEnd()))});
  };
  return std::max(Length(sensor(frame.x), sensor(frame.y)), Length(region(frame.x), region(frame.y))) * frame.pitch;
}

// The corrected radius at every `step` input pixels. Beyond the model's radius the displacement stays the same.
void ForwardSample(const sGdcCfg& lens, const Frame& frame, std::uint32_t step, float corrected[kEntries]) {
  const double limit = ModelRadius(frame), mmPerPixel = double{frame.x.SensorPerInput()} * frame.pitch;
  double displacement = 0;
  bool beyond = false;
  for (std::uint32_t i = 0; i < kEntries; ++i) {
    const double radius = mmPerPixel * i * step;
    if (!beyond) displacement = Corrected(lens, kForward, radius, lens.strength) - radius;
    beyond = radius > limit;
    corrected[i] = Quotient(radius + displacement, mmPerPixel);
  }
}

// Calls visit(i, displacement) with how far out the input lies for the corrected radius i * step.
template <typename Visitor>
void ForEachInverse(const float corrected[kEntries], std::uint32_t step, Visitor visit) {
  for (std::uint32_t i = 0, j = 1; i < kEntries; ++i) {
    const float radius = i * step;
    while (j < kEntries - 1 && corrected[j] < radius) ++j;
    visit(i, LineAt<float, float>(radius, corrected[j - 1], corrected[j], (j - 1) * step, j * step) - radius);
  }
}

void CalculateM3GDCParamters(const sGdcCfg& lens, sGdcMetaInfo& geometry, GDCHeader& header, GDCTable& table) {
  const Frame frame(lens, geometry);
  geometry.centreInX = frame.x.ToInput(frame.x.centre);
  geometry.centreInY = frame.y.ToInput(frame.y.centre);
  const float reach = std::trunc(Length(Reach(geometry.centreInX, {frame.x.regionStart, frame.x.TiledEnd()}),
                                        Reach(geometry.centreInY, {frame.y.regionStart, frame.y.TiledEnd()})));
  const int radiusBits = std::bit_width(Saturate<std::uint32_t>(reach * kSubpixels + 0.5f));
  const std::uint32_t step = (std::uint64_t{1} << radiusBits) / 16 / kEntries;

  float corrected[kEntries];
  ForwardSample(lens, frame, step, corrected);
  float largest = 0;
  ForEachInverse(corrected, step,
                 [&](std::uint32_t, float displacement) { largest = std::max(largest, std::abs(displacement)); });
  const int integerBits = std::bit_width(Saturate<std::uint32_t>(std::ceil(largest)));
  ForEachInverse(corrected, step, [&](std::uint32_t i, float displacement) {
    table.displacement[i] = RoundAway<std::int16_t>(std::ldexp(displacement, 15 - integerBits));
  });

  header.centreX = RoundAway(geometry.centreInX * kSubpixels);
  header.centreY = RoundAway(geometry.centreInY * kSubpixels);
  header.scaleX = header.scaleY = 8;
  header.radiusShift = radiusBits + 3;
  header.fracBits = 19 - integerBits;
}

// Two passes each write half of the output and an overlap.
void CalculateScalerInfo(sGdcMetaInfo& g) {
  constexpr std::uint32_t kOverlap = 32, kMinInputOverlap = 128;
  if (g.numPass == 1) g.pass[0] = g.WholeRegion();
  if (g.numPass != 2) return;
  const std::uint32_t second = (g.outW / 2 + 3) & ~3u, first = g.outW - second;
  const float scale = Quotient<double>(g.regionW, g.outW);
  const auto inputOf = [&](std::uint32_t output) {
    return QuotientUp(Saturate<std::uint32_t>(std::ceil(scale * output)), kWarpTileSize) * kWarpTileSize;
  };
  const std::uint32_t input = inputOf(second), inputOverlap = std::max(inputOf(kOverlap), kMinInputOverlap);
  g.split = {g.regionW - input, input, inputOverlap, kOverlap, first, second};

  g.pass[0] = g.pass[1] = g.WholeRegion();
  g.pass[0].w = scale * kOverlap + scale * first;
  g.pass[0].outW = first + kOverlap;
  g.pass[1].x = (input - scale * second) + (inputOverlap - scale * kOverlap);
  g.pass[1].w = scale * kOverlap + scale * second;
  g.pass[1].outW = second + kOverlap;
}

// The wider of the two empty margins along an axis, in output pixels. It follows from where the correction moves the
// input's edges on the line through the optical centre.
std::uint32_t Margin(const sGdcCfg& lens, float pitch, const Axis& axis, float offAxis) {
  const auto edge = [&](float input) {
    const float offset = axis.ToSensor(input) - axis.centre;
    const double radius = Length(offset, offAxis) * pitch;
    const float moved = offset * Quotient(Corrected(lens, kForward, radius, lens.strength), radius);
    return Saturate<std::int32_t>(Clamp(axis.ToOutput(axis.ToInput(moved + axis.centre)), 0, axis.outputSize - 1.0f) +
                                  0.5f);
  };
  const std::int32_t near = (edge(0) + 1) & ~1;
  const std::int32_t far =
      static_cast<std::int32_t>(axis.outputSize) - ((edge(axis.inputSize - 1) - near + 1) & ~1) - near;
  return std::min<std::uint32_t>(std::max(near, far), axis.outputSize / 2);
}

}  // namespace

void CISPBESProcDrvTq11::GetM3GDCParamters(const sGdcCfg* lens, sGdcMetaInfo* geometry, GDCHeader* header,
                                           GDCTable* table, std::uint32_t passes) {
  sGdcMetaInfo& g = *geometry;
  CalculateM3GDCParamters(*lens, g, *header, *table);
  g.numPass = passes;
  CalculateScalerInfo(g);
  CalculateBesOutValidRect(lens, geometry);
  if (passes != 2) return;
  const std::int32_t secondStart = g.regionX + g.regionW - g.split.firstInputWidth - g.split.overlapInputWidth;
  header->secondPassCentreX = RoundAway((g.centreInX - secondStart) * kSubpixels);
}

void CISPBESProcDrvTq11::CalculateBesOutValidRect(const sGdcCfg* lens, sGdcMetaInfo* geometry) {
  sGdcMetaInfo& g = *geometry;
  const Frame frame(*lens, g);
  g.validX = Margin(*lens, frame.pitch, frame.x, frame.y.ToSensor(g.centreInY) - frame.y.centre);
  g.validY = Margin(*lens, frame.pitch, frame.y, frame.x.ToSensor(g.centreInX) - frame.x.centre);
  g.validW = g.outW - 2 * g.validX;
  g.validH = g.outH - 2 * g.validY;
}

// Describes in output pixels the distortion that a partial correction leaves; after a full one, that which it removed.
void CISPBESProcDrvTq11::GetGDCTable(const sGdcCfg* lens, const sGdcMetaInfo* geometry, float* outputRadii,
                                     float* inputRadii) {
  constexpr float kFullStrength = 0.99f;
  const Frame frame(*lens, *geometry);
  const auto reach = [](const Axis& axis, float centre) {
    return Reach(axis.ToOutput(centre), {axis.ToOutput(axis.ToInput(0)), axis.ToOutput(axis.ToInput(axis.last))});
  };
  const float largest = std::max(Length(geometry->outW / 2.0f, geometry->outH / 2.0f),
                                 Length(reach(frame.x, geometry->centreInX), reach(frame.y, geometry->centreInY)));
  const float step = std::ceil(largest / kEntries);
  const double mmPerPixel =
      frame.x.SensorPerInput() * Quotient<double>(geometry->regionW, geometry->outW) * frame.pitch;
  for (std::uint32_t i = 0; i < kEntries; ++i) {
    inputRadii[i] = step * i;
    const double radius = mmPerPixel * inputRadii[i];
    const double corrected = lens->strength <= kFullStrength
                                 ? Corrected(*lens, kForward, Corrected(*lens, kInverse, radius, lens->strength), 1)
                                 : Corrected(*lens, kForward, radius, lens->strength);
    outputRadii[i] = Quotient(corrected, mmPerPixel);
  }
}

void CISPBESProcDrvTq11::GetMaxGDCStrength(const sGdcCfg*, const sGdcMetaInfo* geometry, float* strength) {
  constexpr std::uint32_t kMaxNarrowWidth = 2304;
  constexpr float kWideAspect = 1.65f;
  if (geometry->cropW <= kMaxNarrowWidth)
    *strength = 0.75f;
  else
    *strength = Quotient<float>(geometry->cropW, geometry->cropH) > kWideAspect ? 0.5f : 0.6f;
}

std::uint32_t CISPBESProcDrvTq11::CalcMaxInputTileLines(std::uint32_t width, std::uint32_t height,
                                                        const sGdcCfg* lens) {
  return AlgoMisc::mpInstance->CalcMaxInputTileLines(width, height, lens);
}
