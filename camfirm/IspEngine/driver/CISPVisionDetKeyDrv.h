#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/CISPDriver.h"

class CIspHWRegConfigTq11;
struct sVisionKeypointOutput;

enum eDetKeyDrvKeyMode : std::uint32_t {};                // 0 to 3
enum eDetKeyDrvKeyNonMaxSuppressMode : std::uint32_t {};  // 0 or 1
enum eDetKeyDrvDecSubSampFactor : std::uint32_t {};       // 0 to 3

// The key-point detector, with a threshold for each of 5 x 5 cells.
class CISPVisionDetKeyDrv : public CISPDriver {
 public:
  using CISPDriver::CISPDriver;

  virtual void Enable(bool on) = 0;
  virtual void BypassGlobalLut(bool bypass) = 0;
  virtual void KeyDetectionConfig(eDetKeyDrvKeyMode mode, eDetKeyDrvKeyNonMaxSuppressMode suppression,
                                  std::int8_t shift) = 0;
  virtual void SetSubSample(eDetKeyDrvDecSubSampFactor factor) = 0;
  virtual int GlobalLutMemAccess(std::uint8_t* data, std::uint8_t start, std::uint8_t count, bool write) = 0;
  virtual void SrcFrameSet(std::uint32_t width, std::uint32_t height) = 0;
  virtual void DetectRegionSet(std::uint16_t x, std::uint16_t y, std::uint16_t cellWidth, std::uint16_t cellHeight) = 0;
  virtual void DetectThresholdSet(const std::uint16_t (*thresholds)[5]) = 0;
  virtual void KeyOutShiftSet(std::uint8_t shift) = 0;
  virtual void KeyOutMaxSet(std::uint32_t points) = 0;
  virtual void KeyLineMaxSet(std::uint32_t points) = 0;
  virtual void KeyOutDMAEnable(bool on) = 0;
  virtual void KeyOutDMAConfig(void* address) = 0;
  virtual void ParedGridEnable(bool on) = 0;
  virtual void ParedGridRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1,
                                  std::uint16_t cellWidth, std::uint16_t cellHeight) = 0;

  // Describes what the detector has found in a finished job, and the settings that it had there. Leaves the sequence
  // and the place of the list alone.
  virtual void OutputGet(CIspHWRegConfigTq11& job, sVisionKeypointOutput& output) const = 0;
};
