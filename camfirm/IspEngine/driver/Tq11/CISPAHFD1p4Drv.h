/*
 * Drives the face detector's input stage through a register image. SetInputPictureSize stores the
 * crop, SetPREOutputSize derives both output sizes from it, and the map queries answer from that
 * stored state. Nothing here touches the hardware directly; the setters only edit the image.
 */
#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/CISPAHFDDrv.h"
#include "hardware/RegisterField.h"

class CIspFDRegConfigTq11;

// Version 1.4 of the face-detection block. The scaling ratios follow from the crop and the output sizes, so a new crop
// must be followed by SetPREOutputSize or ConfigPREOutputSize.
class CISPAHFD1p4Drv final : public CISPAHFDDrv {
 public:
  // The driver keeps the pointer without owning the image, which must outlive it.
  CISPAHFD1p4Drv(const char* name, CObject* parent, CIspFDRegConfigTq11* image)
      : CISPAHFDDrv(name, parent), image_(image) {}

  void SetReadRegConfig(CIspFDRegConfig* image) override;
  std::uint32_t GetFVAR() override;
  void SetInputStreamingMode(eFDInputStreamingMode mode) override;
  void SetInputPictureFormat(eFDInputFormat format) override;
  void SetInputPictureStride(std::uint16_t plane0, std::uint16_t plane1, std::uint16_t plane2) override;
  void SetInputPictureSize(std::uint16_t width, std::uint16_t height, const sBTRect* crop) override;
  void ConfigInputPictureSize() override;
  void SetUVAlignment(std::uint8_t a, std::uint8_t b, std::uint16_t c) override;
  void SetPREOutputSize(std::uint16_t width, std::uint16_t height, std::uint16_t maxWidth, std::uint16_t,
                        std::uint16_t* smallWidth, std::uint16_t* smallHeight, std::uint16_t* largeWidth,
                        std::uint16_t* largeHeight) override;
  // Tells what SetPREOutputSize would choose for this crop, without changing any state.
  void GetActualMapSize(std::uint16_t, std::uint16_t, const sBTRect* crop, std::uint16_t width, std::uint16_t height,
                        std::uint16_t maxWidth, std::uint16_t, std::uint16_t* smallWidth, std::uint16_t* smallHeight,
                        std::uint16_t* largeWidth, std::uint16_t* largeHeight) override;
  void ConfigPREOutputSize() override;
  // Uses the stored small and large sizes, so it must follow SetPREOutputSize.
  std::uint32_t GetPREMapSize() override;
  std::uint32_t GetTMEMapSize() override;
  // Offsets count from the start of the buffer, header included. The enable states come from the
  // register image, so PREMapEnable affects them.
  void ComputePREMapsInfo(std::uint32_t offsets[kMaps], std::uint32_t sizes[kMaps], std::uint16_t strides[kMaps],
                          bool enabled[kMaps]) override;
  void PREMapEnable(bool map3, bool map4, bool map5) override;
  void PREInit(const void* parameters) override;
  void SetCoefK(std::uint8_t k) override;
  void ConfigPREAXIGenCache(std::uint8_t attributes) override;

 private:
  std::uint32_t& Word(std::uint32_t offset);
  void FieldSet(std::uint32_t offset, RegisterField field, std::uint32_t value);
  void ScalerConfig(std::uint32_t scaler, sRectSize output, unsigned sizeBits, bool writesMap);

  CIspFDRegConfigTq11* const image_;
  // Used by GetFVAR alone, and null until SetReadRegConfig.
  CIspFDRegConfigTq11* readImage_ = nullptr;
  sRectSize input_;
  // Holds the crop after rounding and enlargement, which can differ from the one the caller
  // passed.
  sBTRect crop_;
  sRectSize small_;
  sRectSize large_;
};
