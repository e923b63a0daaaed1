// The matching stage (RG), the sampling of matched points (GMS), the conversion of shifts to depth (S2D) and the
// histogram of depths (PSB).

#include <bit>

#include "camfirm/drivers/PDE/RegsUpdateImpl.h"

using namespace DSIFixedPoint;

namespace {

// Words of the RG area.
enum : std::uint32_t {
  kRgInput = 0x08,
  kRgBlockControl = 0x44,
  kRgModes = 0x58,
  // Offsets that are not multiples of four, like this one, address single bytes within a word and
  // need SetByte.
  kRgThresholdLow = 0xa1,
  kRgLevel1 = 0xa4,
  kRgThresholdHigh = 0xa8,
  kRgLevel2 = 0xaa,
  kRgLevel3 = 0xab,
  kRgStereoLevels = 0xac,
  kRgWeights = 0xe4,
  kRgPasses = 0xec,
  kRgRefinement = 0x130,
  kRgDepthRange = 0x194,
  kRgNearDepth = 0x198,
  kRgMasks = 0x1c0,
  kRgMapColumns = 0x264,
  kRgMapRows = 0x268,
  kRgWindowMask = 0x280,
  kRgBinCentres = 0x300,
};

constexpr std::uint32_t kWindowMax = 16, kBins = 16;
// Bin i has its centre at (i + 0.5) / 16, rounded to four places. The adjusted bins are not evenly
// spaced but widen towards the upper end.
constexpr double kEvenBins[kBins] = {0.0312, 0.0938, 0.1562, 0.2188, 0.2812, 0.3438, 0.4062, 0.4688,
                                     0.5312, 0.5938, 0.6562, 0.7188, 0.7812, 0.8438, 0.9062, 0.9688};
constexpr double kAdjustedBins[kBins] = {0.0159, 0.0492, 0.0847, 0.1228, 0.1636, 0.2075, 0.2549, 0.3061,
                                         0.3617, 0.4222, 0.4884, 0.561,  0.641,  0.7297, 0.8286, 0.9394};

struct Modes {
  std::uint32_t words[4];
  // The byte that directly follows the four words in the RG area.
  std::uint8_t last;
};

bool HasNearLevels(DepthCfgPreset id) {
  return id == PRESET_NEAR || id == PRESET_SMALL_NEAR || id == PRESET_TINY_NEAR || id == PRESET_RGB_VIEW_NEAR;
}

// The order of the tests matters: a direct pair wins over swapped sides, and those win over the
// near presets. The last row is the near one with four of its numbers raised by 2.
Modes ModesOf(const PCEDepthConfig& cfg) {
  if (cfg.directPair) return {{0x002e000b, 0x01500068, 0x29000540, 0xe000b800}, 0x45};
  if (cfg.swapSides) return {{0x015802ab, 0x01940164, 0x254, 0}, 0x59};
  if (HasNearLevels(cfg.presetId)) return {{0x01580003, 0x01940164, 0x254, 0}, 0x59};
  return {{0x015a0003, 0x01960166, 0x256, 0}, 0x59};
}

void RgParametersSet(Area block, const PCEDepthConfig& cfg) {
  struct Place {
    std::uint32_t offset;
    RegisterField field;
  };
  constexpr std::uint32_t kWeights = 8;
  // The order of the rows is that of rgParams[8] to rgParams[14], so moving a row would send
  // values to the wrong fields.
  constexpr Place kGrowth[] = {{kRgGrowth, FieldBits(0, 2)},   {kRgGrowth, FieldBits(4, 5)},
                               {kRgGrowth, FieldBit(8)},       {kRgGrowth2, FieldBits(0, 8)},
                               {kRgGrowth2, FieldBit(9)},      {kRgGrowth2, FieldBits(16, 20)},
                               {kRgGrowth2, FieldBits(24, 28)}};
  // The first eight parameters share one word at four bits each; parameter 2, for example, takes
  // bits 8 to 11.
  for (std::uint32_t i = 0; i < kWeights; ++i)
    block.Set(kRg + kRgWeights, FieldBits(4 * i, 4 * i + 3), cfg.rgParams[i]);
  for (std::uint32_t i = 0; i < std::size(kGrowth); ++i)
    block.Set(kGrowth[i].offset, kGrowth[i].field, cfg.rgParams[kWeights + i]);
}

// A square of `side` pixels in the middle of the largest window, a half-word for each row.
void WindowMaskSet(Area rg, std::uint32_t side) {
  // The side must not exceed 16, or the unsigned difference would wrap. Side 12 gives a margin of
  // 2, so rows 2 to 13 hold 0x3ffc and the others 0.
  const std::uint32_t pad = (kWindowMax - side) / 2;
  for (std::uint32_t row = 0; row < kWindowMax; ++row)
    rg.SetHalf(kRgWindowMask + 2 * row, row >= pad && row < kWindowMax - pad ? ((1u << side) - 1) << pad : 0);
}

}  // namespace

