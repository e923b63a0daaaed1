// The sensors that the stand-in boards carry, with the contents of their modules' memories.

#include "standins/camhw/board/SensorChip.h"

namespace camhw {
namespace {

std::vector<std::uint8_t> imx405Memory() {
  std::vector<std::uint8_t> memory(6144);
  const auto setWord = [&](std::size_t offset, std::uint16_t word) {
    memory[offset] = word & 0xFF;
    memory[offset + 1] = word >> 8;
  };
  memory[32] = 3;       // the revision of the build information
  memory[53] = 5 << 5;  // the actuator: an AD5816
  setWord(122, 300);    // the lens's codes at infinity and at the macro end
  setWord(124, 700);
  return memory;
}

}  // namespace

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
          .moduleMemory = imx405Memory()};
}

}  // namespace camhw
