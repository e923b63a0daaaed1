#pragma once

#include <cstdint>

#include "camfirm/drivers/STROBE/CStrobeTwoColor.h"
#include "camfirm/drivers/STROBE/ChipPort.h"

// A two-colour flash module behind one LM3567. Outputs 1 and 2 drive the cool LED, and outputs 3 and 4 the warm one.
// The module byte holds the chip's revision.
class CStrobeLM3567 final : public CStrobeTwoColor {
 public:
  // Returns null if the chip does not answer.
  static CStrobeDriver* IsAttached(CSMBusController* bus, const char* name, CObject* parent, std::uint64_t channel);

  std::uint32_t IDGet() const override { return 0x3567; }
  int Reset() override;  // Loads the initial settings, if the chip is still in its power-on state.
  int Standby(bool on) override;
  void PowerOn() override;
  void PowerOff() override;
  bool IsPowerOn() const override;  // Asks the chip whether it has been programmed.

  void SetTorch(std::uint32_t codePair) override;
  void SetPreFlash(std::uint32_t codePair) override;
  void SetStrobe(std::uint32_t codePair) override;
  void DurationGet(std::uint32_t* maxMilliseconds, std::uint32_t* minMilliseconds) const override;
  void LEDIndividualFlashlightControl(std::uint32_t levels) override;
  void LEDTorchCurrentsGet(std::uint16_t* cool, std::uint16_t* warm) const override;
  void LEDConvertStrobeRegisterToCurrents(std::uint32_t codePair, std::uint32_t* total,
                                          std::uint32_t* cool) const override;
  void SetCCT(std::uint16_t cct, std::uint32_t blend) override;
  std::uint32_t gStrLookup(std::uint32_t preFlashPair, std::uint32_t mainFlashPair) override;
  std::uint8_t StrobeNTCStatusGet() override;

 private:
  using Lit = strobe::Colors<bool>;
  using TorchCodes = strobe::Colors<TorchCode>;

  CStrobeLM3567(const char* name, CObject* parent, CSMBusController* bus, std::uint8_t revision);

  Pairs MixedPairs(std::uint32_t warmPercent) const override;
  std::uint32_t FlashPairLike(std::uint32_t torchPair) const override;
  std::uint32_t FullTorchPair() const override;

  strobe::ChipPort Chip() const;
  bool HasFineIvfmSteps() const;
  void UpdateStrobeOverrides();
  std::uint32_t NtcMillivolts() const;
  std::uint32_t IvfmCode() const;

  static Codes TorchCodesLimit(std::uint32_t codePair);
  static bool IsDirect(Codes codes, const CurrentLimit& limit);
  static TorchCodes TorchCodesScale(Codes codes, const CurrentLimit& limit);
  void TorchProgram(Codes codes, std::uint8_t enableBase, Lit lit);
  Codes FlashCodesScale(std::uint32_t codePair) const;
  void FlashCodesWrite(Codes codes) const;

  std::uint8_t enableBase_;
  std::uint32_t lastTorchCodes_ = 0;
  Lit inUse_ = {};
};
