#pragma once

#include <cstdint>
#include <span>

#include "camfirm/drivers/POWER/Dorvik/CPowerSupplyDorvik.h"

// What the later boards have in common: their sequences are scripts, some of which depend on how the board's revision
// feeds the wide camera and the flood illuminator.
class CPowerSupplyDorvikScripted : public CPowerSupplyDorvik {
 public:
  enum eMode : std::uint32_t {
    WIDE_ON_REGULATOR = 0,  // in these two the wide camera shares its 3.3 V with the illuminator
    WIDE_ON_SWITCH = 1,
    SEPARATE_SUPPLIES = 2,
  };
  // From a strap of the chip and boot arguments 13, 12 and 0.
  static eMode ModeOf(bool strap, std::uint32_t forced, std::uint32_t revision, std::uint32_t board);

  std::uint64_t SpecialFn(std::uint64_t code, std::uint64_t, std::uint64_t, std::uint64_t) override;

 protected:
  using Script = std::span<const sConfigScript>;

  // The format logs the four values that choose the mode.
  CPowerSupplyDorvikScripted(const char* name, CObject* parent, CSMBusController* bus, const char* format, Script init);

  void CmdInit(bool reset) override;
  void ProjectorOn();
  void SwitchedOn(std::uint32_t bits, bool settle);
  void SwitchedOff(std::uint32_t bits);

  eMode mode_;

 private:
  Script init_;
};

// The board of platform 196, which has no tele camera.
class CPowerSupplyDorvikHemko : public CPowerSupplyDorvikScripted {
 public:
  CPowerSupplyDorvikHemko(const char* name, CObject* parent, CSMBusController* bus);
  ~CPowerSupplyDorvikHemko() override { ShutDown(); }
  int MiscOutputSet(ePowerOutputSrc source, float value, int mode, std::uint64_t selector) override;

 protected:
  int CmdTurnOnDevicePower(std::uint32_t bits) override;
  int CmdTurnOffDevicePower(std::uint32_t bits) override;
};

// The boards of platforms 194 and 195.
class CPowerSupplyDorvikBrenk : public CPowerSupplyDorvikScripted {
 public:
  CPowerSupplyDorvikBrenk(const char* name, CObject* parent, CSMBusController* bus);
  ~CPowerSupplyDorvikBrenk() override { ShutDown(); }
  int MiscOutputSet(ePowerOutputSrc source, float value, int mode, std::uint64_t selector) override;

 protected:
  int CmdTurnOnDevicePower(std::uint32_t bits) override;
  int CmdTurnOffDevicePower(std::uint32_t bits) override;

 private:
  void CameraOn(power::eCamera camera, std::uint32_t bits);
  void CameraOff(power::eCamera camera);
};
