// The decoders of the modules' phase-pixel calibration. Each unpacks a map on the nodes at which the factory measured
// it, and resamples it onto the nodes of the hardware's tables.

#include "camfirm/bases/PDAF/SensorUnit.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "camfirm/bases/PDAF/PDPFields.h"
#include "camfirm/bases/PDAF/SensorDescr.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace PDAF {
namespace {

using Bytes = const std::uint8_t*;

// Reads the most significant bit first.
int BitsAt(Bytes bytes, int position, int width) {
  int value = 0;
  for (int bit = position; bit < position + width; ++bit) value = value << 1 | (bytes[bit / 8] >> (7 - bit % 8) & 1);
  return value;
}

int SignedBitsAt(Bytes bytes, int position, int width) {
  const int sign = 1 << (width - 1);
  return (BitsAt(bytes, position, width) ^ sign) - sign;
}

// The positions of a map's columns or rows, in sensor pixels.
struct Axis {
  int count;
  std::array<std::int16_t, 16> at;

  struct Segment {
    int first, offset, length;
    int Blend(int from, int to) const { return Quotient((length - offset) * from + offset * to, length); }
  };
  Segment SegmentOf(int position) const {
    int next = 1;
    while (next + 1 < count && at[next] <= position) ++next;
    const int length = at[next] - at[next - 1];
    return {next - 1, Clamp(position - at[next - 1], 0, length), length};
  }
};

constexpr Axis Evenly(int count, int first, int step) {
  Axis axis = {count, {}};
  for (int i = 0; i < count; ++i) axis.at[i] = first + i * step;
  return axis;
}

struct Nodes {
  Axis columns, rows;
  int Count() const { return columns.count * rows.count; }
};

// Interpolates bilinearly, level outside the outermost nodes, and calls `store` with each output node and its value.
void Resample(const Nodes& nodes, const std::int16_t* map, int side, Vector2 spacing, auto store) {
  for (int row = 0; row < side; ++row) {
    const Axis::Segment y = nodes.rows.SegmentOf(row * spacing.y);
    for (int column = 0; column < side; ++column) {
      const Axis::Segment x = nodes.columns.SegmentOf(column * spacing.x);
      const std::int16_t* above = map + y.first * nodes.columns.count + x.first;
      const std::int16_t* below = above + nodes.columns.count;
      store(row * side + column, y.Blend(x.Blend(above[0], above[1]), x.Blend(below[0], below[1])));
    }
  }
}

// One kind's gains, in a stream that interleaves them with those of its partner.
struct GainMap {
  PixelKind kind;
  int firstByte;
  int parity;
  Nodes nodes;
};

void GainsDecode(const SensorDescr& descr, const GainMap& map, int bits, bool reversed, Bytes bytes, SensorUnit& unit) {
  const int count = map.nodes.Count();
  for (int i = 0; i < count; ++i)
    unit.scratch[reversed ? count - 1 - i : i] = BitsAt(bytes + map.firstByte, (2 * i + map.parity) * bits, bits);
  std::int16_t* gains = &unit.nvm.gain[map.kind][0][0];
  Resample(map.nodes, unit.scratch, kGainNodes, descr.GainSpacing(),
           [gains](int node, int value) { gains[node] = value; });
}

Grid CrosstalkGrid(const SensorDescr& descr) {
  const Vector2 spacing = descr.CrosstalkSpacing();
  return {0, 0, kCrosstalkNodes, kCrosstalkNodes, spacing.x, spacing.y};
}

constexpr int kCrosstalkBlockBytes = 48;

void HorizontalPairsDecode(const SensorDescr& descr, Bytes gains, Bytes xtalk, SensorUnit& unit) {
  static constexpr Nodes kNodes = {Evenly(16, 130, 264), Evenly(6, 251, 504)};
  static constexpr GainMap kMaps[] = {{kH0, 0, 1, kNodes}, {kH1, 0, 0, kNodes}};
  constexpr Grid kSource = {264, 252, 8, 6, 528, 504};
  constexpr int kBlocks[][kNeighbours] = {{2, 1, 0, 3}, {6, 4, 5, 7}};
  for (const GainMap& map : kMaps) {
    GainsDecode(descr, map, 13, false, gains, unit);
    for (int side = 0; side < kNeighbours; ++side)
      SensorUnit::DecodeXtalk0(kSource, CrosstalkGrid(descr), xtalk + kCrosstalkBlockBytes * kBlocks[map.kind][side],
                               unit.scratch, &unit.nvm.xtalk[map.kind][side][0][0]);
  }
}

void CrossedPairsDecode(const SensorDescr& descr, Bytes gains, Bytes xtalk, SensorUnit& unit) {
  static constexpr Nodes kH = {Evenly(16, 126, 252), Evenly(6, 252, 504)},
                         kV = {Evenly(6, 336, 672), Evenly(16, 94, 189)};
  static constexpr GainMap kMaps[] = {{kH0, 0, 0, kH}, {kH1, 0, 1, kH}, {kV0, 312, 0, kV}, {kV1, 312, 1, kV}};
  constexpr Grid kSourceH = {252, 252, 8, 6, 504, 504}, kSourceV = {336, 189, 6, 8, 672, 378};
  constexpr int kBlocks[][kNeighbours] = {{7, 5, 4, 6}, {3, 0, 1, 2}, {15, 13, 12, 14}, {11, 8, 9, 10}};
  for (const GainMap& map : kMaps) {
    GainsDecode(descr, map, 13, true, gains, unit);
    for (int side = 0; side < kNeighbours; ++side)
      SensorUnit::DecodeXtalk3(IsHorizontal(map.kind) ? kSourceH : kSourceV, CrosstalkGrid(descr),
                               xtalk + kCrosstalkBlockBytes * kBlocks[map.kind][side], unit.scratch,
                               &unit.nvm.xtalk[map.kind][side][0][0]);
  }
}

constexpr GainMap kImx343Maps[] = {{kH0, 0, 0, {Evenly(16, 66, 272), Evenly(6, 271, 496)}},
                                   {kH1, 0, 1, {Evenly(16, 74, 272), Evenly(6, 271, 496)}},
                                   {kV0, 288, 0, {Evenly(6, 374, 696), Evenly(16, 79, 192)}},
                                   {kV1, 288, 1, {Evenly(6, 374, 696), Evenly(16, 87, 192)}}};
constexpr GainMap kImx403Maps[] = {{kH0, 0, 0, {Evenly(16, 66, 272), Evenly(6, 279, 524)}},
                                   {kH1, 0, 1, {Evenly(16, 74, 272), Evenly(6, 279, 524)}},
                                   {kV0, 288, 0, {Evenly(6, 354, 704), Evenly(16, 89, 200)}},
                                   {kV1, 288, 1, {Evenly(6, 354, 704), Evenly(16, 85, 200)}}};

template <const GainMap (&kMaps)[kPixelKinds]>
void SinglePixelsDecode(const SensorDescr& descr, Bytes gains, Bytes xtalk, SensorUnit& unit) {
  constexpr Grid kSourceH = {278, 267, 4, 3, 1048, 996}, kSourceV = {367, 203, 3, 4, 1396, 748};
  constexpr int kFirstValue[][kNeighbours] = {
      {72, 60, 48, 84}, {24, 12, 0, 36}, {168, 144, 156, 180}, {120, 96, 108, 132}};
  for (const GainMap& map : kMaps) {
    GainsDecode(descr, map, 12, false, gains, unit);
    for (int side = 0; side < kNeighbours; ++side) {
      const int first = kFirstValue[map.kind][side];
      SensorUnit::DecodeXtalk1(IsHorizontal(map.kind) ? kSourceH : kSourceV, CrosstalkGrid(descr), first % 8,
                               xtalk + first * 5 / 8, unit.scratch, &unit.nvm.xtalk[map.kind][side][0][0]);
    }
  }
}

// The VD56G0 stores its maps as differences from a base, in percent. Both kinds are unpacked with 8192 as 1.0.
namespace vd56g0 {

constexpr Nodes kGainNodesAt = {{8, {64, 192, 336, 480, 624, 768, 912, 1040}},
                                {8, {96, 256, 416, 576, 736, 896, 1056, 1216}}};
constexpr Nodes kCrosstalkNodesAt = {Evenly(4, 144, 272), Evenly(4, 176, 320)};
constexpr Vector2 kGainSpacing = {69, 82}, kCrosstalkSpacing = {138, 164};
constexpr int kOne = 8192, kGainBases = 64, kCrosstalkBases = 68, kNone = -1;

void GainsUnpack(Bytes gains, Bytes xtalk, int kind, std::int16_t* map) {
  const int count = kGainNodesAt.Count();
  for (int i = 0; i < count; ++i)
    map[i] = Saturate<std::int16_t>(
        (kOne * (SignedBitsAt(gains, (kind * count + i) * 12, 12) + 100 * xtalk[kGainBases + kind]) + 3200) / 6400);
}

void CrosstalkUnpack(Bytes xtalk, int index, std::int16_t* map) {
  const int count = kCrosstalkNodesAt.Count(), base = BitsAt(xtalk + kCrosstalkBases, 4 * index, 4);
  for (int i = 0; i < count; ++i)
    map[i] = (kOne * (SignedBitsAt(xtalk, (index * count + i) * 4, 4) + 2 * base) + 200) / 400;
}

void Decode(const SensorDescr&, Bytes gains, Bytes xtalk, SensorUnit& unit) {
  constexpr int kMaps[kPixelKinds][kNeighbours] = {
      {4, kNone, 6, 3}, {3, 7, kNone, 5}, {0, kNone, 6, 3}, {3, 7, kNone, 1}};
  const auto into = [](std::int16_t* out) { return [out](int node, int value) { out[node] = (value + 4) >> 3; }; };
  for (int kind = 0; kind < kPixelKinds; ++kind) {
    GainsUnpack(gains, xtalk, kind, unit.scratch);
    Resample(kGainNodesAt, unit.scratch, kGainNodes, kGainSpacing, into(&unit.nvm.gain[kind][0][0]));
    for (int side = 0; side < kNeighbours; ++side) {
      if (kMaps[kind][side] == kNone) continue;
      CrosstalkUnpack(xtalk, kMaps[kind][side], unit.scratch);
      Resample(kCrosstalkNodesAt, unit.scratch, kCrosstalkNodes, kCrosstalkSpacing,
               into(&unit.nvm.xtalk[kind][side][0][0]));
    }
  }
}

// The preset corrects the phase pixels and also their neighbours, whose gains are the crosstalk maps.
constexpr FocusLayout::Entry Dense(int slot, int x, int y, int rows = 164) { return {slot, {x, y, 137, rows, 8, 8}}; }
constexpr FocusLayout::Entry Sparse(int slot, int x, int y) { return {slot, {x, y, 69, 82, 16, 16}}; }
constexpr FocusLayout::Entry kWindowsMode0[] = {Dense(0, 10, 4), Dense(1, 9, 7),  Sparse(2, 6, 2),     Sparse(3, 5, 9),
                                                Dense(3, 10, 3), Sparse(3, 6, 1), Dense(3, 9, 8, 163), Sparse(3, 5, 10),
                                                Dense(1, 11, 4), Dense(0, 8, 7),  Dense(2, 10, 5),     Dense(2, 9, 6),
                                                Sparse(2, 6, 3), Sparse(2, 5, 8)};
constexpr FocusLayout::Entry kWindowsMode1[] = {Dense(0, 9, 4),  Dense(1, 8, 7),  Sparse(2, 5, 2),     Sparse(3, 4, 9),
                                                Dense(3, 9, 3),  Sparse(3, 5, 1), Dense(0, 8, 8, 163), Sparse(0, 4, 10),
                                                Dense(1, 10, 4), Dense(1, 7, 7),  Dense(2, 9, 5),      Dense(2, 8, 6),
                                                Sparse(2, 5, 3), Sparse(2, 4, 8), Sparse(1, 6, 2),     Sparse(1, 3, 9)};

}  // namespace vd56g0

struct Decoder {
  void (*decode)(const SensorDescr&, Bytes gains, Bytes xtalk, SensorUnit&);
  SensorUnit::BlockSizes bytes;
};
constexpr Decoder DecodeUnit_QFX_IMX343_1x1HVC = {SinglePixelsDecode<kImx343Maps>, {576, 120}};
constexpr Decoder DecodeUnit_ZVJ_IMX353_2x1HHC = {HorizontalPairsDecode, {312, 384}};
constexpr Decoder DecodeUnit_QWJ_VD56G0_1x1HV = {vd56g0::Decode, {384, 72}};
constexpr Decoder DecodeUnit_XKQ_IMX403_1x1HVD = {SinglePixelsDecode<kImx403Maps>, {576, 120}};
constexpr Decoder DecodeUnit_GXD_IMX405_2x1HHC = {HorizontalPairsDecode, {312, 384}};
constexpr Decoder DecodeUnit_ZVJ_IMX353_2x1HHC_Tq10 = {HorizontalPairsDecode, {312, 384}};
constexpr Decoder DecodeUnit_KJQ_IMX503_1x1HVD = {SinglePixelsDecode<kImx403Maps>, {576, 120}};
constexpr Decoder DecodeUnit_JQV_IMX714_2x1HVC = {CrossedPairsDecode, {624, 768}};
constexpr Decoder kDecoders[] = {DecodeUnit_QFX_IMX343_1x1HVC, DecodeUnit_ZVJ_IMX353_2x1HHC,
                                 DecodeUnit_QWJ_VD56G0_1x1HV,  DecodeUnit_XKQ_IMX403_1x1HVD,
                                 DecodeUnit_GXD_IMX405_2x1HHC, DecodeUnit_ZVJ_IMX353_2x1HHC_Tq10,
                                 DecodeUnit_KJQ_IMX503_1x1HVD, DecodeUnit_JQV_IMX714_2x1HVC};

}  // namespace

