// The steps that the factory calibrations share, and the calibrations of the focus actuator.

#include <numbers>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/LensCtrlDrv/CalibrationBench.h"
#include "camfirm/drivers/LensCtrlDrv/CameraProjects.h"
#include "camfirm/drivers/LensCtrlDrv/PlantIdentification.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/StackFrame.h"
#include "camfirm/service/CMotionService.h"

using namespace Lens;

namespace {

// Measures a module's focus actuator at the factory and writes the results into records for the
// host. A Bench object holds what the calibrations share: it reads the temperature, puts the focus
// loop in manual mode, takes sensor readings into its fields and turns them into positions. One
// calibration sweeps the drive to find the bottom end stop, then fits the rest position and the
// sag over gravity. The other measures resonance and gain from a step and a sine. The fit builds
// on the record that the host has installed before, so successive runs refine it.
constexpr std::uint32_t kChipWithSwitchedPower = 9, kRearModules = 3;
constexpr std::int16_t kUnipolarRestDrive = 1024;

}  // namespace

// Returns true only if this call has switched the power on, which tells the caller whether it owes
// a CalibrationPowerOff. On other chips, or without a power supply object, nothing is switched and
// there is no delay.
bool Lens::CalibrationPowerOn() {
  constexpr Ticks kPowerUpMs = 20;
  if (ChipIDGet() != kChipWithSwitchedPower || !CPowerSupply::instance) return false;
  CPowerSupply::instance->TurnOnDevicePower(kRearModules);
  KS_delay(0, kPowerUpMs);
  return true;
}

// Uses the power supply without a null check, so call it only after CalibrationPowerOn has
// returned true.
void Lens::CalibrationPowerOff() { CPowerSupply::instance->TurnOffDevicePower(kRearModules); }

// With kByCaller the && stops before CalibrationPowerOn, so powered_ stays false and the
// destructor leaves the power alone. Without an image sensor, the temperature, the serial number
// and the base drive keep their defaults.
CLensCtrlDrv::Bench::Bench(CLensCtrlDrv& driver, ePower power)
    : driver_(driver),
      focus_(driver.focus_),
      oisDevice_(driver.oisDevice_),
      powered_(power == ePower::kSwitched && CalibrationPowerOn()) {
  constexpr Ticks kConversionMs = 10;
  if (CImageSensor* sensor = driver.imageSensor_) {
    sensor->TemperatureAtRestEnable(true);
    // The result of this first read is dropped; the value that counts is read after the conversion
    // time.
    sensor->SensorTemperatureReadGet();
    KS_delay(0, kConversionMs);
    temperature = sensor->SensorTemperatureReadGet();
    sensor->TemperatureAtRestEnable(false);
    sCImageSensorInfo info;
    sensor->InfoGet(&info);
    std::ranges::copy(info.module.moduleSerialNumString, serial_);
    if (HasUnipolarDrive(sensor->GetProjectID())) baseDrive = kUnipolarRestDrive;
  }
  driver.ApsRunModeStore(LC_APS_MODE_MANUAL);
}

CLensCtrlDrv::Bench::~Bench() {
  if (powered_) CalibrationPowerOff();
}

void CLensCtrlDrv::Bench::BiasSet(bool on) const {
  focus_.SetAPSBias(on);
  if (oisDevice_) focus_.SetOISBias(on);
}

// x and y are copies that also receive the device's output, so whatever it writes back is
// discarded.
void CLensCtrlDrv::Bench::OisMove(int x, int y) const {
  if (oisDevice_) oisDevice_->OisMoveToPosition(x, y, &x, &y);
}

// With a stabiliser, one measurement through its device also yields the two focus sensors;
// otherwise the focus device is read directly. Both paths leave their result in west and east,
// where FocusPosition expects it.
void CLensCtrlDrv::Bench::Read() {
  std::int16_t hall[2];
  int coilResistance;
  oisDevice_ ? oisDevice_->OisGetRawSensorMeasurement(&hall[0], &hall[1], true, &west, &east)
             : focus_.ApsGetRawSensorMeasurement(&west, &east, &coilResistance, true);
}

