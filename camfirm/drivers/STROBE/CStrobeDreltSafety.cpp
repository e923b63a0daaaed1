// The projector driver's supervision: interrupts, temperatures and the validation of what the chip holds.

#include <algorithm>
#include <cmath>
#include <utility>

#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/CAPACITY/CGulVash.h"
#include "camfirm/drivers/CAPACITY/CPukko.h"
#include "camfirm/drivers/STROBE/CStrobeDrelt.h"
#include "camfirm/drivers/STROBE/DreltRegisters.h"
#include "camfirm/drivers/STROBE/EmitterLimits.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace drelt;
using namespace strobe;

namespace {

constexpr int kDbgTemperatures = 250;
constexpr std::uint8_t kActiveStates = 0x30;  // the high half of the device's state

unsigned long long TimeCode() { return IspTimeCodeGet(); }

bool AnySet(std::span<const std::uint8_t> bytes) {
  return std::ranges::any_of(bytes, [](std::uint8_t byte) { return byte != 0; });
}

float DieCelsius(std::uint32_t sample) { return static_cast<float>((sample - 709.0) / -2.4213 + 27); }

}  // namespace

// Interrupts

std::uint32_t CStrobeDrelt::InterruptCheck() {
  const unsigned long long now = TimeCode();
  faults_.gulVashStatus = faults_.pukkoStatus = 0;
  std::uint8_t found[kInterrupts] = {};
  std::uint32_t first = 0;
  for (std::size_t i = 0; i < kInterrupts; ++i) {
    const auto reg = static_cast<std::uint8_t>(REG_INTERRUPT_STATUS + 2 * i);
    found[i] = Chip().Value(reg) & ~(i == 0 ? kIgnoredInterrupt : 0);
    if (!found[i]) continue;
    CLogger::Error("Drelt ", "ERR:", 1, " @ %x = %x, timeStamp %llu\n", reg, found[i], now);
    armed_ = false;  // The chip has disarmed itself.
    if (!first) first = reg << 8 | found[i];
    InterruptDetailsRead(i, found[i]);
  }
  if (first) std::ranges::copy(found, faults_.latched);

  faults_.ccState = Chip().Value(REG_CC_STATE);
  faults_.ccStatus = Chip().Value(REG_CC_STATUS);
  faults_.deviceState = Chip().Value(REG_DEVICE_STATE);
  if (first)
    CLogger::Error("Drelt ", "CC ", 1, "state %02x status %02x HSM %02x\n", faults_.ccState, faults_.ccStatus,
                   faults_.deviceState);
  else if (verboseInterrupts_)
    outputter_("No interrupt triggerred.\n");
  return first;
}

void CStrobeDrelt::InterruptDetailsRead(std::size_t index, std::uint8_t bits) {
  const auto raised = [=](ProjectorError::Interrupt interrupt) {
    return interrupt.index == index && (bits & interrupt.bits);
  };
  const auto throttleRead = [this](std::uint8_t reg, std::uint16_t& word, std::uint32_t timeout) {
    Chip().Read(reg, reinterpret_cast<std::uint8_t*>(&word), sizeof word, timeout);
  };

  if (raised(ProjectorError::kGulVash) && gulVash_) {
    faults_.gulVashStatus = gulVash_->Status();
    faults_.gulVashCapacitance = gulVash_->Capacitance(GVZ_CAP_MEASURE);
    CLogger::Error("GVZ ", "Cap:", 1, " %d\n", faults_.gulVashCapacitance);
  }
  if (raised(ProjectorError::kPukko) && pukko_) faults_.pukkoStatus = static_cast<std::uint32_t>(pukko_->Status());
  if (raised(ProjectorError::kThrottleB)) throttleRead(REG_THROTTLE_B, faults_.throttle[1], kShortTimeout);
  if (raised(ProjectorError::kThrottleA)) throttleRead(REG_THROTTLE_A, faults_.throttle[0], kBusDefaultTimeout);
}