SensorUnit::BlockSizes SensorUnit::BlockSizesOf(const SensorDescr& descr) { return kDecoders[descr.id].bytes; }

void SensorUnit::Decode(const SensorDescr& descr, Bytes gainBytes, std::uint32_t, Bytes xtalkBytes, std::uint32_t,
                        SensorUnit& unit) {
  std::memset(&unit, 0, sizeof unit);
  kDecoders[descr.id].decode(descr, gainBytes, xtalkBytes, unit);
  std::ranges::fill(unit.scratch, 0);
}

void SensorUnit::DecodeXtalk0(Grid source, Grid target, Bytes bytes, std::int16_t* work, std::int16_t* out) {
  std::copy_n(reinterpret_cast<const std::int8_t*>(bytes), source.countX * source.countY, work);
  Grid::Interp2D(source, target, work, out);
}

void SensorUnit::DecodeXtalk3(Grid source, Grid target, Bytes bytes, std::int16_t* work, std::int16_t* out) {
  const auto* values = reinterpret_cast<const std::int8_t*>(bytes);
  std::reverse_copy(values, values + source.countX * source.countY, work);
  Grid::Interp2D(source, target, work, out);
}

void SensorUnit::DecodeXtalk1(Grid source, Grid target, int phase, Bytes bytes, std::int16_t* work, std::int16_t* out) {
  constexpr int kBits = 5, kGroup = 8;
  for (int i = 0; i < source.countX * source.countY; ++i)
    work[i] = phase >= 0 && phase < kGroup ? SignedBitsAt(bytes, kBits * phase % 8 + kBits * i, kBits) : 0;
  Grid::Interp2D(source, target, work, out);
}

