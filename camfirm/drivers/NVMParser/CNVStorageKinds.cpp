#include "camfirm/drivers/NVMParser/CNVStorageKinds.h"

#include <algorithm>
#include <cstring>

#include "camfirm/ffw64_rtxc/board/NumberText.h"

namespace {

constexpr int kLastFormat = 4;
constexpr int kFirstYear = 2010;

// Format 1 of the serial-number section stores date and module number as fields; the later ones spell them in the
// serial number.
constexpr int kPlainFormat = 1;
constexpr std::uint32_t kPlainDate = 18;
constexpr std::uint32_t kPlainModuleId = 21;
constexpr std::uint32_t kPlainBuild = 16;
constexpr std::uint32_t kSerial = 13;
constexpr std::uint32_t kSerialLength = 11;
constexpr std::uint32_t kBuild = 11;
constexpr std::uint32_t kLastConfigByte = 27;

}  // namespace

std::uint32_t DetermineNVMFormat(const std::uint8_t* image, std::size_t length) {
  if (image[0] == 0 || image[0] == 0xff) return kNVMFormatBlank;
  return length != 0 && image[0] <= kLastFormat ? image[0] : kNVMFormatUnknown;
}

bool CNVStorageSerialNumber::SetBank(std::uint32_t bank) {
  format_ = 0;
  decoded_ = false;
  return CNVStorageSection::SetBank(bank);
}

bool CNVStorageSerialNumber::Validate(eProtectionType protection) {
  if (!CNVStorageSection::Validate(protection)) return false;
  return (format_ != 0 || DetermineFormat()) && GetNVMRevision() == format_;
}

bool CNVStorageSerialNumber::DetermineFormat() {
  const int revision = GetNVMRevision();
  format_ = revision >= 1 && revision <= kLastFormat ? revision : 0;
  return format_ != 0;
}

const char* CNVStorageSerialNumber::GetSerialNumString() {
  if (!decoded_ && format_ > kPlainFormat && GetDataPointer() && Contains(kSerial, kSerialLength)) {
    std::ranges::fill(serial_, '0');
    decoded_ = stringDecodeBase34(GetDataPointer() + kSerial, kSerialLength, serial_, sizeof serial_) >= 0;
    serial_[sizeof serial_ - 1] = '\0';
  }
  return decoded_ ? serial_ : nullptr;
}

// Reads characters of the decoded serial number as a number, the first of them most significant.
int CNVStorageSerialNumber::SerialValue(int first, int digits) const {
  int value = 0;
  for (int i = first; i < first + digits; ++i)
    value = value * kBase34 + static_cast<int>(std::strchr(kBase34Digits, serial_[i]) - kBase34Digits);
  return value;
}

int CNVStorageSerialNumber::GetModuleID() {
  if (format_ == kPlainFormat) return Field(kPlainModuleId, 3);
  return GetSerialNumString() ? SerialValue(7, 4) : -1;
}

bool CNVStorageSerialNumber::GetDate(stDate* date) {
  if (format_ == kPlainFormat && Field(kPlainDate, 3) >= 0) {
    date->year = static_cast<std::uint16_t>(kFirstYear + (Field(kPlainDate) & 0x0f));
    date->week = Field(kPlainDate + 1) & 0x3f;
    date->day = Field(kPlainDate + 2) & 0x07;
    return true;
  }
  *date = {};
  if (!GetSerialNumString()) return false;
  date->year = static_cast<std::uint16_t>(kFirstYear + SerialValue(3, 1));
  date->week = static_cast<std::uint8_t>(SerialValue(4, 2));
  date->day = static_cast<std::uint8_t>(SerialValue(6, 1));
  return true;
}

bool CNVStorageSerialNumber::GetModuleConfig(stModuleConfig* config) const {
  if (format_ == 0 || Field(kLastConfigByte) < 0) return false;
  const std::uint8_t* data = GetDataPointer();
  const auto highNibble = [data](int offset) { return static_cast<std::uint8_t>(data[offset] >> 4); };
  *config = {.project = data[1],
             .plant = data[2],
             .lens = highNibble(3),
             .sensor = highNibble(7),
             .irFilter = highNibble(4),
             .substrate = highNibble(6),
             .build = data[format_ == kPlainFormat ? kPlainBuild : kBuild],
             .extra = {data[kLastConfigByte - 1], data[kLastConfigByte]}};
  return true;
}

bool CNVStorageColorCal::Validate(eProtectionType protection) {
  return CNVStorageSection::Validate(protection) && (GetMode() == 0 || GetMode() == 1);
}

// The module stores the LED's brightness with 1024 as nominal; the correction is its reciprocal.
std::uint16_t CNVStorageColorCal::GetIndicatorLEDCorrectionFactor() const {
  constexpr int kNominal = 1024;
  const int stored = Field(9, 2);
  const int brightness = stored <= 0 || stored == 0xffff ? kNominal : std::clamp(stored, 512, 1280);
  return static_cast<std::uint16_t>(((1 << 30) / brightness + 32) >> 6);
}

CNVStorageDpc::CNVStorageDpc(const char* name, CObject* parent, const std::uint8_t* data, std::uint32_t size,
                             std::uint32_t banks)
    : CNVStorageSection(name, parent, data, size, PROTECTION_CRC32_ECC16, banks) {
  CNVStorageDpc::DetermineFormat();
}

bool CNVStorageDpc::SetBank(std::uint32_t bank) {
  format_ = 0;
  return CNVStorageSection::SetBank(bank);
}

bool CNVStorageDpc::Validate(eProtectionType protection) {
  if (!CNVStorageSection::Validate(protection)) return false;
  return (format_ != 0 || DetermineFormat()) && Field(0) == (format_ << 4 | 1);
}

bool CNVStorageDpc::DetermineFormat() {
  const int nibble = Field(0) >> 4;
  format_ = nibble == 1 || nibble == 2 ? nibble : 0;
  return format_ != 0;
}
