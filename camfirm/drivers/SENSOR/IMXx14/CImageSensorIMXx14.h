#pragma once

#include <optional>

#include "camfirm/drivers/SENSOR/BootUpload.h"
#include "camfirm/drivers/SENSOR/DefectList.h"
#include "camfirm/drivers/SENSOR/SensorFamily.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

// What the secure front sensors IMX414 and IMX514 share. They start from a boot ROM, and a provisioned one, which has a
// unique ID, runs only with a boot sequence from the host. The image leaves over a serial link, and a frame may have a
// second, shorter exposure below it (SIFR).
//
// Only the boot may run in another task than the capture filter's.
class CImageSensorIMXx14 : public CImageSensorFamily {
 public:
  static constexpr std::size_t kKeyBytes = 64;
  enum BootFlags : std::uint32_t { kBootPlain = 0, kBootFromTask = 1, kBootWithoutKey = 2 };

  using Window = SensorFamily::ReadOutWindow;
  struct ChargePumpRate {
    std::uint32_t divider, hz;
  };
  struct Chip {
    SensorFamily::Model model;
    std::span<const Window> windows;           // by mode
    std::span<const std::uint32_t> linkRates;  // in 200 kHz
    std::span<const ChargePumpRate> chargePumpRates;
    std::span<const std::uint8_t, kKeyBytes> publicKey;
    std::uint32_t pixelRate;  // Hz
    std::uint32_t frameLengthMask;
    std::uint8_t linkControl;  // what selecting a rate makes the link's control register
    std::uint8_t laneMask;     // the lanes' bits in the receiver's status
    std::uint8_t progressBytes;
    std::uint8_t nvmSetup, nvmPolls;
    std::uint8_t linkDownTicks, nvmPollTicks;  // waits before the memory is read
    std::uint16_t patternFirstColumn;
  };

  std::uint64_t SpecialFn(std::uint64_t command, std::uint64_t, std::uint64_t, std::uint64_t) override;
  void StatusRegistersDump();
  static bool NVMDataAccessible(std::uint16_t address, CSMBusController* bus, const char* logSource);

  // Boot. BootSequence and Boot return 1 if the sensor runs.
  virtual int BootSequence(std::uint32_t flags) = 0;
  int Boot() override { return BootSequence(kBootFromTask); }
  virtual std::uint64_t GetSensorState();
  // Only the first sound sequence is taken. It gets the key that has been set by then.
  int SecureBootSeqSet(const void* sequence, std::uint32_t size) override;
  int PublicKeySet(const std::uint8_t* key, std::uint32_t keySize, std::uint64_t, std::uint8_t*,
                   std::uint32_t) override;
  // Returns the number of bytes given: 0, 64 or 128.
  int PublicKeyGet(std::uint8_t* key, std::uint32_t keySize, std::uint8_t* aux, std::uint32_t auxSize) override;

