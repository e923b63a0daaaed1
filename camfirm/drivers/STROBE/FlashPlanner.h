#pragma once

#include <cstdint>
#include <span>

#include "camfirm/bases/ProjectorRecords.h"

namespace strobe {

// One value for each LED of a two-colour flash: a code, a current or a luminance.
template <typename T>
struct Colors {
  T Sum() const { return cool + warm; }
  bool operator==(const Colors&) const = default;

  T cool;
  T warm;
};

constexpr std::uint32_t CodePair(Colors<std::uint32_t> codes) { return codes.cool << 8 | codes.warm; }

// How a chip turns the codes of one mode into currents.
struct CurrentScale {
  Colors<std::uint32_t> Codes(std::uint32_t pair) const { return {pair >> 8 & codeMask, pair & codeMask}; }
  std::uint32_t Milliamps(std::uint32_t code) const { return static_cast<std::uint32_t>(code * step + base + 0.5); }
  Colors<std::uint32_t> Milliamps(Colors<std::uint32_t> codes) const {
    return {Milliamps(codes.cool), Milliamps(codes.warm)};
  }
  Colors<std::uint32_t> Currents(std::uint32_t pair) const { return Milliamps(Codes(pair)); }
  float WarmShare(std::uint32_t pair) const;
  std::uint32_t NearestCode(double milliamps) const;  // It stops at the largest code.

  double step;  // mA for each code
  double base;  // mA at code 0
  std::uint32_t codeMask;
};

struct CurrentModel {
  CurrentScale flash;
  CurrentScale torch;
};

// A row of the colour table, as the host sends it.
struct ColorEntry {
  struct Light {
    std::uint16_t color[2];  // The second, in thousandths, picks the entry that gives the least warm share.
    std::uint16_t pair;      // 0: none at this temperature
  };
  std::uint16_t cct;  // Kelvin
  Light flash;
  Light torch;
};
static_assert(sizeof(ColorEntry) == 14);

// A row of the luminance table, in thousandths of full scale.
struct LumaEntry {
  std::uint16_t current;
  std::uint16_t cool;
  std::uint16_t warm;
};
static_assert(sizeof(LumaEntry) == 6);

// What a flash module starts with.
struct FlashTables {
  std::uint16_t minCct;
  std::uint16_t maxCct;
  std::span<const ColorEntry> colors;
  std::uint16_t warmLumaFactor;
  std::span<const LumaEntry> luma;
};
extern const FlashTables kLM3566Tables;
extern const FlashTables kLM3567Tables;

enum class eLight { Flash = 0, Torch = 1 };

// Chooses the codes of a two-colour flash for a colour temperature and a brightness.
//
// The colour table lists code pairs at evenly spaced temperatures. The pair of the nearest entry gives the total
// current, and its split between the LEDs moves towards the table's least warm share as the scene gets darker, because
// there is then less ambient light to match. The luminance table describes how the LEDs lose efficiency at higher
// currents; it is interpolated linearly, with fractions of 8 bits. Luminances are thousandths of the cool LED's at full
// scale, which is its current in the table's last flash pair.
class FlashPlanner {
 public:
  static constexpr std::uint32_t kMaxColorEntries = 70;
  static constexpr std::uint32_t kMaxLumaEntries = 50;

  struct Pairs {
    std::uint32_t torch;
    std::uint32_t flash;
    bool operator==(const Pairs&) const = default;
  };

  FlashPlanner(const CurrentModel& model, const FlashTables& tables);

  // The tables need not be aligned. One that has fewer than two rows or too many, or whose first column does not rise,
  // is refused with false, and the old one stays.
  bool ColorTableSet(std::uint32_t minCct, std::uint32_t maxCct, std::uint32_t count, const void* table);
  bool LumaTableSet(std::uint32_t warmFactor, std::uint32_t count, const void* table);

  std::uint16_t FirstCct() const { return colors_[0].cct; }
  Pairs MaxPairs() const { return {torch_.maxPair, flash_.maxPair}; }
  Pairs TablePairs(std::uint16_t cct) const;  // of the nearest entry, also outside the allowed range
  Pairs MapCCT(std::uint16_t cct, std::uint32_t blend) const;

  Colors<std::uint16_t> RegisterToNormalizedLuminance(eLight light, std::uint32_t pair) const;
  std::uint32_t NormalizedLuminanceToRegister(eLight light, Colors<std::uint16_t> luminance) const;
  // Factor and ratio are 8.8.
  std::uint32_t FlashScale(std::uint32_t pair, std::uint16_t factor) const;
  std::uint32_t LuminanceRatio(std::uint32_t torchPair, std::uint32_t flashPair) const;

  const CurrentModel& model;

 private:
  using LightColumn = ColorEntry::Light ColorEntry::*;
  using LumaColumn = std::uint16_t LumaEntry::*;

  // The part of the colour table that one kind of light may use.
  struct Range {
    std::int32_t low = 0;
    std::int32_t high = 0;
    std::uint32_t maxPair = 0;  // of the last entry that has one
    float minWarmShare = 0;
  };

  const CurrentScale& ScaleOf(eLight light) const { return light == eLight::Flash ? model.flash : model.torch; }
  std::int32_t IndexOf(std::uint16_t cct) const;
  Range RangeFind(LightColumn column) const;
  std::int32_t BestEntry(LightColumn column, const Range& range, std::int32_t start) const;
  std::uint32_t Blend(LightColumn column, const CurrentScale& scale, const Range& range, std::int32_t index,
                      float weight) const;
  std::uint32_t LumaLookup(LumaColumn from, LumaColumn to, std::uint32_t value) const;

  ColorEntry colors_[kMaxColorEntries] = {};
  std::int32_t colorCount_ = 0;
  std::uint16_t cctRange_[2] = {};
  std::int32_t cctStep_ = 0;
  Range flash_;
  Range torch_;
  std::uint32_t fullScaleMa_ = 0;

  LumaEntry luma_[kMaxLumaEntries] = {};
  std::uint32_t lumaCount_ = 0;
  std::uint32_t warmLumaFactor_ = 0;  // the warm LED's luminance, in thousandths of the cool one's
};

// Takes the white points from the twelve bytes of a module's memory. They stay as they are if the bytes are not valid.
void LedCalibrationParse(const std::uint8_t* data, std::uint32_t platform, sPerModuleLEDCalibData* calibration);

}  // namespace strobe
