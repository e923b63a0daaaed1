#pragma once

#include <cstdint>

#include "hardware/RegisterField.h"

// The colour block of generation 11, by offsets in the register image. A region is a start and an end register.
namespace ColorRegisters {

inline constexpr RegisterField kBypass = FieldBit(0);  // of most control registers
inline constexpr RegisterField kEnable = FieldBit(0);  // of the others
inline constexpr RegisterField kSignedLevel = FieldBits(0, 16);
inline constexpr RegisterField kScale = FieldBits(0, 16);
inline constexpr RegisterField kInputSelect = FieldBits(8, 10);

inline constexpr std::uint32_t kFirst = 0x5'0000, kLast = 0x5'05D4;
inline constexpr std::uint32_t kSecondFirst = 0x5'4000, kSecondLast = 0x5'4270;
inline constexpr std::uint32_t kSourceSize = 0x5'0004;

// Local tone mapping.
inline constexpr std::uint32_t kLtmControl = 0x5'0030;
inline constexpr RegisterField kLtmLocalCurves = FieldBit(1), kLtmMatrices = FieldBits(2, 3),
                               kLtmFirstMatrix = FieldBit(2), kLtmHorizontalFilter = FieldBit(6),
                               kLtmSelMix = FieldBit(8), kLtmMixOn = FieldBit(9), kLtmLumaMode = FieldBit(10),
                               kLtmGlobalCurve = FieldBit(11), kLtmLumaShift = FieldBits(12, 15);
inline constexpr std::uint32_t kLtmRegion = 0x5'0038;
inline constexpr std::uint32_t kLtmAverageWeights = 0x5'0040;
inline constexpr std::uint32_t kLtmMaximumWeights = 0x5'0050;
inline constexpr std::uint32_t kLtmGridOffset = 0x5'0088;  // x, then y
inline constexpr std::uint32_t kLtmGridStep = 0x5'0090;
inline constexpr std::uint32_t kLtmBorder = 0x5'0098;
inline constexpr std::uint32_t kLtmGridSize = 0x5'009C;
inline constexpr std::uint32_t kLtmFilter = 0x5'00D0;
inline constexpr std::uint32_t kLtmGainStep = 0x5'00FC;

// The statistics for tone mapping.
inline constexpr std::uint32_t kThumbnails = 6;
inline constexpr std::uint32_t kThumbnailControl = 0x5'01BC;  // one for each
inline constexpr RegisterField kThumbnailGenerator = FieldBits(16, 17);
inline constexpr std::uint32_t kThumbnailRegion = 0x5'01D4;
inline constexpr std::uint32_t kThumbnailDownsample = 0x5'01DC;
inline constexpr std::uint32_t kLocalHistControl = 0x5'01E8;
inline constexpr RegisterField kLocalHistShift = FieldBits(16, 18);
inline constexpr std::uint32_t kLocalHistRegion = 0x5'01EC;
inline constexpr std::uint32_t kLocalHistBlock = 0x5'01F4;
inline constexpr std::uint32_t kLocalHistStride = 0x5'01F8;
inline constexpr std::uint32_t kLocalHistOffset = 0x5'01FC;
inline constexpr std::uint32_t kLocalHistScale = 0x5'0200;
inline constexpr std::uint32_t kGlobalHistControl = 0x5'0204;
inline constexpr std::uint32_t kGlobalHistOffsets = 0x5'0208;
inline constexpr std::uint32_t kGlobalHistScales = 0x5'0218;
inline constexpr std::uint32_t kGlobalHistRegion = 0x5'0228;

// A stage that adds an offset, multiplies, adds again and clips. Each quantity has a register for each of the three
// channels, or nine for a matrix.
struct Stage {
  std::uint32_t control = 0;
  std::uint32_t factors = 0;
  std::uint32_t before = 0;
  std::uint32_t after = 0;
  std::uint32_t clips = 0;  // low limits, high limits, then the counts of pixels beyond each

