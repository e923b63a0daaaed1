// The programs of the amplifier's audio core. Their words are the chip maker's; these are placeholders of the same
// sizes, with a revision where the driver looks for one.

#include <array>

#include "sensfirm/Audio/amplifiers/CS35L27TypeDefs.h"

namespace {

template <std::size_t kWords>
constexpr std::array<std::uint32_t, kWords> program(std::uint32_t majorRevision) {
  std::array<std::uint32_t, kWords> words = {};
  for (std::uint32_t i = 0; i < kWords; ++i) words[i] = i;
  words[(CS35L27_PAC_REV_PAC_REV.address - CS35L27_PAC_PRAM.address) / kRegisterSizeInBytes] = majorRevision << 24;
  return words;
}

constexpr auto kCalibration = program<929>(1);
constexpr auto kActuatorProtection = program<196>(2);
constexpr auto kSpeakerProtection = program<683>(3);
constexpr std::uint32_t kOff[] = {0};
constexpr std::uint32_t kOn[] = {1};
constexpr std::uint32_t kThresholds[5] = {};

constexpr std::uint32_t kProgram = CS35L27_PAC_PRAM.address;
constexpr std::uint32_t kUpdates = CS35L27_VPBR_PAC_GLOBAL_VPBR_PAC_UPDT_EN.address;

constexpr CS35L27FirmwareSection kCalibrationSections[] = {{"PAC_PRAM", kProgram, kCalibration}};
constexpr CS35L27FirmwareSection kActuatorSections[] = {{"PAC_PRAM", kProgram, kActuatorProtection}};
constexpr CS35L27FirmwareSection kSpeakerSections[] = {
    {"PAC_PRAM", kProgram, kSpeakerProtection},
    {"VPBR_PAC", kUpdates, kOff},
    {"PAC_DRAM", CS35L27_VPBR_PAC_CTRL_VPBR_PAC_THLD.address, kThresholds},
    {"PAC_DRAM", 0xe0'0664, kOff},
    {"VPBR_PAC", kUpdates, kOn}};

}  // namespace

constinit const CS35L27Firmware sVemporIMONFirmware = kCalibrationSections;
constinit const CS35L27Firmware sActuatorProtectionFirmware = kActuatorSections;
constinit const CS35L27Firmware sSpeakerProtectionFirmware = kSpeakerSections;
