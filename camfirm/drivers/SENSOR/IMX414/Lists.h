#pragma once

#include "camfirm/drivers/SENSOR/IMXx14/CImageSensorIMXx14.h"
#include "camfirm/drivers/SENSOR/IMXx14/MakerData.h"

namespace IMX414 {

using namespace IMXx14;

inline constexpr std::uint16_t kId = 0x414;
inline constexpr std::size_t kModes = 10;
inline constexpr std::uint32_t kLineClocks = 3856, kPixelClock = 820'800'000, kLinkWord = 0x0100'041E;
inline constexpr std::uint16_t kChargePumpDividers[] = {0x060D, 0x0611};

inline constexpr CImageSensorIMXx14::Window kWindows[kModes] = {
    {80, 3471, 60, 2383},  {80, 3471, 268, 2175}, {80, 3471, 264, 2175}, {80, 3471, 60, 2383}, {80, 3471, 60, 2379},
    {80, 3471, 260, 2179}, {80, 3471, 260, 2179}, {0, 3551, 0, 2439},    {0, 3551, 0, 2339},   {80, 3471, 268, 2175},
};

// The records do not everywhere agree with the register lists, and are used as they stand.
constexpr std::array<sCImageSensorConfig, kModes> ModeTableMake() {
  constexpr struct {
    std::uint16_t width, height;
    std::uint8_t binned;
    std::uint16_t maxFrameRate, frameLength;
  } kRows[kModes] = {
      {3392, 2324, 0, 7672, 7094},  {3392, 1908, 0, 7672, 7094},  {1696, 956, 1, 15344, 3548},
      {3392, 2324, 0, 15349, 7094}, {3392, 4640, 0, 7672, 7094},  {3392, 3816, 0, 7672, 7094},
      {1696, 1920, 1, 15344, 3548}, {1776, 1220, 1, 15344, 3548}, {3552, 2440, 0, 7672, 7094},
      {3392, 1908, 0, 15344, 3548},
  };
  std::array<sCImageSensorConfig, kModes> table;
  for (std::uint32_t i = 0; i < kModes; ++i) {
    table[i] = {.sensorId = kId,
                .outputWidth = kRows[i].width,
                .outputHeight = kRows[i].height,
                .binH = kRows[i].binned,
                .binV = kRows[i].binned,
                .maxFrameRate = kRows[i].maxFrameRate,
                .minFrameRate = 256,
                .lineLength = kLineClocks,
                .frameLength = kRows[i].frameLength,
                .pixelClock = kPixelClock,
                .regListIndex = i,
                .blackLevel = 64,
                .ifParamA = 5,
                .ifParamB = 1,
                .cropX = kWindows[i].xStart,
                .cropY = kWindows[i].yStart,
                .linkWord = kLinkWord};
  }
  return table;
}
inline constexpr auto kModeTable = ModeTableMake();

// Early modules were calibrated without the array's border.
inline constexpr auto kEarlyModeTable = [] {
  auto table = kModeTable;
  for (const int mode : {0, 3, 4}) table[mode].cropX = table[mode].cropY = 0;
  for (const int mode : {1, 5, 9}) {
    table[mode].cropX = 0;
    table[mode].cropY = 208;
  }
  table[5].outputHeight = 1908;
  table[9].regListIndex = 1;
  return table;
}();

struct ModeSettings {
  std::uint16_t integration, frameLength, lastRow, width, height, sifrFrameLength;
  bool sifr = false;
};
inline constexpr ModeSettings kSettings[kModes] = {
    {7078, 7094, 2383, 3392, 2324, 2392},       {7078, 7094, 2175, 3392, 1908, 1976},
    {3532, 3548, 2175, 1696, 956, 1020},        {3532, 3548, 2383, 3392, 2324, 2392},
    {4690, 7094, 2379, 3392, 2320, 2388, true}, {5090, 7094, 2179, 3392, 1920, 1988, true},
    {2508, 3548, 2179, 1696, 960, 1024, true},  {3532, 3548, 2439, 1776, 1220, 1284},
    {7078, 7094, 2439, 3392, 2324, 2392},       {3532, 3548, 2175, 3392, 1908, 1976},
};

// What both revisions write for a mode. They differ in one unnamed register, and in whether the second gain is reset.
template <typename Builder>
constexpr void GeometryAdd(Builder& list, std::size_t index, sSensorRegister revisionsOwn, bool resetsSecondGain) {
  const ModeSettings& mode = kSettings[index];
  const CImageSensorIMXx14::Window& window = kWindows[index];
  const std::uint8_t binned = kModeTable[index].binH;
  list.Value(kIntegration, 3, mode.integration).Value(kFrameLength, 3, mode.frameLength);
  list.Value(kLineLength, 2, kLineClocks);
  list.Value(kFirstColumn, 2, window.xStart).Value(kLastColumn, 2, window.xEnd);
  list.Value(kFirstRow, 2, window.yStart).Value(kLastRow, 2, mode.lastRow);
  list.Add({{0x0168, 0}, {0x016C, 1}, {0x016D, 1}, revisionsOwn});
  list.Value(kBinningH, 1, 2 * binned).Value(kBinningV, 1, binned).Zeros(0x0174, 4);
  list.Value(kOutputWidth, 2, mode.width).Value(kOutputHeight, 2, mode.height).Run(kClampOff, {1, 0});
  list.Value(kSifrEnable, 1, mode.sifr ? kSifrOn : 0).Value(kSifrFrameLength, 3, mode.sifrFrameLength);
  list.Zeros(kSifrAnalogGain, resetsSecondGain).Value(kSifrIntegration, 3, mode.sifrFrameLength - 16);
}

constexpr auto FirstRevisionListMake(std::size_t index) {
  RegisterListBuilder<395> list;
  list.Add(kMakerAccess).Add(kIMX414Analog).Add({{0x0301, 0x0A}, {0x0304, 0x01}, {0x0306, 0x00}, {0x0307, 0xAB}});
  list.Run(0x0124, {0x0C, 0x00}).Run(kAnalogGain, {0, 1, 0});
  GeometryAdd(list, index, {0x016F, 0}, false);
  list.Run(0x01CC, {0x00, 0x40}).Zeros(0x01D0, 2).Run(0x01F0, {0x82, 0x80}).Zeros(0x0580, 1);
  list.Value(0x0598, 1, kSettings[index].sifr ? 0 : 2).Zeros(0x065B, 1).Run(0x0749, {0, 1, 0});
  list.Run(0x074D, {0x00, 0x03, 0xE8}).Run(0x0755, {0x00, 0x15, 0xE6});
  list.Run(0x075A, {0x0D, 0xF0, 0x00, 0x36, 0x0D, 0xB5}).Run(0x0764, {0x00, 0x00, 0x09, 0x7F});
  list.Run(0x076C, {0x0F, 0x0F}).Run(0x0778, {0x00, 0xD8, 0x00, 0x98}).Run(0x07CC, {0x00, 0x40});
  list.Run(0x0900, {0, 1, 0, 0}).Zeros(0x090C, 1);
  list.Run(0x09A8, {0x00, 0x00, 0x02, 0x05, 0x19, 0x1E, 0x1E, 0x19, 0x64, 0x28, 0x0A, 0x02, 0x0A, 0x02,
                    0x00, 0x05, 0x02, 0x05, 0x05, 0x02, 0x1E, 0x19, 0x05, 0x00, 0x0A, 0x02, 0x00, 0x00,
                    0x00, 0x00, 0x19, 0x1E, 0x01, 0x00, 0x01, 0x00, 0x08, 0x8E, 0x01, 0x00, 0x01, 0x00,
                    0x7D, 0x00, 0xA9, 0x0C, 0xA8, 0x4A, 0x00, 0x10, 0x00, 0x00, 0x01, 0x00, 0x08, 0x5D});
  return list.Zeros(0x09F0, 2).Zeros(0x09F4, 1).Zeros(0xB014, 2).Done();
}

constexpr auto SecondRevisionListMake(std::size_t index) {
  RegisterListBuilder<80> list;
  list.Add(kMakerAccess).Run(0x0124, {0x0C, 0x00}).Run(0x060C, {0, 9}).Run(0x0610, {0, 9}).Zeros(kAnalogGain, 1);
  GeometryAdd(list, index, {0x016E, 1}, true);
  list.Zeros(0x01D0, 2).Add({{0x01F0, 0x82}}).Value(0x0598, 1, kSettings[index].sifr ? 0 : 2).Zeros(0x0749, 1);
  list.Run(0x074D, {0x00, 0x03, 0xE8}).Run(0x0755, {0x00, 0x15, 0xE6}).Run(0x075A, {0x0D, 0xF0});
  list.Run(0x076C, {0x0F, 0x0F, 0x0F}).Run(0x0778, {0x00, 0xD8, 0x00, 0x98}).Run(0x0902, {0x00, 0xF0});
  list.Add({{0x090C, 0}, {0x09CE, 1}, {0x09D0, 2}, {0x09D2, 1}, {0x09E2, 0x3E}, {0x09E3, 0x80}, {0x0517, 0}});
  return list.Done();
}

template <auto make>
inline constexpr auto kListsOf = [] {
  std::array<decltype(make(0)), kModes> lists = {};
  for (std::size_t i = 0; i < kModes; ++i) lists[i] = make(i);
  return lists;
}();

inline constexpr std::uint32_t IMX414_LPDP_Freq_10[] = {27000, 26930, 25800, 26450, 25730};
inline constexpr CImageSensorIMXx14::ChargePumpRate IMX414_ChargePump_Freq[] = {
    {7, 29'314'285}, {8, 25'650'000}, {9, 22'800'000}};

inline constexpr sSensorRegister IMX414_Link_Training_3[] = {
    {0x052C, 0x01}, {0x0511, 0x82}, {0x052A, 0x00}, {0x0518, 0x0C}, {0x0519, 0x0C},
    {0x051D, 0x00}, {0x0512, 0x00}, {0x051C, 0x00}, {0x0524, 0x01}, {0x0525, 0x01}};
inline constexpr sSensorRegister kPRBS7[] = {{0xA594, 0x01}, {0xA509, 0x0F}, {0xA543, 0x06}, {0xA544, 0x01}};

}  // namespace IMX414
