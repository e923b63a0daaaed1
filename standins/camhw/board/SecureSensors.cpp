#include "standins/camhw/board/SecureSensors.h"

#include <algorithm>

#include "standins/camhw/board/ModuleMemory.h"

namespace camhw {
namespace {

// The first step of a boot sets the clocks; any that has loaded a patch region ends it.
void imxControl(SensorChip& chip, std::uint16_t number, std::uint8_t byte) {
  enum : std::uint16_t {
    kModeSelect = 0x0100,
    kBootGo = 0x1113,
    kRegionLength = 0x1207,
    kOperationMode = 0x1307,
    kProgress = 0x1332,
    kPageReady = 0xE001,
    kPage = 0xE002,
    kPageData = 0xE004,
  };
  constexpr std::size_t kPageBytes = 64;
  constexpr std::uint32_t kLoading = 1, kRunning = 0x213;
  if (number == kRegionLength) chip.setValue(kProgress, 2, kLoading);
  if (number == kBootGo && chip.value(kProgress, 2) == kLoading) {
    chip.setValue(kProgress, 2, kRunning);
    chip.registers[kOperationMode] = 2;
  }
  if (number == kModeSelect) chip.setStreaming(byte && chip.value(kProgress, 2) == kRunning);
  if (number != kPage) return;
  chip.registers[kPageReady] = (byte + 1u) * kPageBytes <= chip.model.moduleMemory.size();
  if (chip.registers[kPageReady])
    std::copy_n(&chip.model.moduleMemory[byte * kPageBytes], kPageBytes, &chip.registers[kPageData]);
}

ModuleMemory imx514Memory() {
  constexpr std::uint16_t kBuild = 0x320, kColor = 0x380, kRecalibration = 0x3A0, kShading = 0x400;
  const WhitePoint lampA = whitePoint(2856), d50 = whitePoint(5000);
  ModuleMemory memory(5120);
  memory.at(774).u16({kBuild, kColor, kRecalibration, kShading});
  memory.at(kBuild + 5).u8({2 << 3, 0, 1}).serial("DN8642307TKJX9R1");
  memory.at(kBuild + 21).u8({1 << 5}).at(kBuild + 25).u8({2 << 5});  // filter and lens
  memory.at(kColor + 2);
  for (const double ratio : {lampA.red, lampA.blue, d50.red, d50.blue})
    memory.bigEndian(static_cast<std::uint64_t>(ratio * 2048), 2);
  return memory;
}

void vd56Control(SensorChip& chip, std::uint16_t number, std::uint8_t byte) {
  enum : std::uint16_t {
    kPatchStatus = 0x00A8,
    kProgress = 0x00A9,
    kState = 0x00AC,
    kKeyStatus = 0x00B8,
    kBoot = 0x0100,
    kStream = 0x0102,
    kMemory = 0x0310,
  };
  enum : std::uint8_t { kClocksSet = 4, kReady = 7, kStreaming = 8 };
  std::vector<std::uint8_t>& registers = chip.registers;
  if (number == kStream && registers[kState] >= kReady) {
    registers[kStream] = 0;
    if (byte == 0x10) return;  // the nonce
    registers[kState] = byte == 1 ? kReady : kStreaming;
    chip.setStreaming(byte != 1);
  }
  if (number != kBoot) return;
  if (byte == 0x01) registers[kState] = std::max<std::uint8_t>(registers[kState], kClocksSet);
  if (byte == 0x04) registers[kProgress] |= 0x06;
  if (byte == 0x08 && registers[kProgress]) {
    registers[kPatchStatus] = 0x7B;
    registers[kProgress] = 0x7E;
    std::ranges::copy(chip.model.moduleMemory, &registers[kMemory]);
  }
  if (byte == 0x20) registers[kKeyStatus] |= 0x04;
  if (byte == 0x40) registers[kKeyStatus] |= 0x10;
  if (byte == 0x80 && registers[kPatchStatus]) registers[kState] = kReady;
}

ModuleMemory vd56g0Memory() {
  constexpr int kNodes = 81, kGain = 100;
  ModuleMemory memory(1024);
  memory.at(0x19C).u8({10}).at(0x1AF).serial("DN8642307TKJX9R1").at(0x1C0).u8({2});  // version; revision of shading
  std::fill_n(&memory.bytes[0x1E5], kNodes, kGain);
  memory.at(0x236).u8({-kNodes * kGain & 0xFF});
  memory.at(0x3F7).u8({1, 1, 1, 1});  // marks the phase pixels' section
  return memory;
}

}  // namespace

SensorChip::Model imx514() {
  SensorChip::Model model = imx405();
  model.digitalGain = {0x014A, 2};
  model.digitalUnity = 256;
  model.presets = {
      {{0xFFC7, 2}, 0x0514},  // identity
      {{0x012E, 2}, 780},     // 30 °C
      {{0x05E4, 1}, 1},       // The auxiliary channel has its answer,
      {{0x05E8, 1}, 1},       // is ready,
      {{0x05F0, 1}, 0x77},    // and tells of both lanes locked.
  };
  model.moduleMemory = imx514Memory().bytes;
  model.control = imxControl;
  model.columns = 4032;
  model.rows = 3024;
  return model;
}

SensorChip::Model imx414(bool secondRevision) {
  SensorChip::Model model = imx514();
  model.columns = model.rows = 0;
  model.pixelClockHz = 820.8e6;
  model.presets.push_back({{0xFFC7, 3}, 0x04'142A});
  model.presets.push_back({{0xFFCE, 1}, secondRevision});
  model.presets.push_back({{0x1303, 1}, 8});  // fuse type
  std::ranges::fill(model.moduleMemory, 0);
  return model;
}

SensorChip::Model vd56g0(std::uint32_t identification) {
  return {.address = 0x18,
          .pixelClockHz = 162e6,
          .lineLength = {0x0120, 2},
          .frameLength = {0x015E, 2},
          .outputHeight = {0x0166, 2},
          .exposureLines = {0x0146, 2},
          .analogGain = {0x014A, 1},
          .digitalGain = {0x014B, 2},
          .digitalUnity = 256,
          .presets =
              {
                  {{0x0000, 4}, identification},
                  {{0x00A7, 1}, 1},   // The system is up.
                  {{0x00B0, 2}, 60},  // 30 °C
                  {{0x00B2, 1}, 4},   // The memory is ready.
              },
          .moduleMemory = vd56g0Memory().bytes,
          .syncRole = 0x0124,
          .analogSteps = 32,
          .control = vd56Control};
}

}  // namespace camhw