  constexpr std::uint32_t HighClips() const { return clips + 0x0C; }
  constexpr std::uint32_t LowCounts() const { return clips + 0x18; }
  constexpr std::uint32_t HighCounts() const { return clips + 0x24; }
};
inline constexpr Stage kGoc1 = {0x5'023C, 0x5'0248, 0x5'0254, 0x5'0260, 0x5'026C};
inline constexpr Stage kCcm = {0x5'02A0, 0x5'02B8, 0x5'02AC, 0x5'02DC, 0x5'02E8};
inline constexpr Stage kClut = {.control = 0x5'031C, .before = 0x5'0320, .after = 0x5'032C};
inline constexpr Stage kGoc2 = {0x5'0364, 0x5'0370, 0x5'037C, 0x5'0388, 0x5'0394};
inline constexpr Stage kCsc = {0x5'04DC, 0x5'04F4, 0x5'04E8, 0x5'0518, 0x5'0524};
inline constexpr Stage kWeightMix = {.factors = 0x5'407C, .before = 0x5'4070, .after = 0x5'40A0};

inline constexpr std::uint32_t kGammaControl = 0x5'03C8;
inline constexpr std::uint32_t kHistControl = 0x5'03D8;
inline constexpr std::uint32_t kHistOffsets = 0x5'03DC;
inline constexpr std::uint32_t kHistScales = 0x5'03EC;
inline constexpr std::uint32_t kHistRegion = 0x5'03FC;

// Local contrast enhancement.
inline constexpr std::uint32_t kLceControl = 0x5'0558;
inline constexpr std::uint32_t kLceKernel = 0x5'055C;
inline constexpr std::uint32_t kLceRange = 0x5'05C0;
inline constexpr std::uint32_t kLceCoring = 0x5'05C4;
inline constexpr std::uint32_t kLceAmount = 0x5'05C8;

// The side-band mixer and the high-pass block.
inline constexpr std::uint32_t kMixerInputSize = 0x5'4000;
inline constexpr std::uint32_t kMixerOutputSize = 0x5'4004;
inline constexpr std::uint32_t kBackEndConfig = 0x5'4008;
inline constexpr std::uint32_t kMixerControl = 0x5'402C;
inline constexpr std::uint32_t kMixerWeights = 0x5'4030;
inline constexpr std::uint32_t kMixerWindow = 0x5'4040;  // of kMixerTable
inline constexpr std::uint32_t kHppControl = 0x5'4048;
inline constexpr std::uint32_t kHppGridStep = 0x5'404C;
inline constexpr std::uint32_t kHppGridSize = 0x5'4054;
inline constexpr std::uint32_t kHppGridOffset = 0x5'4058;
inline constexpr std::uint32_t kHppRegion = 0x5'4060;
inline constexpr std::uint32_t kMixerMixWindow = 0x5'4068;  // of kMixerMixTable

// The luma sharpener.
inline constexpr std::uint32_t kYshControl = 0x5'40B0;
inline constexpr std::uint32_t kYshGains = 0x5'40B4, kYshGainCount = 33;
inline constexpr std::uint32_t kYshKernel = 0x5'4138;
inline constexpr std::uint32_t kYshRange = 0x5'419C;
inline constexpr std::uint32_t kYshCoring = 0x5'41A0;
inline constexpr std::uint32_t kYshResponseMode = 0x5'41AC;
inline constexpr std::uint32_t kYshFirstWeightMode = 0x5'41B8;
inline constexpr std::uint32_t kYshSecondWeightMode = 0x5'41C4;

inline constexpr std::uint32_t kCppControl = 0x5'41DC;
inline constexpr RegisterField kCppHueSaturation = FieldBit(18);
inline constexpr std::uint32_t kBHistControl = 0x5'4208;
inline constexpr std::uint32_t kBHistRegion = 0x5'4224;
inline constexpr std::uint32_t kHdecControl = 0x5'4238;
inline constexpr std::uint32_t kTileControl = 0x5'425C, kTileLines = 0x5'4260, kTileParameter = 0x5'4264;
inline constexpr std::uint32_t kTileSelect = 0x5D8;  // in the top-level block

enum Table : std::uint32_t {
  kLtmMixTable = 97,
  kLtmGainTable = 101,
  kClutTable = 103,
  kClutPreGammaTable = 104,
  kGammaTable = 105,
  kHistTable = 106,
  kLceTable = 108,
  kMixerTable = 109,
  kMixerMixTable = 110,
  kYshResponseTable = 111,
  kYshFirstWeightTable = 112,
  kYshSecondWeightTable = 113,
  kBHistTable = 117,
};

}  // namespace ColorRegisters
