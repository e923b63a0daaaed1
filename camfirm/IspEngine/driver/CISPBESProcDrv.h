#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/CISPDriver.h"
#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/common/misc/Rectangles.h"

class CISPLogicalDMA;
class HostMetaData;
struct GDCHeader;
struct GDCTable;
struct sGdcCfg;
struct sGdcMetaInfo;

// The slots of the block's logical DMAs.
enum eBESProcDMA : std::uint32_t {
  BES_DMA_PYRAMID_LUMA_IN = 0,
  BES_DMA_LUMA_IN = 1,
  BES_DMA_WARP_MESH = 2,
  BES_DMA_LUMA = 5,
  BES_DMA_CHROMA = 6,
  BES_DMA_AUX_LUMA = 7,
  BES_DMA_AUX_CHROMA = 8,
  BES_DMA_PYRAMID_CHROMA_IN = 11,
  BES_DMA_CHROMA_IN = 12,
};
enum eBESProcOutputFormat : std::uint32_t {};  // 0 to 6; from 4 on they have two planes
enum eBESProcOutputPackType : std::uint32_t {};
enum eGdcPassId : std::uint32_t { GDC_PASS_0 = 0, GDC_PASS_1 = 1 };

struct sBESProcPicture {
  std::uint16_t sourceWidth = 0;
  std::uint16_t sourceHeight = 0;
  std::uint16_t width = 0;
  std::uint16_t height = 0;
  std::uint16_t extraLines = 0;  // below the picture
  eBESProcOutputFormat format = {};
  std::uint8_t chromaOffset[2] = {};
  eDMAPixelFormat pixelFormat = DMA_YCC4208_2PLANE;
  bool updateSteps = true;           // and with them the filter coefficients
  bool shortVerticalFilter = false;  // three taps instead of eight
};

struct sBESProcWarpConfig {
  // The line buffer holds the more lines, the narrower the frame is.
  static constexpr std::uint32_t LineModeFor(std::uint32_t width) { return width <= 1024 ? 2 : width <= 2048 ? 1 : 0; }

  std::uint32_t verticalTaps = 0;  // less one
  std::uint32_t lineMode = 0;
  bool noWarp = false;
  std::uint32_t meshMode = 0;
  bool meshFlag = false;
};

// A perspective transform for each horizontal strip of the output.
struct sBESProcWarpStrips {
  const float (*matrices)[9] = nullptr;  // row by row
  std::uint32_t count = 0;
  std::uint32_t rows = 0;  // of each strip
  sRectSize input;
  sRectSize output;
  std::uint32_t columnPhase = 0;
  std::uint32_t rowPhase = 0;
  std::uint32_t streamFlags = 0;
};

// The defaults keep their parameters' names, which document the interface.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// The back-end scaler: scaler 0, which also warps and corrects lens distortion (GDC), and the auxiliary scaler 1 with
// its pyramid. An operation for any other scaler changes nothing.
class CISPBESProcDrv : public CISPDriver {
 public:
  using Function = void (*)();
  static constexpr std::uint32_t kDmaSlots = 16;

  CISPBESProcDrv(const char* name, CObject* parent);

  virtual CISPLogicalDMA* LogicalDMAGet(std::uint32_t slot);
  virtual void DMAInfo();
  virtual void HostMetaDataDMAConfigInfoSet(std::uint64_t channel, const HostMetaData& meta);
  virtual int Standby(bool on) = 0;

  // Memory ports.
  virtual void SetInputDMASize(std::uint16_t width, std::uint16_t height, eDMAPixelFormat format, eBESProcDMA dma) = 0;
  virtual void SetInputDMAAddress(std::uint64_t address, std::uint32_t stride, eBESProcDMA dma) = 0;
  virtual void EnableDMAInput(bool on, eBESProcDMA dma) = 0;
  virtual void SetDMATransferAddress(std::uint64_t luma, std::uint64_t chroma, std::uint32_t lumaStride,
                                     std::uint32_t chromaStride, std::uint8_t scaler) = 0;
  virtual void EnableDMAOutput(bool luma, bool chroma, std::uint8_t scaler) = 0;

