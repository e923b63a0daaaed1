#pragma once

#include <cstdint>

#include "camfirm/drivers/PDE/PceDepth.h"

class RegsUpdateImpl;

// Computes the depth engine's registers from a calibration and a configuration. It keeps a pointer to the
// configuration, and takes no lock.
class RegsUpdate {
 public:
  // Results other than 0. The block then holds what the steps before the failure wrote.
  static constexpr int kUnsupportedInput = -1;
  static constexpr int kOutputTooLarge = -100;  // For the crop.
  static constexpr int kBadWindow = -101;       // `rgMode`
  static constexpr int kMapTooCoarse = -102;    // A stereo map's disparities would not fit their scale's register.

  RegsUpdate();
  ~RegsUpdate();
  RegsUpdate(const RegsUpdate&) = delete;
  RegsUpdate& operator=(const RegsUpdate&) = delete;

  static const PCEDepthConfig* GetDepthConfigPreset(std::uint32_t id);  // Null if there is no such preset.

  int CreateRegistersList(const sCIspCmdChTolvinCalibration& calibration, const PCEDepthConfig& config);
  // Recomputes what follows the target's crop and size. A full computation must have come before.
  int UpdateRegistersForTargetCamera(const sCIspCmdChTolvinCalibration& calibration, const PCEDepthConfig& config);
  void CopyToRegs(std::uint64_t window, bool update) const;

  void SetPackMode(int bits, bool packed, bool altCode, int stride);
  void SetFp16(bool enable);
  // Canonical disparity is offset + scale * the engine's output.
  void GetNormalizedDxToCanoncialDisparity(double* offset, double* scale) const;
  sShiftParams getShiftParams() const;

 private:
  RegsUpdateImpl* impl_;
};
