#pragma once

#include <span>

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/SectionParserBases.h"

// A class of section parser, and the sections that it reads.
struct sNVMSectionRegistryEntry {
  CNVMSectionParser* (*Create)(const CNVMSectionParser::Origin& origin);  // null when the heap is exhausted
  std::uint16_t moduleId;
  std::uint8_t layoutGeneration;
  std::uint8_t revision;
};

namespace Nvm {

enum SectionKind {
  // The kinds that have parsers.
  kBuildInfo,
  kColorAFCal,
  kOverrideCal,
  kColorShading,
  kOisZCal,
  kWexolCal,
  kAPSComCal,     // measured with the camera in its bracket
  kAPSSingleCal,  // measured alone; no header names such a section yet
  kExtCal,
  kDistCal,
  kWexolReCal,
  kColorReCal,
  kFPDC,
  kDualBuildInfo,
  kMultiBuildInfo,
  kMultiDPCTagging,
  kParsedKinds,
  // Those that are only located.
  kDefectMap = kParsedKinds,
  kFPCGainTable,
  kFPCXTalkMap,
  kDualHeader,
  kSensorCal,
  kSectionKinds,
};

inline constexpr int kHeaderGenerations = 4;

// The parsers of a kind for header generation 1 to 4.
std::span<const sNVMSectionRegistryEntry> RegistryOf(SectionKind kind, int generation);

}  // namespace Nvm
