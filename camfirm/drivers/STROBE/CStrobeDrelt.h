#pragma once

#include <bitset>
#include <cstdint>
#include <span>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/drivers/STROBE/ChipPort.h"
#include "camfirm/drivers/STROBE/DreltModes.h"

class CGulVash;
class CPukko;

// The emitter chip of the structured-light face module: the dot projector, the flood illuminator and two small outputs.
//
// A mode only prepares the next pulse; an emission command (eEmissionCommand) writes it to the chip. Without
// permission, or once the watchdog has expired, every such command disarms the chip instead. Register writes do not
// wait for the bus. Settings are written only when they change. The chip fires only when its settings are latched, and
// before that the driver writes again whatever may have been lost: the settings, or that the chip is disarmed.
//
// What the driver is in, and what ends it:
//
// State               | Ends with
// --------------------|------------------------------------------------------------------------------------------------
// armed               | EMISSION_OFF, LockDown, a fault; the watchdog with the next latch, a denial with the next mode
// outputs off         | EMISSION_OUTPUTS_ON, Reset
// protection          | EnterProtectionMode(false), Reset
// thermal shutdown    | both sensors below 60 °C, Reset
// a lost write        | the next latch that the bus takes with all that goes before it
//
// The driver has no lock: it belongs to the capture filter's task.
class CStrobeDrelt final : public CStrobeDriver {
 public:
  static constexpr float kNoTemperature = -999;

  // Bits of ValidateConfig. The faults from kFaultPukko on are combined; a wrong register is reported alone.
  enum eFault : std::uint32_t {
    kFaultChannelSelect = 0x4,
    kFaultChannelSelectC = 0x8,
    kFaultAuxEnable = 0x10,
    kFaultCurrent = 0x20,  // of IOUT0; the other outputs have the next four bits
    kFaultNotActive = 0x400,
    kFaultPukko = 0x2000,
    kFaultCc = 0x4000,
    kFaultInterrupt = 0x8000,
    kFaultNoPulse = 0x1'0000,
    kFaultProtected = 0x2'0000,
    kFaultOverheated = 0x4'0000,
  };

  // Attach, modes and emission: CStrobeDrelt.cpp. A probe that refuses the chip leaves its rails off.
  static CStrobeDriver* IsAttached(CSMBusController* bus, const char* name, CObject* parent, std::uint64_t device);
  CStrobeDrelt(const char* name, CObject* parent, CSMBusController* bus, std::uint32_t version);
  ~CStrobeDrelt() override;

  std::uint32_t IDGet() const override { return version_ >> 16; }
  int Reset() override;              // also switches the watchdog off
  int Standby(bool enter) override;  // Both leave no current; only `false` disarms.
  void PowerOn() override;
  void PowerOff() override;
  void Resume() override { initialised_ = false; }
  void AllowOn() override;
  void LockDown() override;

  eFlashLEDType GetLEDType() const override { return ledType_; }
  void SetStrobe(std::uint32_t) override {}
  void DurationGet(std::uint32_t* maxMilliseconds, std::uint32_t* minMilliseconds) const override;
  bool TorchOnGet() const override { return powerOn_; }
  int LEDTorchControl(std::uint32_t command) override;

  int GetProjectorDefaultLUT(ProjectorMode* modes, int capacity) override;
  int ProjectorModeControl(eStrobeType type, std::uint32_t channelSelect, std::uint32_t level, std::uint32_t pulseWidth,
                           ProjectorMode* applied) override;
  int ProjectorModeControl(const ProjectorMode* mode) override;
  const ProjectorMode* GetCurrentMode() const override { return &mode_; }
  std::uint32_t GetPrimaryPulseWidth(const ProjectorMode* mode) const override;
  int GetProjectorSpec(ProjectorSpec* spec) override;
  std::uint32_t GetProjectorHWVersion() const override;
  bool IsPDECompatible(const ProjectorMode* mode, eStrobeType* type, std::uint16_t* pattern,
                       std::uint16_t* aux) const override;
  bool ProjectorIsFiring(std::uint32_t frameRate, bool* flood, std::uint32_t* pulses) override;

  // Supervision: CStrobeDreltSafety.cpp.
  bool ISRReady() const override { return gulVash_ != nullptr; }
  std::uint32_t InterruptCheck() override;  // the first interrupt as register << 8 | bits, or 0
  int GetProjectorErrors(ProjectorError* errors) override;
  std::uint32_t GetProjectorStatus(eProjectorComponent component, bool cached) override;
  int ProjectorTemperatureReadGet(sProjectorTemperature* temperatures) override;  // may cut the current
  std::uint32_t ProjectorState(bool dump, std::uint8_t* state) override;
  std::uint32_t StrobePulseCountGet(bool refresh) override;
  std::uint32_t ValidateConfig(int expectedPulses) override;
  void SetErrorRecovery(bool on) override { errorRecovery_ = on; }
  int EnterProtectionMode(bool on, std::uint32_t) override;
  bool IsInProtectionMode() const override { return protected_; }

