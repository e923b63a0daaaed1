#pragma once

#include "camfirm/common/AlgoMisc/AlgoMisc.h"

class AlgoMiscTq11 : public AlgoMisc {
 public:
  // Always computes 6 groups of 8 rows.
  void CalcHPPGridLut(const sCalcHPPGridLutConfig* config, int outStrideBytes, std::uint16_t* out,
                      std::uint16_t* unused, float level, bool useGrid, bool unusedFlag) const override;

  void Calc5x5Coeff(float sigma1, float sigma2, bool full, std::int8_t* kernel1, std::int8_t* kernel2,
                    bool compact) const override;
  // The kernels are compact.
  void CalcMBNRNFCoeff(std::uint32_t gain, std::uint8_t strength1, std::uint8_t strength2, float factor, int mode,
                       bool unused, std::int8_t* kernel1, std::int8_t* kernel2) const override;
  using AlgoMisc::CalcMBNRinvStdMemValue;
  void CalcMBNRinvStdMemValue(const float* deviations, std::uint32_t* out, std::uint8_t strength,
                              const std::uint16_t* gains, const std::int16_t* weights) const override;
  void GetMBNRInvStdScale(const std::uint32_t*& first, const std::uint32_t*& second) const override;
  void CalcMsMBNRinvStdMemValue(const std::uint32_t* deviations, std::uint32_t* out,
                                std::uint8_t strength) const override;

  void CalcHRrcvLUT(std::uint16_t* a, std::uint16_t* b, std::uint16_t* c, float start) const override;
  void CalcHRInBlendLUT(std::uint16_t* out, float start) const override;
  void CalcHRSoftClipLUT(std::uint16_t* out, float start) const override;

  // Samples the rational quadratic curve from (x0, y0) to (x1, y1) that has the end slopes d0 and d1.
  virtual void quadra(const float* x, float* y, float x0, float x1, float y0, float y1, float d0, float d1,
                      int count) const;
  // A ramp of two parabolas that rises from 0 at `low` to 1 at `high`. It also limits x to `high`.
  virtual void weightlum(float* x, float* weights, float high, float low, int count) const;
};