void SensorUnit::log(std::size_t channel) const {
  constexpr char kTag[] = "SENSORUNIT";
  constexpr const char* kSides[kNeighbours] = {"ABOVE", "LEFT", "RIGHT", "BELOW"};
  for (int kind = 0; kind < kPixelKinds; ++kind) {
    CLogger::Print("CH%zu %-11s nvm.gain[%s]:\n", channel, kTag, kPixelKindNames[kind]);
    for (int row = 0; const auto& v : nvm.gain[kind])
      CLogger::Print("CH%zu %-11s %02d: %4d %4d %4d %4d %4d %4d %4d %4d %4d %4d %4d %4d %4d %4d %4d %4d %4d\n", channel,
                     kTag, row++, v[0], v[1], v[2], v[3], v[4], v[5], v[6], v[7], v[8], v[9], v[10], v[11], v[12],
                     v[13], v[14], v[15], v[16]);
  }
  for (int kind = 0; kind < kPixelKinds; ++kind) {
    for (int side = 0; side < kNeighbours; ++side) {
      CLogger::Print("CH%zu %-11s nvm.xtalk[%s][%s]:\n", channel, kTag, kPixelKindNames[kind], kSides[side]);
      for (int row = 0; const auto& v : nvm.xtalk[kind][side])
        CLogger::Print("CH%zu %-11s %02d: %+4d %+4d %+4d %+4d %+4d %+4d %+4d %+4d %+4d\n", channel, kTag, row++, v[0],
                       v[1], v[2], v[3], v[4], v[5], v[6], v[7], v[8]);
    }
  }
}

