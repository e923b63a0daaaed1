#pragma once

#include <cstdint>
#include <optional>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/drivers/STROBE/FlashPlanner.h"

// What the drivers of a flash with a cool and a warm LED share: the choice of colour, the limits and the calibration.
//
// The drivers only arm the main flash; the chip's strobe input fires it. Currents beyond a chip's range are limited,
// not refused. The drivers do not wait for their register writes and do not check them, but for the one that makes the
// chips dark: Standby fails if a chip may still be lit.
//
// A torch, a pre-flash and an armed main flash last until Standby or PowerOff. Capture calls these at the end of the
// flash sequence, of the stream and of the session.
class CStrobeTwoColor : public CStrobeDriver {
 public:
  enum eColorMode : std::uint8_t { COLOR_AUTO = 0, COLOR_FIXED_CCT = 1, COLOR_WARM_PERCENT = 2, COLOR_TORCH_PAIR = 3 };
  static constexpr std::uint32_t kKeepCurrents = 0xFFFE;  // as the code pair of SetStrobe

  using CObject::Info;
  int Info() const override;
  void SetLEDType(eFlashLEDType type, std::uint16_t) override { ledType_ = type; }
  eFlashLEDType GetLEDType() const override { return ledType_; }

  int LEDTorchControl(std::uint32_t level) override;  // 0 is off, and 255 the whole of the limit
  int LEDIndicatorContrl(std::uint16_t, std::uint8_t, std::uint8_t) override { return Reset(); }
  bool TorchOnGet() const override { return torchOn_; }
  bool IsMaybeLit() const override { return maybeLit_; }

  void SetColorMode(std::uint32_t mode, std::uint32_t value) override;
  void SetCCT(std::uint16_t cct, std::uint32_t blend) override;  // A lit torch keeps its colour.
  std::uint32_t GetCStrMax() override { return codes_.flash; }
  std::uint32_t GetCPreMax() override { return codes_.torch; }
  std::uint32_t Fp2Cpre(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                        std::uint32_t) override {
    return codes_.torch;
  }
  std::uint32_t AdjustMainFlash(std::uint16_t factor, std::uint32_t pair) override {
    return planner_.FlashScale(pair, factor);
  }
  void GetWhitePointProjector(std::uint32_t codePair, float* intensity, float* warmShare, eFlashLEDType* type,
                              sPerModuleLEDCalibData* calibration) const override;
  void LEDColorParamsConfig(std::uint32_t minCct, std::uint32_t maxCct, std::uint32_t entries,
                            const void* table) override;
  void LEDLumaParamsConfig(std::uint32_t warmFactor, std::uint32_t entries, const void* table) override;
  void SetLEDPerModuleCalibData(const std::uint8_t* data, std::uint32_t) override;

  int LEDPreFlashCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) override;
  int LEDTorchCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) override;
  int LEDFlashlightCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) override;

 protected:
  using Codes = strobe::Colors<std::uint32_t>;
  using Pairs = strobe::FlashPlanner::Pairs;

  // The code for a torch current; nothing if the current is too small for the LED to be lit.
  using TorchCode = std::optional<std::uint32_t>;

  static constexpr std::uint32_t kMaxTorchCode = 127;
  static constexpr std::uint32_t kNominalTorchMa = 50;  // both LEDs together, in the colour table
  static constexpr std::uint32_t kFullLevel = 255;

  CStrobeTwoColor(const char* name, CObject* parent, CSMBusController* bus, std::uint16_t address,
                  const strobe::CurrentModel& model, const strobe::FlashTables& tables);

  virtual Pairs MixedPairs(std::uint32_t warmPercent) const = 0;
  virtual std::uint32_t FlashPairLike(std::uint32_t torchPair) const = 0;
  virtual std::uint32_t FullTorchPair() const { return codes_.torch; }

  int StandbyNote(bool taken);  // Returns what Standby has to.

  static CSMBusController* WiredBus(CSMBusController* fallback);  // of the board's first flash chip
  static void PreFlashSignalSet(bool on);
  static strobe::Colors<float> OverrideCurrents(std::uint32_t word);
  static float LevelDivisor(std::uint32_t total);  // for the flashlight's levels, so that they stay within 100 %

  strobe::FlashPlanner planner_;
  std::uint8_t colorMode_ = COLOR_AUTO;
  Pairs modeCodes_ = {};  // what a mode other than the automatic one has chosen
  Pairs codes_;           // The torch pair also serves the pre-flash.
  std::uint16_t torchLevel_ = 0;
  bool torchOn_ = false;
  bool maybeLit_ = true;  // until every chip has taken its standby
};