  // Scaling. Steps are source pixels per output pixel in 16.16.
  virtual void EnableScaler(bool on, std::uint8_t scaler) = 0;
  virtual void EnableScalerOutput(bool on, std::uint8_t scaler) {}
  virtual void EnableScalerInterleave(bool on, std::uint8_t scaler) {}
  virtual void SetSrcSize(std::uint32_t width, std::uint32_t height, std::uint8_t scaler) {}
  virtual void SetScalerCropStart(std::uint32_t x, std::uint32_t y, std::uint8_t scaler) = 0;
  virtual void SetDDAStep(std::uint32_t stepX, std::uint32_t stepY, std::uint8_t scaler) = 0;
  virtual void SetOutputPictureSizeFormat(const sBESProcPicture& picture, std::uint8_t scaler) = 0;
  virtual void SetScalerVertNumTap(std::uint32_t taps, std::uint8_t scaler) = 0;
  virtual void ScalerCoeffYHorzAccess(std::int16_t* data, std::uint8_t scaler, bool write) = 0;  // 72 coefficients each
  virtual void ScalerCoeffYVertAccess(std::int16_t* data, std::uint8_t scaler, bool write) = 0;
  virtual void ScalerCoeffCHHorzAccess(std::int16_t* data, std::uint8_t scaler, bool write) = 0;
  virtual void ScalerCoeffCHVertAccess(std::int16_t* data, std::uint8_t scaler, bool write) = 0;
  virtual void ChromaOffsetGet(std::uint8_t* first, std::uint8_t* second, std::uint8_t scaler) {}
  virtual void SetAuxSclPyrConfig(bool on, bool halfStep, std::uint32_t levels) {}
  virtual void SetBesProcTileConfig(std::uint8_t scaler, bool a, bool b, std::uint32_t value) {}

  // The control words of the two scalers, as a whole.
  virtual void SetWarpConfig(std::uint32_t word) {}
  virtual std::uint32_t GetWarpConfig() { return 0; }
  virtual void SetAuxSclConfig(std::uint32_t word) {}
  virtual std::uint32_t GetAuxSclConfig() { return 0; }

  // Warping and distortion correction.
  virtual void SetupWarpConfig(const sBESProcWarpConfig& config, std::uint8_t scaler) = 0;
  virtual void SetWarpOverrideMode(std::uint32_t mode) {}  // 1 and 2 are test patterns of changing zoom
  virtual void EnableGDC(bool on, std::uint8_t scaler) = 0;
  virtual void SetGDCOpticalCenter(int x, int y, std::uint8_t scaler) = 0;
  virtual void GDCLUTAccess(std::int16_t* data, std::uint8_t scaler, bool write) = 0;
  virtual void WarpLUTAccess(std::int16_t* data, std::uint8_t scaler, bool write) {}
  virtual std::uint8_t radScaleTq9ToTq10(std::uint8_t scale) { return scale; }
  virtual void GetM3GDCParamters(const sGdcCfg* lens, sGdcMetaInfo* geometry, GDCHeader* header, GDCTable* table,
                                 std::uint32_t passes) {}
  virtual void GetGDCTable(const sGdcCfg* lens, const sGdcMetaInfo* geometry, float* outputRadii, float* inputRadii) {}
  virtual void CalculateBesOutValidRect(const sGdcCfg* lens, sGdcMetaInfo* geometry) {}
  virtual void GetMaxGDCStrength(const sGdcCfg* lens, const sGdcMetaInfo* geometry, float* strength) {}
  virtual std::uint32_t CalcMaxInputTileLines(std::uint32_t width, std::uint32_t height, const sGdcCfg* lens) {
    return 0;
  }

  // These write a command stream for the warp co-processor into `capacity` words at `buffer`, and its length into
  // `words`.
  virtual void SetWarperM3DmaBuffer(const sBESProcWarpStrips& strips, std::int32_t* buffer, std::uint32_t capacity,
                                    std::uint32_t* words) {}
  virtual void SetWarperGDCM3DmaBuffer(const sBESProcWarpStrips& strips, GDCHeader* header, const GDCTable* table,
                                       std::int32_t* buffer, std::uint32_t capacity, std::uint32_t* words) {}
  virtual void SetGDCM3Buffer(std::int32_t* buffer, std::uint32_t capacity, std::uint32_t* words, int centreX,
                              int centreY, std::uint8_t radiusShift, const std::int16_t* table, sBTRect crop,
                              std::uint32_t width, std::uint32_t height) = 0;
  virtual void SetGDCCpuBuffer(GDCHeader* header, const GDCTable* table, const sGdcMetaInfo* geometry,
                               std::int32_t* buffer, std::uint32_t capacity, std::uint32_t* words, eGdcPassId pass) {}

  // The controller calls these around a suspension, if the generation's driver has set them.
  inline static constinit Function suspendFunc = nullptr;
  inline static constinit Function resumeFunc = nullptr;

 protected:
  CISPLogicalDMA* dmas_[kDmaSlots] = {};  // null where a slot is not used
};

#pragma GCC diagnostic pop
