#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/CISPDriver.h"
#include "camfirm/common/misc/Rectangles.h"

class CIspFDRegConfig;

enum eFDInputStreamingMode : std::uint32_t { FD_INPUT_FROM_PIPELINE = 0, FD_INPUT_FROM_MEMORY = 1 };
enum eFDInputFormat : std::uint32_t {};  // 0 to 8

// The defaults keep their parameters' names, which document the interface.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// The pre-processing stage (PRE) of hardware face detection, which scales its input to two sizes and writes seven maps.
// This class itself stands in on a chip without the block: it programs nothing, and every size is kStandInSize.
class CISPAHFDDrv : public CISPDriver {
 public:
  using CISPDriver::CISPDriver;

  static constexpr std::uint16_t kStandInSize = 64;
  static constexpr std::uint32_t kMaps = 7;

  int Reset() override { return 0; }
  virtual void SetReadRegConfig(CIspFDRegConfig* image) {}  // of the finished job that GetFVAR reads

  virtual void SetInputStreamingMode(eFDInputStreamingMode mode) {}
  virtual void SetInputPictureFormat(eFDInputFormat format) {}
  virtual void SetInputPictureStride(std::uint16_t plane0, std::uint16_t plane1, std::uint16_t plane2) {}
  virtual void SetInputPictureSize(std::uint16_t width, std::uint16_t height, const sBTRect* crop) {}
  virtual void ConfigInputPictureSize() {}
  virtual void SetUVAlignment(std::uint8_t a, std::uint8_t b, std::uint16_t c) {}

  // Chooses the sizes of the small and the large output. GetActualMapSize gives the same for a crop, and changes
  // nothing.
  virtual void SetPREOutputSize(std::uint16_t width, std::uint16_t height, std::uint16_t maxWidth,
                                std::uint16_t maxHeight, std::uint16_t* smallWidth, std::uint16_t* smallHeight,
                                std::uint16_t* largeWidth, std::uint16_t* largeHeight) {
    *smallWidth = *smallHeight = *largeWidth = *largeHeight = kStandInSize;
  }
  virtual void GetActualMapSize(std::uint16_t inputWidth, std::uint16_t inputHeight, const sBTRect* crop,
                                std::uint16_t width, std::uint16_t height, std::uint16_t maxWidth,
                                std::uint16_t maxHeight, std::uint16_t* smallWidth, std::uint16_t* smallHeight,
                                std::uint16_t* largeWidth, std::uint16_t* largeHeight) {
    *smallWidth = *smallHeight = *largeWidth = *largeHeight = kStandInSize;
  }
  virtual void ConfigPREOutputSize() {}

  virtual std::uint32_t GetPREMapSize() { return kStandInSize; }  // bytes
  virtual std::uint32_t GetTMEMapSize() { return kStandInSize; }
  virtual void ComputePREMapsInfo(std::uint32_t offsets[kMaps], std::uint32_t sizes[kMaps],
                                  std::uint16_t strides[kMaps], bool enabled[kMaps]) {}
  virtual void PREBlockEnable(bool on) {}
  virtual void PREMapEnable(bool map3, bool map4, bool map5) {}
  virtual void PREInit(const void* parameters) {}
  virtual void SetCoefK(std::uint8_t k) {}
  virtual void ConfigPREAXIGenCache(std::uint8_t attributes) {}
  virtual std::uint32_t GetFVAR() { return 0; }
};

#pragma GCC diagnostic pop
