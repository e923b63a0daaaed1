#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

struct sGdcCfg;

// The defaults keep their parameters' names, which document the interface.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// Turns tuning data into the coefficients and look-up tables of ISP blocks. All operations are pure computations and
// allocate nothing. Matrices are 3x3, row-major, in 4.12 fixed point. A "curve" has 257 samples at 0, 256, ..., 65536.
class AlgoMisc : public ffwAllocated {
 public:
  static constexpr int kCurvePoints = 257;
  static constexpr int kGridPoints = 33;     // of a cell's tone curve, at 0, 2048, ..., 65536
  static constexpr int kInvStdEntries = 65;  // at 0, 1024, ..., 65536

  struct sCalcHPPGridLutConfig {
    std::int32_t cellRows;
    std::int32_t cellGroups;
    const std::uint16_t* curves;  // of all cells
    std::int32_t groupStrideBytes;
    std::uint32_t inputCurve[kCurvePoints];
    std::uint32_t outputCurve[kCurvePoints];
    std::uint16_t scale;  // 4.12
    bool wideOutput;      // 99 values from one row to the next instead of 33
    bool wideInput;       // 60 instead of 33
    bool unitScale;       // `scale` is ignored
    bool secondHalf;      // the curves begin one row and one group later
  };

  static AlgoMisc* CreateInstance();
  static AlgoMisc* mpInstance;

  virtual ~AlgoMisc() = default;

  // For each cell and output level, the slope of the whole tone mapping, 1024 being 1.
  virtual void CalcHPPGridLut(const sCalcHPPGridLutConfig* config, int outStrideBytes, std::uint16_t* out,
                              std::uint16_t* unused, float level, bool useGrid, bool unusedFlag) const;

  // Expresses `lut` over the output of base33, curveA and curveB applied in turn. The curves and `out` may be null.
  virtual void CalcSBMwMixLut(const std::uint32_t* curveA, const std::uint32_t* curveB, const std::uint16_t* base33,
                              const std::uint16_t* lut, std::uint16_t* out) const;
  // The three offsets before and after the inverse of a colour conversion.
  virtual void CalcSBMwMixCSCOffset(const int* before, const int* after, int* inverseBefore, int* inverseAfter) const;
  virtual void CalcSBMwMixCSCCoeffs(const std::int16_t* matrix, std::int16_t* inverse) const;

  // Multi-band noise reduction (MBNR). `gains` are the four white-balance gains in the order green, red, blue, green.
  virtual void CalcMBNRCSC1Coeffs(const std::int16_t* matrix, std::int16_t* inverse) const;
  virtual void CalcMBNRCSC2Coeffs(const std::int16_t* matrix, const std::uint16_t* gains, std::int16_t* inverse) const;
  // Gaussian kernels with 64 at the centre: 25 values; compact, 9 if `full` and else 3. Without `full`, kernel1 is only
  // 3x3 wide and kernel2 is not written.
  virtual void Calc5x5Coeff(float sigma1, float sigma2, bool full, std::int8_t* kernel1, std::int8_t* kernel2,
                            bool compact) const {}
  // `gain` is 8.8 and the strengths are 1.7. In mode 0 the first kernel widens with the gain and the second is cleared.
  virtual void CalcMBNRNFCoeff(std::uint32_t gain, std::uint8_t strength1, std::uint8_t strength2, float factor,
                               int mode, bool unused, std::int8_t* kernel1, std::int8_t* kernel2) const;
  // The inverse of the noise deviation at each level, as exponent and mantissa.
  virtual void CalcMBNRinvStdMemValue(const float* deviations, std::uint32_t* out, std::uint8_t strength,
                                      const std::uint16_t* gains, const std::int16_t* weights) const {}
  virtual void CalcMBNRinvStdMemValue(std::uint16_t unused, const int* levels, const std::uint32_t* deviations,
                                      int count, std::uint32_t* out, std::uint8_t strength) const;

  // Scaler taps in 2.13 fixed point for a ratio of input to output size in 16.16, with their index in the table: nine
  // taps, each with 8 phases for the back-end scaler and 16 for FSCL.
  virtual const std::int16_t* GetBESCoeffs(std::uint32_t ratio, std::int8_t& index) const;
  virtual const std::int16_t* GetBESCoeffs4Taps(std::uint32_t ratio, std::int8_t& index) const;
  virtual const std::int16_t* GetFSCLCoeffs(std::uint32_t ratio, std::int8_t& index) const;

  // The lines of input beyond its own that a tile needs for this distortion.
  virtual std::uint32_t CalcMaxInputTileLines(std::uint32_t width, std::uint32_t height, const sGdcCfg* config) const;

  virtual void GetMBNRInvStdScale(const std::uint32_t*& first, const std::uint32_t*& second) const {}
  virtual void CalcMsMBNRNFCoeff(std::uint16_t gain, std::uint8_t strength1, std::uint8_t strength2,
                                 std::int8_t* kernel1, std::int8_t* kernel2) const {}
  virtual void CalcMsMBNRCSC1Coeffs(const std::int16_t* matrix, std::int16_t* inverse) const {}
  virtual void CalcMsMBNRCSC2Coeffs(const std::int16_t* matrix, const std::uint16_t* gains,
                                    std::int16_t* inverse) const {}
  virtual void CalcMsMBNRinvStdMemValue(const std::uint32_t* deviations, std::uint32_t* out,
                                        std::uint8_t strength) const {}
  virtual void GetMsMBNRInvStdScale(const std::uint32_t*& first, const std::uint32_t*& second) const {}

  // Highlight recovery (HR): three tables of 17 x 17, one of 129 and one of 325 entries. `start` is the level, from 0
  // to 1, at which recovery begins.
  virtual void CalcHRrcvLUT(std::uint16_t* a, std::uint16_t* b, std::uint16_t* c, float start) const {}
  virtual void CalcHRInBlendLUT(std::uint16_t* out, float start) const {}
  virtual void CalcHRSoftClipLUT(std::uint16_t* out, float start) const {}
};

#pragma GCC diagnostic pop

AlgoMisc* CreateAlgoMisc();
