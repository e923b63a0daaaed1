#pragma once

#include <cstdint>

#include "hardware/RegisterField.h"

// The registers of a vision unit.
namespace VisionRegisters {

// The two units, from the start of a register bank.
inline constexpr std::uint32_t kUnits[] = {0x5'C000, 0x6'0000};
// Their input selections, which are in the top-level block.
inline constexpr std::uint32_t kInputSelects[] = {0x328, 0x32C};
inline constexpr RegisterField kInputSelect = FieldBits(0, 5);

// The sub-blocks, from the start of their unit.
inline constexpr std::uint32_t kPdp = 0x2C;
inline constexpr std::uint32_t kPipe0Resampler = 0x3B0;
inline constexpr std::uint32_t kKeyResampler = 0x8124;
inline constexpr std::uint32_t kInputDma = 0x1'C428;
inline constexpr std::uint32_t kPipe0Dma = 0x1'D08C;
inline constexpr std::uint32_t kOutputDma = 0x1'D0F4;
inline constexpr std::uint32_t kKeyDma = 0x1'D110;

inline constexpr RegisterField kBypass = FieldBit(0);

inline constexpr std::uint32_t kInputSize = 0x000;
inline constexpr RegisterField kInputWidth = FieldBits(0, 13);
inline constexpr RegisterField kInputHeight = FieldBits(16, 28);
inline constexpr std::uint32_t kInputControl = 0x004;
inline constexpr RegisterField kInputMode = FieldBits(0, 1);
inline constexpr std::uint32_t kPreProcessing = 0x1F8;
inline constexpr RegisterField kDownSize = FieldBits(0, 1);
inline constexpr RegisterField kPixelType = FieldBits(2, 3);
inline constexpr RegisterField kHalveWidth = FieldBit(4);
inline constexpr RegisterField kSubsampleX = FieldBits(8, 9);
inline constexpr RegisterField kSubsampleY = FieldBits(10, 11);
inline constexpr std::uint32_t kPreOffsets = 0x1FC;
inline constexpr RegisterField kPreOffsetX = FieldBits(0, 2);
inline constexpr RegisterField kPreOffsetY = FieldBits(4, 6);
inline constexpr std::uint32_t kLumaWeights = 0x200;  // a byte each
inline constexpr std::uint32_t kGlobalLut = 0x208;
inline constexpr std::uint32_t kNoiseFilter = 0x218;

// Statistics of minimum, maximum and sum.
inline constexpr std::uint32_t kMmsControl = 0x3D8;
inline constexpr RegisterField kMmsEnable = FieldBit(0);
inline constexpr std::uint32_t kMmsLineWidth = 0x3DC;
inline constexpr std::uint32_t kMmsWindowStart = 0x3E0;
inline constexpr std::uint32_t kMmsWindowSize = 0x3E4;
inline constexpr RegisterField kMmsX = FieldBits(0, 11);
inline constexpr RegisterField kMmsY = FieldBits(16, 28);
inline constexpr std::uint32_t kMmsRange = 0x3E8;
inline constexpr std::uint32_t kMmsResults = 0x3EC;

// From the start of a resampler.
namespace Resampler {
inline constexpr std::uint32_t kControl = 0x00;
inline constexpr RegisterField kModes = FieldBits(4, 5);
inline constexpr std::uint32_t kSourceSize = 0x04;
inline constexpr std::uint32_t kOutputSize = 0x08;
inline constexpr unsigned kSizeBits = 13;
inline constexpr std::uint32_t kOffsetX = 0x0C;
inline constexpr std::uint32_t kOffsetY = 0x10;
inline constexpr RegisterField kOffset = FieldBits(0, 16);
inline constexpr std::uint32_t kStepX = 0x14;
inline constexpr std::uint32_t kStepY = 0x18;
inline constexpr std::uint32_t kInverseStepX = 0x1C;
inline constexpr std::uint32_t kInverseStepY = 0x20;
inline constexpr RegisterField kStep = FieldBits(0, 18);
}  // namespace Resampler

}  // namespace VisionRegisters
