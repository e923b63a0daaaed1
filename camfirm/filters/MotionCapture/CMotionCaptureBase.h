#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Receives motion samples from the always-on processor. There is none yet.
class CMotionCaptureBase : public CObject {
 public:
  using CObject::CObject;

  static constexpr std::uint32_t GetXwqIspInt() { return 103; }  // the interrupt of its rings

  virtual int AccelerateSet(std::uint64_t time, std::int32_t x, std::int32_t y, std::int32_t z) = 0;
  // The rings of an endpoint, and the register and value that tell the other processor of new items.
  virtual int XWQRingBufferSet(std::uint64_t readAddress, std::uint32_t readLength, std::uint64_t writeAddress,
                               std::uint32_t writeLength, std::uint64_t notifierAddress, std::uint32_t notifierValue,
                               std::uint32_t endpoint) = 0;
  virtual int XWQRingBufferReset() = 0;
  virtual int motionDataRateSet(std::uint32_t* rate) = 0;
  virtual int motionDataRateGet(std::uint32_t* rate) = 0;

  inline static constinit CMotionCaptureBase* instance = nullptr;
};
