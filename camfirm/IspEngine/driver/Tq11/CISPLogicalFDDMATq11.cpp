/*
 * Programs one memory port of the face-detection block from its address, stride and format. The
 * port's id picks the registers: ids below kFDDmaMap0 are inputs and go to the control registers,
 * which both banks share, while the maps go to the table of the bank handed to WriteToHW.
 */
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalFDDMATq11.h"

#include "camfirm/IspEngine/FaceDetectionRegisters.h"
#include "camfirm/drivers/FE/RegisterBlock.h"

namespace {

// In the control registers.
constexpr std::uint32_t kInputFormat = 0x04;
constexpr std::uint32_t kFirstStride = 0x08;
constexpr std::uint32_t kOtherStrides = 0x0C;
constexpr std::uint32_t kInputAddresses = 0x14;

// In a bank's table. Only the first three maps are pictures with a stride.
constexpr std::uint32_t kPictureMaps = 3;
constexpr std::uint32_t kPictureAddresses = 0x00;
constexpr std::uint32_t kPictureStrides = 0x0C;
constexpr std::uint32_t kOtherAddresses = 0x18;

}  // namespace

void CISPLogicalFDDMATq11::GetDmaInfo(std::uint32_t& addressRegister, std::uint32_t& isInput) {
  addressRegister = blockOffset_;
  isInput = id_ < kFDDmaMap0;
}

void CISPLogicalFDDMATq11::WriteToHW(std::uint32_t bank) {
  const RegisterBlock control{FaceDetectionRegisters::kControl};
  const RegisterBlock table{FaceDetectionRegisters::BankTable(bank)};
  const auto base = static_cast<std::uint32_t>(address);
  const auto line = static_cast<std::uint16_t>(stride);
  const std::uint32_t map = id_ - kFDDmaMap0;
  if (id_ == kFDDmaInput0) {
    control.Write(kInputAddresses, base);
    control.Write(kFirstStride, line);
    control.Write(kInputFormat, format);
  } else if (id_ < kFDDmaMap0) {
    // Two planes share this register, so each sets only its own half; a plain write would wipe the
    // other's stride.
    control.Set(kOtherStrides, id_ == kFDDmaInput1 ? FieldBits(0, 15) : FieldBits(16, 31), line);
    control.Write(kInputAddresses + 4 * id_, base);
  } else if (map < kPictureMaps) {
    table.Write(kPictureAddresses + 4 * map, base);
    table.Write(kPictureStrides + 4 * map, line);
  } else {
    // Map 3 lands at 0x18 and map 6, which is id 9, at 0x24; these have no stride to write.
    table.Write(kOtherAddresses + 4 * (map - kPictureMaps), base);
  }
}
