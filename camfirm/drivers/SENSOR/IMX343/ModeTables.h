#pragma once

#include <array>

#include "camfirm/drivers/SENSOR/ModeGeometry.h"

// The modes of the IMX343, from which those of the IMX353 and IMX356 are made.
namespace IMX343 {

template <std::size_t kModes>
using Table = std::array<sCImageSensorConfig, kModes>;

inline constexpr std::uint32_t kPixelClock = 801'600'000, kPixelClock198 = 792'000'000;

constexpr sCImageSensorConfig Mode(std::uint32_t index, std::uint16_t width, std::uint16_t height, bool binned,
                                   std::uint16_t maxFrameRate, std::uint16_t minFrameRate, std::uint32_t lineLength,
                                   std::uint32_t frameLength, std::uint16_t cropX, std::uint16_t cropY) {
  return {.sensorId = 0x343,
          .outputWidth = width,
          .outputHeight = height,
          .binH = binned,
          .binV = binned,
          .maxFrameRate = maxFrameRate,
          .minFrameRate = minFrameRate,
          .lineLength = lineLength,
          .frameLength = frameLength,
          .pixelClock = kPixelClock,
          .regListIndex = index,
          .blackLevel = 16,
          .ifParamA = 5,
          .ifParamB = 2,
          .cropX = cropX,
          .cropY = cropY,
          .linkWord = 0x0100'041E};
}

// Number, width, height, binned, highest and lowest frame rate, line length, frame length, crop x and y.
inline constexpr Table<9> kModes = {
    Mode(0, 4224, 3024, false, 15362, 768, 4128, 3236, 0, 0),
    Mode(1, 4032, 3024, false, 15362, 768, 4128, 3236, 96, 0),
    Mode(2, 4224, 2376, false, 15362, 768, 4128, 3236, 0, 324),
    Mode(3, 2112, 1188, true, 61409, 1536, 2216, 1508, 0, 322),
    Mode(4, 4224, 2376, false, 30735, 1280, 2592, 2576, 0, 324),
    Mode(5, 4224, 2376, false, 30725, 1280, 2496, 2676, 0, 324),
    Mode(6, 4032, 3024, false, 7682, 768, 4128, 6472, 96, 0),
    Mode(7, 4224, 2376, false, 15375, 1280, 2496, 5352, 0, 324),
    Mode(8, 2112, 1512, true, 15362, 1536, 2216, 6028, 0, 0),
};

inline constexpr Table<9> kModes198 = [] {
  Table<9> modes = kModes;
  ColumnSet(modes, &sCImageSensorConfig::maxFrameRate, {15357, 15357, 15357, 61488, 30748, 30725, 7677, 15362, 15362});
  ColumnSet(modes, &sCImageSensorConfig::frameLength, {3198, 3198, 3198, 1488, 2544, 2644, 6396, 5288, 5956});
  ColumnFill(modes, &sCImageSensorConfig::pixelClock, kPixelClock198);
  return modes;
}();

inline constexpr Table<9> kFirstRevisionModes = [] {
  Table<9> modes = kModes;
  ColumnSet(modes, &sCImageSensorConfig::maxFrameRate, {15344, 15344, 15344, 61378, 30689, 30689, 7672, 15344, 15344});
  ColumnSet(modes, &sCImageSensorConfig::frameLength, {3184, 3184, 3184, 1504, 2576, 2676, 6472, 5352, 5956});
  ColumnSet(modes, &sCImageSensorConfig::lineLength, {4192, 4192, 4192});
  return modes;
}();

// The last is for the tenth mode, which only the descendants have.
inline constexpr SensorFamily::ReadOutWindow kWindows[] = {
    {0, 4223, 0, 3023},         {96, 4127, 0, 3023},        {0, 4223, 324, 2699}, {0, 4223, 320, 2703, 0, 2},
    {0, 4223, 320, 2703, 0, 4}, {0, 4223, 320, 2703, 0, 4}, {96, 4127, 0, 3023},  {0, 4223, 320, 2703, 0, 4},
    {0, 4223, 0, 3023},         {0, 4223, 0, 3023},
};

// Adds the descendants' tenth mode, which has two images of the whole array.
constexpr Table<10> WithTenthMode(const Table<9>& nine, std::uint16_t sensorId) {
  Table<10> modes;
  std::ranges::copy(nine, modes.begin());
  modes[9] = Mode(9, 4224, 6048, false, 7677, 768, 4128, 6396, 0, 0);
  modes[9].pixelClock = nine[0].pixelClock;
  ColumnFill(modes, &sCImageSensorConfig::sensorId, sensorId);
  return modes;
}

}  // namespace IMX343
