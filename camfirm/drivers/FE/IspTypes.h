#pragma once

#include <cstdint>

#include "camfirm/protocol/CameraChannels.h"

// The numberings of the ISP's top-level block. They look alike but overlap, so each has a type of its own. A number
// without a name is written as eDataSource{24}.

// Processor address of register bank 0. Bank 1 lies kIspBankStride above it.
inline constexpr std::uint64_t kIspRegisterBase = 0x2'2B80'0000;
inline constexpr std::uint32_t kIspBankStride = 0x10'0000;
inline constexpr std::uint32_t kIspBanks = 2;

constexpr std::uint64_t IspBankAddress(std::uint32_t bank) { return kIspRegisterBase + kIspBankStride * bank; }

enum class eRegisterBank : std::uint32_t { Bank0 = 0, Bank1 = 1, None = 255 };

// The bank from which a camera channel's front end runs.
constexpr eRegisterBank ChannelBank(std::uint64_t channel) {
  return channel == kTeleChannel || channel == kFrontChannel ? eRegisterBank::Bank1 : eRegisterBank::Bank0;
}

// What a go word starts: one pass through the pipeline, named after the place where its pixels enter.
enum class eDataSource : std::uint32_t {
  SensorInterface0 = 14,  // to 17
  RawInput0 = 18,         // to 21: raw frames from memory
  BayerInputPair = 22,
  RawInputPair = 23,  // raw inputs 0 and 1 together
  CvPipe0 = 26,
  CvPipe1 = 27,
  VisionPipe0 = 28,
  VisionPipe1 = 29,
  KeyDetection = 30,
  KeyDescriptor = 31,
  RsmInput = 32,
  MultiScaleAnalysis = 33,
  MultiScaleSynthesis = 34,
  NoiseInput = 35,
  ColorInput = 36,
  BesInput = 38,
  PyramidInput = 39,
  KeyMatch = 40,
  HueMap = 42,
  None = 255,
};
inline constexpr std::uint32_t kDataSources = 43;
inline constexpr std::uint32_t kFirstEngineSource = 14;
inline constexpr std::uint32_t kEngineSources = kDataSources - kFirstEngineSource;

constexpr std::uint32_t Number(eDataSource source) { return static_cast<std::uint32_t>(source); }
constexpr bool IsEngineSource(eDataSource source) { return Number(source) - kFirstEngineSource < kEngineSources; }
constexpr eDataSource SensorInterfaceSource(std::uint32_t port) {
  return eDataSource{Number(eDataSource::SensorInterface0) + port};
}
constexpr eDataSource RawInputSource(std::uint32_t input) {
  return eDataSource{Number(eDataSource::RawInput0) + input};
}
// The source's bit in the source-done status.
constexpr std::uint32_t SourceDoneBit(eDataSource source) { return 1u << (Number(source) - kFirstEngineSource); }

// The blocks that a source feeds. Values from 560 are single destinations; the small values are aliases.
enum class eDataDestination : std::uint32_t {
  None = 0,  // clears a source's destinations
  Stats0Alias = 4,
  Stats1Alias = 8,
  RawChainAlias = 16,
  FaceDetectionAlias = 128,
  BesAlias = 256,
  SensorOutput0 = 560,  // to 563
  Stats0FrontEnd = 564,
  Stats1FrontEnd = 565,
  Stats0BackEnd = 566,
  Stats1BackEnd = 567,
  CvPipe0 = 568,
  CvPipe1 = 569,
  VisionPipe0 = 570,
  VisionPipe1 = 571,
  KeyDetection = 574,
  KeyDescriptor = 575,
  RawScale0 = 576,
  RawScale1 = 577,
  Bayer = 578,
  Rsm = 579,
  MultiScaleAnalysis = 580,
  MultiScaleSynthesis = 581,
  Noise = 582,
  Color = 583,
  Bes = 584,
  AuxScaler = 585,
  KeyMatch = 586,
  HueMap = 588,
  FaceDetection = 589,
};
inline constexpr std::uint32_t kFirstDestination = 560;
inline constexpr std::uint32_t kDestinations = 30;

constexpr std::uint32_t Number(eDataDestination destination) { return static_cast<std::uint32_t>(destination); }
constexpr eDataDestination SensorOutputDestination(std::uint32_t port) {
  return eDataDestination{kFirstDestination + port};
}
// The destination's bit in a set of destinations.
constexpr std::uint32_t DestinationBit(eDataDestination destination) {
  return 1u << (Number(destination) - kFirstDestination) % 32;
}

// What the input-select register of a destination holds.
enum class eInSel : std::uint32_t {};

// A group of status bits with one chain of handlers. Sources 0 to 59 have registers.
enum class eAispInterruptSource : std::uint32_t {
  AxiError = 0,
  SensorInterface0 = 1,      // to 4
  SideBandIn0 = 6,           // 6, 8, 10, 12
  SideBandOut0 = 7,          // 7, 9, 11, 13
  SensorInterfaceDma0 = 14,  // to 17
  VisionDmaDone = 54,
  DestinationDone = 56,
  SourceDone = 57,
};
inline constexpr std::uint32_t kInterruptSources = 100;

constexpr std::uint32_t Number(eAispInterruptSource source) { return static_cast<std::uint32_t>(source); }
constexpr eAispInterruptSource SensorInterfaceInterrupt(std::uint32_t port) {
  return eAispInterruptSource{Number(eAispInterruptSource::SensorInterface0) + port};
}
constexpr eAispInterruptSource SensorInterfaceDmaInterrupt(std::uint32_t port) {
  return eAispInterruptSource{Number(eAispInterruptSource::SensorInterfaceDma0) + port};
}
constexpr eAispInterruptSource SideBandInInterrupt(std::uint32_t unit) {
  return eAispInterruptSource{Number(eAispInterruptSource::SideBandIn0) + 2 * unit};
}
constexpr eAispInterruptSource SideBandOutInterrupt(std::uint32_t unit) {
  return eAispInterruptSource{Number(eAispInterruptSource::SideBandOut0) + 2 * unit};
}

// The side-band output, 0 to 3, that receives a stream of embedded data.
enum class eSBDataDestination : std::uint32_t { None = ~0u };
inline constexpr std::uint32_t kSideBandUnits = 4;