int CStrobeDrelt::GetProjectorErrors(ProjectorError* errors) {
  *errors = {.ccState = faults_.ccState,
             .ccStatus = faults_.ccStatus,
             .deviceState = faults_.deviceState,
             .gulVashStatus = static_cast<std::uint16_t>(faults_.gulVashStatus),
             .gulVashCapacitance = faults_.gulVashCapacitance,
             .pukkoStatus = static_cast<std::uint8_t>(faults_.pukkoStatus),
             .throttle = {faults_.throttle[0], faults_.throttle[1]}};
  std::ranges::copy(faults_.latched, errors->interrupts);
  return 0;
}

std::uint32_t CStrobeDrelt::GetProjectorStatus(eProjectorComponent component, bool) {
  if (component == COMPONENT_PROJECTOR) return 0;
  return gulVash_ ? faults_.gulVashStatus = gulVash_->Status() : kFailed;
}

int CStrobeDrelt::EnterProtectionMode(bool on, std::uint32_t) {
  protected_ = on;
  throttleCount_ = 0;
  return on;
}

// Temperatures

int CStrobeDrelt::GetADCValue(bool ntc, std::uint8_t* buffer, std::uint8_t count) {
  const Sequence sequence(*this);
  const std::uint8_t reg = ntc ? REG_NTC_SAMPLES : REG_DIE_SAMPLES;
  const int result = Chip().Read(reg, buffer, count, kShortTimeout);
  if (result == BUS_OK) return result;
  if (LogsErrors()) FFW_ERROR("Read temperature failed 0x%02x\n", reg);
  std::fill_n(buffer, count, 0);
  return result;
}

// Without the module's calibration the thermistor is taken to have 10 kΩ at 25 °C and a B value of 3400 K. It is the
// lower leg of a divider with 8.5 kΩ.
float CStrobeDrelt::NtcCelsius(std::uint32_t sample) const {
  if (gulVash_) {
    const float calibrated = gulVash_->TemperatureCal(static_cast<int>(sample * 3825 >> 8));
    if (calibrated >= kAbsoluteZero) return calibrated;
  }
  const double ratio = sample * 14.94140625 / (1.8 * (1 - sample / 1024.0) * 10000);
  return static_cast<float>(1 / (std::log(ratio) / 3400 + 1 / 298.0) - 273);
}

void CStrobeDrelt::GetTemperature(bool ntc, sProjectorTemperature::Samples* samples) {
  using Samples = sProjectorTemperature::Samples;
  static constexpr struct {
    float Samples::*value;
    const char* name;
    const char* label;
    unsigned ntcField;  // Three samples of ten bits are packed into four bytes.
    unsigned dieField;
  } kPoints[] = {{&Samples::standby, "standby", "STB", 0, 1},
                 {&Samples::idle, "idle", "IDL", 1, 2},
                 {&Samples::active, "active", "ACT", 2, 0}};

  std::uint8_t bytes[4];
  GetADCValue(ntc, bytes, sizeof bytes);
  if (!samples) outputter_("DRELT - %s: %02x %02x %02x %02x\n", __func__, bytes[0], bytes[1], bytes[2], bytes[3]);
  const std::uint32_t packed = bytes[0] | bytes[1] << 8 | bytes[2] << 16 | std::uint32_t{bytes[3]} << 24;

  const char* sensor = ntc ? "NTC" : "DIE";
  for (const auto& point : kPoints) {
    const std::uint32_t sample = packed >> 10 * (ntc ? point.ntcField : point.dieField) & 0x3FF;
    const float celsius = !sample ? kNoTemperature : ntc ? NtcCelsius(sample) : DieCelsius(sample);
    if (samples) {
      samples->*point.value = celsius;
      if (DbgLevel() >= kDbgTemperatures) CLogger::Print("DRELT - %s%s: %f\n", point.name, sensor, celsius);
    } else if (sample) {
      outputter_("DRELT - %s Temp(%s): %f C.\n", sensor, point.label, celsius);
    } else {
      outputter_("DRELT - %s Temp(%s): N/A.\n", sensor, point.label);
    }
  }
}