int RegsUpdateImpl::ProduceRgConfig() {
  const Area block = regs->At(), rg = block.At(kRg);
  const std::uint32_t width = cam[0].width / 2, height = cam[0].height / 2;
  // Sizes are in blocks of 8 pixels less 2, so a grid width of 320 gives 38. The masks keep each
  // number to seven bits, away from the neighbouring byte and from the top bits that SetExcept
  // preserves.
  block.SetExcept(kRgBlocks, 0x80808080, 1 | ((height / 8 - 2) & 0x7f) << 8 | 1 << 16 | ((width / 8 - 2) & 0x7f) << 24);
  block.SetPair(kRgWindowX, 10, 0, width - 8);
  block.SetPair(kRgWindowY, 10, 0, height - 8);
  block.SetPair(kRgSize, 10, width - 1, height - 1);
  // Without the flag the padding of the reference is left out. Rounding goes outwards so that no
  // usable column is lost: scale 0.8, a full width of 1280 and padding of 16 on both sides give
  // columns 12 to 1011.
  if (cfg->rgFlag)
    block.SetPair(kRgColumns, 11, 0, cam[1].width - 1);
  else
    block.SetPair(kRgColumns, 11, Fix(std::floor(cfg->scale * refPadLeft)),
                  Fix(std::ceil(cfg->scale * (cam[1].fullWidth - 1.0 - refPadRight))));
  block.SetPair(kRgRows, 11, 0, cam[1].height - 1);
  rg.SetBit(kRgBlockControl, 7, true);
  rg.SetPair(kRgMapColumns, 11, 0, width - 1);
  rg.SetPair(kRgMapRows, 11, 0, height - 1);

  rg.SetByte(kRgThresholdLow, rgThresholdLow);
  rg.SetByte(kRgThresholdHigh, rgThresholdHigh);
  rg.SetByte(kRgLevel1, cfg->rgBytes[1]);
  rg.SetByte(kRgLevel2, cfg->rgBytes[2]);
  rg.SetByte(kRgLevel3, cfg->rgBytes[3]);
  RgParametersSet(block, *cfg);
  const Modes modes = ModesOf(*cfg);
  std::ranges::copy(modes.words, &rg[kRgModes]);
  rg.SetByte(kRgModes + sizeof modes.words, modes.last);

  WindowMaskSet(rg, cfg->rgMode);
  rg.SetHalf(kRgDepthRange, 0xffff);
  rg.SetLow(kRgNearDepth, 9, HasNearLevels(cfg->presetId) ? 160 : 200);
  rg.Fill(kRgMasks, 16, 32, cfg->rgWord);
  // The table is written four times in a row, each copy 64 bytes after the one before.
  for (std::uint32_t copy = 0; copy < 4; ++copy)
    rg.SetTable(kRgBinCentres + 4 * kBins * copy, {14, 13}, cfg->projectorAdjustEnable ? kAdjustedBins : kEvenBins);
  block.SetBit(kRgControl, 20, cfg->swapSides || cfg->directPair);
  rg.SetHalf(kRgPasses + 2, 1);
  // Everything below is for the direct pair alone and overrides or adds to the settings above.
  if (!cfg->directPair) return 0;

  rg.SetExcept(kRgStereoLevels, 0xfe, 0x0a0f7801);
  block.SetBit(kRgControl, 16, true);
  rg.SetHalf(kRgInput, 0x0d6b);
  rg.SetBit(kRgRefinement, 8, false);
  // StereoRgbDmaSet clears this bit again for the RGB pass, so it has to run after this method.
  block.SetBit(kRgControl2, 28, true);
  for (const std::uint32_t route : kS2dRoute) block.SetBit(route, 2, true);
  block.Set(kS2dSource, FieldBits(4, 5), 1);
  return 0;
}

