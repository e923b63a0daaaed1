#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriverPeripheral.h"
#include "camfirm/bases/ProjectorRecords.h"

// The defaults keep their parameters' names, which document the interface.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// The base of the flash, projector and laser drivers. An operation that an emitter does not support gives the default
// shown here. A code pair holds the cool LED's current code in bits 8-15 and the warm LED's in bits 0-7.
class CStrobeDriver : public CDeviceDriverPeripheral {
 public:
  enum ePermission : std::int32_t { ON_LOCKED_DOWN = -1, ON_DENIED = 0, ON_ALLOWED = 1 };

  // `id` is the chip's bus address. No strobe has a register block.
  CStrobeDriver(const char* name, CObject* parent, std::uint64_t registerBase, CSMBusController* controller,
                std::uint16_t id);

  int Reset() override { return 0; }
  int Standby(bool on) override { return 0; }
  void PowerRailUpdate(const sPowerRailInfo* rails) override { powerRails_ = *rails; }
  void PowerOff() override = 0;
  virtual void Resume() {}
  virtual bool IsPowerOn() const { return powerOn_; }
  virtual void SetLEDType(eFlashLEDType type, std::uint16_t option) {}
  virtual eFlashLEDType GetLEDType() const { return LED_TYPE_NONE; }
  void ModuleConfigSet(std::uint8_t config) { moduleConfig_ = config; }
  std::uint8_t ModuleConfigGet() const { return moduleConfig_; }
  void AuxWordSet(std::uint64_t channel) { channel_ = channel; }  // the camera channel, set by the probe
  std::uint64_t AuxWordGet() const { return channel_; }

  // Flash and torch.
  virtual void SetStrobe(std::uint32_t codePair) = 0;
  virtual void SetPreFlash(std::uint32_t codePair) {}
  virtual void SetTorch(std::uint32_t codePair) {}
  virtual void DurationGet(std::uint32_t* maxMilliseconds, std::uint32_t* minMilliseconds) const = 0;
  virtual int LEDTorchControl(std::uint32_t level) { return 0; }
  virtual void LEDIndividualFlashlightControl(std::uint32_t levels) {}
  virtual int LEDIndicatorContrl(std::uint16_t level, std::uint8_t first, std::uint8_t second) { return level; }
  virtual void CorrectionFactorSet(std::uint16_t factor) {}  // of an indicator, from the module's colour calibration
  virtual bool TorchOnGet() const { return false; }
  virtual bool IsMaybeLit() const { return false; }  // It was switched off, but a chip may not have taken it.
  virtual void LEDTorchCurrentsGet(std::uint16_t* cool, std::uint16_t* warm) const { *cool = *warm = 0; }
  virtual void LEDConvertStrobeRegisterToCurrents(std::uint32_t codePair, std::uint32_t* total,
                                                  std::uint32_t* cool) const {
    *total = *cool = 0;
  }
  void StrobeCurrentSet(std::uint16_t first, std::uint16_t second);
  void StrobeCurrentGet(std::uint16_t* first, std::uint16_t* second) const;  // the override, if there is one

  // Planning the colour and strength of a flash.
  virtual void SetColorMode(std::uint32_t mode, std::uint32_t value) {}
  virtual void SetCCT(std::uint16_t cct, std::uint32_t blend) {}
  std::uint16_t PreFlashCCTEstimateGet() const { return cctEstimate_; }
  virtual std::uint32_t GetCStrMax() { return 0; }
  virtual std::uint32_t GetCPreMax() { return 0; }
  virtual std::uint32_t Fp2Cpre(std::uint32_t focusPosition, std::uint32_t factorA, std::uint32_t exposure,
                                std::uint32_t maxExposure, std::uint32_t gain, std::uint32_t factorB,
                                std::uint32_t pixelClock) {
    return 0;
  }
  virtual std::uint32_t gStrLookup(std::uint32_t preFlashPair, std::uint32_t mainFlashPair) { return 0; }
  virtual std::uint32_t AdjustMainFlash(std::uint16_t strength, std::uint32_t maxPair) { return 0; }
  virtual void GetWhitePointProjector(std::uint32_t codePair, float* intensity, float* warmShare, eFlashLEDType* type,
                                      sPerModuleLEDCalibData* calibration) const;
  virtual void LEDColorParamsConfig(std::uint32_t warmCct, std::uint32_t coolCct, std::uint32_t entries,
                                    const void* table) {}
  virtual void LEDLumaParamsConfig(std::uint32_t reference, std::uint32_t entries, const void* table) {}
  virtual void SetLEDPerModuleCalibData(const std::uint8_t* data, std::uint32_t size) {}
  void GetLEDPerModuleCalibData(sPerModuleLEDCalibData* data) const { *data = ledCalibration_; }