// The die is read on the first three refreshes after a reset, and then on every fourth. The thermistor's value during
// the pulse is the mean of the last three.
void CStrobeDrelt::TemperaturesRefresh(bool withPukko) {
  Temperatures& t = temperatures_;
  if (t.dieReadCounter == 0 || t.dieReadCounter >= 0xF8) GetTemperature(false, &t.die);
  t.dieReadCounter = t.dieReadCounter == 3 ? 0 : t.dieReadCounter + 1;
  GetTemperature(true, &t.ntc);
  if (withPukko && pukko_) t.pukko = static_cast<float>(pukko_->GetTemperature(true));

  std::shift_right(std::begin(t.activeHistory), std::end(t.activeHistory), 1);
  t.activeHistory[0] = t.ntc.active;
  float count = 1;
  for (const float earlier : std::span(t.activeHistory).subspan(1)) {
    if (earlier < kAbsoluteZero) continue;
    t.ntc.active += earlier;
    ++count;
  }
  t.ntc.active /= count;
}

void CStrobeDrelt::SampleUnlessArmed() {
  if (!armed_) OneByteUpdateQueue(REG_SAMPLE, kSampleNow);
}

// The writes of an emission command are not waited for, and may be lost. The last one here is.
void CStrobeDrelt::CurrentCut() {
  StandbyModeApply();
  LEDTorchControl(EMISSION_LOAD);
  cutLost_ = Chip().Write(REG_CHANNEL_SELECT, 0) != BUS_OK;
  channelSelect_ = 0;
  shadowValid_[REG_CHANNEL_SELECT] = false;
}

// Only both sensors together end a shutdown, so without a reading of the second one it lasts until the next reset.
void CStrobeDrelt::ThermalStateUpdate() {
  const Temperatures& t = temperatures_;
  if (thermalShutdown_) {
    if (cutLost_) CurrentCut();
    if (!HasCooledDown(t.pukko) || !(HasCooledDown(t.ntc.idle) || HasCooledDown(t.ntc.active))) return;
    thermalShutdown_ = false;
    outputter_("DRELT thermal (%llu) - NTC cool down  %f, %f. Projector back ON.\n", TimeCode(), t.ntc.active, t.pukko);
    return;
  }
  if (!IsOverheated(t.ntc.active) && !IsOverheated(t.pukko)) return;

  CurrentCut();
  thermalShutdown_ = overheatEvent_ = true;
  if (IsOverheated(t.ntc.active))
    CLogger::Log("DRELT thermal (%llu) - NTC overheated %f. Projector is OFF!\n", TimeCode(), t.ntc.active);
  else
    CLogger::Log("DRELT thermal (%llu) - PKZ  overheated %f. Projector is OFF!\n", TimeCode(), t.pukko);
}

int CStrobeDrelt::ProjectorTemperatureReadGet(sProjectorTemperature* report) {
  if (!report) return 0;
  if (!report->useLastReading) TemperaturesRefresh(report->readPukko);
  SampleUnlessArmed();

  const Temperatures& t = temperatures_;
  report->ntc = t.ntc;
  report->die = t.die;
  report->pukko = t.pukko;
  if (DbgLevel() >= kDbgTemperatures)
    CLogger::Print("{%f, %f, %f}, {%f, %f, %f}, %f\n", t.ntc.standby, t.ntc.idle, t.ntc.active, t.die.standby,
                   t.die.idle, t.die.active, t.pukko);
  ThermalStateUpdate();

  std::uint8_t hot = 0;
  if (thermalShutdown_ && IsOverheated(t.ntc.active)) hot |= sProjectorTemperature::kNtcFault;
  if (thermalShutdown_ && IsOverheated(t.pukko)) hot |= sProjectorTemperature::kPukkoFault;
  report->overTemperature = hot;
  report->faults = hot | (IsTooCold(t.ntc.active) ? sProjectorTemperature::kNtcFault : 0);
  return 1;
}

// State and validation

