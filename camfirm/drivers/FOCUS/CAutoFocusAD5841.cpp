/*
 * Drives the AD5841's focus coil and stabiliser, and supplies the calibration steps that the
 * AD5842 driver reuses. A flag in the calibration data selects one of two position calculations:
 * OisCalibrationTake prepares the coefficients and OisGetPosition applies them. Reset writes the
 * ringing control and the hall trim to the chip, so a new calibration is taken and the ringing
 * value chosen before the reset.
 */
#include "camfirm/drivers/FOCUS/CAutoFocusAD5841.h"

#include "camfirm/drivers/FOCUS/lens/Dump.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace Focus;

namespace {

constexpr char kSource[] = "drivers/FOCUS/CAutoFocusAD5841";
constexpr std::uint8_t kChipId = 2;
constexpr std::uint16_t kRevision = 1;
constexpr std::uint8_t kHallTrimRegister = 0x07, kRingingRegister = 0x0C, kTemperatureRegister = 0x1C;
constexpr double kOldDriveScale = 2.0 / 3;

}  // namespace

CAutoFocusDevice* CAutoFocusAD5841::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                               const sCImageSensorInfo*, std::uint64_t) {
  const RegisterPort port(bus, kAddress);
  std::uint16_t id;
  if (port.Read(REG_REVISION) != kRevision || !port.Probe(REG_ID, &id) || (id & 0xFF) != kChipId) return nullptr;
  return new CAutoFocusAD5841(name, parent, bus, kAddress);
}

CAutoFocusAD5841::CAutoFocusAD5841(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address,
                                   std::int16_t unboostedCode)
    : CAutoFocusOis10Bit(name, parent, bus, address, unboostedCode, {1948, 7.2}) {}

CAutoFocusAD5841::CAutoFocusAD5841(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address)
    : CAutoFocusAD5841(name, parent, bus, address, 682) {
  oisCal_.hToMicrons[0] = oisCal_.hToMicrons[1] = 10496;
  // The preset gains are for the older full scale, so they are cut to two thirds, 1000 becoming
  // 666, before the drive matrix is built from them.
  for (std::int16_t& gain : micronsToBScaled_) gain = Truncated(gain * kOldDriveScale);
  DriveMatrixSet();
  InitResultLog(Reset(), kSource);
}

int CAutoFocusAD5841::Info() const {
  CAutoFocusOis::Info();
  const Dump dump(outputter_, Dump::AT_ONCE);
  dump.Line("CAutoFocusAD5841::Ois Calibration Data: \n");
  OisCalibrationPrint(dump);
  dump("2/3 boost scaling", !UsesNewCalculation());
  WindowsPrint(dump, oisCal_.vcmSensitivity * kMilliamperesPerDac);
  return 0;
}

void CAutoFocusAD5841::OisCalibrationPrint(const Dump& dump) const {
  OisPrint(dump, 65536);
  dump("new calculation", UsesNewCalculation());
}

int CAutoFocusAD5841::Reset() {
  Port().Send(REG_CONTROL, 0x0100);
  revision_ = Port().Read(REG_REVISION);
  if (revision_ == kRevision) {
    Port().Send({{REG_CONTROL, 0x0080}, {kRingingRegister, ringing_}});
    Port().Send({{0x08, 0x1919},
                 {0x09, 0x009F},
                 {0x0B, 0x0009},
                 {kHallTrimRegister, 0x8080},
                 {0x0D, 0x03E9},
                 {0x11, 0x1DE3},
                 {0x12, 0x1010},
                 {REG_CONTROL, 0x00BF},
                 {REG_START, 0xE003}});
    KS_delay(0, 2);
    Port().Send({{REG_OIS_X, 0x1000}, {REG_OIS_Y, 0}, {REG_FOCUS, 0}});
  } else {
    CLogger::Print(kDeprecatedHardware);
  }
  frames_ = {};
  const int result = Port().Send(kHallTrimRegister, HallTrim());
  KS_delay(0, 1);
  // The set-up has just put the focus code at 0, so a disabled focus must be sent back to its park
  // position.
  if (!focusEnabled_) FocusWrite(parkDac_);
  return result;
}

int CAutoFocusAD5841::FocusWrite(std::uint16_t dac) {
  if (revision_ <= kRevision) Port().Queue(REG_FOCUS, DriveWord(LimitedCode(FocusCode(dac)), 0));
  return Port().Trigger();
}

int CAutoFocusAD5841::FocusARCControlSet(std::uint32_t value) {
  // Kept to 16 bits and only stored, since Reset does the writing. A later OisCalibrationDataSet
  // replaces it through RingingChoose.
  ringing_ = static_cast<std::uint16_t>(value);
  return 0;
}