  // Limits of the currents: in mA, or with `percent` as a share of the maximum. Both are 8.8 fixed point.
  virtual int LEDPreFlashCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) { return 0; }
  virtual int LEDMainFlashCurrentLimitSet(std::uint16_t percent, std::uint16_t limit);
  virtual int LEDTorchCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) { return 0; }
  virtual int LEDFlashlightCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) { return 0; }
  std::uint32_t LEDMainFlashCurrentLimitGet() const { return mainFlash_.percent; }
  // Each word holds the currents of the two LEDs in its halves; 0 ends the override.
  virtual int LEDTotalStrobeOverrideSet(std::uint32_t preFlash, std::uint32_t mainFlash);

  // The flash chip's thermistor (NTC), input voltage monitor (IVFM) and transmit pin.
  virtual std::uint8_t StrobeNTCStatusGet() { return 0; }
  void NtcEnableSet(std::uint32_t enable) { ntcEnable_ = enable != 0; }
  void NtcOverrideSet(std::uint32_t value) { ntcOverride_ = value; }
  void IvfmOverrideSet(std::uint32_t value) { ivfmOverride_ = value; }
  void TxPinForceDisableSet(std::uint32_t value) { txPinForceDisable_ = value; }
  std::uint32_t IvfmTripCountGet() const { return ivfmTripCount_; }
  std::uint32_t StrobeErrorCountGet() const { return strobeErrorCount_; }

  // The permission to emit. After LockDown, which an interrupt handler may call, it is never given again.
  virtual void AllowOn();
  virtual void DenyOn();
  virtual void LockDown();
  ePermission PermissionGet() const;

  // A watchdog that the owner of the emitter has to reset. An interval of 0 switches it off.
  void SetWDTInterval(std::uint32_t milliseconds);
  void ResetWDTimer();
  bool WDTExpired() const;

  // The projector's emission.
  virtual int GetProjectorDefaultLUT(ProjectorMode* modes, int capacity) { return 0; }  // returns their number
  virtual int ProjectorModeControl(eStrobeType type, std::uint32_t channelSelect, std::uint32_t level,
                                   std::uint32_t pulseWidth, ProjectorMode* applied) {
    return 1;
  }
  virtual int ProjectorModeControl(const ProjectorMode* mode) { return 1; }
  virtual const ProjectorMode* GetCurrentMode() const { return nullptr; }
  virtual std::uint32_t GetPrimaryPulseWidth(const ProjectorMode* mode) const { return 0; }  // µs
  virtual int GetProjectorSpec(ProjectorSpec* spec) { return 1; }
  virtual std::uint32_t GetProjectorHWVersion() const { return 0; }
  // Whether depth can be computed under this mode. Outputs that are null are skipped.
  virtual bool IsPDECompatible(const ProjectorMode* mode, eStrobeType* type, std::uint16_t* pattern,
                               std::uint16_t* aux) const;
  virtual bool ProjectorIsFiring(std::uint32_t frameRate, bool* flood, std::uint32_t* pulses) { return false; }
  virtual std::uint32_t ProjectorState(bool dump, std::uint8_t* state) { return 0; }
  virtual std::uint32_t StrobePulseCountGet(bool refresh) { return 0; }

  // The projector's safety.
  virtual bool ISRReady() const { return false; }
  virtual std::uint32_t InterruptCheck() { return 0xFFFF'FFFF; }
  virtual int GetProjectorErrors(ProjectorError* errors) { return 1; }
  virtual std::uint32_t GetProjectorStatus(eProjectorComponent component, bool cached) { return 0xFFFF'FFFF; }
  virtual int ProjectorTemperatureReadGet(sProjectorTemperature* temperatures) { return 0; }
  virtual std::uint32_t ValidateConfig(int expectedPulses) { return 0; }  // a bit for each fault
  virtual int RecoverESDFault(std::uint32_t fault) { return 0; }
  virtual void SetErrorRecovery(bool on) {}
  virtual int EnterProtectionMode(bool on, std::uint32_t frameRate) { return 0; }
  virtual bool IsInProtectionMode() const { return false; }

  // The projector's calibration memory and debugging. NVMDataGet returns the number of bytes copied.
  virtual std::uint32_t NVMDataGet(eProjectorComponent component, std::uint32_t offset, std::uint8_t* buffer,
                                   std::uint32_t capacity) {
    return 0;
  }
  virtual void SetCalCurrents(const std::uint32_t* values) {}
  virtual void SetVastrelSN(const std::uint8_t* serial) {}
  virtual void SetZemraParams(const std::uint8_t* data, std::uint32_t length) {}
  virtual int GetSerialNumberString(char* buffer, std::uint32_t capacity) { return 1; }
  virtual void ReloadStrobeSN() {}
  virtual int ChangeOTPPage(std::uint32_t page) { return 0; }
  virtual int EnableTestMode(bool on) { return 0; }
  static constexpr std::uint32_t kDebugGuard = 0x1c5e600d;  // SpecialFn asks for it, against mistaken calls
  std::uint32_t DebugEntryGet() const { return debugEntry_; }
  virtual void SetDebugEntry(std::uint32_t entry) {}

  // The time-of-flight laser.
  virtual int TofSetLaserIntensity(std::uint16_t intensity) { return 1; }
  virtual int TofGetLaserIntensity(std::uint16_t* intensity) { return 1; }
  virtual int TofSetLaserIntensityScale(float scale) { return 1; }
  virtual int TofSetBankLaserIntensity(std::uint8_t bank) { return 1; }
  virtual int TofGetProjectorCompliance(sCIspTofProjectorCompliance* compliance) { return 1; }
  virtual int MiscOutputParamGet(eProjectorOutputParam parameter, float* value) { return 0; }

  static std::uint32_t strobe_hi_period_frames;  // how long one pulse may last

 protected:
  static constexpr std::uint32_t kOne = 0x1'0000;
  static constexpr std::uint16_t kMinMainFlashPercent = 17;  // 8.8

  // Both in 16.16 fixed point.
  struct CurrentLimit {
    void Set(bool asPercent, std::uint16_t value);  // The value is 8.8. A new maximum holds in full.

    std::uint32_t max;
    std::uint32_t percent = kOne;
  };

  std::uint64_t channel_ = 0;
  sPowerRailInfo powerRails_ = {{}};
  bool powerOn_ = false;
  eFlashLEDType ledType_ = LED_TYPE_NONE;
  std::uint8_t moduleConfig_ = 0;
  std::uint32_t debugEntry_ = 0;

  std::uint16_t strobeCurrents_[2] = {};
  std::uint16_t cctEstimate_ = 0;
  std::uint16_t cctBlend_ = 0;
  CurrentLimit preFlash_{100 * kOne};
  CurrentLimit mainFlash_{kOne};
  CurrentLimit torch_{50 * kOne};
  CurrentLimit flashlight_{50 * kOne};
  std::uint32_t preFlashOverride_ = 0;
  std::uint32_t mainFlashOverride_ = 0;
  sPerModuleLEDCalibData ledCalibration_;

  bool ntcEnable_ = false;
  std::uint32_t ntcOverride_ = 0;
  std::uint32_t ivfmOverride_ = 0;
  std::uint32_t txPinForceDisable_ = 0;
  std::uint32_t ivfmTripCount_ = 0;
  std::uint32_t strobeErrorCount_ = 0;

 private:
  void PermissionChange(ePermission from, ePermission to);

  volatile ePermission permission_ = ON_DENIED;
  std::uint64_t watchdogReset_ = 0;  // ISP time codes
  std::uint64_t watchdogInterval_ = 0;
};

#pragma GCC diagnostic pop