void CStrobeDrelt::StateDump(std::uint8_t state) {
  const ChipPort chip = Chip();
  std::uint8_t masks[kInterrupts] = {};
  chip.Read(REG_INTERRUPT_MASK, masks, sizeof masks, kShortTimeout);
  const std::uint8_t pulses = chip.Value(REG_PULSE_COUNT, kShortTimeout);
  const std::uint8_t config = chip.Value(REG_CONFIG_1, kShortTimeout);
  const std::uint8_t arm = chip.Value(REG_ARM, kShortTimeout);
  const std::uint8_t* latched = faults_.latched;
  CLogger::Log(
      "PROJECTOR State: {st %02x rp %02x pd %02x sd %02x}, lat {%02x %02x %02x %02x %02x}, msk {%02x %02x %02x %02x "
      "%02x} %02x\n",
      faults_.deviceState, pulses, config, arm, latched[0], latched[1], latched[2], latched[3], latched[4], masks[0],
      masks[1], masks[2], masks[3], masks[4], state);
}

std::uint32_t CStrobeDrelt::ProjectorState(bool dump, std::uint8_t* state) {
  const std::uint8_t value = Chip().Value(REG_DEVICE_STATE, kShortTimeout);
  if (state) *state = value;
  if (dump) {
    StateDump(value);
    return PROJECTOR_STATE_UNKNOWN;
  }

  // Nobody is to wait for a chip that cannot come on.
  if (bus_ == CSystemConfigurator::instance->DummyInstanceGet() || !MayEmit()) return PROJECTOR_STATE_ON;
  const unsigned code = value >> 2;
  if (code == 0) return PROJECTOR_STATE_OFF;
  if (code < 0x0C || code == 0x10) return PROJECTOR_STATE_STARTING;
  if (code < 0x0E) return PROJECTOR_STATE_ACTIVE;
  return code == 0x0E ? PROJECTOR_STATE_ON : code == 0x0F ? PROJECTOR_STATE_FAULT : PROJECTOR_STATE_UNKNOWN;
}

std::uint32_t CStrobeDrelt::StrobePulseCountGet(bool refresh) {
  if (refresh) {
    previousPulseCounter_ = pulseCounter_;
    Chip().Read(REG_PULSE_COUNT, &pulseCounter_, 1, kShortTimeout);
  }
  return pulseCounter_ >> 2;
}

#define VALIDATION_PRINT(format, ...) outputter_("CStrobeDrelt ValidateConfigB0 - " format __VA_OPT__(, ) __VA_ARGS__)

std::uint32_t CStrobeDrelt::FaultsCollect() {
  std::uint32_t result = 0;
  if (gulVash_) faults_.gulVashStatus = gulVash_->Status();
  if (const int status = pukko_ ? pukko_->Status() : 0) {
    VALIDATION_PRINT("Failed PKZ Status! (0x%02x)\n", status);
    result |= kFaultPukko;
  }
  if (const std::uint8_t* l = faults_.latched; AnySet(faults_.latched)) {
    VALIDATION_PRINT("Failed Fault State! (0x%02x 0x%02x 0x%02x 0x%02x 0x%02x)\n", l[0], l[1], l[2], l[3], l[4]);
    result |= kFaultInterrupt;
  }
  if (faults_.ccState || faults_.ccStatus) {
    VALIDATION_PRINT("Failed CC State! (0x%02x 0x%02x)\n", faults_.ccState, faults_.ccStatus);
    result |= kFaultCc;
  }
  if (protected_) {
    VALIDATION_PRINT("Projector is in SW protected mode! (%d)\n", 1);
    result |= kFaultProtected;
  }
  if (overheatEvent_) {
    VALIDATION_PRINT("Projector had an overheat event!\n");
    result |= kFaultOverheated;
  }
  return result;
}

