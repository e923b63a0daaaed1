#pragma once

#include <cstdint>

// A front-end statistics unit, by offsets from its block. Arrays have a word for each window.
namespace StatisticsRegisters {
inline constexpr std::uint32_t kUnit[2] = {0x1C000, 0x28000}, kDmaBlock[2] = {0x78968, 0x78BC8};
inline constexpr std::uint32_t kInputSize = 0x0000, kIblc = 0x0C50, kMeasuredSize = 0x4000;
inline constexpr std::uint32_t kAEAWBControl = 0x441C, kAEAWBStart = 0x443C, kAEAWBEnd = 0x445C;
inline constexpr std::uint32_t kAFControl = 0x4498, kAFStart = 0x44D8, kAFEnd = 0x4518;
inline constexpr std::uint32_t kTileRegion = 0x4480, kTileInterval = 0x4488, kSumControl = 0x448C, kSumRegion = 0x4490;
inline constexpr std::uint32_t kCcm = 0x405C, kCscSecond = 0x40D8, kCscThird = 0x4108;
inline constexpr std::uint32_t kColourHistRegion = 0x4190, kColourHistView = 0x421C;
inline constexpr std::uint32_t kColourHistControl = 0x418C, kHist0Control = 0x46EC, kHist0BControl = 0x4748;
inline constexpr std::uint32_t kAEAWBResults[6] = {0x4A00, 0x4A80, 0x4B00, 0x4B80, 0x4D80, 0x4E00};
inline constexpr std::uint32_t kWindowOn = 1u << 31, kWindowWide = 1u << 30;
// The outputs in the DMA block. Each starts with its enable word.
inline constexpr std::uint32_t kMiscOutput = 0x0EC, kTileOutput = 0x108, kAFTileOutput = 0x124,
                               kThumbnailOutput = 0x140, kLocalHistOutput = 0x15C;
inline constexpr std::uint32_t kOutputAddress = 0x10, kOutputSize = 0x14;
}  // namespace StatisticsRegisters

// The bits of its DMA interrupt, of its window interrupt (focus windows from bit 0), and of its pipe's by unit.
namespace StatisticsStatus {
inline constexpr std::uint32_t kFocusTiles = 1u << 14, kLocalHist = 1u << 22, kThumbnail = 1u << 23, kHist0 = 1u << 24,
                               kColourHist = 1u << 26, kWindowRecords = 1u << 27, kData = 1u << 30, kRowSums = 1u << 31;
inline constexpr std::uint32_t kFirstAEAWBWindowBit = 16;
inline constexpr std::uint32_t kPipeDone[2] = {1u << 6, 1u << 7};
}  // namespace StatisticsStatus
