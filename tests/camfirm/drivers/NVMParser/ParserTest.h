#pragma once

#include <gmock/gmock.h>

#include <memory>
#include <random>

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/CNVMParserDualCamera.h"
#include "standins/camhw/board/ModuleMemory.h"
#include "tests/camfirm/FrameworkTest.h"
#include "tests/camfirm/LogCapture.h"

// Builds an image of sections and parses it.
class ParserTest : public FrameworkTest {
 protected:
  struct Build {
    int project, version = 21, build = 'A', plant = 1, actuator = 1;
  };

  void begin(std::uint8_t headerGeneration, const Build& build) {
    generation = headerGeneration;
    memory = camhw::ModuleMemory(8192);
    memory.header(generation).at(4).u16({0xFFFF}).u8({2});
    if (generation == 1) {
      memory.section(26, kDualHeader);
      section(Nvm::kBuildInfo).u8({2, 0, build.project, build.version, build.plant << 3, build.build, 'R'});
      at(Nvm::kBuildInfo, 21).u8({build.actuator << 5});
    } else {
      section(Nvm::kBuildInfo).u8({1, 0}).u16({build.project}).u8({build.version, build.plant << 3, build.build, 'R'});
      memory.serial("DN8642307TKJX9R1");
    }
  }

  static std::uint16_t offsetOf(Nvm::SectionKind kind) {
    return static_cast<std::uint16_t>(0x100 + kSectionBytes * kind);
  }
  camhw::ModuleMemory& at(Nvm::SectionKind kind, std::size_t offset) { return memory.at(offsetOf(kind) + offset); }
  camhw::ModuleMemory& section(Nvm::SectionKind kind) {
    const std::size_t field = Nvm::HeaderField(kind, generation);
    return memory.section(field ? field : kDualHeader + Nvm::DualHeaderField(kind), offsetOf(kind));
  }
  // A section of bytes that differ, and that are finite in every format.
  Nvm::Bytes noise(Nvm::SectionKind kind, std::uint8_t revision) {
    std::minstd_rand random(revision);
    section(kind).u8({revision});
    for (int i = 1; i < kSectionBytes; ++i) memory.u8({static_cast<int>(0x31 + random() % 23)});
    return Nvm::Bytes(memory.bytes).From(offsetOf(kind));
  }

  CNVMParserDualCamera& parse() {
    parser.reset();
    parser.reset(CNVMParserDualCamera::IsSupported("WideSensorNVMV2", nullptr, memory.bytes, 0x505));
    return *parser;
  }

  static constexpr std::uint16_t kDualHeader = 0x40, kSectionBytes = 448;

  LogCapture log;
  std::uint8_t generation = 0;
  camhw::ModuleMemory memory{0};
  std::unique_ptr<CNVMParserDualCamera> parser;
};