void GetPDPPreset_QWJ_VD56G0_1x1HV(Bytes gainBytes, std::uint32_t, Bytes xtalkBytes, std::uint32_t, std::uint32_t mode,
                                   std::int16_t* scratch, ISP::PDP* out) {
  using namespace ISP;
  using namespace vd56g0;
  std::memset(out, 0, sizeof *out);
  PdpFrameSet(*out, true, PdpMode::kFullResolution, 0, kGainSpacing, {1, 1});
  if (mode > 1) return;

  const auto into = [out](int table, RegisterField field, int bias) {
    return [=](int node, int value) { FieldSet(out->gainTables[table][node], field, (bias + 16 + value) >> 5); };
  };
  const auto crosstalk = [&](int map, int table, RegisterField field) {
    CrosstalkUnpack(xtalkBytes, map, scratch);
    Resample(kCrosstalkNodesAt, scratch, kGainNodes, kGainSpacing, into(table, field, kOne));
  };
  if (mode == 0) {
    crosstalk(2, 0, kSecondGain);
    crosstalk(2, 1, kSecondGain);
    crosstalk(3, 2, kSecondGain);
    crosstalk(0, 3, kFirstGain);
    crosstalk(1, 3, kSecondGain);
    for (std::uint32_t& node : out->gainTables[3])
      node = kSecondGain.Of((kFirstGain.Get(node) + kSecondGain.Get(node)) / 2);
  } else {
    for (int table = 0; table < PDP::kGainSlots; ++table) crosstalk((table + 1) % PDP::kGainSlots, table, kFirstGain);
  }
  for (int kind = 0; kind < kPixelKinds; ++kind) {
    GainsUnpack(gainBytes, xtalkBytes, kind, scratch);
    const int table = mode == 1 && IsHorizontal(kind) ? kind ^ 1 : kind;
    Resample(kGainNodesAt, scratch, kGainNodes, kGainSpacing, into(table, mode == 0 ? kFirstGain : kSecondGain, 0));
  }
  using Windows = std::span<const FocusLayout::Entry>;
  for (int index = 0; const auto& window : mode == 0 ? Windows(kWindowsMode0) : Windows(kWindowsMode1))
    PdpWindowSet(*out, index++, window);
}

}  // namespace PDAF
