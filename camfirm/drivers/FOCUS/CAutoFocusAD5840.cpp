/*
 * Drives focus chips that also carry an optical stabiliser. The shared base turns focus limits
 * into DAC windows and takes hall readings and temperature from one frame. The AD5840 class adds
 * probing, reset, focus writes and the conversion between hall readings, coil codes and lens
 * position. New calibration data rebuilds the drive matrix, the stops and the window before the
 * chip is reset. A focus write also sets driveSumLimit_, which OisPositionConstrained later uses
 * to shorten stabiliser targets.
 */
#include "camfirm/drivers/FOCUS/CAutoFocusAD5840.h"

#include <cmath>
#include <cstdlib>
#include <utility>

#include "camfirm/drivers/FOCUS/lens/Dump.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace Focus;

namespace {

constexpr std::size_t kShortFrame = 3, kLongFrame = 5;  // The long one ends with the temperature.

constexpr std::uint8_t kChipId = 1;
constexpr std::uint8_t kHallTrimRegister = 0x09, kRingingRegister = 0x0A, kFocusRegister = 0x0D, kSignRegister = 0x0F;
constexpr std::uint8_t kTemperatureRegister = 0x15;
constexpr std::uint16_t kSmallSteps = 0x0268, kLargeSteps = 0x0368;  // the ringing control's mode and period

}  // namespace

CAutoFocusOis10Bit::CAutoFocusOis10Bit(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address,
                                       std::int16_t unboostedCode, TemperatureScale temperatureScale)
    : CAutoFocusOis(name, parent, bus, address, {kMidScale, unboostedCode}), temperatureScale_(temperatureScale) {
  resetPosition_ = 143;
  OisPresetLoad();
  oisCal_.vcmSensitivity = 2.2f;
}

void CAutoFocusOis10Bit::FocusLimitsSet(std::uint16_t min, std::uint16_t max) {
  // The base must take the new limits first, since LimitedWindow works from minDac_ and maxDac_.
  CAutoFocusOis::FocusLimitsSet(min, max);
  gravityWindow_ = FullWindow();
  limitedWindow_ = LimitedWindow();
}

void CAutoFocusOis10Bit::FocusDACLimitingEnable(bool enable) {
  dacLimiting_ = enable;
  limitedWindow_ = LimitedWindow();
}

// Narrows the focus range by a margin given in µm. At 2.2 µm/mA and 0.25 mA per DAC, one DAC moves
// the lens 0.55 µm, so 64 µm is 116 DACs and a range of 267 to 792 becomes 383 to 676. With a
// valid start step, the low end lies 16 µm above that step instead, whatever minDac_ is.
DacWindow CAutoFocusOis10Bit::LimitedWindow() const {
  constexpr float kMargin = 64, kAboveStartStep = 16;  // µm
  if (!dacLimiting_) return FullWindow();
  const auto dacs = [this](float micrometres) {
    return Saturate<std::uint16_t>(Quotient(micrometres, oisCal_.vcmSensitivity * kMilliamperesPerDac));
  };
  const int low = oisCal_.vcmStartStepValid ? oisCal_.vcmStartStepDAC + dacs(kAboveStartStep) : minDac_ + dacs(kMargin);
  return {Saturate<std::uint16_t>(low), Saturate<std::uint16_t>(maxDac_ - dacs(kMargin))};
}

void CAutoFocusOis10Bit::OisTriggerPositionRead() { FrameReadTrigger(frames_.Due() ? kLongFrame : kShortFrame); }

void CAutoFocusOis10Bit::OisGetRawSensorMeasurement(std::int16_t* x, std::int16_t* y, bool read, std::int16_t*,
                                                    std::int16_t*) {
  // With read false, the values come from what frame_ already holds. The two unnamed pointers are
  // never written, so callers may pass null for them.
  if (read) Port().FrameRead(frame_, kLongFrame);
  if (frames_.Due(read)) FrameTemperatureTake();
  *x = HallReadings().x;
  *y = HallReadings().y;
}