// A register that cannot be read counts as 0, so a silent chip fails as not active.
std::uint32_t CStrobeDrelt::ValidateConfig(int expectedPulses) {
  constexpr std::uint8_t kExpectedSelectC = 0x80;
  const auto read = [this](int reg) { return Chip().Value(static_cast<std::uint8_t>(reg), kShortTimeout); };
  std::uint8_t codes[kOutputs], expected[kOutputs];
  for (std::uint8_t i = 0; i < kOutputs; ++i) {
    const bool main = i < kMainOutputs;
    codes[i] = read(main ? REG_IOUT0 + i : REG_IOUT3 + i - IOUT3);
    expected[i] = GetCurrentCode(main ? requestedMicroamps_[i] : context_.microamps[i], i);
  }
  const std::uint8_t select = read(REG_CHANNEL_SELECT), selectC = read(REG_CHANNEL_SELECT_C);
  const std::uint8_t aux = read(REG_AUX_ENABLE), state = read(REG_DEVICE_STATE) & 0xF0;

  std::uint32_t result = FaultsCollect();
  if (expectedPulses < 1) {
    VALIDATION_PRINT("Skipping strobe count validation! (%d)\n", expectedPulses);
  } else if (pulseCounter_ >> 2 == previousPulseCounter_ >> 2) {
    VALIDATION_PRINT("Failed strobe count validation! (%d %d %d)\n", pulseCounter_ >> 2, previousPulseCounter_ >> 2,
                     expectedPulses);
    result |= kFaultNoPulse;
  }
  if (result) return result;

  const struct {
    const char* what;
    std::uint8_t expected;
    std::uint8_t actual;
    std::uint32_t fault;
  } checks[] = {{"Device state validation (Not Active)", kActiveStates, state, kFaultNotActive},
                {"Context A Channel Select A/B validation", channelSelect_, select, kFaultChannelSelect},
                {"Context A Channel Select C validation", kExpectedSelectC, selectC, kFaultChannelSelectC},
                {"Context A Channel Select A/B 34 validation", auxEnable_, aux, kFaultAuxEnable}};
  for (const auto& check : checks) {
    if (check.expected == check.actual) continue;
    VALIDATION_PRINT("Failed %s! (Expected:%x Actual:%x)\n", check.what, check.expected, check.actual);
    return check.fault;
  }
  for (int i = 0; i < (aux ? kOutputs : kMainOutputs); ++i) {
    if (codes[i] == expected[i]) continue;
    if (i < kMainOutputs)
      VALIDATION_PRINT("Failed Context A IOUT%d validation! (Expected:%x Actual:%x)\n", i, expected[i], codes[i]);
    else
      VALIDATION_PRINT("Failed Context A IOUT%d validation! (Expected:%x Actual:%x Sel34:%d)\n", i, expected[i],
                       codes[i], aux);
    return kFaultCurrent << i;
  }
  return 0;
}

// Arms the first output without current, so that the chip tests the path to the emitter.
void CStrobeDrelt::ContinuityCheck(bool readBack) {
  constexpr std::uint16_t kWait = ScriptEntry::kWait;
  const ScriptEntry start[] = {{REG_ARM, 0},
                               {REG_LATCH, kLatchNow},
                               {REG_IDLE_VOLTAGE_A, idleVoltageCode_},
                               {REG_IDLE_VOLTAGE_B, idleVoltageCode_},
                               {REG_CONTEXT_ENABLE, 1},
                               {REG_CHANNEL_SELECT, 1},
                               {REG_IOUT0, 0},
                               {kWait, 1},
                               {REG_ARM, kArmed},
                               {kWait, 50}};
  static constexpr ScriptEntry kEnd[] = {{REG_ARM, 0}, {REG_CHANNEL_SELECT, 0}, {kWait, 1}};

  ScriptRun(start);
  if (readBack) {
    const std::uint8_t interrupts = Chip().Value(REG_INTERRUPT_STATUS, kShortTimeout);
    outputter_("DRELT - %s: Int %02x, State %02x\n", __func__, interrupts,
               Chip().Value(REG_CONTINUITY_STATE, kShortTimeout));
  } else {
    outputter_("DRELT - %s\n", __func__);
  }
  ScriptRun(kEnd);
}
