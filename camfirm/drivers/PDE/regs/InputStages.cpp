// The scalers, which bring both images onto the engine's grid, and the pre-filters behind them.

#include <array>

#include "camfirm/drivers/PDE/RegsUpdateImpl.h"

using namespace DSIFixedPoint;

namespace {

// Words of a pre-filter.
enum : std::uint32_t { kFilterControl = 0, kFilterGains = 0x26, kFilterModes = 0x30, kFilterKernels = 0x198 };
// Both fields lie in the control word that StereoFilterSet also writes. ProduceDrConfig skips the
// direct pair, so the two never compete for it.
constexpr RegisterField kDrMode = FieldBits(0, 2), kDrLimit = FieldBits(20, 31);
constexpr std::uint32_t kUnityGains = 0x0101;

using Taps = std::array<std::int32_t, 7>;     // 2.14
using Kernel = std::array<std::int16_t, 25>;  // 5 x 5
constexpr std::size_t kKernels = 5;

// clang-format off
constexpr Kernel kDotKernels[kKernels] = {
    {96, -8, -62, -8, 96,   96, -56, -132, -56, 96,   96, -72, -160, -72, 96,   96, -56, -132, -56, 96,
     96, -8, -62, -8, 96},
    {96, 68, 0, -68, -96,   68, 48, 0, -48, -68,   0, 0, 0, 0, 0,   -68, -48, 0, 48, 68,   -96, -68, 0, 68, 96},
    {96, 96, 96, 96, 96,   -8, -56, -72, -56, -8,   -62, -132, -160, -132, -62,   -8, -56, -72, -56, -8,
     96, 96, 96, 96, 96},
    {192, 192, 160, 68, 0,   192, 192, 112, 0, -68,   160, 112, 0, -112, -160,   68, 0, -112, -192, -192,
     0, -68, -160, -192, -192},
    {0, 68, 160, 192, 192,   -68, 0, 112, 192, 192,   -160, -112, 0, 112, 160,   -192, -192, -112, 0, 68,
     -192, -192, -160, -68, 0}};
// The coefficients add up to zero, so an evenly lit area gives no response. The same is true of
// kLaplacian, and a change to either has to keep that sum.
constexpr Kernel kWeakLaplacian =
    {9, 4, 2, 4, 9,   4, -5, -10, -5, 4,   2, -10, -16, -10, 2,   4, -5, -10, -5, 4,   9, 4, 2, 4, 9};
constexpr Kernel kLaplacian =
    {146, 67, 26, 67, 146,   67, -85, -159, -85, 67,   26, -159, -248, -159, 26,   67, -85, -159, -85, 67,
     146, 67, 26, 67, 146};
// clang-format on
constexpr Kernel kBox = [] {
  // Filled in code because an initialiser with a single 16 would set the first element and leave
  // the other 24 at zero.
  Kernel box{};
  box.fill(16);
  return box;
}();
constexpr Kernel kStereoKernels[kKernels] = {kWeakLaplacian, kLaplacian, kLaplacian, kBox, kBox};

// Cubic convolution with a = -0.5.
double Cubic(double position) {
  // The weight is 1 at position 0 and 0 at distances 1 and 2 and beyond, so a sample that falls on
  // a pixel takes that pixel alone.
  const double x = std::fabs(position);
  if (x <= 1) return 1.5 * x * x * x - 2.5 * x * x + 1;
  return x <= 2 ? -0.5 * x * x * x + 2.5 * x * x - 4 * x + 2 : 0;
}

// The horizontal and the vertical set.
void TapsSet(Area scaler, const Taps& taps) {
  // The sets start 16 bytes apart, and seven half-words take 14 of those bytes.
  for (const std::uint32_t set : {Scaler::kTaps + 0u, Scaler::kTaps + 0x10u})
    for (std::uint32_t k = 0; k < taps.size(); ++k) scaler.SetHalf(set + 2 * k, taps[k]);
}

Taps AntiAliasTaps(double scale) {
  // From scale 1 upwards the taps are 0, 0, 0, 16384, 0, 0, 0 and change nothing. Below that the
  // kernel widens: scale 0.5 gives -512, 0, 4608, 8192, 4608, 0, -512, which again add up to
  // 16384.
  const double width = std::min(scale, 1.0);
  Taps taps;
  for (int k = -3; k <= 3; ++k) taps[k + 3] = Fix(width * Cubic(k * width), 14);
  return taps;
}

// Three coefficients of 9 bits share a word.
void KernelSet(Area words, const Kernel& kernel) {
  // Coefficients start at bits 0, 10 and 20. Nine signed bits reach from -256 to 255, and the
  // smallest value in the tables is -248.
  for (std::uint32_t i = 0; i < kernel.size(); ++i)
    words.Set(i / 3 * 4, FieldBits(i % 3 * 10, i % 3 * 10 + 8), kernel[i]);
}

// The masks given to SetExcept name the bits that are kept. Both control values passed in fill
// kDrLimit with ones.
void StereoFilterSet(Area filter, std::uint32_t control, std::uint32_t levels) {
  filter.SetExcept(kFilterControl, 0x000c40f8, control);
  const Area modes = filter.At(kFilterModes);
  modes[0x00] &= ~0x71u;
  modes.SetExcept(0x04, 0x0000ff00, levels);
  modes.SetExcept(0x08, 0x80008000, 0x085c042e);
  modes.SetLow(0x0c, 15, 0x0c8a);
  modes[0x10] = 0x32e41b00;
  modes.SetLow(0x14, 2, 0);
  filter.SetHalf(kFilterGains, kUnityGains);
}

}  // namespace

