#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"
#include "camfirm/common/misc/PixelFormats.h"

class HostMetaData;

enum eDMACompandExpandType : std::uint32_t {
  DMA_COMPAND_OFF = 0,
  DMA_COMPAND_BY_FORMAT = 1,  // RAW10 gets the second curve
  DMA_COMPAND_FIRST_CURVE = 2,
};

// A DMA engine of the front end, programmed directly in the selected register bank. Addresses and strides are multiples
// of 64 bytes.
class CDMADrv : public CDeviceDriver {
 public:
  CDMADrv(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1)
      : CDeviceDriver(name, parent, bank0, bank1) {}

  virtual void Config(std::uint16_t width, std::uint16_t height, eDMAPixelFormat format, eFEPixelPackType pack,
                      eDMACompandExpandType compand) = 0;
  virtual void ConfigFormat(eDMAPixelFormat format, eFEPixelPackType pack, eDMACompandExpandType compand) = 0;
  virtual void Enable(bool on) = 0;
  virtual void CmpEnable(bool on) = 0;  // compression, and with it the engine
  virtual void DMAConfig(const void* address, std::uint16_t stride, std::uint16_t x, std::uint16_t y) = 0;
  virtual void RTTraffic(bool realTime) = 0;
  virtual void DMACmpConfig(const void* base, std::uint32_t headerSize, std::uint32_t payloadSize) = 0;
  // A compressed frame is a header of `headerPitch` bytes per line, followed by the payload.
  virtual void DMACmpConfig(const void* base, std::uint32_t headerSize, std::uint32_t payloadSize,
                            std::uint32_t headerPitch) = 0;
  virtual void DMAConfigBaseStride(const void* address, std::uint16_t stride) = 0;
  virtual void PixelScaleOffsetConfig(std::uint16_t scale, std::uint16_t offset, bool flag) = 0;
  virtual void RegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  // Adds an enabled engine to the DMA list of the frame's host metadata.
  virtual void DMAConfigInfoGet(std::uint64_t channel, const HostMetaData& meta) = 0;
  virtual void CompandSet(bool /*enable*/, bool /*secondCurve*/) {}
  virtual void SrcSizeSet(std::uint16_t /*width*/, std::uint16_t /*height*/) {}
  virtual void OffsetSet(std::uint16_t /*x*/, std::uint16_t /*y*/) {}
  virtual std::uint32_t DMACmpTileOffsetGet() { return 0; }  // how far the compressed payload has been written

  // "UNKNOWN" and 0 for a value that is no format.
  static const char* GetDMAPixelFormatString(eDMAPixelFormat format);
  static std::uint32_t GetBitsPerPixel(eDMAPixelFormat format);
};