void CAutoFocusAD5841::SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                                        bool towardsInfinity) const {
  CAutoFocusOis::SoftwareSlewRateControlConfigGet(config, towardsInfinity);
  // The actuator type is in the bits above the low four: an id of 0x25 gives 2 and a step limit of
  // 170. Other types keep the limit the base has filled in.
  const unsigned actuator = oisCal_.focusActuatorId >> 4;
  if (actuator == 1) config->maxStep = 230;
  if (actuator == 2) config->maxStep = 170;
}

void CAutoFocusAD5841::OisCalibrationDataSet(const sOisCalData* data) {
  OisCalibrationTake(*data, kOldDriveScale);
  RingingChoose(oisCal_.focusActuatorId >> 4, 0x029F, 0x0274, kSource);
  Reset();
}

void CAutoFocusAD5841::OisCalibrationTake(const sOisCalData& data, double oldDriveScale) {
  oisCal_ = data;
  const double scale = UsesNewCalculation() ? 1 : oldDriveScale;
  for (int axis = 0; axis < 2; ++axis) micronsToBScaled_[axis] = Truncated(oisCal_.micronsToB[axis] * scale);
  if (!UsesNewCalculation()) OldCoefficientsDerive(scale);
  DriveMatrixSet();
  rawStops_ = CalibratedStops();
  limitedStops_ = VideoStops();
  limitedWindow_ = LimitedWindow();
}

// Each hall sensor lies next to the other axis's coil.
void CAutoFocusAD5841::OldCoefficientsDerive(double driveScale) {
  for (int axis = 0; axis < 2; ++axis) {
    // A gain of 10496 and a coupling of 61696 give 10496 / 241 = 43.55, the same figure as the
    // member's initial value.
    hallGain_[axis] = Ratio(oisCal_.hToMicrons[axis], oisCal_.emCoupling[axis] / 256.0);
    // The gain is that of the other axis, whose coil disturbs this sensor. With a drive gain of
    // 4361, an hToMicrons of 10496 and a scale of 2/3, this is 256 / 4361 / 41 * 2 / 3 =
    // 0.00095451 counts per code.
    countsPerCode_[axis] =
        Ratio(Ratio(256, oisCal_.micronsToB[1 - axis]), oisCal_.hToMicrons[axis] / 256.0) * driveScale;
  }
}

void CAutoFocusAD5841::RingingChoose(unsigned actuator, std::uint16_t first, std::uint16_t second,
                                     const char* kLogSource) {
  // An unknown actuator type gets 0, which the next reset writes as the ringing control. The error
  // is logged only if logging is on.
  ringing_ = actuator == 1 ? first : actuator == 2 ? second : 0;
  if (ringing_ == 0 && LogsErrors()) FFW_ERROR("%s: Invalid Actuator\n", Name());
}

void CAutoFocusAD5841::OisTemperatureGet(std::uint16_t* temperature) {
  TemperatureRead(kTemperatureRegister, temperature);
}

void CAutoFocusAD5841::OisGetPosition(int* x, int* y, bool read) {
  const sOisCalData& c = oisCal_;
  Codes hall;
  OisGetRawSensorMeasurement(&hall.x, &hall.y, read, nullptr, nullptr);
  if (UsesNewCalculation()) {
    // The coupling has 16 fraction bits and acts on the other axis's code: 6554 is about 0.1, so a
    // code of 200 takes 20 counts off the reading. The neutral position has only 8 fraction bits.
    const float u = hall.x - c.emCoupling[0] / 65536.0 * oisCodes_.y,
                v = hall.y - c.emCoupling[1] / 65536.0 * oisCodes_.x;
    return OisPositionReport(HallMatrix()(u - c.neutralHallPosition[0] / 256.0, v - c.neutralHallPosition[1] / 256.0),
                             x, y);
  }
  const auto along = [&](int axis, int reading, int code) {
    // A coupling of 61696 leaves 256 - 241 = 15, so code 1000 at 0.00095451 counts shifts the
    // reading by about 14.3 counts.
    const float coupled = countsPerCode_[axis] * code * Truncated(256 - c.emCoupling[axis] / 256.0);
    return (reading - coupled - c.neutralHallPosition[axis]) * hallGain_[axis];
  };
  const float u = along(0, hall.x, oisCodes_.y), v = along(1, hall.y, -oisCodes_.x);
  OisPositionReport(Matrix::OfAxes(c.radiansFromXtoH, 1, 1)(u, v), x, y);
}

void CAutoFocusAD5841::OisHardStopsGet(int* maxX, int* minX, int* maxY, int* minY, bool video, std::uint8_t unclamped) {
  // Outside video the calibrated stops are reported as they are. In video the narrower set
  // applies, further capped at ToZ(90) unless the caller asks for it unclamped.
  const HardStops stops = !video ? rawStops_ : unclamped ? limitedStops_ : limitedStops_.Capped(ToZ(90));
  stops.Report(maxX, minX, maxY, minY);
}
