#include "camfirm/drivers/STROBE/CStrobeGarvex.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/drivers/STROBE/EmitterLimits.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

using namespace strobe;

namespace {

constexpr char kLogSource[] = "drivers/STROBE/CStrobeGarvex";

constexpr std::uint8_t kAddress = 0x33;
constexpr std::uint8_t kFirstRevisionAddress = 0x30;

enum eRegister : std::uint8_t {
  REG_DEVICE_ID = 0x00,
  REG_SUPPLY_VOLTAGE = 0x2E,
  REG_BANK_INTENSITIES = 0x2F,
  REG_SAFETY_TYPE = 0x3D,
  REG_ARMING = 0x40,
  REG_FAULTS = 0x43,  // four
  REG_ADC = 0x50,
  REG_HEADROOM = 0x52,
  REG_INTENSITY = 0x54,
  REG_ENABLE = 0x55,
  REG_SAFETY_FSM = 0x57,
  REG_RESET = 0x60,
};

constexpr std::uint8_t kArmed = 0x80;
constexpr std::uint8_t kAdcStart = 0x80;
constexpr std::uint8_t kAdcBusy = 0x40;
constexpr std::uint8_t kResetNow = 0x80;
constexpr std::uint8_t kHardFaults = 0x3F;  // of the first fault register
constexpr std::uint8_t kFsmMask = 0x1F;
constexpr std::uint8_t kFsmFault = 9;
constexpr std::uint8_t kInactiveFsmStates[] = {0, 1, 2, 6, kFsmFault, 10};
constexpr std::uint8_t kProtectedTypes[] = {0x27, 0x3B, 0x3E, 0x3F};
constexpr std::uint8_t kBankIntensities[] = {0xAA, 0xB2, 0xA1, 0x00};
constexpr std::uint8_t kSamplerCodes[] = {0xA0, 0xE0, 0xA0, 0xC0};

// The over-voltage protection.
constexpr std::uint8_t kOvpAddress = 0x34;
constexpr std::uint8_t kOvpFaults = 0x10;
constexpr std::uint8_t kOvpState = 0x14;
constexpr std::uint8_t kOvpNormal = 3;

// The image sensor and the module's memory.
constexpr std::uint16_t kSensorAddress = 0x10;
constexpr std::uint16_t kSensorLaserSupply = 0x01EA;
constexpr std::uint8_t kLaserSupplyOn = 2;
constexpr std::uint16_t kSensorLaserControl = 0x0116;
constexpr std::uint16_t kMemoryAddress = 0x51;
constexpr std::uint16_t kMemoryModuleId = 0x0004;

constexpr std::uint32_t kSettlingMs = 10;
constexpr std::uint32_t kHeadroomMs = 26;
constexpr std::uint32_t kAdcLimitMs = 100;
constexpr std::uint32_t kAdcMaxCode = 1023;
constexpr float kAdcFullScaleVolts = 1.6f;
constexpr float kDividerVolts = 1.8f;
constexpr std::uint64_t kSupplyRecoveryCommand = 0xDAC;

// Runs of registers that start with the same value.
constexpr struct {
  std::uint8_t first;
  std::uint8_t last;
  std::uint8_t value;
} kInitialSettings[] = {{0x3E, 0x3E, 0xFF}, {REG_INTENSITY, REG_ENABLE, 0x00},
                        {0x25, 0x29, 0x7F}, {0x2A, 0x2D, 0x00},
                        {0x30, 0x30, 0x00}, {0x31, 0x37, 0xFF},
                        {0x38, 0x3B, 0x00}, {0x3C, 0x3C, 0x60},
                        {0x3D, 0x3D, 0x00}, {0x3F, 0x3F, 0x00}};

constexpr const char* kStateNames[] = {"UNARMED", "ARMED", "SOFT BRICKED", "HARD BRICKED"};

constexpr const char* kFaultNames[4][8] = {
    {"Brick!", "RDF_LO Hard", "RDF_HI Hard", "VF", "BIST_RDF", "BIST_VF"},
    {"RDF_LO (Tamper trace)", "RDF_HI (Tamper trace)", "OCP", "PLM", "TFP_HI (Over Temp)", "TFP_LO (Under Temp)",
     "BIST_RDF", "BIST_OCP"},
    {"VDDA UVLO (Under-voltage)", "VLDO UVLO (Under-voltage)",
     "VDDLASER UVLO (Under-voltage) - Expected on Garvex fault...", "VDDLASER OVLO (Over-voltage)", "Clock",
     "Soft Start", "Slow Discharge", "Current DAC Limit (IDAC_LIM) - Expected on Garvex fault..."},
    {"Input (VUNZO) - Expected on Garvex fault...", "NVM", "RDF Hard Window Low", "RDF Hard Window High", "VF",
     "VF BIST", "Brick"}};

constexpr const char* kOvpStateNames[] = {"State Reset", "State OVP CHECK 1", "State Auto BIST", nullptr,
                                          "State OVP Fault"};
constexpr const char* kOvpFaultNames[8] = {"FAULT_OVP_VDDA",  "FAULT_OVP_VDDIO", "FAULT_OVP_VDDLASER",
                                           "FAULT_OVP_BIST",  "FAULT_OVP_CLOCK", "FAULT_OVP_BIST_POR",
                                           "FAULT_OVP_BRICK", "FAULT_OVP_NVM"};

enum eDebugCommand : std::uint64_t { DEBUG_NTC_TABLE = 0, DEBUG_ADC = 2, DEBUG_BYPASS = 3, DEBUG_TRACE = 4 };

void FaultsDecode(const char* chip, std::size_t reg, std::uint8_t bits, const char* const (&names)[8]) {
  for (int bit = 0; bit < 8; ++bit)
    if ((bits >> bit & 1) && names[bit])
      CLogger::Log("%s Fault Decode 0x%x bit %d: %s\n", chip, static_cast<unsigned>(reg), bit, names[bit]);
}

void OvpReport(CSMBusController* bus) {
  const ChipPort ovp = {bus, kOvpAddress};
  std::uint8_t state = 0, faults = 0;
  if (ovp.Read(kOvpState, &state, 1) != BUS_OK) return;
  CLogger::Log("Garvex OVP FSM State: %hhu\n", state);
  if (state == kOvpNormal) return;
  if (state < std::size(kOvpStateNames)) CLogger::Log("GARVEXOVP Fault Decode 0x14: %s\n", kOvpStateNames[state]);
  if (ovp.Read(kOvpFaults, &faults, 1) != BUS_OK) return;
  CLogger::Log("Garvex OVP FSM State is bad! Fault: %hhu\n", faults);
  FaultsDecode("GARVEXOVP", kOvpFaults, faults, kOvpFaultNames);
}

int SensorWrite(CSMBusController* bus, std::uint16_t reg, std::uint8_t value) {
  return bus->Write(kSensorAddress, reg, value, kBusDefaultTimeout);
}

float AdcVolts(std::uint32_t code) { return static_cast<float>(code) / kAdcMaxCode * kAdcFullScaleVolts; }

float DieCelsius(float volts) { return (volts - 0.7849f) / 0.00504f; }

// The thermistor has 10 kΩ at 25 °C and a B value of 3350.5 K. It is the lower leg of a divider with 15 kΩ.
float NtcCelsius(float volts) {
  const float ohms = 15'000 * volts / (kDividerVolts - volts);
  return 1 / (std::log(ohms / 10'000) / 3350.5f + 1 / 298.15f) - 273.15f;
}

unsigned long long TimeCode() { return IspTimeCodeGet(); }

}  // namespace

int CStrobeGarvex::ResetI2C(CSMBusController* bus, std::uint8_t* address) {
  *address = kAddress;
  const ChipPort chip = {bus, kAddress};
  std::uint8_t bytes[2];
  chip.Probe(REG_DEVICE_ID, bytes, 1);  // It may have no supply yet.
  OvpReport(bus);

  const auto settled = [](int result) {
    if (result == BUS_OK) ISP_delay(0, kSettlingMs);
    return result == BUS_OK;
  };
  if (!settled(SensorWrite(bus, kSensorLaserSupply, kLaserSupplyOn)) ||
      !settled(bus->ReadRegisters(kSensorAddress, kSensorLaserSupply, bytes, 1)) ||
      !settled(chip.Write(REG_RESET, kResetNow)) || !settled(SensorWrite(bus, kSensorLaserControl, 0)))
    return 1;
  chip.Read(REG_DEVICE_ID, bytes, sizeof bytes);
  return 0;
}

CStrobeDriver* CStrobeGarvex::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                         std::uint64_t device) {
  std::uint8_t address = 0, id[2] = {};
  if (ResetI2C(bus, &address) != 0) {
    bus->ErrorCountAdd(-1);
    return nullptr;
  }
  if (!ChipPort{bus, address}.Probe(REG_DEVICE_ID, id, sizeof id)) return nullptr;
  CLogger::Log("GARVEX %s (Addr=0x%x) ID=0x%x%x\n", address == kFirstRevisionAddress ? "A0" : "B0", address, id[0],
               id[1]);
  if (id[0] != 0x0E || id[1] != 0x75) return nullptr;

  auto* driver = new CStrobeGarvex(name, parent, bus);
  if (!driver) return nullptr;
  driver->Reset();
  driver->AuxWordSet(device);
  return driver;
}

CStrobeGarvex::CStrobeGarvex(const char* name, CObject* parent, CSMBusController* bus)
    : CStrobeDriver(name, parent, 0, bus, kFirstRevisionAddress), address_(kAddress) {
  ledType_ = LED_TYPE_TOF_LASER;
  powerOn_ = true;
}

int CStrobeGarvex::Reset() {
  SetWDTInterval(0);
  const CResourceLock lock(lock_);
  if (const int result = ResetI2C(bus_, &address_)) return result;
  bus_->ReadRegisters(kMemoryAddress, kMemoryModuleId, &moduleConfig_, 1);
  laserState_ = LASER_RESET;
  TofSetLaserIntensity(0);
  CalibrationRead();

  for (const auto& run : kInitialSettings)
    for (std::uint8_t reg = run.first; reg <= run.last; ++reg) Chip().Write(reg, run.value);
  if (GetProjectorStatus(COMPONENT_LASER, false) < std::size(kStateNames))
    CLogger::Log("Garvex state: %s\n", kStateNames[safetyState_]);
  ValidateTamperTrace(nullptr);
  return 0;
}

void CStrobeGarvex::CalibrationRead() {
  supplyVolts_ = 4.75f + 0.05f * Chip().Value(REG_SUPPLY_VOLTAGE);

  std::uint8_t bytes[2] = {};
  Chip().Read(REG_BANK_INTENSITIES, bytes, sizeof bytes);
  const unsigned word = bytes[0] << 8 | bytes[1];
  std::uint8_t* banks = bankIntensities_;
  for (unsigned bank = 0; bank < std::size(bankIntensities_); ++bank)
    banks[bank] = kBankIntensities[word >> (13 - 3 * bank) & 3];
  CLogger::Log("Garvex OTP Bank intensity: B0=0x%x, B1=0x%x, B2=0x%x, B3=0x%x\n", banks[0], banks[1], banks[2],
               banks[3]);
}

// Power and emission

// Switching off never relies on what the driver believes of the chip.
int CStrobeGarvex::Standby(bool enter) {
  const bool changes = std::exchange(standby_, enter) != enter;
  if (enter || changes) standbyLost_ = Chip().Write(REG_ENABLE, !enter) != BUS_OK && enter;
  if (changes && enter) savedState_ = laserState_;
  if (changes) laserState_ = enter ? LASER_STANDBY : savedState_;
  return 0;
}

void CStrobeGarvex::PowerOn() {
  if (powerOn_) return;
  overheated_ = tampered_ = bypassTemperatureRead_ = false;
  powerOn_ = true;
  intensityScale_ = 1;
  Reset();
  Standby(false);
}

void CStrobeGarvex::PowerOff() {
  const CResourceLock lock(lock_);
  Standby(true);
  laserState_ = LASER_OFF;
  powerOn_ = false;
  if (SensorWrite(bus_, kSensorLaserSupply, 0) == BUS_OK) standbyLost_ = false;
}

int CStrobeGarvex::LEDTorchControl(std::uint32_t command) {
  const CResourceLock lock(lock_);
  if ((!powerOn_ || overheated_ || tampered_) && LogsErrors()) FFW_ERROR("%s: PROJECTOR IS OFF.\n", __func__);

  const bool denied = command != EMISSION_OFF && PermissionGet() != ON_ALLOWED;
  const bool expired = WDTExpired();
  if (denied || expired || command == EMISSION_OFF) {
    Standby(true);
    if (!denied && !expired)
      CLogger::Log("PROJECTOR Standby.\n");
    else if (denied && LogsErrors())
      FFW_ERROR("%s: PROJECTOR ON DENIED.\n", __func__);
    else if (LogsErrors())
      FFW_ERROR("%s: PROJECTOR WDT EXPIRED.\n", __func__);
  } else if (command == EMISSION_ARM || command == EMISSION_REARM) {
    Chip().Write(REG_ENABLE, 1);
    standby_ = false;
    laserState_ = LASER_ACTIVE;
  }
  return 0;
}

int CStrobeGarvex::RecoverESDFault(std::uint32_t) {
  bypassTemperatureRead_ = true;
  CLogger::Print("Garvex Fault recovery attempt.\n");
  PowerOff();
  if (CPowerSupply* supply = CPowerSupply::instance) {
    supply->SpecialFn(kSupplyRecoveryCommand, 0, 0, 0);
    supply->Init();
  }
  ISP_delay(0, kSettlingMs);
  Reset();
  PowerOn();
  Standby(true);
  Standby(false);
  bypassTemperatureRead_ = false;
  return 0;
}

int CStrobeGarvex::TofSetLaserIntensity(std::uint16_t level) {
  const std::uint16_t code = intensityScale_ == 1 ? level : Saturate<std::uint8_t>(intensityScale_ * level);
  const CResourceLock lock(lock_);
  if (code == intensity_ && !intensityLost_) return 0;
  intensity_ = static_cast<std::uint8_t>(code);
  CLogger::Log("GARVEX: Intensity = %x x %.2f -> %x\n", level, intensityScale_, code);
  intensityLost_ = Chip().Write(REG_INTENSITY, intensity_) != BUS_OK;
  return 0;
}

int CStrobeGarvex::TofGetLaserIntensity(std::uint16_t* intensity) {
  *intensity = intensity_;
  return 0;
}

int CStrobeGarvex::TofSetLaserIntensityScale(float scale) {
  intensityScale_ = scale;
  CLogger::Log("GARVEX IntensityScale = %f\n", scale);
  return intensity_ ? TofSetLaserIntensity(intensity_) : 0;
}

int CStrobeGarvex::TofSetBankLaserIntensity(std::uint8_t bank) {
  return bank < std::size(bankIntensities_) ? TofSetLaserIntensity(bankIntensities_[bank]) : 1;
}

// Measurements

float CStrobeGarvex::ADCMeasurement(eGarvexAdcCh channel) {
  const CResourceLock lock(lock_);
  if (Chip().Write(REG_ADC, static_cast<std::uint8_t>(channel << 2 | kAdcStart)) != BUS_OK) return 0;
  const std::uint64_t deadline = IspTimeCodeGet() + IspTimestampFrequency() / 1000 * kAdcLimitMs;
  std::uint8_t bytes[2] = {};
  while (Chip().Read(REG_ADC, bytes, sizeof bytes) == BUS_OK) {
    if (!(bytes[0] & kAdcBusy)) return AdcVolts((bytes[0] & 3) << 8 | bytes[1]);
    if (IspTimeCodeGet() > deadline) break;
  }
  return 0;
}

float CStrobeGarvex::HeadRoomSamplerMeasurement(std::uint8_t sampler) {
  constexpr float kSamplerGain = 0.75f;
  if (sampler >= std::size(kSamplerCodes)) return 0;
  {
    const CResourceLock lock(lock_);
    Chip().Write(REG_HEADROOM, kSamplerCodes[sampler]);
    Chip().Write(REG_HEADROOM, kSamplerCodes[sampler]);
  }
  ISP_delay(0, kHeadroomMs);
  const CResourceLock lock(lock_);
  std::uint8_t bytes[2] = {};
  if (Chip().Read(REG_HEADROOM, bytes, sizeof bytes) != BUS_OK) return 0;
  return AdcVolts(bytes[1] << 2 | (bytes[0] & 3)) / kSamplerGain;
}

float CStrobeGarvex::TraceResistance(float volts) const {
  const float pullUpOhms = IsEarlyModule() ? 60'400 : 25'000;
  return (kDividerVolts - volts) * pullUpOhms / volts;
}

int CStrobeGarvex::ValidateTamperTrace(float* resistance) {
  const float ohms = TraceResistance(ADCMeasurement(GARVEX_ADC_TRACE));
  CLogger::Log("Garvex trace resistance: %f\n", ohms);
  if (ohms == 0 || !std::isfinite(ohms)) {
    const CResourceLock lock(lock_);
    const std::uint8_t faults = Chip().Value(REG_FAULTS + 1);
    CLogger::Log("Garvex FAULT_RDF_LO=%d, FAULT_RDF_HI=%d\n", faults & 1, faults >> 1 & 1);
    tampered_ = true;
  }
  if (resistance) *resistance = ohms;
  return 0;
}

int CStrobeGarvex::ProjectorTemperatureReadGet(sProjectorTemperature* report) {
  *report = {};
  if (bypassTemperatureRead_) return 1;
  const float dieVolts = ADCMeasurement(GARVEX_ADC_DIE);
  const float die = report->die.active = DieCelsius(dieVolts);
  report->ntc.active = NtcCelsius(ADCMeasurement(GARVEX_ADC_NTC));

  // A measurement that failed gives 0 V, which looks like a cold die.
  if (overheated_ && dieVolts != 0 && HasCooledDown(die)) {
    LEDTorchControl(EMISSION_ARM);
    overheated_ = false;
    outputter_("GARVEX thermal (%llu) - DIE cool down  %f. Projector back ON.\n", TimeCode(), die);
  } else if ((!overheated_ || standbyLost_) && IsOverheated(die)) {
    LEDTorchControl(EMISSION_OFF);
    overheated_ = true;
    CLogger::Log("GARVEX thermal (%llu) - DIE overheated %f. Projector is OFF!\n", TimeCode(), die);
  }
  if (IsOverheated(die)) report->overTemperature = sProjectorTemperature::kDieFault;
  if (IsOverheated(die) || IsTooCold(die)) report->faults = sProjectorTemperature::kDieFault;
  return 1;
}

int CStrobeGarvex::TofGetProjectorCompliance(sCIspTofProjectorCompliance* c) {
  const bool bypass = std::exchange(bypassTemperatureRead_, true);
  c->intensity = intensity_;
  c->traceVoltage = ADCMeasurement(GARVEX_ADC_TRACE);
  c->traceResistance = TraceResistance(c->traceVoltage);
  if (c->headroomSampler != sCIspTofProjectorCompliance::kNoHeadroomSampler)
    c->headroomVoltage = HeadRoomSamplerMeasurement(c->headroomSampler);
  c->supplySense = ADCMeasurement(GARVEX_ADC_SUPPLY);
  c->supplyVoltage = c->supplySense * 5;
  c->currentSense = ADCMeasurement(GARVEX_ADC_CURRENT);
  c->current = c->currentSense * 100 / 2250;
  c->ntcVoltage = ADCMeasurement(GARVEX_ADC_NTC);
  c->ntcTemperature = NtcCelsius(c->ntcVoltage);
  c->dieVoltage = ADCMeasurement(GARVEX_ADC_DIE);
  c->dieTemperature = DieCelsius(c->dieVoltage);

  const CResourceLock lock(lock_);
  c->armingStatus = Chip().Value(REG_ARMING);
  Chip().Read(REG_FAULTS + 1, c->faults, sizeof c->faults);
  c->safetyState = Chip().Value(REG_SAFETY_FSM) & kFsmMask;
  c->safetyType = Chip().Value(REG_SAFETY_TYPE);
  c->laserSupplyVoltage = IsEarlyModule() ? supplyVolts_ : 0;
  bypassTemperatureRead_ = bypass;
  return 0;
}

int CStrobeGarvex::MiscOutputParamGet(eProjectorOutputParam parameter, float* value) {
  if (parameter != PROJECTOR_SUPPLY_MILLIVOLTS || !IsEarlyModule()) return 0;
  *value = supplyVolts_ * 1000;
  return 1;
}

// Faults

int CStrobeGarvex::GetSafetyState(eGarvexState& state) {
  constexpr std::uint8_t kTraceSelfTest = 0x40;  // of the second fault register
  const CResourceLock lock(lock_);
  const ChipPort chip = Chip();
  const std::uint8_t arming = chip.Value(REG_ARMING), type = chip.Value(REG_SAFETY_TYPE);
  CLogger::Log("Garvex arming status 0x40=0x%x type 0x3D=0x%x\n", arming, type);
  const auto found = [&state](eGarvexState value) {
    state = value;
    return 0;
  };
  if (!(arming & kArmed)) return found(GARVEX_UNARMED);
  if (!std::ranges::count(kProtectedTypes, type)) {
    CLogger::Log("GARVEX error: module has been locked without safety protections\n");
    return 1;
  }

  // The chip shows its faults only while it is enabled.
  auto& [f0, f1, f2, f3] = bootFaults_;
  chip.Write(REG_ENABLE, 1);
  chip.Read(REG_FAULTS + 1, &f1, 3);
  chip.Write(REG_ENABLE, 0);
  if (!f1 && !f2 && !f3) return found(GARVEX_ARMED);

  chip.Read(REG_FAULTS, &f0, 1);
  CLogger::Log("GARVEX fault status: 0x43=0x%x, 0x44=0x%x, 0x45=0x%x, 0x46=0x%x\n", f0, f1, f2, f3);
  if (!(f0 & kHardFaults) && ((f1 & ~kTraceSelfTest) || f2 || (f3 & 0x03))) {
    CLogger::Log("GARVEX soft brick state\n");
    return found(GARVEX_SOFT_BRICKED);
  }
  if ((f0 & kHardFaults) && ((f1 & kTraceSelfTest) || (f3 & 0x7E))) {
    CLogger::Log("GARVEX hard brick state\n");
    return found(GARVEX_HARD_BRICKED);
  }
  CLogger::Log("GARVEX unknown state\n");
  return 1;
}

std::uint32_t CStrobeGarvex::GetProjectorStatus(eProjectorComponent component, bool cached) {
  if (component != COMPONENT_LASER || (!cached && GetSafetyState(safetyState_) != 0)) return kFailed;
  return safetyState_;
}

std::uint32_t CStrobeGarvex::ValidateConfig(int) {
  const bool bricked = safetyState_ == GARVEX_SOFT_BRICKED || safetyState_ == GARVEX_HARD_BRICKED;
  const bool allowed = PermissionGet() == ON_ALLOWED;
  const CResourceLock lock(lock_);
  const std::uint8_t fsm = Chip().Value(REG_SAFETY_FSM) & kFsmMask;
  FaultBytes f = {};
  if (const int error = Chip().Read(REG_FAULTS, f.data(), f.size())) {
    CLogger::Log("GARVEX I2C error! (%x)\n", error);
    if (!bricked) return kFaultChip;
    f = bootFaults_;
    CLogger::Log("GARVEX: *Boot* FLT 0x43=0x%x 0x44=0x%x 0x45=0x%x 0x46=0x%x DAC 0x54=0x%x Stat=%d Safe=%d Allow=%d\n",
                 f[0], f[1], f[2], f[3], intensity_, laserState_, safetyState_, allowed);
  } else {
    CLogger::Log(
        "GARVEX (%x): FLT 0x43=0x%x 0x44=0x%x 0x45=0x%x 0x46=0x%x FSM 0x57=0x%x DAC 0x54=0x%x Stat=%d Safe=%d "
        "Allow=%d\n",
        0, f[0], f[1], f[2], f[3], fsm, intensity_, laserState_, safetyState_, allowed);
  }

  std::uint32_t result = 0;
  if (bricked) result |= kFaultBricked;
  if (std::ranges::count(kInactiveFsmStates, fsm)) {
    if (intensity_)
      result |= allowed ? kFaultNotActive : kFaultNotAllowed;
    else
      CLogger::Log("GARVEX Intensity=0, Skipping Projector Active and NotAllowed check!\n");
  }
  if (fsm == kFsmFault || (f[0] & kHardFaults) || f[1] || f[2] || f[3]) {
    for (std::size_t i = 0; i < f.size(); ++i) FaultsDecode("GARVEX", REG_FAULTS + i, f[i], kFaultNames[i]);
    result |= kFaultChip;
  }
  if (overheated_) result |= kFaultOverheated;
  if (tampered_) result |= kFaultTampered;
  return result;
}

int CStrobeGarvex::GetProjectorErrors(ProjectorError* errors) {
  *errors = {};
  const CResourceLock lock(lock_);
  FaultBytes faults = {};
  if (const int error = Chip().Read(REG_FAULTS, faults.data(), faults.size())) {
    CLogger::Log("GARVEX I2C error! Getting boot faults... (%x)\n", error);
    faults = bootFaults_;
  }
  faults[0] &= kHardFaults;
  std::ranges::copy(faults, errors->interrupts);
  return 0;
}

std::uint64_t CStrobeGarvex::SpecialFn(std::uint64_t command, std::uint64_t a, std::uint64_t, std::uint64_t) {
  switch (command) {
    case DEBUG_NTC_TABLE:
      for (std::uint32_t code = 0; code < kAdcMaxCode; code += 16)
        CLogger::Print("GARVEX NTC test - %04x,  %f.\n", code, NtcCelsius(AdcVolts(code)));
      break;
    case DEBUG_ADC:
      CLogger::Print("Garvex ADC Measurement: channel %llu, voltage: %f\n", static_cast<unsigned long long>(a),
                     ADCMeasurement(static_cast<eGarvexAdcCh>(a)));
      break;
    case DEBUG_BYPASS:
      bypassTemperatureRead_ = a != 0;
      CLogger::Print("Garvex bypassTemperatureRead=%u\n", bypassTemperatureRead_);
      break;
    case DEBUG_TRACE: {
      float ohms = 0;
      ValidateTamperTrace(&ohms);
      return std::uint64_t{safetyState_} << 32 | Saturate<std::uint32_t>(ohms);
    }
  }
  return 0;
}