// The registers hold sizes less one, so 1920 is written as 1919 and a size must be at least 1. The
// input height goes into two words, which have to agree.
void DSIFixedPoint::ScalerSizesSet(Area scaler, std::uint32_t inWidth, std::uint32_t inHeight, std::uint32_t outWidth,
                                   std::uint32_t outHeight) {
  scaler.SetLow(Scaler::kInputSize, 11, inWidth - 1);
  scaler.Set(Scaler::kInputSize, Scaler::kInputHeight, inHeight - 1);
  scaler.Set(Scaler::kInputRows, Scaler::kInputHeight, inHeight - 1);
  scaler.SetLow(Scaler::kOutputSize, 12, outWidth - 1);
  scaler.Set(Scaler::kOutputSize, Scaler::kOutputHeight, outHeight - 1);
}

void DSIFixedPoint::ScalerSamplingSet(Area scaler, double scale, double phaseOffset) {
  // The centre of the first output pixel lies at 0.5 / scale - 0.5 in the input, and the phase is
  // one pixel less. At scale 0.5 without offset that is -0.5, or -65536, with a step of 2, or
  // 262144. The scale must not be zero.
  scaler.Fill(Scaler::kPhase, 2, 30, Fix(0.5 / scale - 1.5 + phaseOffset / scale, 17));
  scaler.Fill(Scaler::kStep, 2, 18, Fix(1 / scale, 17));
}

void DSIFixedPoint::ScalerModeSet(Area scaler, bool enable, Scaler::Mode mode) {
  scaler.Set(Scaler::kControl, kEnable, enable);
  scaler.Set(Scaler::kControl, Scaler::kMode, mode);
}

// The taps add up to 16383, one short of unity in 2.14, so brightness is practically unchanged.
void DSIFixedPoint::ScalerSmoothingTapsSet(Area scaler) { TapsSet(scaler, {72, 885, 3965, 6539, 3965, 885, 72}); }

void DSIFixedPoint::ScalerPhaseTablesSet(Area scaler) {
  constexpr std::uint32_t kPhases = 32, kTables = 0x60;
  // The outer taps get the narrower format because their weights stay between about -0.074 and 0.
  // Halfway between two pixels, at phase 16, the four weights are -0.0625, 0.5625, 0.5625 and
  // -0.0625.
  constexpr Format kWeights[] = {{11, 12}, {14, 12}, {14, 12}, {11, 12}};
  for (std::uint32_t tap = 0; tap < std::size(kWeights); ++tap)
    for (std::uint32_t phase = 0; phase < kPhases; ++phase)
      scaler.SetFixed(kTables + 4 * (tap * kPhases + phase), kWeights[tap], Cubic(1.0 - tap + double(phase) / kPhases));
}

