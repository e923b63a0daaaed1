#pragma once

#include <cstdint>

#include "hardware/RegisterField.h"

// The register block of an image DMA, by offsets from its start. The front-end drivers write these registers directly,
// and the engine's logical DMAs through register actions.
namespace DmaRegisters {

inline constexpr std::uint32_t kEnable = 0x00;  // bit 0
inline constexpr std::uint32_t kBlockCount = 0x04;
inline constexpr std::uint32_t kControl = 0x0C;

// A write DMA has one register more than a read DMA, before these.
struct Layout {
  std::uint32_t format;
  std::uint32_t address;
  std::uint32_t stride;
  std::uint32_t offset;
  std::uint32_t size;
  std::uint32_t pixelScaleOffset;
};
inline constexpr Layout kRead = {0x0C, 0x10, 0x14, 0x18, 0x1C, 0x20};
inline constexpr Layout kWrite = {0x10, 0x14, 0x18, 0x1C, 0x20, 0x24};

// Write DMAs only.
inline constexpr std::uint32_t kRegionStart = 0x2C;
inline constexpr std::uint32_t kRegionEnd = 0x30;
inline constexpr std::uint32_t kCompressionControl = 0x34;
inline constexpr std::uint32_t kHeaderPitch = 0x38;
inline constexpr std::uint32_t kPayloadStart = 0x3C;
inline constexpr std::uint32_t kPayloadEnd = 0x40;
inline constexpr std::uint32_t kHeaderEnd = 0x44;
inline constexpr std::uint32_t kTileOffset = 0x54;

// A linear DMA moves a run of bytes and has no format.
inline constexpr std::uint32_t kLinearAddress = 0x10;
inline constexpr std::uint32_t kLinearLength = 0x14;

inline constexpr RegisterField kEnableBit = FieldBit(0);
inline constexpr RegisterField kPixelFormat = FieldBits(8, 15);
inline constexpr RegisterField kPack = FieldBit(16);
inline constexpr RegisterField kCompand = FieldBit(18);
inline constexpr RegisterField kCompandSecondCurve = FieldBit(19);
inline constexpr RegisterField kAddressBits = FieldBits(6, 31);
inline constexpr RegisterField kStrideBits = FieldBits(6, 15);
inline constexpr RegisterField kPixelOffset = FieldBits(0, 15);
inline constexpr RegisterField kPixelScale = FieldBits(16, 19);
inline constexpr RegisterField kPixelFlag = FieldBit(20);
inline constexpr RegisterField kLinearLengthBits = FieldBits(0, 25);
inline constexpr RegisterField kHeaderPitchBits = FieldBits(2, 29);
inline constexpr RegisterField kCompressedAddressBits = FieldBits(7, 31);
inline constexpr RegisterField kTileOffsetBits = FieldBits(0, 27);
inline constexpr unsigned kPositionBits = 13;  // of each half of a pair
inline constexpr unsigned kSizeBits = 14;

}  // namespace DmaRegisters
