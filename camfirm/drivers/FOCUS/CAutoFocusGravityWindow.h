#pragma once

#include "camfirm/drivers/FOCUS/CAutoFocusSimple.h"
#include "camfirm/drivers/FOCUS/lens/LensMath.h"

// A voice-coil driver that keeps the lens off its end stops.
//
// Positions map onto a window of DAC codes inside the focus limits. With DAC limiting, gravity along the optical axis
// shifts that window by up to 40 µm of travel, so that the lens's own weight never pushes it against a stop. A move
// into either end zone first halts at the zone's border, and then advances only a little with each call.
class CAutoFocusGravityWindow : public CAutoFocusSimple {
 public:
  using CAutoFocusSimple::Info;
  int Info() const override;
  void FocusLimitsSet(std::uint16_t min, std::uint16_t max) override;
  void NativeFocusLimitsSet(std::uint16_t min, std::uint16_t max) override;
  int UpdateZGravity(float gravityZ, bool apply) override;
  void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                        bool towardsInfinity) const override;
  int InfinityToStandby(std::uint32_t* delay) override;  // parks within one call, 1 ms for every 20 codes
  std::uint32_t GetNominalEFL() const override;
  // The blur circle in mm and the distance in cm as 24.8 fixed point. Either output may be null.
  void GetHyperFocalObjectDistance(int efl, float* blur, int* distance) override;

  virtual std::uint16_t applyAFDACLimits(std::uint16_t dac) const;
  virtual void MoveToDac(std::uint16_t dac) = 0;
  // Takes the next step towards a position, and makes its code the current one without sending it.
  virtual void SoftwareSlewRateControl(std::uint16_t position);

 protected:
  CAutoFocusGravityWindow(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address,
                          const Chip& chip);

  void ModuleOpticsSet();                                        // for the variants of known modules
  virtual std::uint16_t GravityBaseDac() const { return dac_; }  // the code that a new window is applied to
  virtual void ChipInfo() const {}

  Focus::DacWindow window_;
  std::uint16_t commandedDac_ = 0;  // by the last move or park, whatever gravity has made of it since

 private:
  void Move(std::uint16_t position, std::uint16_t fraction) override;

  Focus::DacWindow limited_;  // the focus limits less the margin
  std::uint16_t margin_ = 0;  // DAC codes
  std::optional<float> appliedGravity_;
};
