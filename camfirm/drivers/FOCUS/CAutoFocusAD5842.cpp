// The chip's registers, the focus window and the stabiliser.

#include "camfirm/drivers/FOCUS/CAutoFocusAD5842.h"

#include <utility>

#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/FOCUS/lens/Dump.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace Focus;

namespace {

constexpr char kSource[] = "drivers/FOCUS/CAutoFocusAD5842";
constexpr std::uint16_t kChipAddress = 0x1C;
constexpr int kFirstChipId = 2, kLastChipId = 4;
// Both groups are set in the 0x05BF that RegistersInit writes to the control register, so a bias
// that was switched off must be cleared again after each reset.
constexpr std::uint16_t kOisBiasBits = 0x00A0, kApsBiasBits = 0x0110;

constexpr std::uint8_t kApsBiasRegister = 0x09, kOisBiasRegister = 0x0A, kAfeGainRegister = 0x0E;
constexpr std::uint8_t kRingingRegister = 0x0F, kCoilVoltageRegister = 0x1D, kTestKeyRegister = 0xA0;
constexpr std::uint16_t kTestKey = 0;  // Opens the protected registers. The chip's maker supplies the real value.

// The two changed places with revision 2.
std::uint8_t HallTrimRegister(std::uint16_t revision) { return revision >= 2 ? 0x07 : 0x08; }
std::uint8_t AfeOffsetRegister(std::uint16_t revision) { return revision >= 2 ? 0x08 : 0x07; }

}  // namespace

CAutoFocusDevice* CAutoFocusAD5842::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                               const sCImageSensorInfo*, std::uint64_t) {
  constexpr std::uint32_t kIspWithSwappedBuses = 5;
  // On this ISP a probe of bus 1 is redirected to bus 0, and the driver then keeps the replaced
  // bus. Other buses stay as given.
  if (ChipIDGet() == kIspWithSwappedBuses) {
    CLogger::Print("CAutoFocusAD5842::IsAttached:0 smb:%p\n", static_cast<void*>(bus));
    CSystemConfigurator& system = *CSystemConfigurator::instance;
    if (system.SMBInstanceGet(1) == bus) bus = system.SMBInstanceGet(0);
    CLogger::Print("CAutoFocusAD5842::IsAttached:1 smb:%p\n", static_cast<void*>(bus));
  }
  std::uint16_t id;
  if (!RegisterPort(bus, kChipAddress).Probe(REG_ID, &id)) return nullptr;
  // ID 2 is also the one the AD5841 driver accepts; that driver looks at address 0x0E, this one at
  // 0x1C.
  if ((id & 0xFF) < kFirstChipId || (id & 0xFF) > kLastChipId) return nullptr;
  return new CAutoFocusAD5842(name, parent, bus, kChipAddress);
}

CAutoFocusAD5842::CAutoFocusAD5842(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address)
    : CAutoFocusAD5841(name, parent, bus, address, 784) {
  // The base constructor used here does not reset the chip, so these values are in place before
  // Reset writes them. With hallGain_ at 0, the AD5841's old position calculation yields 0 until a
  // calibration supplies gains.
  ringing_ = 900;
  hallGain_[0] = hallGain_[1] = 0;
  apsAvailable_ = true;
  temperatureCoefficient_ = 1.07f;
  closedLoopLimits_ = {.high = ToZ(220), .low = ToZ(20)};
  InitResultLog(Reset(), kSource);
}