void CAutoFocusOis10Bit::FrameTemperatureTake() {
  // The temperature sits just past the short frame. With the AD5840's scale, 2134 counts give
  // (2134 - 1953.76) / 7.1917 = 25.06, which is stored as 25.
  const double counts = FrameTemperature(kShortFrame) - temperatureScale_.zero;
  oisStatus_ = Saturate<std::int16_t>(counts / temperatureScale_.countsPerDegree);
}

// The value is that of the last long frame, not the register's.
void CAutoFocusOis10Bit::TemperatureRead(std::uint8_t reg, std::uint16_t* temperature) {
  Port().Read(reg);
  FrameTemperatureTake();
  *temperature = static_cast<std::uint16_t>(oisStatus_);
}

CAutoFocusDevice* CAutoFocusAD5840::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                               const sCImageSensorInfo*, std::uint64_t) {
  std::uint16_t id;
  if (!RegisterPort(bus, kAddress).Probe(REG_ID, &id) || (id & 0xFF) != kChipId) return nullptr;
  return new CAutoFocusAD5840(name, parent, bus, kAddress);
}

CAutoFocusAD5840::CAutoFocusAD5840(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address)
    : CAutoFocusOis10Bit(name, parent, bus, address, kMaxCode, {1953.76, 7.1917}) {
  minDac_ = 267;
  maxDac_ = 792;
  limitedWindow_ = gravityWindow_ = FullWindow();
  oisPwm_ = 0;
  oisCal_.calFlags = 0;
  oisCal_.hToMicrons[0] = oisCal_.hToMicrons[1] = 41;
  oisCal_.emCoupling[0] = oisCal_.emCoupling[1] = 241;
  std::swap(oisCal_.radiansFromXtoH[0], oisCal_.radiansFromXtoH[1]);
  InitResultLog(Reset(), "drivers/FOCUS/CAutoFocusAD5840");
}

int CAutoFocusAD5840::Info() const {
  CAutoFocusOis::Info();
  const Dump dump(outputter_, Dump::AT_ONCE);
  dump.Line("CAutoFocusAD5840::Ois Calibration Data: \n");
  OisPrint(dump, 256);
  WindowsPrint(dump, oisCal_.vcmSensitivity * kMilliamperesPerDac);
  return 0;
}

int CAutoFocusAD5840::Reset() {
  Port().Send(kFocusRegister, 0);
  KS_delay(0, 20);
  Port().Send(REG_CONTROL, 0x0100);
  revision_ = Port().Read(REG_REVISION);
  if (OisIsSupported()) {
    Port().Send({{REG_CONTROL, 0},
                 {0x04, 0x0020},
                 {0x05, 0},
                 {0x06, 0},
                 {0x07, 0x1919},
                 {0x08, 0x7809},
                 {REG_CONTROL, 0x00BF},
                 {REG_START, 0xE003},
                 {0x04, 0x003F},
                 {kHallTrimRegister, 0xC3CA},
                 {kRingingRegister, kSmallSteps},
                 {0x0B, 0},
                 {0x0C, 0},
                 {kFocusRegister, 0}});
  } else {
    CLogger::Print(kDeprecatedHardware);
  }
  frames_ = {};
  // The trim goes last because the set-up table has just written a default to the same register.
  // This write's result is the one returned.
  const int result = Port().Send(kHallTrimRegister, HallTrim());
  KS_delay(0, 1);
  return result;
}

int CAutoFocusAD5840::sendBiDirPosition(std::uint16_t dac) {
  constexpr double kBudgetMa = 262, kFocusMaPerCode = 0.07820137, kOisCodesPerMa = 10.24;
  constexpr int kLargeStep = 100;
  const int code = std::min(FocusCode(dac), kMaxCode);
  // The stabiliser gets what current the focus coil leaves. DAC 792 is code 560, which draws 43.8
  // mA; the remaining 218.2 mA is worth 2234 codes, unless 2 * kMaxCode is lower.
  driveSumLimit_ = std::min(2 * kMaxCode, Truncated((kBudgetMa - std::abs(code) * kFocusMaPerCode) * kOisCodesPerMa));
  // The step is measured from dac_, which must therefore still hold the previous target here. A
  // step of 99 counts as small and one of 100 as large.
  Port().Queue(kRingingRegister, std::abs(dac - dac_) < kLargeStep ? kSmallSteps : kLargeSteps);
  if (OisIsSupported()) return Port().Send(kFocusRegister, code & kCodeMask);
  // Chips without stabiliser support take the sign in a register of its own. The shift below binds
  // tighter than the &, so the focus register gets the code without the mask's top bit.
  Port().Queue(kSignRegister, code < 0 ? 0x00FF : 0);
  return Port().Send(kFocusRegister, code & kCodeMask >> 1);
}