void CLensCtrlDrv::Bench::Cycle() {
  KS_delay(0, 1);
  Read();
  if (!oisDevice_) return;
  oisDevice_->OisGetPosition(&ois[0], &ois[1], false);
  oisDevice_->OisGetRawActuatorValue(&oisDrive[0], &oisDrive[1]);
}

void CLensCtrlDrv::Bench::PlainPositionRead() {
  if (oisDevice_) oisDevice_->OisGetLastPositionWoFudge(&ois[0], &ois[1]);
}

// Computes a position from the fields and the given drive without reading a sensor. Readings,
// temperature and drive must be set before the evaluation. Because the fields are kept, a caller
// can evaluate one reading again under another reference, as the end stop calibration does.
int CLensCtrlDrv::Bench::FocusPosition(std::int16_t drive) const {
  int z = 0;
  focus_.SetAPSRaw(west, east, temperature);
  focus_.ApsSetRawActuatorValueManual(drive);
  focus_.APSDeltaGetPosition(&z, ois[0], ois[1], 0, CAutoFocusDevice::kApsEvaluation);
  return z;
}

// Checks the motion samples since the last check, whose index the driver keeps across calls. At
// rest no axis should exceed about 1 g, so a single axis above 1.2 g counts as a move. A move
// overwrites the flags instead of adding to them. Without a motion service or a sample it reports
// no move.
bool CLensCtrlDrv::Bench::HasMoved(std::uint32_t& flags) {
  constexpr float kRestingMax = 1.2f;  // g
  std::uint64_t latest = 0;
  if (!CMotionService::instance || !CMotionService::instance->GetLatestIndex(latest)) return false;
  float largest = 0;
  // Runs backwards and includes both ends: with a stored index of 100 and a latest of 103 it
  // visits 103, 102, 101 and 100. The decrement inside the test keeps the unsigned index from
  // wrapping at 0.
  for (std::uint64_t index = latest + 1; index-- > driver_.calMotionIndex_;) {
    const sMotionDataMeta* sample = CMotionService::instance->GetRawMotionDataByIndex(index);
    if (!sample) continue;
    const auto [x, y, z] = sample->acceleration;
    largest = std::max({largest, std::fabs(x), std::fabs(y), std::fabs(z)});
  }
  driver_.calMotionIndex_ = latest;
  if (largest > kRestingMax) flags = LC_CAL_MOVED;
  return largest > kRestingMax;
}

std::uint32_t CLensCtrlDrv::Bench::CommonModeFlag() const {
  constexpr int kCommonModeMax = 10001;
  return std::abs(CommonMode()) > kCommonModeMax ? LC_CAL_COMMON_MODE : 0u;
}

std::uint32_t CLensCtrlDrv::Bench::TemperatureFlag() const {
  constexpr float kCelsiusMax = 65;
  return temperature < 0 || temperature > kCelsiusMax ? LC_CAL_TEMPERATURE : 0u;
}

void CLensCtrlDrv::ApsFieldCalibration(sLCApsFieldCalibration* record) {
  if (HasAps()) FieldEndstopCalibration(*record = {});
}

// The serial number is compared first, so a foreign record changes neither the sensor reference
// nor the stored means from which GravityFit continues.
void CLensCtrlDrv::ApsFieldCalibrationSet(const sLCApsFieldCalibration& record) {
  if (!imageSensor_ || !HasAps()) return;
  sCImageSensorInfo info;
  imageSensor_->InfoGet(&info);
  if (std::strncmp(info.module.moduleSerialNumString, record.moduleSerialNumString, sizeof(sLCModuleSerial)) != 0)
    return;
  ApsRawOffset(record.west, record.east, record.temperature, record.drive, record.oisX, record.oisY);
  storedFieldCalibration_ = record;
}

// The calibrations run in the lens controller's task, whose stack has room for their samples.
LARGE_STACK_FRAME_BEGIN

