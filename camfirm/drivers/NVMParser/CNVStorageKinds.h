#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/drivers/NVMParser/CNVStorageSection.h"

// The sections of an older module's calibration image. Getters that return int give -1 when there is no data.

inline constexpr std::uint32_t kNVMFormatBlank = 0;
inline constexpr std::uint32_t kNVMFormatUnknown = 0xff;

// Returns the image's layout: 1 to 4, or one of the two values above. The first byte is always read.
std::uint32_t DetermineNVMFormat(const std::uint8_t* image, std::size_t length);

class CNVStorageSerialNumber : public CNVStorageSection {
 public:
  struct stDate {
    std::uint16_t year;
    std::uint8_t week;
    std::uint8_t day;
  };
  struct stModuleConfig {
    std::uint8_t project;
    std::uint8_t plant;
    std::uint8_t lens;
    std::uint8_t sensor;
    std::uint8_t irFilter;
    std::uint8_t substrate;
    std::uint8_t build;
    std::uint8_t extra[2];
  };

  CNVStorageSerialNumber(const char* name, CObject* parent, const std::uint8_t* data, std::uint32_t size,
                         std::uint32_t banks)
      : CNVStorageSection(name, parent, data, size, PROTECTION_CRC8_ECC8, banks) {}

  bool SetBank(std::uint32_t bank) override;
  using CNVStorageSection::Validate;
  bool Validate(eProtectionType protection) override;
  bool DetermineFormat() override;

  int GetNVMRevision() const { return Field(0); }
  const char* GetSerialNumString();  // 17 characters; null in format 1, which has no serial number.
  int GetModuleID();
  bool GetDate(stDate* date);
  bool GetModuleConfig(stModuleConfig* config) const;

 private:
  int SerialValue(int first, int digits) const;

  int format_ = 0;
  char serial_[18] = {};
  bool decoded_ = false;
};

class CNVStorageColorCal : public CNVStorageSection {
 public:
  CNVStorageColorCal(const char* name, CObject* parent, const std::uint8_t* data, std::uint32_t size,
                     std::uint32_t banks)
      : CNVStorageSection(name, parent, data, size, PROTECTION_CRC8_ECC8, banks) {}

  using CNVStorageSection::Validate;
  bool Validate(eProtectionType protection) override;

  int GetMode() const { return GetDataPointer() ? Field(0) & 0x0f : -1; }
  // R/G and B/G under the illuminants A and D50, to be shifted left by the scale factor.
  int GetRgA() const { return Field(1, 2); }
  int GetBgA() const { return Field(3, 2); }
  int GetRgD50() const { return Field(5, 2); }
  int GetBgD50() const { return Field(7, 2); }
  int GetScaleFactor() const { return 3; }
  std::uint16_t GetIndicatorLEDCorrectionFactor() const;  // 16384 is 1.0.
};

class CNVStorageLscCal : public CNVStorageSection {
 public:
  CNVStorageLscCal(const char* name, CObject* parent, const std::uint8_t* data, std::uint32_t size, std::uint32_t banks)
      : CNVStorageSection(name, parent, data, size, PROTECTION_CRC32_ECC16, banks) {}
};

// The list of defective pixels.
class CNVStorageDpc : public CNVStorageSection {
 public:
  CNVStorageDpc(const char* name, CObject* parent, const std::uint8_t* data, std::uint32_t size, std::uint32_t banks);

  bool SetBank(std::uint32_t bank) override;
  using CNVStorageSection::Validate;
  bool Validate(eProtectionType protection) override;
  bool DetermineFormat() override;

  int GetCount() const { return format_ ? Field(1, 2) : -1; }
  const std::uint8_t* GetPixelArray() const { return format_ && GetDataPointer() ? GetDataPointer() + 3 : nullptr; }

 private:
  int format_ = 0;
};
