// The scalers' polyphase filters.
//
// Each is a cubic convolution kernel, widened by the ratio that its table entry serves so that it also filters out what
// would alias, cut to the taps in use and normalised. The tables are computed at compile time. The back-end scaler has
// 16 phases, of which it stores only half and mirrors the rest: phase p lies (8 - p) / 16 of a pixel before the centre
// tap. Its slot 0 holds two symmetric halves: that of the half-pixel phase in taps 0-3, and that of the whole-pixel
// phase in taps 4-8.

#include <algorithm>
#include <array>

#include "camfirm/common/AlgoMisc/AlgoMisc.h"

namespace {

constexpr int kTaps = 9;
constexpr int kCentre = 4;
constexpr int kOne = 8192;
constexpr std::uint32_t kUnitRatio = 0x10000;

template <int phases>
using Entry = std::array<std::int16_t, kTaps * phases>;
using Phase = std::array<int, kTaps>;

// The ratio below which each entry is used, from entry 2 on. The last entry takes all larger ratios.
constexpr std::uint32_t kBESLimits[] = {67536,  69502,  74745,  87197,  109479, 116557,
                                        120161, 123504, 131106, 183535, 235963};
constexpr std::uint32_t kFSCLLimits[] = {67536,  69502,  74745,  87197,  109479, 116557,
                                         120030, 123504, 131106, 144213, 183534, 196642};
constexpr int kFirstReducing = 2;

constexpr double Cubic(double x) {
  x = x < 0 ? -x : x;
  if (x < 1) return (1.5 * x - 2.5) * x * x + 1;
  return x < 2 ? ((-0.5 * x + 2.5) * x - 4) * x + 2 : 0;
}

// The taps `first` to `last` for a sample that lies `offset` pixels after the centre tap. They sum to kOne.
constexpr Phase Design(double width, double offset, int first = 0, int last = kTaps - 1) {
  double sum = 0;
  for (int tap = first; tap <= last; ++tap) sum += Cubic((tap - kCentre - offset) / width);
  Phase taps{};
  int rest = kOne;
  for (int tap = first; tap <= last; ++tap) {
    const double value = Cubic((tap - kCentre - offset) / width) / sum * kOne;
    rest -= taps[tap] = static_cast<int>(value + (value < 0 ? -0.5 : 0.5));
  }
  taps[kCentre] += rest;
  return taps;
}

// The kernel's width for an entry: the middle of the ratios that it serves.
template <std::size_t count>
constexpr double WidthOf(const std::uint32_t (&limits)[count], std::size_t entry) {
  constexpr std::uint32_t kLargestRatio = 4 * kUnitRatio;
  const std::size_t i = entry - kFirstReducing;
  return ((i == 0 ? kUnitRatio : limits[i - 1]) + (i < count ? limits[i] : kLargestRatio)) / 2.0 / kUnitRatio;
}

// clang-format off
constexpr Entry<8> kBESUnit = {
    0,    0,    0,    0,    0,    0,    0,    0,
    0,    0,    0,    0,    0,    0,    0,    0,
    -512, -415, -317, -225, -145, -81,  -35,  -8,
    4608, 3906, 3212, 2541, 1909, 1328, 811,  366,
    8192, 5299, 5961, 6573, 7115, 7567, 7907, 8119,
    0,    -598, -664, -697, -687, -622, -491, -285};
// clang-format on

constexpr auto BESTable(int first, int last) {
  std::array<Entry<8>, 14> table{kBESUnit, kBESUnit};
  for (std::size_t entry = kFirstReducing; entry < table.size(); ++entry) {
    const double width = WidthOf(kBESLimits, entry);
    const Phase whole = Design(width, 0, 2 * kCentre - last, last);
    for (int phase = 0; phase < 8; ++phase) {
      const Phase taps = Design(width, (phase - 8) / 16.0, first, phase == 0 ? 2 * kCentre - 1 - first : last);
      for (int tap = 0; tap < kTaps; ++tap)
        table[entry][tap * 8 + phase] = phase == 0 && tap >= kCentre ? whole[tap] : taps[tap];
    }
  }
  return table;
}

// Phase p lies (p - 8) / 16 of a pixel after the centre tap. Entry 0 passes the input through. Entry 1, for enlarging,
// is softened by giving some of the centre tap to its neighbours.
constexpr auto FSCLTable() {
  constexpr int kEnlargingCentre[] = {7694, 7649, 7507, 7274, 6959,
                                      6564, 6101, 5582, 5036};  // by distance from phase 8
  std::array<Entry<16>, 15> table{};
  for (std::size_t entry = 0; entry < table.size(); ++entry) {
    for (int phase = 0; phase < 16; ++phase) {
      const int distance = phase < 8 ? 8 - phase : phase - 8;
      Phase taps = Design(entry < kFirstReducing ? 1 : WidthOf(kFSCLLimits, entry), entry == 0 ? 0 : distance / 16.0);
      if (entry == 1) {
        const int surplus = taps[kCentre] - kEnlargingCentre[distance];
        taps[kCentre] -= surplus;
        taps[kCentre - 1] += surplus / 2;
        taps[kCentre + 1] += surplus - surplus / 2;
      }
      for (int tap = 0; tap < kTaps; ++tap) table[entry][tap * 16 + phase] = taps[phase < 8 ? kTaps - 1 - tap : tap];
    }
  }
  return table;
}

constexpr auto mBESCoeffTable = BESTable(0, kTaps - 1);
constexpr auto mBESCoeffTable4Taps = BESTable(2, 5);
constexpr auto mGentleFlatCoeffTable = FSCLTable();

template <std::size_t count>
std::int8_t ReducingEntry(const std::uint32_t (&limits)[count], std::uint32_t ratio) {
  return static_cast<std::int8_t>(kFirstReducing + (std::ranges::upper_bound(limits, ratio) - limits));
}

std::int8_t BESEntry(std::uint32_t ratio) {
  return ratio < kUnitRatio ? 0 : ratio == kUnitRatio ? 1 : ReducingEntry(kBESLimits, ratio);
}

}  // namespace

const std::int16_t* AlgoMisc::GetBESCoeffs(std::uint32_t ratio, std::int8_t& index) const {
  index = BESEntry(ratio);
  return mBESCoeffTable[index].data();
}

const std::int16_t* AlgoMisc::GetBESCoeffs4Taps(std::uint32_t ratio, std::int8_t& index) const {
  index = BESEntry(ratio);
  return mBESCoeffTable4Taps[index].data();
}

const std::int16_t* AlgoMisc::GetFSCLCoeffs(std::uint32_t ratio, std::int8_t& index) const {
  index = ratio == kUnitRatio ? 0 : ratio < kUnitRatio ? 1 : ReducingEntry(kFSCLLimits, ratio);
  return mGentleFlatCoeffTable[index].data();
}