// Sweeps the drive down until the hall sensors show that the lens no longer follows, and makes the readings there the
// sensors' reference. Without an edge in the sweep the record stays empty and the reference as it was.
void CLensCtrlDrv::FieldEndstopCalibration(sLCApsFieldCalibration& record) {
  constexpr int kSamples = 199, kSweepStep = 5, kHallMax = 1500;
  constexpr Ticks kSettleMs = 50, kSampleMs = 5;
  constexpr std::int32_t kEndStopShiftMax = 100 * kMicrometre;
  constexpr std::uint16_t kLayoutVersion = 2;

  Bench bench(*this, Bench::ePower::kByCaller);
  const std::int16_t start = bench.baseDrive;
  if (start != 0)
    std::ranges::copy(std::initializer_list<int>{adjacentLensPosition.x, adjacentLensPosition.y}, bench.ois);
  bench.BiasSet(true);
  focus_.Reset();
  focus_.Start();
  focus_.ApsSetRawActuatorValue(start);
  KS_delay(0, kSettleMs);
  bench.Read();
  if (oisDevice_) oisDevice_->OisGetPosition(&bench.ois[0], &bench.ois[1], false);
  const std::int16_t restWest = bench.west, restEast = bench.east;

  // The three arrays take 199 * (2 + 2 + 4) = 1592 bytes of stack, hence the large frame around
  // these methods.
  std::int16_t west[kSamples], east[kSamples];
  float height[kSamples];
  // The last sample is driven at start - 990. From the unipolar start of 1024 that is 34, so the
  // sweep stays above zero there; from 0 it ends at -990.
  const auto driveAt = [start](int n) { return static_cast<std::int16_t>(start - kSweepStep * n); };
  for (int n = 0; n < kSamples; ++n) {
    focus_.ApsSetRawActuatorValue(driveAt(n));
    bench.Read();
    west[n] = bench.west;
    east[n] = bench.east;
    // Subtracting the correction for the drive leaves the part of the signal that follows the
    // lens, so that the edge marks where the lens stops and not the change in drive.
    height[n] = bench.Differential() / 2.0f - focus_.ApsBzCorrection(driveAt(n));
    KS_delay(0, kSampleMs);
    if (!apsSaturationTrace) continue;
    int z = 0;
    focus_.APSDeltaGetPosition(&z, bench.ois[0], bench.ois[1], 0, CAutoFocusDevice::kApsEvaluation);
    CLogger::Log("Field Cal APS_W:%6d   APS_E:%6d   DAC:%6d   APSD_BZ:%.2f   Ze:%.2f\n", west[n], east[n], driveAt(n),
                 height[n], Micrometres(z));
  }
  focus_.ApsSetRawActuatorValue(start);
  KS_delay(0, kSettleMs);
  if (oisDevice_) {
    std::int16_t hall[2];
    oisDevice_->OisTriggerPositionRead();
    oisDevice_->OisGetRawSensorMeasurement(&hall[0], &hall[1], false, nullptr, nullptr);
    oisDevice_->OisGetPosition(&bench.ois[0], &bench.ois[1], false);
    bench.PlainPositionRead();
  }

  const int edge = Convolution(height, start != 0 ? -0.68392771f : -0.73277968f);
  KS_delay(0, kSamples);
  // An index of kSamples or more means that no edge was found. This must return before the
  // reference is touched below.
  if (edge >= kSamples) return bench.BiasSet(false);
  record.version = kLayoutVersion;
  record.west = bench.west = west[edge];
  record.east = bench.east = east[edge];
  // An edge at sample 120 from a start of 1024 gives 1024 - 5 * 120 = 424.
  record.drive = driveAt(edge);
  record.temperature = Saturate<std::int16_t>(ToQ8(bench.temperature));
  record.oisX = bench.ois[0];
  record.oisY = bench.ois[1];
  record.commonMode = bench.CommonMode() / 2;
  bench.SerialCopy(record.moduleSerialNumString);

  // The same end stop reading is evaluated three times: under the reference in force, under the
  // one last installed through aps_.recal, and under the one just measured. The new reference
  // comes last because it has to stay in force.
  focus_.EndStopOffsetSetAside();
  record.endStopBefore = bench.FocusPosition(record.drive);
  record.bottomEndStop = focus_.GeometryGet().bottomEndStop;
  const ApsLoop::Recalibration& recal = aps_.recal;
  focus_.SetRecalibratedApsRawOffsetValue(recal.west, recal.east, recal.temperature, recal.dac, ToQ8(recal.x),
                                          ToQ8(recal.y), true);
  record.endStopRecalibrated = bench.FocusPosition(record.drive);
  focus_.EndStopOffsetSetAside();
  focus_.SetRecalibratedApsRawOffsetValue(record.west, record.east, bench.temperature, record.drive, record.oisX,
                                          record.oisY, false);
  record.endStopAfter = bench.FocusPosition(record.drive);

  record.flags = bench.TemperatureFlag() | bench.CommonModeFlag();
  if (std::max(std::abs(record.west), std::abs(record.east)) > kHallMax) record.flags |= LC_CAL_SECOND_DEVIATION;
  if (std::llabs(Difference(record.endStopBefore, record.bottomEndStop)) > kEndStopShiftMax)
    record.flags |= LC_CAL_FIRST_DEVIATION;

  // The readings taken at rest before the sweep are evaluated under the new reference, so the rest
  // position given to the fit is measured from the end stop just found.
  bench.west = restWest;
  bench.east = restEast;
  const int restPosition = bench.FocusPosition(start);
  bench.BiasSet(false);
  GravityFit(record, Micrometres(restPosition), std::fabs(apsCalData_.vcmSagUm));
}

