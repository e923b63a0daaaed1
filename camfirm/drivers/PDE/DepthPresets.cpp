// The depth engine's preset configurations, each written as what it changes in the default one.

#include <algorithm>
#include <array>

#include "camfirm/drivers/PDE/RegsUpdate.h"

namespace {

using Config = PCEDepthConfig;

template <typename T, std::size_t n>
constexpr void Assign(T (&to)[n], const std::type_identity_t<T> (&from)[n]) {
  std::copy_n(from, n, to);
}

constexpr void NearRange(Config& c) {
  c.scale = 0.8;
  c.nearDepth = 160;
}

constexpr void NearLevels(Config& c) { Assign(c.rgBytes, {101, 110, 101, 255}); }

constexpr void WideSearch(Config& c) {
  for (int i = 0; i < 6; ++i) c.predLimits[i] = Config::Limit::All(i % 2 ? 15 : -15);
  c.predStepLimits[0] = Config::Limit::All(-15);
  c.predStepLimits[1] = Config::Limit::All(15);
}

constexpr void Resized(Config& c, std::uint16_t width, std::uint16_t height) {
  c.outWidth = width;
  c.outHeight = height;
  c.resizeOutput = 1;
}

constexpr void DirectPair(Config& c) {
  c.outWidth = 360;
  c.outHeight = 640;
  c.directPair = 1;
}

constexpr void StereoIr(Config& c) {
  DirectPair(c);
  WideSearch(c);
  c.gmsControl = 0;
  c.gmsParam1 = 7;
  c.gmsParam2 = 5;
  Assign(c.rgBytes, {100, 125, 125, 125});
  c.nearDepth = 300;
  c.rgsParam0 = 0;
  c.predRangeFromCalib = 1;
  c.predControlBit = 0;
  c.skipFirstRgs = 1;
}

constexpr Config PresetMake(DepthCfgPreset id) {
  Config c;
  c.presetId = id;
  switch (id) {
    case PRESET_NEAR:
      NearRange(c);
      NearLevels(c);
      break;
    case PRESET_NEAR_WIDE_SEARCH:
      NearRange(c);
      WideSearch(c);
      c.rgFlag = 0;
      break;
    case PRESET_SMALL_NEAR:
      NearRange(c);
      NearLevels(c);
      [[fallthrough]];
    case PRESET_SMALL:
      Resized(c, 216, 256);
      break;
    case PRESET_TINY_NEAR:
      NearRange(c);
      NearLevels(c);
      [[fallthrough]];
    case PRESET_TINY:
      Resized(c, 128, 128);
      break;
    case PRESET_RGB_VIEW_NEAR:
      NearRange(c);
      [[fallthrough]];
    case PRESET_RGB_VIEW:
      NearLevels(c);
      c.gmsParam1 = 7;
      c.gmsParam2 = 6;
      c.rgsParam0 = 0.5;
      c.outHeight = 982;
      c.chipFlag = 1;
      break;
    case PRESET_SWAPPED_NEAR:
      NearRange(c);
      [[fallthrough]];
    case PRESET_SWAPPED:
      c.swapSides = c.skipSecondRgs = 1;
      break;
    case PRESET_STEREO_IR:
      StereoIr(c);
      c.predMarginY = 8;
      Assign(c.rgParams, {0, 7, 0, 7, 10, 7, 0, 7, 3, 1, 0, 15, 0, 2, 4});
      break;
    case PRESET_STEREO_IR_GMC:
      StereoIr(c);
      c.predMarginX = c.predMarginY = 35;
      c.predEnable = 0;
      Assign(c.rgParams, {0, 0, 0, 0, 0, 0, 0, 0, 3, 1, 0, 15, 0, 2, 4});
      break;
    case PRESET_STEREO_RGB:
    case PRESET_REAR_4_3:
    case PRESET_REAR_16_9:
      DirectPair(c);
      break;
    case PRESET_ADJUSTED_NEAR:
      NearRange(c);
      Assign(c.rgBytes, {111, 120, 123, 120});
      break;
    default:
      break;
  }
  return c;
}

constexpr auto kPresets = [] {
  std::array<Config, kDepthCfgPresets> presets;
  for (std::size_t id = 0; id < presets.size(); ++id) presets[id] = PresetMake(static_cast<DepthCfgPreset>(id));
  return presets;
}();

}  // namespace

const PCEDepthConfig* RegsUpdate::GetDepthConfigPreset(std::uint32_t id) {
  return id < kPresets.size() ? &kPresets[id] : nullptr;
}