  // The module.
  void GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const override;
  int NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) override;
  void PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const override;

  // Modes.
  void ConfigUpdate(std::uint64_t config) override;
  int ConfigSet(std::uint64_t config) override;  // goes on after a failed boot
  void ImageDataRegionGet(std::uint64_t config, sBTRect* region) const override;
  int OutputSizeSet(std::uint16_t width, std::uint16_t height) override;
  int StartPositionSet(std::uint16_t x, std::uint16_t y) override;
  int SetBinningMode(eImageSensorBinningType mode) override { return BinningTypeCheck(mode); }
  int InverseBinningGainFactorSet(std::uint16_t factor) override { return BinningGainSet(factor); }
  void ThumbnailGet(std::uint32_t config, std::uint32_t* decimationX, std::uint32_t* decimationY, std::uint64_t* width,
                    std::uint64_t* height) const override;
  std::uint64_t NonImageDataMaxSizeGet(std::uint32_t config) const override;
  std::uint16_t SIFRRatioGet() const override { return sifrOn_ ? hdrRatioApplied_ : kUnity; }
  void SifrSkipRatioSet(std::uint32_t ratio) override;
  std::uint32_t SifrSkipRatioGet() const override { return sifrSkipRatio_; }
  std::uint32_t SifrReadoutOffsetQuery(std::uint32_t lines) const override { return (lines + 1) & ~1u; }
  std::uint32_t OffsetForSifrRDHeightGet() const override { return 69; }

  // A mode without a partner is never switched: ContextSwitch refuses it with 1.
  const sCImageSensorConfig* ContextSensorConfigGet(std::uint32_t config,
                                                    eContextSwitchConfiguration context) const override;
  std::uint32_t IsContextSwitchRequired(eContextSwitchConfiguration current, eContextSwitchConfiguration requested,
                                        eContextSwitchConfiguration* used) override;
  int ContextSwitch(std::uint32_t config) override;
  void ContextSwitchStreamingSuspend() override { StreamingStop(); }
  void ContextSwitchStreamingResume() override { StreamingStart(); }

  using CImageSensor::StreamingStart;
  int StreamingStart() override;
  int StreamingStop() override;
  int Standby(bool on) override;  // 1 unless streaming
  std::uint32_t GetFrameCount() override;
  float SensorTemperatureReadGet() override;  // The last reading stays if the bus fails.

  // The link.
  eImageSensorInterface InterfaceType() const override { return SENSOR_INTERFACE_LPDP; }
  // An index above 4096 is itself the rate in 200 kHz, and 0xFFFF ends such an override.
  int MipiFreqConfigSet(std::uint64_t index) override;
  std::uint64_t MipiFreqGet(std::uint64_t index) const override;
  std::uint64_t LpdpFreqGet(std::uint64_t index) const override;
  std::uint64_t PixFreqGet(std::uint64_t) const override { return chip_.pixelRate; }
  std::uint64_t ChargePumpFreqGet(std::uint64_t index) const override;
  int LPDPAuxRead(std::uint32_t address, std::uint8_t length, std::uint8_t* out);  // 0 or kFailed
  int SensorHsOutputLevelSet(std::uint16_t millivolts) override;

  // Exposure, gain and frame length.
  std::uint16_t FrameRateSet(std::uint16_t rate) override;  // goes out with the next transfer
  int TotalVSizeSet(std::uint32_t totalV) override;
  int TotalVSizeSet(std::uint32_t totalV, std::uint32_t secondTotalV) override;
  int ExposureUpdate(std::uint32_t exposure) override;
  int ExposureUpdate(std::uint32_t exposure, std::uint32_t secondExposure) override;
  using CImageSensor::ExposureWithTotalVUpdate;
  int ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) override;
  int AnalogGainUpdate(std::uint16_t gain) override;
  int AnalogGainUpdate(std::uint16_t gain, std::uint16_t secondGain) override;
  int DigitalGainUpdate(std::uint16_t gain) override;
  int DigitalGainUpdate(std::uint16_t gain, std::uint16_t secondGain) override;
  std::uint32_t SensorShutterValueQuery(std::uint32_t exposure) const override;
  std::uint32_t FrameSizeQuery(std::uint32_t lines, bool roundUp) const override;
  std::uint32_t MinEITGet(std::uint32_t config) const override;

  int BlackLevelClampEnable(bool on) override;
  void ReadBlackLevel(int* image, int* second, bool wantTotal, bool wantColors, bool wantSecond) override;

 protected:
  enum TestPattern : std::uint32_t {
    kColorBars,
    kGrey,
    kRed,
    kGreen,
    kBlue,
    kPseudoRandom,
    kRamp,
    kLinkPRBS7,
    kLinkD10_2,
    kNoPattern,
  };
  static constexpr int kBlackLevels = 5;
  static constexpr std::uint8_t kUnset = 0xFF;

  // Where the fields lie in the module's memory. All are 0 if its layout is unknown.
  struct NvmMap {
    std::size_t module, moduleType, option, configuration, actuator, lens, filter, serial;
    std::size_t colorRatios, recalibrated, recalibratedRatios;
    std::size_t shading, shadingCheck;
  };
  struct Fuses {
    std::uint8_t type, reference[2];
  };

  CImageSensorIMXx14(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool simulate, const Chip& chip);

  std::span<const Window> Windows() const override { return chip_.windows; }
  const char* ModuleName() const { return moduleXqt_ ? "XQT" : "ZJX"; }
  const char* ProvisioningName() const { return provisioned_ ? "Provisioned" : "non-Provisioned"; }

  Fuses FusesRead(const char* chipName, const char* revisionName);
  virtual void BootListSend(RegisterList list) = 0;  // and waits for the sensor to take it
  void ProvisioningFind(const char* chipName);
  // These two run under the boot lock.
  bool MayBoot();
  bool BootListsRun(std::uint32_t flags, int clockSettleMs, int unprovisionedTicks);
  int BootResult(bool booted);

  virtual void NvmPrepare() = 0;
  virtual void NvmHeaderNote(const std::uint8_t (&)[4]) const {}
  void ModuleFieldsTake();
  void ProcessTake();
  std::uint16_t ConfigurationNumber() const { return Image().As<Nvm::BeU16>(nvmMap_.configuration); }
  void DefectDirectoryAdd(Nvm::Bytes directory);
  void SingleDefectsAdd(std::uint32_t count, Nvm::Bytes records);
  virtual void DefectAdd(SensorFamily::PixelPosition pixel) { defects_.Add(pixel); }
  void ShadingGet(std::size_t offset, std::uint8_t* table, float* xPositions, float* yPositions) const;

  virtual void MasterSyncFinish() {}
  virtual void StreamingStarted() {}

  void LinkTrain(std::initializer_list<RegisterList> lists);
  bool SetHSOutputReg(int millivolts);
  void DriveLevelTake(std::uint64_t channel);
  int LinkSettingsWrite();
  int LinkControlTrigger();

  void IntegrationQueue(std::uint16_t reg, std::uint32_t exposure, std::uint32_t frameLines);
  int TimingTrigger(eDeviceI2CUpdateType kind, std::uint32_t totalV, std::optional<std::uint32_t> secondTotalV = {});
  void BlackLevelAveragesRead(std::uint16_t totalRegister, std::uint16_t colorRegister, int* values, bool wantTotal,
                              bool wantColors);

  int PatternWrite(std::uint32_t pattern, bool enable);
  virtual int LinkPatternWrite(TestPattern pattern) = 0;

  const Chip& chip_;
  bool provisioned_ = false;
  bool moduleXqt_ = false;
  BootLists bootLists_;
  BootUpload upload_;
  CPooledLock bootLock_;

  NvmMap nvmMap_ = {};

  std::uint16_t driveLevel_ = 0;  // mV
  std::uint8_t lpdpControl_ = kUnset;
  bool sifrOn_ = false;

 private:
  bool IsBooted(std::uint64_t state) const;
  bool AuthenticationWait();
  void SensorKeyRead();
  void KeyBlockInsert();
  void DefectRecordAdd(std::uint32_t record, int directionBits, int distance, SensorFamily::PixelPosition block);
  void LinkRateQueue(std::uint32_t rate);
  void ReceiverLockWait();
  void BootListsPrint() const;
  void KeysPrint();
  void DumpLinesLog(std::uint16_t reg, std::span<const std::uint8_t> bytes) const;

  std::uint8_t hostKey_[kKeyBytes];
  std::uint8_t sensorKey_[2 * kKeyBytes] = {};
  bool sensorKeyValid_ = false;

  std::uint32_t lpdpOverride_ = 0;  // in 200 kHz; 0: none
  bool contextActive_ = false;
  std::optional<std::uint16_t> savedLinkRateIndex_;
  std::uint32_t sifrSkipRatio_ = 0xFFFF'FFFF;
  std::uint32_t sifrFrameLength_ = 0;
};
