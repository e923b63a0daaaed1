#pragma once

#include "camfirm/filters/DPC/CDPCVorte.h"

// Defect-pixel correction control from generation 8 on. Algorithm control also calls the three computations directly,
// in its own task, for frames that the host hands back. Gains are 8.8 and exposure times are in microseconds.
class CDPCVorteTq8 : public CDPCVorte {
 public:
  CDPCVorteTq8(const char* name, CObject* parent, int priority, std::uint64_t channel);
  ~CDPCVorteTq8() override;

  // Fills the look-up tables from the sensor's noise at these gains. `useModelB` is set for a frame that brought
  // its sensor's noise model along.
  virtual void Gain2ThresholdsTq8(std::uint32_t sensorId, bool useModelB, std::uint16_t analogGain,
                                  std::uint16_t digitalGain, std::uint32_t ispGain, std::uint16_t rangeGain,
                                  std::uint32_t exposureTime, std::uint16_t lux, bool binned, bool slinEnable,
                                  bool noiseModelFlag, std::uint16_t exposureGainA, std::uint16_t gainCapMode,
                                  sRawProcDPCTq8Settings* settings);
  // Fills the correction kernels and the centre limits.
  virtual void SetCorrectionCoefficientsTq8(std::uint32_t sensorId, std::uint16_t analogGain, std::uint16_t digitalGain,
                                            std::uint32_t ispGain, std::uint32_t exposureTime, std::uint16_t lux,
                                            const sBTRGGB16* wbGains, bool binned, eFEFirstPixelType firstPixel,
                                            sRawProcDPCTq8Settings* settings);
  // Fills the remaining fields. `staticDefectCount` must be set.
  virtual void SetConfigurationTq8(sRawProcDPCTq8Settings* settings);

  inline static constinit CDPCVorteTq8* inst[kChannels] = {};

 protected:
  void DpcBufferProcessor(const sDPCRequest& request) override;
};