  // The calibration memory and debugging: CStrobeDreltDebug.cpp.
  std::uint32_t NVMDataGet(eProjectorComponent component, std::uint32_t offset, std::uint8_t* buffer,
                           std::uint32_t capacity) override;
  int GetSerialNumberString(char* buffer, std::uint32_t capacity) override;
  void SetVastrelSN(const std::uint8_t* serial) override;
  void SetCalCurrents(const std::uint32_t* values) override;
  void SetZemraParams(const std::uint8_t* data, std::uint32_t length) override;
  void ReloadStrobeSN() override;
  int ChangeOTPPage(std::uint32_t page) override;
  int EnableTestMode(bool on) override;
  void SetDebugEntry(std::uint32_t entry) override;  // writes the copy of the calibration memory back
  std::uint64_t SpecialFn(std::uint64_t command, std::uint64_t a, std::uint64_t b, std::uint64_t c) override;

 private:
  static constexpr char kLogSource[] = "drivers/STROBE/CStrobeDrelt";
  static constexpr std::uint32_t kMasterClockHz = 12'000'000;
  static constexpr std::uint32_t kIdleMillivolts = 1100;
  static constexpr std::size_t kInterrupts = 5;
  static constexpr std::size_t kScriptEntries = 21;
  static constexpr std::size_t kOtpBytes = 80;
  static constexpr std::size_t kOtpRevision = 0x3F;
  static constexpr std::uint8_t kDieReadsAfterReset = 0xFE;

  struct ScriptEntry {
    static constexpr std::uint16_t kWait = 0x1000;  // as the register: the value is in ms

    std::uint16_t reg;
    std::uint16_t value;
  };

  // What the next pulse is to be.
  struct Context {
    std::uint32_t delayUs = 0;
    std::uint32_t secondDelayUs = 0;
    std::uint32_t microamps[drelt::kOutputs] = {};
    std::uint32_t enable = 0;
    std::uint32_t channelMask = 0;  // bit 2 IOUT0, bit 1 IOUT1, bit 0 IOUT2
    std::uint32_t pulseWidthUs = 0;
  };

  // What the last interrupt check has read.
  struct Faults {
    std::uint8_t latched[kInterrupts] = {};  // of the last check that found any
    std::uint8_t ccState = 0;
    std::uint8_t ccStatus = 0;
    std::uint8_t deviceState = 0;
    std::uint32_t gulVashStatus = 0;
    std::uint32_t gulVashCapacitance = 0;
    std::uint32_t pukkoStatus = 0;
    std::uint16_t throttle[2] = {};
  };

  struct Temperatures {
    sProjectorTemperature::Samples ntc = {kNoTemperature, kNoTemperature, kNoTemperature};
    sProjectorTemperature::Samples die = ntc;
    float activeHistory[3] = {kNoTemperature, kNoTemperature, kNoTemperature};  // the newest first
    float pukko = kNoTemperature;
    std::uint8_t dieReadCounter = kDieReadsAfterReset;
  };

  // The words of the module's specification, which a debug command may replace.
  enum eSpecWord {
    SPEC_MIN_EXPOSURE,
    SPEC_FLOOD_WINDOW,
    SPEC_FLOOD_INTERVAL,
    SPEC_FLOOD_PULSES,
    SPEC_DOT_WINDOW,
    SPEC_DOT_INTERVAL,
    SPEC_DOT_PULSES,
    kSpecWords
  };

  // Marks a sequence of register accesses that a dump should not interrupt.
  class Sequence {
   public:
    explicit Sequence(CStrobeDrelt& driver) : flag_(driver.sequenceRuns_) { flag_ = true; }
    ~Sequence() { flag_ = false; }

   private:
    bool& flag_;
  };

