#pragma once

#include <cstdint>

// An image of the ISP's registers, by their offsets. There is none yet.
class CIspHWRegConfig {
 public:
  virtual void WriteRegValue(std::uint32_t offset, std::uint32_t value) = 0;
  virtual void ReadRegValue(std::uint32_t offset, std::uint32_t& value) = 0;

  inline static constinit CIspHWRegConfig* pDefaultHWRegValue = nullptr;  // what every other image starts from

 protected:
  ~CIspHWRegConfig() = default;
};
