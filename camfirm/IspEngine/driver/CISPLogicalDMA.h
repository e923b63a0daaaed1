#pragma once

#include <cstdint>

#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

class CBundle;
class HostMetaData;

// The settings of one memory port for one job. The user fills the public members and enables the port; they reach the
// hardware when the job is started.
class CISPLogicalDMA : public CObject {
 public:
  CISPLogicalDMA(const char* name, CObject* parent, std::uint16_t id) : CObject(name, parent), id_(id) {}
  using CObject::Info;
  int Info() const override { return 0; }

  virtual void EnableSet(bool enable) { enable_ = enable; }
  virtual void HostMetaDataDMAConfigInfoSet(std::uint64_t channel, const HostMetaData& meta) = 0;
  virtual void Dump(CBundle* /*bundle*/, std::uint32_t /*directory*/) {}
  // The offset of the port's address register, and 1 if the port reads memory.
  virtual void GetDmaInfo(std::uint32_t& /*addressRegister*/, std::uint32_t& /*isInput*/) {}

  std::uint32_t Id() const { return id_; }
  bool IsEnabled() const { return enable_; }

  std::uint64_t address = 0x8000'0000;  // the hardware keeps a multiple of 64
  std::uint32_t size = 0;               // bytes; only linear ports use it
  std::uint32_t stride = 640;           // bytes; the hardware keeps a multiple of 64 below 65536
  std::uint16_t width = 640;            // pixels
  std::uint16_t height = 480;
  std::uint32_t offsetX = 0;  // of the transferred window within the buffer
  std::uint32_t offsetY = 0;
  struct Crop {
    std::uint16_t x0, y0, x1, y1;
  } crop = {};  // the part of the frame that an image output writes
  eDMAPixelFormat format = DMA_RAW8;
  eFEPixelPackType pack = FE_PACKED;
  std::uint16_t auxWord[2] = {};  // pixel scale (4 bits) and pixel offset
  std::uint8_t linearFlag = 1;    // goes with them into the pixel-scale register
  std::uint8_t auxByte = 0;       // bit 17 of the format register
  bool compand = false;
  bool compandSecondCurve = false;
  std::uint8_t writeControl = 0;  // two bits, for image outputs

 protected:
  // Writes the buffer of an enabled port into a file of the bundle.
  void BufferDump(CBundle* bundle, std::uint32_t directory);

  const std::uint32_t id_;
  std::uint32_t blockOffset_ = ~0u;  // of the port's registers
  bool enable_ = false;
};
