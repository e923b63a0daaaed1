#pragma once

#include "camfirm/IspEngine/driver/CISPVisionStatsDrv.h"
#include "camfirm/IspEngine/driver/Tq11/BlockRegisters.h"

class CISPHueMapDrv;
class CISPVisionDetKeyDrv;
class CISPVisionResDrv;

// The vision front end of generation 11. It owns the drivers of the blocks that it feeds.
class CISPVisionStatsDrvTq11 final : public CISPVisionStatsDrv {
 public:
  CISPVisionStatsDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image);
  ~CISPVisionStatsDrvTq11() override;

  CISPVisionResDrv* PipeResizer() const { return pipeResizer_; }
  CISPVisionResDrv* KeyResizer() const { return keyResizer_; }
  CISPVisionDetKeyDrv* Detector() const { return detector_; }
  CISPHueMapDrv* HueMap() const { return hueMap_; }

  int Reset() override;
  void PDPEnable(bool on) override;
  void VNFEnable(bool on) override;
  void MMSEnable(bool on) override;
  void GlobalLutConfig(bool on) override;
  int GlobalLutMemAccess(std::uint8_t* data, std::uint8_t, std::uint8_t count, bool write) override;
  void SetPipe0SrcFrame(std::uint32_t width, std::uint32_t height) override;
  void PreProcessingScaleFactorSet(std::uint8_t shiftX, std::uint8_t shiftY) override;
  void PreProcessingOffsetSet(std::uint16_t x, std::uint16_t y) override;
  void PreProcessingLumaCoeffSet(std::uint8_t c0, std::uint8_t c1, std::uint8_t c2) override;
  void PreProcessingConfig(eVisionDrvPreInputPixType pixelType, eVisionDrvPreDownSize downSize,
                           bool halveWidth) override;
  void InputConfig(const sVisionDrvIOConfig* input) override;

 private:
  const BlockRegisters regs_;
  CISPVisionResDrv* pipeResizer_;
  CISPVisionResDrv* keyResizer_;
  CISPVisionDetKeyDrv* detector_;
  CISPHueMapDrv* hueMap_;
};
