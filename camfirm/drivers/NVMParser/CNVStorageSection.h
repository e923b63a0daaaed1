#pragma once

#include <cstdint>

#include "camfirm/drivers/NVMParser/CNVStorage.h"

// What ends a section: a checksum of the data, then an error-correcting code over data and checksum.
enum eProtectionType : std::uint32_t {
  PROTECTION_NONE = 0,
  PROTECTION_CRC8_ECC8 = 1,    // The low byte of the CRC-32, and one byte of ECC.
  PROTECTION_CRC32_ECC16 = 2,  // Both little-endian.
};

// One section of an older module's calibration image, held in RAM. The module stores several copies of each section;
// the reader writes one copy after another into a bank of its own until one validates.
class CNVStorageSection : public CNVStorage {
 public:
  // With data, the section is initialised to that size and bank 0 is filled.
  CNVStorageSection(const char* name, CObject* parent, const std::uint8_t* data, std::uint32_t size,
                    eProtectionType protection, std::uint32_t banks);
  ~CNVStorageSection() override;
  using CObject::Info;
  int Info() const override;

  int Reset() override;  // Frees all banks, so that Init may be called again.
  bool Read(int offset, std::uint8_t* destination, std::uint32_t length) override;
  bool Write(int offset, const std::uint8_t* source, std::uint32_t length) override;
  bool SetBank(std::uint32_t bank) override;  // Allocates the bank, zeroed, when it is first selected.
  std::uint32_t GetCurrentBank() const override { return current_; }
  std::uint32_t GetBankCount() const override { return allocated_; }
  virtual bool Init(std::uint32_t size);  // Only before any bank exists.
  std::uint32_t GetSize() const override { return size_; }
  // Returns true if the current bank is programmed and intact. One flipped bit is repaired in place.
  virtual bool Validate(eProtectionType protection);
  virtual bool Validate() { return Validate(protection_); }
  virtual bool DetermineFormat() { return false; }
  virtual eProtectionType SetProtection(eProtectionType protection);  // Returns the previous one.

  std::uint8_t* GetDataPointer() const { return banks_ && current_ < maxBanks_ ? banks_[current_] : nullptr; }

 protected:
  // A little-endian field of the current bank; -1 if there is no bank or the field lies outside it.
  int Field(std::uint32_t offset, std::uint32_t bytes = 1) const;

 private:
  std::uint32_t maxBanks_;
  std::uint8_t** banks_;
  std::uint32_t size_ = 0;
  std::uint32_t allocated_ = 0;
  std::uint32_t current_ = 0;
  eProtectionType protection_;
};
