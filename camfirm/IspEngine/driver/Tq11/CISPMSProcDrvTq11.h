#pragma once

#include "camfirm/IspEngine/driver/CISPDriver.h"
#include "camfirm/IspEngine/driver/Tq11/BlockRegisters.h"

struct sMetaData;

// In these records an array runs from the highest of its register fields to the lowest.
struct sMsProcConfig {
  std::uint32_t mode;
};
struct sMsProcMsPYRConfig {
  std::uint8_t modes[4];
};
struct sMsProcMsMBNRConfig {
  std::uint8_t options[5];
  std::uint8_t filterMode;
  std::uint8_t extra;
  std::uint8_t stages[5];
};
struct sMsProcMsSBSConfig {
  std::uint8_t stages[2];
};
struct sMsProcMsSBMConfig {
  std::uint8_t mode;
};

// What the noise reduction adapts to.
struct sMsMBNRInput {
  const sMetaData* frame = nullptr;
  std::uint16_t strength = 0;
  std::uint16_t sigmaY[5] = {};  // the kernel's deviation at each scale; 128 is one pixel
  std::uint16_t sigmaC[5] = {};
  float strengthScale = 1;
  float gainDivisor = 1;
  std::uint8_t filterMode = 0;
  std::uint16_t levelA = 0;
  std::uint16_t levelB = 0;
  bool scaleSelect = false;
  bool boostCoarse = false;
};

// The multi-scale block: a pyramid (PYR), multi-band noise reduction (MBNR), and the side-band scaler (SBS) and mixer
// (SBM). Construction resets it.
class CISPMSProcDrvTq11 final : public CISPDriver {
 public:
  CISPMSProcDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image);

  int Reset() override;
  void SetMsProcSrcFrame(std::uint32_t width, std::uint32_t height);
  void SetMsProcConfig(const sMsProcConfig& config);
  void SetMsProcMsPYRConfig(const sMsProcMsPYRConfig& config, bool bypass);
  void SetMsProcMsMBNRConfig(const sMsProcMsMBNRConfig& config, bool bypass);
  void SetMsProcMsSBSConfig(const sMsProcMsSBSConfig& config, bool bypass);
  void SetMsProcMsSBMConfig(const sMsProcMsSBMConfig& config, bool bypass);
  void MsProcMsPYRBypass(bool bypass);
  void MsProcMsMBNRBypass(bool bypass);
  void MsProcMsSBSBypass(bool bypass);
  void MsProcMsSBMBypass(bool bypass);
  void MsProcMsMBNRCSC1CoeffSet(const std::int16_t matrix[9]);
  void MsProcMsMBNRCSC2CoeffSet(const std::int16_t matrix[9]);
  void MsMBNROptCenterSet(std::uint16_t x, std::uint16_t y);
  void MsMBNRInvStdScaleSetup();
  void MsMBNRSetup(const sMsMBNRInput& input);

 private:
  const BlockRegisters regs_;
};