void CAutoFocusAD5840::OisCalibrationDataSet(const sOisCalData* data) {
  oisCal_ = *data;
  std::ranges::copy(oisCal_.micronsToB, micronsToBScaled_);
  DriveMatrixSet();
  limitedStops_ = CalibratedStops().Capped(ToZ(100));
  limitedWindow_ = LimitedWindow();
  Reset();
}

void CAutoFocusAD5840::OisTemperatureGet(std::uint16_t* temperature) {
  TemperatureRead(kTemperatureRegister, temperature);
}

// A coil's own field makes its sensor see more or less than the lens has moved. That share of the commanded travel is
// taken off the reading, and the gain is divided by the coupling. Gains and couplings are in 8.8 fixed point here.
void CAutoFocusAD5840::OisGetPosition(int* x, int* y, bool read) {
  const sOisCalData& c = oisCal_;
  Codes hall;
  OisGetRawSensorMeasurement(&hall.x, &hall.y, read, nullptr, nullptr);
  const std::int64_t travelX = Quotient(oisCodes_.x * 256, c.micronsToB[0]);
  const std::int64_t travelY = Quotient(oisCodes_.y * 256, c.micronsToB[1]);
  const bool swapped = c.calFlags & kSwappedAxes;
  const auto along = [&c](int axis, int reading, std::int64_t travel) -> float {
    // A coupling of 256 is 1.0 and takes nothing off. With a coupling of 241 and a gain of 41, a
    // travel of 4100 gives 4100 * -15 / 41 = -1500 counts, so the reading is raised by 1500. The
    // gain below is then 41 * 256 / 241 = 43.55.
    const std::int64_t coupled = Quotient(travel * (c.emCoupling[axis] - std::int64_t{256}), c.hToMicrons[axis]);
    return Ratio(c.hToMicrons[axis] * 256.0, c.emCoupling[axis]) * (reading - coupled - c.neutralHallPosition[axis]);
  };
  const float u = along(0, hall.x, swapped ? -travelY : travelX), v = along(1, hall.y, swapped ? travelX : -travelY);
  OisPositionReport(Matrix::OfAxes(c.radiansFromXtoH, 1, 1)(u, v), x, y);
}

// Shortens a target that the coils cannot reach, and keeps its direction.
void CAutoFocusAD5840::OisPositionConstrained(int& x, int& y) {
  const Pair<double> codes = driveInverse_(x, y);
  const double a = std::fabs(codes.x), b = std::fabs(codes.y);
  // Above 1, this is the factor by which the worse of two limits is exceeded: each coil's own and
  // that on their sum. With a sum limit of 800, codes 600 and 400 give 1.25 and shrink to 480 and
  // 320, if the single-coil limit is no tighter.
  const double excess = std::max(std::max(a, b) / kMaxCode, (a + b) / driveSumLimit_);
  if (excess > 1) {
    const Pair<double> reached = drive_(codes.x / excess, codes.y / excess);
    x = Truncated(reached.x);
    y = Truncated(reached.y);
  }
  // The stops apply to unshortened targets too, and this clamp may change the direction.
  x = Clamp(x, limitedStops_.nx, limitedStops_.px);
  y = Clamp(y, limitedStops_.ny, limitedStops_.py);
}

void CAutoFocusAD5840::OisHardStopsGet(int* maxX, int* minX, int* maxY, int* minY, bool, std::uint8_t) {
  limitedStops_.Report(maxX, minX, maxY, minY);
}