// Fits the rest position z = p + q u / 2, with u = 1 - gravity, by least squares over this run and those that the host
// has installed. The first run starts from two samples of the nominal module.
void CLensCtrlDrv::GravityFit(sLCApsFieldCalibration& record, float restPosition, float nominalSag) {
  constexpr float kDeterminantMin = 1e-5f;
  _sVector3d gravity;
  if (CMotionService::instance) CMotionService::instance->GetGravityByTs(0, &gravity, false);
  const float neutral = Micrometres(focus_.ApsGetNeutralPositionValue(false));
  sLCApsFieldCalibration::Means& stored = storedFieldCalibration_.means;
  // The two nominal samples are u = 0 at the neutral position and u = 2 at neutral plus sag. Their
  // means are 1 for u, 2 for u * u, neutral + sag / 2 for z and neutral + sag for u * z.
  if (stored.count == 0) stored = {1, 1, 1, 2, nominalSag / 2 + neutral, nominalSag + neutral, 2};

  const float u = 1 - gravity.z, count = stored.count;
  // Extends a mean by one sample: a mean of 1 over 2 samples and a new 0 give 2 / 3. The result
  // goes into the record only, and counts in later runs once the host installs that record.
  const auto with = [count](float mean, float sample) { return (mean * count + sample) / (count + 1); };
  const auto& m =
      record.means = {with(stored.a00, 1),     with(stored.a01, u),           with(stored.a10, u),
                      with(stored.a11, u * u), with(stored.b0, restPosition), with(stored.b1, u * restPosition),
                      Sum(stored.count, 1)};
  // The determinant vanishes when all samples share one orientation; the lower bound avoids a
  // division by zero.
  float determinant = m.a00 * m.a11 - m.a01 * m.a10;
  if (std::fabs(determinant) < kDeterminantMin) determinant = kDeterminantMin;
  record.gravityZ = Saturate<std::int32_t>(gravity.z * 65536);
  record.restPosition = (m.a11 * m.b0 - m.a01 * m.b1) / determinant * kMicrometre;
  // The slope over u is half the sag, hence the factors of 2. The nominal samples alone, with
  // neutral 0 and sag 100, give 2 * 100 - 2 * 50 = 100 over a determinant of 1.
  record.sag = (2 * m.a00 * m.b1 - 2 * m.a10 * m.b0) / determinant * kMicrometre;
  record.restOffset = record.restPosition - neutral * kMicrometre;
  record.sagDeviation = record.sag - nominalSag * kMicrometre;
}

void CLensCtrlDrv::AfIdentCalibration(sLCAfIdentCalibration* record) {
  if (HasAps()) AFPlantCal(*record = {});
}

