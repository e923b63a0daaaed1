#pragma once

#include <numbers>

#include "camfirm/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camfirm/drivers/LensCtrlDrv/PlantIdentification.h"

// One run of a factory calibration, with the steps that they share. It takes the lens out of the loop's hands and reads
// the module's temperature and serial number.
class CLensCtrlDrv::Bench {
 public:
  enum class ePower { kSwitched, kByCaller };

  explicit Bench(CLensCtrlDrv& driver, ePower power = ePower::kSwitched);
  ~Bench();

  void BiasSet(bool on) const;
  void OisMove(int x, int y) const;
  void Read();                                  // of the hall sensors, now
  void Cycle();                                 // waits 1 ms and reads them and the stabiliser's position
  void PlainPositionRead();                     // replaces that position by the one without the fudge correction
  int FocusPosition(std::int16_t drive) const;  // for the readings in the members
  // Examines the motion samples since the last check. If the device has moved, it says so in `flags`.
  bool HasMoved(std::uint32_t& flags);

  int Differential() const { return focus_.HallSensorsAdd() ? west + east : west - east; }
  int CommonMode() const { return focus_.HallSensorsAdd() ? west - east : west + east; }
  std::uint32_t CommonModeFlag() const;
  std::uint32_t TemperatureFlag() const;
  void SerialCopy(sLCModuleSerial& to) const { std::ranges::copy(serial_, to); }

  float temperature = 0;  // °C
  std::int16_t baseDrive = 0;
  std::int16_t west = 0, east = 0;
  int ois[2] = {};
  std::int16_t oisDrive[2] = {};

 private:
  CLensCtrlDrv& driver_;
  CAutoFocusDevice& focus_;
  COisDevice* const oisDevice_;
  const bool powered_;
  sLCModuleSerial serial_ = {};
};

namespace Lens {

// The course of a plant identification, in cycles of 1 ms: a hold, a step, and a sine of 10 Hz.
inline constexpr int kHoldCycles = 200, kAveragedCycles = 32, kSineCycles = 400, kSineSettleCycles = 300;
inline constexpr double kSineStep = 20 * std::numbers::pi / 1000;
inline constexpr Ticks kRestMs = 10;

inline std::uint32_t DeviationFlags(Resonance deviation) {
  constexpr Resonance kTolerance = {10, 5};
  return (std::fabs(deviation.frequency) > kTolerance.frequency ? LC_CAL_FIRST_DEVIATION : 0u) |
         (std::fabs(deviation.quality) > kTolerance.quality ? LC_CAL_SECOND_DEVIATION : 0u);
}

// The oldest supported chip must power both rear modules for a calibration. Returns false on the others.
bool CalibrationPowerOn();
void CalibrationPowerOff();

}  // namespace Lens