int RegsUpdateImpl::ProduceGmsConfig() {
  enum : std::uint32_t {
    kControl = 0,
    kSpacing = 0x04,
    kSelection = 0x08,
    kMode = 0x0c,
    kCount = 0x1c,
    kWindows = 0x20
  };
  const Area gms = regs->At(kGms);
  gms.SetLow(kControl, 6, 0x3f);
  gms.Set(kControl, FieldBits(8, 12), cfg->gmsParam1);
  gms.Set(kControl, FieldBits(16, 20), cfg->gmsParam2);
  gms.Set(kControl, FieldBits(24, 26), 4);
  gms.SetLow(kSpacing, 14, 1);
  // The field has 11 bits but the mask passes ten, so its top bit is always cleared.
  gms.SetLow(kSelection, 11, cfg->gmsControl & 0x3ff);
  gms.Set(kMode, FieldBits(5, 6), 2);
  gms.SetLow(kCount, 10, 1);
  // Even windows span columns and odd ones rows. For the preset below they cover the half-size
  // grid except for a margin: a camera width of 640 gives 5 to 315.
  for (std::uint32_t i = 0; i < 4; ++i) {
    constexpr std::uint32_t kMargin = 5;
    if (cfg->presetId == PRESET_STEREO_IR_GMC)
      gms.SetPair(kWindows + 4 * i, 16, kMargin, (i % 2 ? cam[0].height : cam[0].width) / 2 - kMargin);
    else
      gms.SetPair(kWindows + 4 * i, 16, cfg->gmsWindow[2 * i], cfg->gmsWindow[2 * i + 1]);
  }
  return 0;
}

// Inverse depth is a line in the engine's shift. For structured light the shift is in pixels of the grid at scale 0.8.
int RegsUpdateImpl::ProduceS2dConfig() {
  enum : std::uint32_t { kControl = 0x34, kScale = 0x38, kOffset = 0x3c };
  if (cfg->directPair) {
    s2dScale = -dxToDispScale;
    // Fixes the line so that a shift of -disparityOffset yields the inverse of the reference
    // plane's distance.
    s2dOffset = 1 / refPlaneDist + s2dScale * disparityOffset;
  } else {
    // A grid pixel at scale 0.8 covers 1 / 0.8 sensor pixels, hence the division. The base keeps
    // its sign, which becomes the sign of the slope.
    const double pixel = calib.ir.pixelSize / 0.8, base = cam[2].position[0], focalBase = calib.ir.focal * base;
    s2dScale = pixel / focalBase;
    s2dOffset = SearchOffset(focalBase / pixel, base > 0) * s2dScale + 1 / refPlaneDist;
  }
  const Area s2d = regs->At(kS2d);
  s2d.Set(kControl, kEnable, 1);
  // The sign has a bit of its own because the next line keeps just the low 32 bits of the scaled
  // number.
  s2d.SetBit(kControl, 1, s2dScale < 0);
  // With 38 fractional bits a slope of 0.001 becomes 274877907. Magnitudes must stay below 2^-6,
  // or bits are lost in the cast.
  s2d[kScale] = static_cast<std::uint32_t>(RoundAway<std::int64_t>(std::ldexp(s2dScale, 38)));
  s2d[kOffset] = Fix(s2dOffset, 29);
  return 0;
}

int RegsUpdateImpl::ProducePsbConfig() {
  enum : std::uint32_t { kControl = 0, kFirstColumn = 0x10, kFirstRow = 0x20, kGain = 0x30 };
  if (!cfg->psbEnable) return 0;
  const Area psb = regs->At(kPsb);
  // This word holds the bits of a float, 0x3fc00000, and not a fixed-point number.
  psb[kGain] = std::bit_cast<std::uint32_t>(1.5f);
  psb.SetHalf(kFirstColumn, 0);
  psb.SetHalf(kFirstRow, 0);
  psb.Set(kControl, kEnable, 1);
  psb.Set(kControl, FieldBits(8, 10), 4);
  return 0;
}
