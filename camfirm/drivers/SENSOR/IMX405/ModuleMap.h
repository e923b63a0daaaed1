#pragma once

#include "camfirm/drivers/NVMParser/SharedSections.h"

// The fixed map of the IMX405's module memory: the offset of each part, and its layout.
namespace IMX405 {

using namespace Nvm;

struct BuildInfoBlock {
  static constexpr std::size_t kOffset = 32;

  U8 revision, unused0, project, version, plant, build, config;
  StoredSerial serial;
  U8 ircf, unused1[2], actuator, lens, driver;
};

// The ratios have 12 bits, of which 11 are the fraction.
struct ColorBlock {
  static constexpr std::size_t kOffset = 112, kOverrideSelector = 1216, kOverrideOffset = 1218;

  U8 unused[2];
  U16 rgA, bgA, rgD50, bgD50;
};

struct FocusBlock {
  static constexpr std::size_t kOffset = 122;

  U16 infinityLimit, macroLimit, infinityPeak, macroPeak;
  F16 halves[2];
  U8 unused0[18];
  U16 startStep;
  U8 unused1[4];
  U16 chartDistance[2];  // mm, for infinity and macro
  F32 pfl, efl;          // mm
  F16 temperature[2];
  F16 resonance, resonanceQ;
};
static_assert(FocusBlock::kOffset + offsetof(FocusBlock, resonance) == 174);

// The actuator, measured with the module facing up and then facing down.
struct ActuatorBlock {
  static constexpr std::size_t kOffset = 976;

  struct Polynomial {
    F24 coefficients[4], sensitivity;
  };

  U8 unused0[2];
  S16 bottomDac, linearBottomDac, linearTopDac, topDac;
  U8 unused1[4];
  F16 bottomZ, unused2, linearBottomZ, linearTopZ, unused3, topZ;
  Polynomial positionOfCurrent, currentOfPosition;
  U8 unused4[2];
  U16 downDac[2];
  U8 unused5[6];
  F16 downBottomZ;
  U8 unused6[8];
  F16 downTopZ;
  Polynomial downPositionOfCurrent, downCurrentOfPosition;
};
static_assert(offsetof(ActuatorBlock, positionOfCurrent) == 26 && offsetof(ActuatorBlock, downPositionOfCurrent) == 80);

enum Offset : std::size_t {
  kSmallShading = 192,
  kLargeShading = 1280,
  kD50Hermits = 2124,
  kDarkHermits = 2146,
  kFocusPixelGains = 2816,
  kFocusPixelCrosstalk = 3136,
};

}  // namespace IMX405
