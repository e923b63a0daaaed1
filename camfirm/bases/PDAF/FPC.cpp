// The focus-pixel corrector replaces a phase pixel by an interpolation from its 5 x 5 neighbourhood. The base kernel
// uses only pixels of the same colour. In good light it is blended towards a kernel that also takes detail from the
// other colours, scaled by the white balance. Each kernel is then balanced, so that the pixel's own colour sums to 1
// and the others to 0.

#include <algorithm>
#include <array>

#include "camfirm/bases/PDAF/PDC.h"
#include "camfirm/bases/PDAF/PDPFields.h"
#include "camfirm/bases/PDAF/SensorDescr.h"
#include "camfirm/common/math/Arithmetic.h"

namespace PDAF::ISP {
namespace {

constexpr int kSide = 5, kUnityTap = 256, kUnity = 4096;
using Kernel = std::array<std::array<int, kSide>, kSide>;
using ByParity = std::array<std::array<int, 2>, 2>;  // of the row, and of the column

constexpr RegisterField kEnable = FieldBits(1, 2);

constexpr Kernel kPass = {{{}, {}, {0, 0, kUnityTap, 0, 0}, {}, {}}};
constexpr Kernel kBase = {{{-64, 0, 128, 0, -64}, {}, {128, 0, 0, 0, 128}, {}, {-64, 0, 128, 0, -64}}};
constexpr Kernel kGreenDetail = {{{11, -31, 11, -31, 11},
                                  {-31, 42, 62, 42, -31},
                                  {11, 62, 0, 62, 11},
                                  {-31, 42, 62, 42, -31},
                                  {11, -31, 11, -31, 11}}};
constexpr Kernel kGreenDetailBinned = {
    {{6, -46, 33, -15, 6}, {-15, 19, 30, 6, -15}, {33, 92, 0, 30, 33}, {-46, 56, 92, 19, -46}, {6, -46, 33, -15, 6}}};
constexpr Kernel kBlueDetail = {
    {{-64, 0, 128, 0, -64}, {-15, 0, 30, 0, -15}, {128, 0, 0, 0, 128}, {-15, 0, 30, 0, -15}, {-64, 0, 128, 0, -64}}};

std::int64_t RoundQ12(std::int64_t value) { return value >= 0 ? (value + 2048) >> 12 : -((2048 - value) >> 12); }
float Ramp(float value, float from, float length) { return Clamp((value - from) / length, 0, 1); }
int Ratio(int gain, int reference) { return Quotient(gain * kUnity, reference); }

Kernel Blended(const Kernel& detail, const ByParity& scales, int weight, ByParity& sums) {
  Kernel kernel;
  sums = {};
  for (int row = 0; row < kSide; ++row) {
    for (int column = 0; column < kSide; ++column) {
      const std::int64_t scaled = RoundQ12(std::int64_t{detail[row][column]} * scales[row % 2][column % 2]);
      kernel[row][column] = Clamp(RoundQ12(scaled * weight + kBase[row][column] * (kUnity - weight)), -2048, 2047);
      sums[row % 2][column % 2] += kernel[row][column];
    }
  }
  return kernel;
}

// Takes `sum` out of two taps in equal parts; the first also gives what is odd.
void Balance(int sum, int& first, int& second) {
  first -= sum - sum / 2;
  second -= sum / 2;
}

Kernel GreenKernel(const Kernel& detail, const FPC::Input& input, int weight) {
  ByParity sums;
  Kernel k = Blended(detail, {{{kUnity, Ratio(input.gainR, input.gainG)}, {Ratio(input.gainB, input.gainG), kUnity}}},
                     weight, sums);
  Balance(sums[0][1], k[2][1], k[2][3]);
  Balance(sums[1][0], k[3][2], k[1][2]);
  k[2][2] -= sums[0][0] + sums[1][1] - kUnityTap;
  return k;
}

Kernel BlueKernel(const Kernel& detail, const FPC::Input& input, int weight) {
  const int greenScale = Ratio(input.gainG, input.gainB);
  ByParity sums;
  Kernel k = Blended(detail, {{{kUnity, greenScale}, {greenScale, Ratio(input.gainR, input.gainB)}}}, weight, sums);
  const int blue = sums[0][0] - kUnityTap;
  int green = sums[0][1] + sums[1][0];
  Balance(sums[1][1], k[1][1], k[3][3]);
  Balance(blue, k[0][2], k[4][2]);
  if (green % 2) {
    const int step = blue / 2 >= 1 ? -1 : 1;
    (step < 0 ? k[1][2] : k[3][2]) += step;
    green += step;
  }
  Balance(green, k[1][2], k[3][2]);
  return k;
}

void KernelSet(std::uint32_t (&words)[FPC::kKernelTaps], const Kernel& kernel, bool transposed = false) {
  for (int row = 0; row < kSide; ++row)
    for (int column = 0; column < kSide; ++column)
      FieldSet(words[row * kSide + column], FieldBits(0, 11), transposed ? kernel[column][row] : kernel[row][column]);
}

std::uint32_t NeighbourMask(const FPC::Input& input) {
  constexpr std::uint32_t kUnbinned = 0x005, kOtherBinning = 0x7FD, kByPhase[] = {0x3DD, 0x6F5, 0x76D, 0x5BD};
  if (input.binX == 1 && input.binY == 1) return kUnbinned;
  if (input.binX != 2 || input.binY != 2) return kOtherBinning;
  return input.binPhase < std::size(kByPhase) ? kByPhase[input.binPhase] : kUnbinned;
}

std::uint32_t ControlOf(const FPC::Input& input, bool binned, int siteWidth) {
  constexpr RegisterField kBinned = FieldBit(4), kSinglePixels = FieldBits(5, 6), kReplace = FieldBit(9),
                          kNeighbourMask = FieldBits(10, 20), kBinnedOutput = FieldBit(22);
  constexpr std::uint32_t kAlwaysSet = 1 << 3 | 1 << 21;
  return kAlwaysSet | (input.enable ? kEnable.Mask() | kReplace.Mask() : 0) |
         (binned ? kBinned.Mask() | kBinnedOutput.Mask() : 0) | (siteWidth < 2 && !binned ? kSinglePixels.Mask() : 0) |
         kNeighbourMask.Of(NeighbourMask(input));
}

void StreamDescribe(const SensorDescr& descr, const FPC::Input& input, StreamLayout& stream) {
  constexpr std::uint32_t kRecordBytes = 4;
  FocusLayout layout;
  if (input.streams)
    FocusLayout::Crop(descr.focusLayout, input.x, input.y, input.x + input.width, input.y + input.height, layout);
  stream = {};
  for (auto& [type, grid] : layout.Used()) {
    grid = Grid::Bin(grid, input.binX, input.binY);
    stream.size += grid.countX * grid.countY * kRecordBytes;
  }
  FocusLayout::Sort(layout);
  stream.fullX1 = Quotient(input.width, input.binX);
  stream.fullY1 = Quotient(input.height, input.binY);
  if (stream.size) {
    stream.x1 = stream.fullX1;
    stream.y1 = stream.fullY1;
    stream.EntriesSet(layout);
  }
  stream.ReadOutSet({input.x, input.y, input.width, input.height}, input.binX, input.binY);
}

}  // namespace

void FPC::Gen(const Sensor& sensor, const Input& input, const std::uint32_t* noiseTable) {
  const bool binned = input.binX > 1 || input.binY > 1;
  const int siteWidth = SiteWidth(sensor.descr->pixelPattern);
  const float strength = input.strength;
  FieldSet(control, FieldBits(0, 22), ControlOf(input, binned, siteWidth));

  const float trust = Ramp(strength, 1, 4), least = trust + (1 - trust) * 65535;
  for (std::size_t i = 0; i < std::size(thresholds); ++i)
    FieldSet(thresholds[i], FieldBits(0, 15),
             Saturate<std::uint16_t>(std::max(2.5f * noiseTable[2 * i] + 0.5f, least)));

  const float totalGain = static_cast<float>(input.scaleA) * input.scaleB * input.scaleC / (1 << 24);
  const float lowNoise = Clamp((16 - totalGain) / 8, 0, 1);
  const int weight = Saturate<int>(kUnity * Ramp(strength, 10, 10) * lowNoise + 0.5f);
  const Kernel green = GreenKernel(!binned ? kGreenDetail : siteWidth == 1 ? kGreenDetailBinned : kBase, input, weight);
  KernelSet(kernelG, green);
  KernelSet(kernelPass, kPass);
  KernelSet(kernelB, siteWidth == 1 ? kPass : BlueKernel(binned ? kBase : kBlueDetail, input, weight));
  KernelSet(kernelGT, green, /*transposed=*/true);

  const float sharp = Ramp(strength, 5, 5) * lowNoise;
  FieldSet(blend, FieldBits(0, 13), Clamp(RoundAway(8191 * (sharp / 4 - (1 - sharp))), -8192, 8191));
  FieldSet(blend, FieldBits(16, 29), 0);
  FieldSet(reserved0, FieldBits(0, 10), 0);
  const float bright = Ramp(strength, 0, 100);
  const bool limited = input.forceLimit || sensor.descr->id <= ZVJ_IMX353_2x1HHC_Tq10;
  FieldSet(limit, FieldBits(0, 5), limited ? Saturate<std::uint32_t>(25 * bright + 5 * (1 - bright) + 0.5f) : 0);
  for (std::uint32_t& word : reserved1) FieldSet(word, FieldBits(0, 7), 0);
  StreamDescribe(*sensor.descr, input, streamLayout);
}

void FPC::GenBypass() {
  FieldSet(control, kEnable, 0);
  streamLayout.size = 0;
}

}  // namespace PDAF::ISP
