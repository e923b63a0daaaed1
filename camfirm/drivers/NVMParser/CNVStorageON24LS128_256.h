#pragma once

#include <cstdint>

#include "camfirm/drivers/NVMParser/CNVStorage.h"

class CSMBusController;

// The serial EEPROM of 16 or 32 KB that holds an older module's calibration image.
class CNVStorageON24LS128_256 : public CNVStorage {
 public:
  // Returns a new driver, or null if no EEPROM answers on the bus.
  static CNVStorage* IsAttached(CSMBusController* bus, const char* name, CObject* parent);

  // A transfer is cut off at the end of the memory. After a failure, what was transferred before it stays transferred.
  bool Read(int offset, std::uint8_t* destination, std::uint32_t length) override;
  bool Write(int offset, const std::uint8_t* source, std::uint32_t length) override;
  std::uint32_t GetSize() const override { return capacity_; }

 private:
  CNVStorageON24LS128_256(const char* name, CObject* parent, CSMBusController* bus, std::uint32_t capacity);

  CSMBusController* bus_;
  std::uint32_t capacity_;
};