int CAutoFocusAD5842::Info() const {
  CAutoFocusOis::Info();
  const Dump dump(outputter_, Dump::AT_ONCE);
  // One DAC step is two drive codes, hence the factor of 2.
  WindowsPrint(dump, 2 * cal_.vcmSensitivity * kMilliamperesPerCode);
  dump.Line("CAutoFocusAD5842::Ois Calibration Data: \n");
  OisCalibrationPrint(dump);
  dump.Line("CAutoFocusAD5842::APS Calibration Data: \n");
  dump.HallChannels(cal_);
  dump("use new beta", newBeta_);
  for (const Channel& channel : channels_) {
    const char side = &channel == channels_ ? 'W' : 'E';
    for (int i = 0; i < 6; ++i)
      dump.Line("%c_ois_inter_c%d, macro     %d, %d \n", side, i, channel.neutral.c[i], channel.macro.c[i]);
    dump.Line("%c_B1_emCoupling, B2       %d, %d \n", side, channel.neutral.B1_emCoupling,
              channel.neutral.B2_emCoupling);
    const auto [c1, c3, macroC1, macroC3] = channel.originalSlopes;
    dump.Line("%c_ois_inter_c1_o, macro   %d, %d \n", side, c1, macroC1);
    dump.Line("%c_ois_inter_c3_o, macro   %d, %d \n", side, c3, macroC3);
    dump.Line("%c offset, system reading  %d, %f \n", side, channel.offset, channel.systemReading);
  }
  dump("w_Bz_emCoupling_p, n", cal_.w_Bz_emCoupling_p, cal_.w_Bz_emCoupling_n);
  dump("e_Bz_emCoupling_p, n", cal_.e_Bz_emCoupling_p, cal_.e_Bz_emCoupling_n);
  dump.Series("aps_vcm_c", 0, "", cal_.aps_vcm_c);
  dump("endstop_offset_W, E", cal_.endstop_offset_W, cal_.endstop_offset_E);
  dump.Z("endstop_sensor_temp", cal_.endstop_sensor_temp);
  dump("aps_EFL", cal_.aps_EFL / 65536.0);
  dump("aps_EFL_Model_T", cal_.aps_EFL_Model_T);
  dump("aps_PFL_T, aps_PFL_temp", cal_.aps_PFL_T, cal_.aps_PFL_temp);
  dump("aps_W_ADC_PFL, E", cal_.aps_W_ADC_PFL, cal_.aps_E_ADC_PFL);
  dump.Offsets(pflOffset_, offsets_);
  dump("PFL, delta PFL", pfl_, deltaPfl_);
  dump("focus offset, from NVM", Micrometres(deltaOffset_), Micrometres(deltaOffsetFromNvm_));
  dump.Z("Infinity focus position", infinityFocus_);
  dump.Z("Bottom endstop", bottomStop_);
  dump.Aps(cal_);
  clamp_.Print(dump);
  return 0;
}

int CAutoFocusAD5842::Reset() {
  Port().Send(REG_CONTROL, 0x0800);
  // The revision must be read before anything else is written, because the trim and offset
  // registers trade places at revision 2.
  revision_ = Port().Read(REG_REVISION);
  if (revision_ != 0)
    RegistersInit();
  else
    CLogger::Print(kDeprecatedHardware);
  frames_ = {};
  const int result = Port().Send({{HallTrimRegister(revision_), HallTrim()}, {kOisBiasRegister, cal_.oisBiasReg}});
  KS_delay(0, 1);
  // RegistersInit leaves the focus at code 0, so a disabled focus is parked again.
  if (!focusEnabled_) FocusWrite(parkDac_);
  if (oisBias_ && apsBias_) return result;
  // The mask keeps every control bit except those of a bias that is off. With only the
  // stabiliser's bias off it is 0xFF5F, which turns 0x05BF into 0x051F. The result returned is
  // then this call's, not that of the trim write.
  return BiasesClear(~((oisBias_ ? 0 : kOisBiasBits) | (apsBias_ ? 0 : kApsBiasBits)));
}

void CAutoFocusAD5842::RegistersInit() {
  const RegisterPort port = Port();
  if (revision_ == 2) port.Send({{kTestKeyRegister, kTestKey}, {0xB0, 0x2000}, {kTestKeyRegister, 0}});
  port.Send(kRingingRegister, ringingOn_ ? ringing_ : 0);
  port.Send({{kAfeGainRegister, cal_.afeGainReg},
             {kApsBiasRegister, cal_.apsCurrentBiasReg},
             {AfeOffsetRegister(revision_), cal_.afeOffsetReg}});
  port.Send({{kOisBiasRegister, 0x1B1B}, {0x0D, 0x0019}, {0x10, 0x1DDB}, {0x13, 0x1DE7}});
  KS_delay(0, 2);
  port.Send(
      {{REG_CONTROL, 0x05BF}, {0x16, 0x0111}, {REG_OIS_X, 0x1000}, {REG_OIS_Y, 0}, {REG_FOCUS, 0x1000}, {0x0B, 0}});
  // Matches the centred focus word just sent, since SetPWM sends focusCode_ again.
  focusCode_ = 0;
  if (revision_ < 2) return;
  port.Send({{kTestKeyRegister, kTestKey}, {0xE0, 0x00E5}});
  port.Modify(0xC5, 0xFFFF, 0x0080);
  // The modification has to go out before the next line closes the protected registers. Its mask
  // of 0xFFFF keeps the old bits and adds 0x0080.
  port.Trigger();
  port.Send(kTestKeyRegister, 0);
}

int CAutoFocusAD5842::Start() { return Port().Send(REG_START, 0x0703); }

void CAutoFocusAD5842::SetPWM(std::int8_t oisMode, std::int8_t focusMode) {
  // Only two bits are kept, so -1 becomes 3. The mode shares a word with the drive code, so the
  // current codes are sent again with it and the lens target stays the same.
  oisPwm_ = oisMode & 3;
  focusPwm_ = focusMode & 3;
  ApsSetRawActuatorValue(focusCode_);
  Port().Send(REG_OIS_X, DriveWord(oisCodes_.x, oisPwm_));
}

