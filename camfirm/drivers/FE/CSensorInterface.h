#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"
#include "camfirm/common/misc/PixelFormats.h"

class CDMADrv;
struct sConnectivity;
enum eImageSensorInterface : std::uint32_t;

// The port through which a sensor's pixels enter the ISP, with its front-end processing (FEP) block and its DMAs. A
// generation leaves out what its hardware lacks.
class CSensorInterface : public CDeviceDriver {
 public:
  // Where the sensor's phase-detection pixels lie, as register values for 16 patterns.
  struct PDMParams {
    static constexpr std::uint32_t kEntries = 16;
    std::uint32_t entries[kEntries];
    std::uint32_t positions[kEntries];
    std::uint32_t sizes[kEntries];
  };

  CSensorInterface(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1)
      : CDeviceDriver(name, parent, bank0, bank1) {}

  int Reset() override { return 1; }
  int Standby(bool) override { return 1; }

  static constexpr bool kSingleBank = true;
  virtual void Enable(bool /*on*/, bool /*singleBank*/) {}
  virtual void ChannelBind(std::uint64_t /*channel*/) {}  // for the length of a capture
  virtual void ChannelRelease(std::uint64_t /*channel*/) {}
  virtual void SifrEnable(bool /*on*/) {}  // the frame has a second read-out under the image
  virtual void Config(std::uint16_t /*width*/, std::uint16_t /*height*/, eFEPixelFormat) {}
  virtual void ConfigFEPSrcSize(std::uint16_t /*width*/, std::uint16_t /*height*/) {}
  virtual void Crop(std::uint16_t /*x0*/, std::uint16_t /*y0*/, std::uint16_t /*x1*/, std::uint16_t /*y1*/) {}
  virtual void PixelScaleOffsetConfig(std::uint16_t /*scale*/, std::uint16_t /*offset*/) {}
  virtual void StatPixelScaleOffsetConfig(std::uint16_t /*scale*/, std::uint16_t /*offset*/) {}
  virtual void TimeCodeGet(std::uint32_t* /*low*/, std::uint32_t* /*high*/) {}  // of the latest start of frame
  virtual void BinConfig(bool /*on*/, std::uint16_t /*binnedWidth*/, std::uint16_t /*binnedHeight*/) {}
  virtual void SifDMAPacked(bool /*on*/) {}
  virtual void InputSet(eImageSensorInterface, std::uint64_t /*channel*/) {}
  // The DMAs belong to the interface.
  virtual CDMADrv* InputDMAGet() { return nullptr; }
  virtual CDMADrv* OutputDMAGet() { return nullptr; }
  virtual CDMADrv* ThumbOutputDMAGet() { return nullptr; }
  virtual const sConnectivity* GetConnectivityMapping(std::uint64_t /*channel*/) { return nullptr; }
  virtual void UpdateBandwidth(std::uint32_t /*first*/, std::uint32_t /*second*/) {}  // MB/s
  virtual void ThumbConfig(bool /*on*/, std::uint16_t /*x0*/, std::uint16_t /*y0*/, std::uint16_t /*x1*/,
                           std::uint16_t /*y1*/, bool /*flag*/) {}
  virtual void ThumbDownScaleSet(std::uint16_t /*factorX*/, std::uint16_t /*factorY*/) {}
  // Up to four values from each array.
  virtual void PreClipSet(const std::uint16_t* /*first*/, const std::uint16_t* /*second*/, std::uint16_t /*count*/,
                          std::uint32_t /*rows*/) {}
  virtual void PDMSetParams(const PDMParams&) {}
};
