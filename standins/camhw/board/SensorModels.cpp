// The sensors that the stand-in boards carry, with the contents of their modules' memories.

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "standins/camhw/board/FocusChip.h"
#include "standins/camhw/board/ModuleMemory.h"
#include "standins/camhw/board/SensorChip.h"

namespace camhw {

// The lens has a focal length of 4 mm and no shading. Its actuator, an AD5816, takes 0.1 mA for each code.
ModuleMemory imx405Memory() {
  constexpr double kInfinityChart = 2000, kMacroChart = 100, kFocalLength = 4;  // mm
  constexpr double kMicronsPerMilliamp = 4.2;
  const auto sharpCode = [](double millimetres) {
    return std::lround(Optics::sharpLensCode(millimetres / 1000, FocusChip::kInfinityCode));
  };
  const WhitePoint lampA = whitePoint(2856), d50 = whitePoint(5000);

  ModuleMemory memory(6144);
  memory.at(32).u8({3, 0, 0x22, 2, 1 << 3, 'S', 1}).serial("DN8642307TKJX9R1");  // build information
  memory.at(50).u8({1 << 5, 0, 0, 5 << 5, 1 << 5, 1});                           // filter, actuator, lens and driver
  memory.at(114).ratios({lampA.red, lampA.blue, d50.red, d50.blue});
  memory.at(122).u16({300, 700, sharpCode(kInfinityChart), sharpCode(kMacroChart)});  // focus limits and peaks
  memory.at(152).u16({260});                                                          // the lens begins to move
  memory.at(158).u16({std::lround(kInfinityChart), std::lround(kMacroChart)});
  memory.f32({1 / (1 / kFocalLength - 1 / kInfinityChart), kFocalLength}).f16({30, 30, 80, 8});  // °C; Hz and Q
  memory.at(978).u16({260, 280, 760, 800});                                                      // end stops
  for (const std::size_t posture : {1002, 1056}) {
    memory.at(posture).f24({0, kMicronsPerMilliamp, 0, 0, kMicronsPerMilliamp});
    memory.f24({0, 1 / kMicronsPerMilliamp, 0, 0, 1 / kMicronsPerMilliamp});
  }
  memory.at(1280).shading(3 << 2 | 3, 17, 13, std::vector<std::uint8_t>(4 * 17 * 13, 255));
  memory.at(3584).defects({{3008, 1244}}, {{608, 2644}});
  return memory;
}

SensorChip::Model imx405() {
  return {.address = 0x10,
          .pixelClockHz = 1.02e9,
          .lineLength = {0x015A, 2},
          .frameLength = {0x0155, 3},
          .outputHeight = {0x017A, 2},
          .exposureLines = {0x014D, 3},
          .analogGain = {0x0149, 1},
          .digitalGain = {0x014B, 1},
          .digitalUnity = 32,
          .presets =
              {
                  {{0x0000, 2}, 0x0405},       // identity
                  {{0x0008, 1}, 2},            // revision
                  {{0x012A, 2}, 760},          // 30 °C
                  {{0x05C4, 4}, 0x4D00'0000},  // the link is up
                  {{0x05E4, 1}, 1},            // the auxiliary channel has its answer,
                  {{0x05E8, 1}, 1},            // is ready,
                  {{0x05F0, 1}, 0x77},         // and tells of both lanes locked
              },
          .moduleMemory = imx405Memory().bytes,
          .columns = 4224,
          .rows = 3176};
}

SensorChip::Model familySensor(std::uint16_t number) {
  struct Row {
    std::uint16_t number;
    std::uint8_t address;
    double pixelClockHz;
    std::size_t memoryBytes;
    std::uint16_t auxWindow;  // 0: the link is CSI-2
    std::uint16_t columns = 0, rows = 0;
  };
  static constexpr Row kRows[] = {{0x343, 0x10, 1584e6, 4096, 0x05E0, 4224, 3024},
                                  {0x353, 0x20, 1584e6, 4096, 0x05E0, 4224, 3024},
                                  {0x356, 0x20, 1584e6, 4096, 0x05E0, 4224, 3024},
                                  {0x403, 0x10, 2040e6, 6144, 0x05E0, 4224, 3176},
                                  {0x505, 0x20, 1020e6, 6144, 0x05E0, 4224, 3176},
                                  {0x303, 0x10, 1603.2e6, 4096, 0xB180, 4096, 3072},
                                  {0x313, 0x20, 1603.2e6, 4096, 0xB180, 4096, 3072},
                                  {0x257, 0x10, 627.057e6, 2048, 0x6180},
                                  {0x229, 0x10, 280.8e6, 768, 0},
                                  {0x314, 0x10, 349.714e6, 2176, 0},
                                  {0x354, 0x10, 349.714e6, 2176, 0}};
  const Row* row = std::ranges::find(kRows, number, &Row::number);
  if (row == std::end(kRows)) throw std::invalid_argument("no such sensor");

  SensorChip::Model model = imx405();
  model.address = row->address;
  model.pixelClockHz = row->pixelClockHz;
  model.columns = row->columns;
  model.rows = row->rows;
  model.moduleMemory.assign(row->memoryBytes, 0);
  model.presets = {{{0x0000, 2}, number == 0x354 ? 0x314u : number}, {{0x0008, 1}, 2}};
  const auto preset = [&](int at, unsigned bytes, std::uint32_t value) {
    model.presets.push_back({{static_cast<std::uint16_t>(at), bytes}, value});
  };
  if (row->auxWindow != 0) {
    preset(0x05C4, 4, row->auxWindow == 0xB180 ? 0x4D00'0200 : 0x4D00'0000);
    preset(row->auxWindow + 4, 1, 1);
    preset(row->auxWindow + 8, 1, 1);
    model.auxWindow = row->auxWindow;
    for (const int patchable : {0xAA33, 0x5A33}) preset(patchable, 1, 1);  // the transmitter takes a new program
    if (number == 0x303 || number == 0x313) model.linkStop = 0xD540;
    if (number == 0x257) {
      model.lineLength = {0x016A, 2};
      model.frameLength = {0x0165, 3};
      model.outputHeight = {0x5430, 2};
      model.exposureLines = {0x015E, 2};
      model.analogGain = {0x0157, 1};
    }
    return model;
  }
  const bool banked = number == 0x229;
  model.lineLength = {static_cast<std::uint16_t>(banked ? 0x0162 : 0x016A), 2};
  model.frameLength = {static_cast<std::uint16_t>(banked ? 0x0160 : 0x0166), 2};
  model.outputHeight = {static_cast<std::uint16_t>(banked ? 0x016E : 0x0176), 2};
  model.exposureLines = {static_cast<std::uint16_t>(banked ? 0x015A : 0x015E), 2};
  model.analogGain = {0x0157, 1};
  model.digitalGain = {0x0158, 2};
  model.digitalUnity = 256;
  if (banked) model.pairsRows = 0x0174;
  preset(0xD400, 2, number);
  preset(0x1007, 1, 0x16);
  return model;
}

}  // namespace camhw