void CAutoFocusAD5842::SetOISBias(bool on) { BiasSet(oisBias_, kOisBiasBits, on); }
void CAutoFocusAD5842::SetAPSBias(bool on) { BiasSet(apsBias_, kApsBiasBits, on); }

void CAutoFocusAD5842::BiasSet(bool& state, std::uint16_t bits, bool on) {
  // An unchanged state costs no bus traffic. The flag outlives a reset, which is how Reset knows
  // what to clear again.
  if (state == on) return;
  Port().Modify(REG_CONTROL, ~bits, on ? bits : 0);
  state = on;
  Port().Trigger();
}

int CAutoFocusAD5842::ARCOnOff(bool on) {
  const bool changed = std::exchange(ringingOn_, on) != on;
  // While the device is not active the choice is only remembered, and RegistersInit applies it at
  // the next reset.
  return changed && state_ == DEVICE_ACTIVE ? Port().Send(kRingingRegister, on ? ringing_ : 0) : 0;
}

void CAutoFocusAD5842::SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                                        bool towardsInfinity) const {
  // Goes past the AD5841's version, which takes the actuator type from the id shifted by 4, while
  // this chip's type is found with a shift of 5.
  CAutoFocusOis::SoftwareSlewRateControlConfigGet(config, towardsInfinity);
}

int CAutoFocusAD5842::CodeWrite(int code) {
  // The limited code is stored, not the requested one, so a later SetPWM repeats what the chip was
  // really given.
  focusCode_ = LimitedCode(code);
  return Port().Send(REG_FOCUS, DriveWord(focusCode_, focusPwm_));
}

// Asking clears the flag, so a second call returns false until an update is pending again.
bool CAutoFocusAD5842::GravityIsStale() { return std::exchange(gravityUpdatePending_, false); }

// What the distance of the two peaks exceeds the optical travel by comes off the two ends in halves.
DacWindow CAutoFocusAD5842::LimitedWindow() const {
  if (!dacLimiting_ || cal_.afCalChartDistance == 0) return FullWindow();
  const double travel = 1000 * MacroExtension(cal_.aps_EFL != 0 ? cal_.aps_EFL : kEfl4_0mm, cal_.afCalChartDistance);
  // With peaks at 300 and 700 and an optical travel worth 380 steps, the excess is 20 and 10 steps
  // come off each end. An excess of 21 rounds up to 11. A negative excess widens the window
  // instead.
  const double excess = cal_.mcupPeak - Ratio(travel, cal_.vcmSensitivity / kCodesPerMilliampere) - cal_.infdPeak;
  const std::int64_t margin = Truncated(excess / 2 + 0.5);
  return {Saturate<std::uint16_t>(minDac_ + margin), Saturate<std::uint16_t>(maxDac_ - margin)};
}

void CAutoFocusAD5842::OisCalibrationDataSet(const sOisCalData* data) {
  // With a scale of 1, older calibrations keep their drive gains unchanged on this chip.
  OisCalibrationTake(*data, 1);
  RingingChoose(oisCal_.focusActuatorId >> 5, 0x0374, 0x0384, kSource);
  // Reset comes after the ringing choice, which it writes out. The neutral position and the
  // coupling are worked out last, from the calibration just taken and with the stabiliser in
  // standby.
  Reset();
  OisStandby();
  NeutralOisPositionDerive();
  if (!Has(NO_COUPLING_RECONSTRUCTION)) APSInteractionEMCoefficientReconstruct();
}

void CAutoFocusAD5842::OisGetRawSensorMeasurement(std::int16_t* x, std::int16_t* y, bool read, std::int16_t* apsWest,
                                                  std::int16_t* apsEast) {
  if (frames_.Due(read)) CoilMeasure();
  // Unlike on the 10-bit base, the status is the estimated actuator temperature, not one decoded
  // from the frame.
  oisStatus_ = Saturate<std::int16_t>(actuatorTemperature_);
  if (read) Port().FrameRead(frame_, kFrameBytes);
  *x = HallReadings().x;
  *y = HallReadings().y;
  ApsReadingsReport(apsWest, apsEast);
}

void CAutoFocusAD5842::CoilMeasure() {
  constexpr double kVoltsPerCount = 2.0 / 4095, kTestMilliamperes = 14.389051;
  // The resistance in ohms, with 16 fraction bits. One count is 0.488 mV, or 0.0339 ohm at the
  // test current, so 1000 counts are 33.94 ohm, stored as about 2.22 million. The temperature
  // below follows from it and the calibrated resistance, so this must come first.
  coilResistance_ = Truncated(65536 * (Port().Read(kCoilVoltageRegister) * kVoltsPerCount / kTestMilliamperes * 1000));
  coilTemperature_ = CoilTemperature(coilResistance_, cal_.coil_res, cal_.coil_init_temp);
}
