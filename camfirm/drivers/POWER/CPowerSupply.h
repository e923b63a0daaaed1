#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Switches the camera modules' supplies. There is none yet.
class CPowerSupply : public CObject {
 public:
  using CObject::CObject;

  virtual int Reset() = 0;
  virtual int TurnOffSelRail(std::uint32_t channelMask, std::uint64_t channels) = 0;
  virtual int TurnOffAllRail() = 0;
  virtual int TurnOnDevicePower(std::uint32_t devices) = 0;
  virtual int TurnOffDevicePower(std::uint32_t devices) = 0;
  virtual int GetBoardInfo(std::uint32_t* platform, std::uint32_t* revision) = 0;  // may leave them as they are

  inline static constinit CPowerSupply* instance = nullptr;
};