  strobe::ChipPort Chip() const;
  void OneByteUpdateQueue(std::uint8_t reg, std::uint8_t value);
  void LossesNote();
  void SettingsLatch();
  void ScriptRun(std::span<const ScriptEntry> script);
  ScriptEntry* ScriptFind(std::uint8_t reg);
  void ScriptSet(std::uint8_t reg, std::uint32_t value);
  void ScriptDelaySet(std::uint8_t reg, std::uint32_t microseconds);
  void IdleVoltageSet(std::uint32_t millivolts);
  void ChipInit();
  void CcSettingsWrite(const std::uint8_t (&settings)[3]);
  void InterruptMasksWrite();
  void SetContext();
  std::uint8_t GetCurrentCode(std::uint32_t microamps, std::uint8_t output) const;
  const ProjectorMode* ProtectionGate(const ProjectorMode* mode);
  void LimitsCheck(const ProjectorMode& mode, std::uint32_t widthUs) const;
  void StandbyModeApply();
  void Disarm();
  void EmissionStop(std::uint32_t command);
  void AppliedCurrentsClear();
  bool MayEmit() const { return PermissionGet() == ON_ALLOWED; }
  std::uint32_t FloodMilliamps() const { return (floodMicroamps_ + 990) / 1000; }

  void InterruptDetailsRead(std::size_t index, std::uint8_t bits);
  int GetADCValue(bool ntc, std::uint8_t* buffer, std::uint8_t count);
  void GetTemperature(bool ntc, sProjectorTemperature::Samples* samples);  // Without `samples` it prints them.
  float NtcCelsius(std::uint32_t sample) const;
  void TemperaturesRefresh(bool withPukko);
  void CurrentCut();
  void ThermalStateUpdate();
  void SampleUnlessArmed();
  void StateDump(std::uint8_t state);
  std::uint32_t FaultsCollect();
  void ContinuityCheck(bool readBack);

  void GetOTPVersion();
  void SerialNumberPrint(Outputter to) const;
  const char* FloodPartName() const { return kostel_ ? "KOSTEL" : "VASTREL"; }
  void RegDump(const char* title, std::span<const std::uint8_t> registers);  // An empty list stands for all.
  void RegisterBlockRead(std::uint8_t first, std::uint8_t (&block)[32]) const;
  void BytesPrint(const char* prefix, std::size_t address, std::span<const std::uint8_t> bytes) const;
  std::uint64_t DebugSetup(std::uint64_t a, std::uint64_t b, std::uint64_t c);
  std::uint64_t DebugFaults(std::uint64_t a, std::uint64_t b);
  void DebugDump(std::uint64_t a, std::uint64_t b, std::uint64_t c);
  void DebugMemory(std::uint64_t a);
  std::uint64_t DebugPukko(std::uint64_t a);
  std::uint64_t DebugGulVash(std::uint64_t a, std::uint64_t b);
  void ChipTestRun();
  std::uint64_t ConfigCheck();
  std::uint64_t ErrorsPrint();
  void PulseEstimateTest(std::uint64_t timing, std::uint64_t currents);
  void ShowConfig() const;

  const std::uint32_t version_;  // the device's identifier in bits 16-31, its revision in bits 8-15
  CGulVash* gulVash_ = nullptr;  // Either may be absent.
  CPukko* pukko_ = nullptr;
  bool initialised_ = false;
  bool verboseInterrupts_ = false;
  bool skipsCcSetup_ = true;
  bool errorRecovery_ = false;  // Every emission command arms the chip again.
  bool sequenceRuns_ = false;

  std::bitset<256> shadowValid_;
  std::uint8_t shadow_[256] = {};
  std::uint32_t lostWrites_ = 0;  // the bus's count when the shadow was last known to be right
  bool mustRepeat_ = false;       // since a write may have been lost
  ScriptEntry script_[kScriptEntries];
  std::uint8_t idleVoltageCode_ = 0;
  Context context_;
  ProjectorMode mode_;
  bool armed_ = false;

  // What validation expects of the chip.
  std::uint32_t requestedMicroamps_[drelt::kMainOutputs] = {};
  std::uint8_t channelSelect_ = 0;
  std::uint8_t auxEnable_ = 0;

  Faults faults_;
  std::uint8_t pulseCounter_ = 0xFF;
  std::uint8_t previousPulseCounter_ = 0xFF;
  Temperatures temperatures_;
  bool thermalShutdown_ = false;
  bool cutLost_ = false;  // The chip may still have the current that overheated it.
  bool overheatEvent_ = false;
  bool protected_ = false;
  std::uint32_t throttleCount_ = 0;

  std::uint8_t otp_[kOtpBytes] = {};
  std::uint32_t maxMilliamps_[drelt::kOutputs] = {};
  std::uint32_t spec_[kSpecWords] = {220, 141'000, 14'882, 7, 200'000, 16'000, 7};
  std::uint32_t floodMicroamps_ = 0;  // as calibrated; 0: not known
  std::uint32_t floodWidthUs_ = 9000;
  std::uint16_t floodBuild_ = 0xFF;
  bool kostel_ = false;  // The flood part has a fixed calibration.
};