// Programs both scalers for one camera, then replaces much of that for a direct pair. It also
// leaves scalerOutWidth and scalerOutHeight behind, from which ProduceDmaConfig shapes the first
// tiled output.
int RegsUpdateImpl::ProduceBaseConfig() {
  const Area block = regs->At(), first = block.At(kScaler[0]), second = block.At(kScaler[1]);
  const Camera& source = cam[cfg->swapSides ? 1 : 0];
  // Even at scale 1 a projector adjustment needs the resampler, since it shifts the phase of the
  // first scaler.
  const bool unscaled = cfg->scale == 1.0 && cfg->projectorAdjust == 0.0;
  scalerOutWidth = unscaled ? source.fullWidth : source.width;
  scalerOutHeight = unscaled ? source.fullHeight : source.height;
  ScalerModeSet(first, true, unscaled ? Scaler::kPassThrough : Scaler::kResample);
  ScalerModeSet(second, true, Scaler::kPassThrough);
  ScalerSamplingSet(first, cfg->scale, cfg->projectorAdjust);
  ScalerSamplingSet(second, cfg->scale);
  for (const Area scaler : {first, second}) {
    constexpr Run kEdgeHandling[] = {{0x2c, 0x01010000, 2}, {0x54, 0x01010004}};
    ScalerSizesSet(scaler, source.fullWidth, source.fullHeight, source.width, source.height);
    RunsWrite(scaler, kEdgeHandling);
    TapsSet(scaler, AntiAliasTaps(engineScale));
  }

  for (const unsigned bit : {1, 3, 5}) block.SetBit(kS2dSource, bit, false);
  for (std::uint32_t k = 0; k < kStages; ++k) {
    constexpr std::uint32_t kWidths = 0x12, kHeights = 0x22;
    // The offsets 0x12 and 0x22 pick the upper halves of four successive words.
    for (std::uint32_t i = 0; i < 4; ++i) {
      block.SetHalf(Stage(k) + kWidths + 4 * i, source.width - 1);
      block.SetHalf(Stage(k) + kHeights + 4 * i, source.height - 1);
    }
  }
  for (const std::uint32_t filter : kPreFilter) block.SetHalf(filter + kFilterGains, kUnityGains);
  if (cfg->psbEnable) block.SetLow(kS2d + 0x0c, 2, 0);
  // The rest overrides the first scaler, which for a direct pair takes camera 1, just as read
  // channel 0 does in ProduceDmaConfig. The grid size is computed as in StereoIrDmaSet, and the
  // two must match.
  if (!cfg->directPair) return 0;

  const Camera& ir = cam[1];
  ScalerModeSet(first, false, Scaler::kResample);
  ScalerSizesSet(first, ir.fullWidth, ir.fullHeight, GridSize(engineScale, ir.fullWidth),
                 GridSize(engineScale, ir.fullHeight));
  ScalerSamplingSet(first, engineScale);
  ScalerPhaseTablesSet(first);
  ScalerSmoothingTapsSet(first);
  ScalerModeSet(second, true, Scaler::kSecondCamera);
  return 0;
}

int RegsUpdateImpl::ProduceExtractedPreset() {
  // 25 coefficients at three a word fill nine words.
  constexpr std::uint32_t kKernelBytes = 36;
  const Area block = regs->At();
  for (const std::uint32_t filter : kPreFilter)
    for (std::uint32_t k = 0; k < kKernels; ++k)
      KernelSet(block.At(filter + kFilterKernels + k * kKernelBytes),
                cfg->directPair ? kStereoKernels[k] : kDotKernels[k]);
  if (cfg->directPair) {
    StereoFilterSet(block.At(kPreFilter[0]), 0xfff00004, 0x03b70013);
    StereoFilterSet(block.At(kPreFilter[1]), 0xfff20004, 0x029a000e);
  } else {
    // RgParametersSet writes these two bits from rgParams as well, so the method that runs last
    // decides them.
    block.SetBit(kRgGrowth, 8, true);
    block.SetBit(kRgGrowth2, 9, true);
  }
  return 0;
}

int RegsUpdateImpl::ProduceDrConfig() {
  if (cfg->directPair) return 0;
  for (const std::uint32_t filter : kPreFilter) regs->At(filter).Set(kFilterControl, kDrMode, 3);
  regs->At(kPreFilter[0]).Set(kFilterControl, kDrLimit, kDrLimit.Max());
  return 0;
}
