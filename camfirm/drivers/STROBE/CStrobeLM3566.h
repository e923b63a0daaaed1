#pragma once

#include <cstdint>

#include "camfirm/drivers/STROBE/CStrobeTwoColor.h"
#include "camfirm/drivers/STROBE/ChipPort.h"

// The Kiplo flash module behind one or two LM3566 chips. Output 1 of each chip drives a cool LED and output 2 a warm
// one, except on the boards with split colours, where the first chip drives two cool LEDs and the second two warm ones.
class CStrobeLM3566 final : public CStrobeTwoColor {
 public:
  // Returns null if no chip of revision 3 or later answers. Most boards have a bus of their own for it.
  static CStrobeDriver* IsAttached(CSMBusController* bus, const char* name, CObject* parent, std::uint64_t channel);
  CStrobeLM3566(const char* name, CObject* parent, CSMBusController* bus);

  std::uint32_t IDGet() const override { return 0x3566; }
  int Reset() override;  // Programs the protections, if the chip is still in its power-on state.
  int Standby(bool on) override;
  void PowerOn() override;
  void PowerOff() override;

  void SetTorch(std::uint32_t codePair) override;
  void SetPreFlash(std::uint32_t codePair) override;
  void SetStrobe(std::uint32_t codePair) override;
  void DurationGet(std::uint32_t* maxMilliseconds, std::uint32_t* minMilliseconds) const override;
  void LEDIndividualFlashlightControl(std::uint32_t levels) override;
  void LEDTorchCurrentsGet(std::uint16_t* cool, std::uint16_t* warm) const override;
  void LEDConvertStrobeRegisterToCurrents(std::uint32_t codePair, std::uint32_t* total,
                                          std::uint32_t* cool) const override;
  std::uint32_t gStrLookup(std::uint32_t preFlashPair, std::uint32_t mainFlashPair) override;
  std::uint8_t StrobeNTCStatusGet() override;  // Logs the chips' faults, which clears them.

  int LEDPreFlashCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) override;
  int LEDMainFlashCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) override;
  int LEDTorchCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) override;
  int LEDFlashlightCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) override;

 private:
  static constexpr unsigned kMaxChips = 2;
  using Lit = strobe::Colors<bool>;

  // What a torch or a pre-flash is to give.
  struct TorchPlan {
    Codes codes;
    Lit lit;
    bool scaled;
  };

  Pairs MixedPairs(std::uint32_t warmPercent) const override;
  std::uint32_t FlashPairLike(std::uint32_t torchPair) const override;

  unsigned ChipCount() const { return secondBus_ ? 2 : 1; }
  strobe::ChipPort Chip(unsigned index) const;
  std::uint8_t Enable(std::uint8_t mode, std::uint8_t outputs) const;
  float MainFlashGain() const;
  void BoostConfigure() const;
  void ProtectionsProgram();
  void IvfmByteRebuild(const char* operation);
  void NtcByteBuild(bool withOverride);
  void OutputsForget();

  static TorchPlan TorchPlanMake(std::uint32_t codePair, const CurrentLimit& limit);
  void TorchProgram(unsigned chip, Codes codes, std::uint8_t enable, bool restartsNtc) const;
  void TorchRecord(Codes codes);
  void FlashProgram(unsigned chip, Codes codes, std::uint8_t outputs, bool withCurrents) const;
  void FlashOverrideProgram() const;

  CSMBusController* secondBus_ = nullptr;
  std::uint32_t deviceCount_ = 1;  // the chips that the last full Reset programmed
  std::uint32_t chipTorchCodes_[kMaxChips] = {};
  Lit outputEnabled_[kMaxChips] = {};
  std::uint8_t ntcByte_ = 0;
  std::uint8_t ivfmByte_ = 0;
};