// Measures the resonance from the response to a step, and the gain from that to a slow sine.
void CLensCtrlDrv::AFPlantCal(sLCAfIdentCalibration& record) {
  constexpr int kAmplitude = 50, kBins = 61;
  constexpr float kGelFailed = 9999;
  Bench bench(*this);
  const auto cycle = [&](std::int16_t drive) {
    bench.Cycle();
    bench.PlainPositionRead();
    return bench.FocusPosition(drive);
  };
  // Runs the given number of cycles at a drive the caller has already set, and returns the mean of
  // the last kAveragedCycles positions. The argument only enters the position computation. A
  // series, if given, receives every position, including the transient.
  const auto hold = [&](std::int16_t drive, int cycles, float* series) {
    std::int64_t sum = 0;
    for (int i = 0; i < cycles; ++i) {
      const int z = cycle(drive);
      if (series) series[i] = z;
      if (i >= cycles - kAveragedCycles) sum += z;
    }
    return static_cast<float>(sum / kAveragedCycles);
  };

  float nominalGain = 0;
  bench.BiasSet(true);
  focus_.Reset();
  // Ringing control would damp the oscillation from which the resonance is measured, so it is off
  // before the step.
  RingingControlSet(false);
  focus_.Start();
  focus_.APSGainGet(&nominalGain);
  focus_.ApsSetRawActuatorValue(bench.baseDrive);
  bench.OisMove(0, 0);
  StepRecord step;
  // Element 0 holds the settled position before the step and the response follows from element 1,
  // so the record spans the jump itself. A move during any stage ends the run with nothing but its
  // flag in the record.
  step.position[0] = hold(bench.baseDrive, kHoldCycles, nullptr);
  if (bench.HasMoved(record.flags)) return;
  focus_.ApsSetRawActuatorValue(bench.baseDrive + kAmplitude);
  step.settled = hold(bench.baseDrive + kAmplitude, step.kSamples, step.position + 1);
  if (bench.HasMoved(record.flags)) return;

  const Resonance nominal = {apsCalData_.afResFrequency, apsCalData_.afResFrequencyQ};
  const bool hasGel = cal_.endStopKeepRingingControl;
  float gel[4] = {};
  if (hasGel && AFPlantGelCal(step, nominal, gel) != 0) std::ranges::fill(gel, kGelFailed);
  const Resonance rough = {RingingOf(step).value_or(Ringing{}).frequency, 1};
  // The scan starts from the nominal frequency on modules with gel, and otherwise from the ringing
  // seen in the step. If it finds nothing, the rough frequency stands, with a quality of 1.
  const Resonance found = ResonanceScan(step, hasGel ? nominal.frequency : rough.frequency, kBins).value_or(rough);

  Moments drives, positions;
  for (int i = 0; i < kSineCycles; ++i) {
    const auto drive = static_cast<std::int16_t>(std::sin(i * kSineStep) * kAmplitude + bench.baseDrive);
    focus_.ApsSetRawActuatorValue(drive);
    const int z = cycle(drive);
    if (i < kSineSettleCycles) continue;
    drives.Add(drive);
    positions.Add(Micrometres(z));
  }
  if (bench.HasMoved(record.flags)) return;
  if (oisDevice_) oisDevice_->OisSetRawActuatorValue(0, 0);
  focus_.ApsSetRawActuatorValue(bench.baseDrive);
  KS_delay(0, kRestMs);
  bench.BiasSet(false);

  const Resonance deviation = {nominal.frequency - found.frequency,
                               nominal.quality != 0 ? nominal.quality - found.quality : 0};
  record.gelIdentified = hasGel;
  record.frequency = found.frequency * 256;
  record.quality = found.quality * 256;
  // Comparing the spreads of position and drive makes the gain independent of their offsets and of
  // the phase lag between them. It is stored relative to nominal in 8.8 fixed point, so a module
  // with exactly the nominal gain yields 256.
  record.gain = Quotient(positions.Deviation() / drives.Deviation(), nominalGain) * 256;
  record.frequencyDeviation = deviation.frequency * 256;
  record.qualityDeviation = deviation.quality * 256;
  // Swaps the two halves: the record receives elements 2, 3, 0 and 1.
  std::rotate_copy(gel, gel + 2, gel + 4, record.gel);
  bench.SerialCopy(record.moduleSerialNumString);
  record.flags = DeviationFlags(deviation) | bench.TemperatureFlag() | bench.CommonModeFlag();
}

LARGE_STACK_FRAME_END
