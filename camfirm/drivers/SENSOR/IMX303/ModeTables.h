#pragma once

#include <array>

#include "camfirm/drivers/SENSOR/ModeGeometry.h"

// The modes of the IMX303, from which those of the IMX313 are made.
namespace IMX303 {

constexpr sCImageSensorConfig Mode(std::uint32_t index, std::uint16_t width, std::uint16_t height, bool binned,
                                   std::uint16_t maxFrameRate, std::uint16_t minFrameRate, std::uint32_t lineLength,
                                   std::uint32_t frameLength, std::uint32_t pixelClock, std::uint16_t cropX,
                                   std::uint16_t cropY) {
  return {.sensorId = 0x303,
          .outputWidth = width,
          .outputHeight = height,
          .binH = binned,
          .binV = binned,
          .maxFrameRate = maxFrameRate,
          .minFrameRate = minFrameRate,
          .lineLength = lineLength,
          .frameLength = frameLength,
          .pixelClock = pixelClock,
          .regListIndex = index,
          .blackLevel = 64,
          .ifParamA = 5,
          .ifParamB = 1,
          .cropX = cropX,
          .cropY = cropY,
          .linkWord = 0x0100'0416};
}

// Number, width, height, binned, highest and lowest frame rate, line length, frame length, pixel clock, crop x and y.
inline constexpr std::array IMX303_ES1_Configs = {
    Mode(0, 4096, 3072, false, 7672, 710, 4416, 6048, 801'600'000, 0, 0),
    Mode(1, 4032, 3024, false, 7672, 710, 4416, 6048, 801'600'000, 32, 24),
    Mode(2, 4096, 2304, false, 15344, 710, 4416, 3024, 801'600'000, 0, 384),
    Mode(3, 2048, 1152, true, 61363, 1350, 2320, 1440, 801'600'000, 0, 384),
    Mode(4, 4032, 3024, false, 7672, 441, 7104, 3760, 801'600'000, 32, 24),
    Mode(5, 2048, 1152, true, 30689, 710, 4416, 1520, 805'478'400, 0, 384),
    Mode(6, 4032, 3024, false, 14336, 710, 4416, 3248, 801'600'000, 32, 24),
    Mode(7, 4032, 3024, false, 7672, 710, 4416, 6048, 801'600'000, 32, 24),
};
inline constexpr std::array IMX303_Configs = {
    Mode(0, 4096, 3072, false, 7672, 748, 8376, 6384, 1'603'200'000, 0, 0),
    Mode(1, 4032, 3024, false, 7672, 748, 8376, 6384, 1'603'200'000, 32, 24),
    Mode(2, 4096, 2304, false, 15344, 748, 8376, 3192, 1'603'200'000, 0, 384),
    Mode(3, 2048, 1152, true, 61363, 1414, 4432, 1504, 1'603'200'000, 0, 384),
    Mode(4, 4032, 3024, false, 7672, 882, 7104, 3760, 1'603'200'000, 32, 24),
    Mode(5, 2048, 1152, true, 30689, 748, 8376, 1592, 1'600'151'040, 0, 384),
    Mode(6, 4032, 3024, false, 15104, 748, 8376, 3248, 1'603'200'000, 32, 24),
    Mode(7, 4032, 3024, false, 7672, 748, 8376, 3192, 1'603'200'000, 32, 24),
};

inline constexpr SensorFamily::ReadOutWindow IMX303_ES1_Readout[] = {
    {0, 4095, 0, 3071},   {32, 4063, 24, 3047}, {0, 4095, 384, 2687}, {0, 4095, 384, 2687},
    {32, 4063, 24, 3047}, {0, 4095, 384, 2687}, {32, 4063, 24, 3047},
};
inline constexpr SensorFamily::ReadOutWindow IMX303_Readout[] = {
    {0, 4095, 0, 3071},   {32, 4063, 24, 3047}, {0, 4095, 384, 2687}, {0, 4095, 384, 2687}, {32, 4095, 24, 3047},
    {0, 4095, 384, 2687}, {32, 4095, 24, 3047}, {32, 4095, 24, 3047}, {32, 4095, 24, 3047},
};

}  // namespace IMX303
