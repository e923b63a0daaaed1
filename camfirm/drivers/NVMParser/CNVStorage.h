#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"

// A camera module's non-volatile memory, or a part of it. Operations return true on success.
class CNVStorage : public CDeviceDriver {
 public:
  CNVStorage(const char* name, CObject* parent, std::uint64_t id) : CDeviceDriver(name, parent, sDeviceId{id}) {}

  int Reset() override { return 0; }
  int Standby(bool) override { return 0; }
  virtual bool Read(int offset, std::uint8_t* destination, std::uint32_t length) = 0;
  virtual bool Write(int offset, const std::uint8_t* source, std::uint32_t length) = 0;
  virtual bool SetBank(std::uint32_t bank) { return bank == 0; }
  virtual std::uint32_t GetCurrentBank() const { return 0; }
  virtual std::uint32_t GetBankCount() const { return 1; }
  virtual std::uint32_t GetSize() const = 0;  // Bytes of one bank.

 protected:
  bool Contains(int offset, std::uint32_t length) const {
    return offset >= 0 && std::uint64_t{length} + static_cast<std::uint32_t>(offset) <= GetSize();
  }
};

// The calibration of the display's ambient-light sensor: a window onto the memory, which is not cached.
class CNVStorageDispAlsCal : public CNVStorage {
 public:
  CNVStorageDispAlsCal(const char* name, CNVStorage* memory, int base, std::uint32_t size)
      : CNVStorage(name, memory, base), memory_(memory), base_(base), size_(size) {}

  bool Read(int offset, std::uint8_t* destination, std::uint32_t length) override {
    return Contains(offset, length) && memory_->Read(base_ + offset, destination, length);
  }
  bool Write(int offset, const std::uint8_t* source, std::uint32_t length) override {
    return Contains(offset, length) && memory_->Write(base_ + offset, source, length);
  }
  std::uint32_t GetSize() const override { return size_; }

 private:
  CNVStorage* memory_;
  int base_;
  std::uint32_t size_;
};
