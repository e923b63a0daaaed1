/*
 * Sets the source frame size and the input format bits of the back end's interface in the register
 * image, keeping the other bits of both registers.
 */
#include "camfirm/IspEngine/driver/Tq11/CISPBEIFDrvTq11.h"

namespace {

constexpr std::uint32_t kSourceSize = 0x7'0000;
constexpr BlockRegisters::Pair kSize = {FieldBits(0, 11), FieldBits(16, 28)};
constexpr std::uint32_t kConfig = 0x7'0004;
constexpr RegisterField kOtherFormat = FieldBit(4), kChromaAlignment = FieldBits(9, 10);

}  // namespace

void CISPBEIFDrvTq11::SrcFrameSizeSet(std::uint16_t width, std::uint16_t height) {
  regs_.PairSet(kSourceSize, width, height, kSize);
}

void CISPBEIFDrvTq11::BEIFConfig(std::uint64_t, std::uint32_t chromaAlignment, bool defaultFormat) {
  regs_.Set(kConfig, kChromaAlignment, chromaAlignment);
  // The bit marks the other format, so the flag is inverted.
  regs_.Set(kConfig, kOtherFormat, !defaultFormat);
}
