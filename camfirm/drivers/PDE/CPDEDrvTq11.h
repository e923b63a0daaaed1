#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"
#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/drivers/PDE/RegsUpdate.h"

class CBuffer;

// What the engine's registers are set up for. Kinds without a name keep the configuration.
enum eCPDERegsType : std::uint32_t {
  PDE_REGS_SPARSE = 0,
  PDE_REGS_SPARSE_PROBING = 1,
  PDE_REGS_SPARSE_FIRST = 2,  // A wider search, before the calibration has been corrected.
  PDE_REGS_SPARSE_RGB_VIEW = 3,
  PDE_REGS_DENSE = 4,
  PDE_REGS_DENSE_PROBING = 5,
  PDE_REGS_DENSE_RGB_VIEW = 6,
  PDE_REGS_REAR = 12,
  PDE_REGS_STEREO_RGB = 13,
  PDE_REGS_STEREO_IR = 14,
  PDE_REGS_STEREO_IR_GMC = 15,
  PDE_REGS_REAR_GMS = 17,  // This and the next are fixed images.
  PDE_REGS_REAR_SIP0 = 18,
  PDE_REGS_NONE = 28,
};

enum ePDERMACh : std::uint32_t { PDE_RMA_FIRST, PDE_RMA_SECOND, PDE_RMA_SIP_X, PDE_RMA_SIP_Y, PDE_RMA_SIP_HALF };

enum ePDEWMACh : std::uint32_t {
  PDE_WMA_NORMALIZED = 0,
  PDE_WMA_DEPTH = 1,
  PDE_WMA_TILED_FIRST = 3,
  PDE_WMA_TILED_SECOND = 4,
  PDE_WMA_GMS = 5,
  PDE_WMA_DX = 8,
  PDE_WMA_DY = 9,
  PDE_WMA_HALF = 10,
  PDE_WMA_SIP_X = 12,
  PDE_WMA_SIP_Y = 13,
  PDE_WMA_SIP_HALF = 14,
};

enum ePDETrigger : std::uint32_t {
  PDE_TRIGGER_FIRST = 0,
  PDE_TRIGGER_SECOND = 1,
  PDE_TRIGGER_BOTH = 12,
  PDE_TRIGGER_SIP = 13
};

// The driver of the depth engine. The engine must be powered for whatever touches a register. All operations run in
// the depth filter's task; its interrupt handler calls StoreRMADoneStatus and DMAResetStatus too.
class CPDEDrv : public CDeviceDriver {
 public:
  using Calibration = sCIspCmdChTolvinCalibration;
  static constexpr std::uint64_t kWindow = 0x2'2BA0'0000;
  static constexpr std::uint32_t kGmsHeaderBytes = 64;  // The list of points follows.

  CPDEDrv(const char* name, CObject* parent, std::uint64_t registerWindow);
  ~CPDEDrv() override;
  int Reset() override { return 0; }
  int Standby(bool) override { return 0; }

  // Shared memory; null if the host refuses it. The alignment is a power of two.
  void* allocateAligneddMem(std::uint64_t size, std::uint64_t alignment);
  static void aligned_free(void* memory);

  // The engine may read `size` bytes at the address.
  void SetRMAChannel(ePDERMACh channel, std::uint64_t address, std::uint32_t size);
  // Reads an image, whose line length depends on the pool that it came from.
  void SetRMAChannel(ePDERMACh channel, const CBuffer* image);
  void SetRMAStride(ePDERMACh channel, std::uint32_t stride);
  // Has the first channel read back the tiled output of an earlier pass.
  void SetRMAChannelDR(ePDERMACh channel, std::uint64_t address, std::uint32_t size, std::uint32_t stride);
  sRectSize GetRMASize(ePDERMACh channel) const;
  // False if the first two channels are programmed to read more than they may, as a damaged calibration can have it.
  bool AreReadsWithinBuffers() const;
  void StoreRMADoneStatus();

  // A channel stays off without a buffer, or if its output would end beyond the buffer's `size` bytes.
  void ResetWMAChannels();
  void SetWMAChannel(ePDEWMACh channel, const CBuffer* buffer, std::uint32_t offset = 0);
  void SetWMAChannelBuffer(ePDEWMACh channel, std::uint64_t address, std::uint32_t stride, std::uint32_t size,
                           std::uint32_t offset = 0);
  void SetWMAChannelBufferTiled(ePDEWMACh channel, std::uint64_t address, std::uint32_t stride, std::uint32_t size,
                                std::uint32_t offset = 0);
  void setMemForOutputTileWma(ePDEWMACh channel, std::uint64_t address);
  std::uint32_t GetWMADataCounter(ePDEWMACh channel) const;

  void DMATrigger(ePDETrigger trigger);
  void DMAResetStatus();
  void ReleaseHW() {}

  // These three take effect with the next PrepareCfg. The first returns false for a format that the engine cannot read.
  bool SetInputFormat(eFEPixelFormat format, eFEPixelPackType packing, std::uint32_t stride);
  void SetOutputFormatFP16(bool enable) { producer_.SetFp16(enable); }
  void SetBitExact(bool) {}

  // Both compute registers, copy them into the engine whatever the result, and return that of RegsUpdate.
  int PrepareCfg(const Calibration& calibration, eCPDERegsType kind, std::uint32_t adjustmentMode, std::uint16_t width,
                 std::uint16_t height);
  int SetDepthScaleCrop(const Calibration& calibration, eCPDERegsType kind, std::uint16_t width, std::uint16_t height,
                        bool cropGiven, std::int16_t x0, std::int16_t y0, std::int16_t x1, std::int16_t y1);
  void GmsImageLoad(eCPDERegsType kind);                          // PDE_REGS_REAR_GMS or PDE_REGS_REAR_SIP0
  bool RegisterWrite(std::uint32_t offset, std::uint32_t value);  // False for an offset that names no register.

  const PCEDepthConfig& Config() const { return config_; }
  void GetNormalizedDxToCanoncialDisparity(double* offset, double* scale) const {
    producer_.GetNormalizedDxToCanoncialDisparity(offset, scale);
  }
  void SetShiftParams() { shiftParams_ = producer_.getShiftParams(); }
  const sShiftParams& GetShiftParams() const { return shiftParams_; }

  void GetRgROI0(std::uint32_t* first, std::uint32_t* second) const;
  sRectSize GetRGSize() const;
  sRectSize GetOutputSize() const;
  std::uint32_t GetPSBDepthBin0() const;

 private:
  std::uint32_t Load(std::uint32_t offset) const;
  void Store(std::uint32_t offset, std::uint32_t value);
  bool WriteChannelArm(ePDEWMACh channel, std::uint64_t address, std::uint32_t stride, sRectSize size,
                       std::uint32_t sampleBytes, std::int64_t room);
  void PresetLoad(eCPDERegsType kind, std::uint32_t adjustmentMode, std::uint16_t width, std::uint16_t height);

  RegsUpdate producer_;
  PCEDepthConfig config_;
  std::uint32_t resourceUser_;
  std::uint32_t rmaDoneStatus_ = 0;
  std::uint32_t readableBytes_[2] = {};
  sShiftParams shiftParams_ = {};
};
