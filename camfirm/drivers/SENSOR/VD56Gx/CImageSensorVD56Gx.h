#pragma once

#include <array>

#include "camfirm/drivers/SENSOR/BootUpload.h"
#include "camfirm/drivers/SENSOR/SensorFamily.h"
#include "camfirm/drivers/SENSOR/VD56Gx/Registers.h"

// What the secure infrared sensors VD56G0 and VD56G2 share. They stream only after a boot that loads their clocks, a
// certificate and a patch. A provisioned one also exchanges public keys with the host, and then streams its third mode
// securely, starting from the host's nonce.
//
// Only the boot may run in another task than the capture filter's.
class CImageSensorVD56Gx : public CImageSensorFamily {
 public:
  static constexpr std::size_t kKeyBytes = 56, kDerivationBytes = 32, kKeyCheckBytes = 8;

  enum BootFlags : std::uint32_t {
    kBootWhole = 0,
    kBootPartially = 1,    // The sensor stays in its boot ROM.
    kBootWithoutKeys = 2,  // neither derivation nor exchange
    kBootForReading = 4,   // also reads the sensor's key; a failure is not followed by a dump
  };

  struct Chip {
    struct Registers {
      std::uint16_t state, streamCommand, streamSetting;
      std::uint16_t temperatureRequest, temperature, frameCounter, nvmStatus, nvmWindow;
      std::uint16_t exposure, frameLength, analogGain, digitalGain;
    };
    struct ChargePumpRate {
      std::uint8_t divider;
      std::uint32_t hz;
    };

    SensorFamily::Model model;
    const char* name;
    Registers registers;
    std::uint16_t bootCommand;                    // a register
    std::array<std::uint8_t, 3> sectionCommands;  // end the certificate, the patch and what follows it
    std::uint16_t exposureMargin;                 // lines
    std::span<const ChargePumpRate> chargePumpRates;
    std::span<const std::uint8_t> patternCodes;
  };

  static constexpr std::array<sCImageSensorConfig, 3> ModesMake(std::uint32_t pixelClock, std::uint32_t lineLength,
                                                                std::uint32_t frameLength,
                                                                std::uint32_t fastFrameLength,
                                                                std::uint16_t minFrameRate);

  std::uint64_t SpecialFn(std::uint64_t code, std::uint64_t subCode, std::uint64_t argument, std::uint64_t) override;
  void StatusRegistersDump();

  // Boot and keys. BootSequence and Boot return 1 for success.
  virtual std::uint16_t Preboot();  // the boot image in the high byte, the system status in the low one
  virtual int BootSequence(std::uint32_t flags) = 0;
  int PublicKeySet(const std::uint8_t* key, std::uint32_t keySize, std::uint64_t nonce, std::uint8_t* input,
                   std::uint32_t inputSize) override;
  // Returns the key's size or 0, and boots the sensor if it has to. A check buffer of less than 8 bytes is ignored.
  int PublicKeyGet(std::uint8_t* key, std::uint32_t keySize, std::uint8_t* check, std::uint32_t checkSize) override;
  int EmbeddedDataSet(eImageSensorEmbeddedDataType type, const void* data, std::uint32_t size) override;
  std::uint32_t GetProjectVer() const override { return static_cast<std::int8_t>(chipStatus_ >> 8); }

  // The module.
  void InfoGet(sCImageSensorInfo* info) const override;
  void GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const override;
  int ModuleInfoGet() override;
  int NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) override;
  void PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const override;
  void PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions, float* yPositions) override;

  // Modes and clocks.
  void ConfigUpdate(std::uint64_t config) override { ModeTake(config); }
  int ConfigSet(std::uint64_t config) override;  // 1 if the sensor does not boot
  bool KeepsConfiguration() const override { return true; }
  void ImageDataRegionGet(std::uint64_t config, sBTRect* region) const override;
  int OutputSizeSet(std::uint16_t, std::uint16_t) override { return 0; }
  int StartPositionSet(std::uint16_t, std::uint16_t) override { return 0; }
  int MipiFreqConfigSet(std::uint64_t index) override;
  std::uint64_t MipiFreqGet(std::uint64_t index) const override;
  std::uint64_t PixFreqGet(std::uint64_t) const override { return ConfigGet(0)->pixelClock; }
  int ChargePumpFreqConfigSet(std::uint64_t index) override;
  std::uint64_t ChargePumpFreqGet(std::uint64_t index) const override;

  // A sensor that follows another's frames is only prepared by the first form, and does not count as streaming.
  using CImageSensor::StreamingStart;
  int StreamingStart() override;
  int StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain) override;
  int StreamingStop() override;
  std::uint32_t GetFrameCount() override { return RegisterRead(chip_.registers.frameCounter, 2); }
  std::uint32_t ValidateConfig() override;  // 1: the sensor has another frame length; 2: another exposure

  // Exposure, gain and frame length. An exposure waits for the start unless the sensor streams.
  int ExposureTimeUpdate(std::uint32_t microseconds) override;
  using CImageSensor::AnalogGainUpdate;
  using CImageSensor::DigitalGainUpdate;
  using CImageSensor::ExposureUpdate;
  using CImageSensor::ExposureWithTotalVUpdate;
  using CImageSensor::TotalVSizeSet;
  int ExposureUpdate(std::uint32_t exposure) override;
  int ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) override;
  int TotalVSizeSet(std::uint32_t totalV) override;
  std::uint16_t FrameRateSet(std::uint16_t rate) override;  // goes out with the next transfer
  int AnalogGainUpdate(std::uint16_t gain) override;
  int DigitalGainUpdate(std::uint16_t gain) override;
  std::uint32_t SensorAnalogGainQuery(std::uint16_t& gain) const override;  // leaves the gain as it is
  std::uint32_t SensorShutterValueQuery(std::uint32_t exposure) const override;
  std::uint32_t MinEITGet(std::uint32_t config) const override;
  std::uint32_t LatchPointLineCountGet(eImageSensorUpdateType kind) const override;

 protected:
  enum TraceFlags : std::uint16_t { kTraceStates = 1 << 14, kTracePolls = 1 << 15 };

  CImageSensorVD56Gx(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, const Chip& chip);

  virtual void UpdateTimeStamp(const char* /*label*/) {}  // marks the steps of configuration, for measurements
  virtual void PostStream() {}
  virtual std::uint32_t I2CSpeedGet() const { return 1'000'000; }
  virtual void SensorConfigUpdate(RegisterList list);  // and waits for the sensor to take it
  void SensorConfigUpdate(sSensorRegister entry) { SensorConfigUpdate(RegisterList(&entry, 1)); }
  // One burst that leaves no trace in the event log, which the host can read.
  void SecretWrite(std::uint16_t reg, std::span<const std::uint8_t> bytes);
  virtual void UpdateClockConfig();
  virtual void ApplyMiscSettings(std::uint32_t variant);  // only queued
  void MiscellaneousQueue();

  bool IsProvisioned() const { return chipStatus_ & VD56Gx::kProvisioned; }
  // Reads up to `retries` times, a millisecond apart. A failed read ends the wait.
  bool WaitForState(std::uint16_t reg, std::uint8_t expected, std::uint8_t mask, std::uint32_t retries,
                    std::uint8_t* last = nullptr);
  std::uint8_t StateRead();
  virtual void BootSeqLoad() {}  // the built-in lists
  bool BootListsChoose();        // false for a provisioned sensor without an upload
  int UploadTake(const void* sequence, std::uint32_t size);
  virtual void KDF_HMACBoot();

  virtual bool MayStream() const { return booted_; }
  int StreamCommandWrite();  // plain or secure, as the mode and the keys demand
  virtual int SecureStreamingStart();
  virtual void StartLog(bool secure) const = 0;
  bool TemperatureFetch(std::uint32_t timeoutTicks, std::uint16_t* reading);

  virtual void NvmLoaded(bool /*whole*/) {}
  virtual void BackdoorCommand() = 0;

  const Chip& chip_;
  std::uint32_t chipStatus_ = 0;  // the sensor's version from bit 20 on, and what Preboot has found
  bool booted_ = false;
  BootLists bootLists_;
  BootUpload upload_;

  bool sensorKeyValid_ = false, hostKeyGiven_ = false, secureStreaming_ = false;
  std::uint8_t sensorKey_[kKeyBytes] = {}, hostKey_[kKeyBytes] = {};
  std::uint8_t memoryRevision_ = 0, keyCheckValue_[3] = {};
  std::uint8_t streamSetting_ = 0;

 private:
  std::uint16_t LinesOf(std::uint32_t exposure, std::uint32_t frameLines) const;
  int FrameLengthUpdate(eDeviceI2CUpdateType kind, std::uint32_t totalV);
  void PendingExposureApply();
  void PhaseDataCheck() const;
  std::uint8_t ShadingRevision() const;
  void SettingCommand(std::uint64_t subCode, std::uint64_t argument);
  std::uint32_t ModuleInfoPrint() const;
  void KeysPrint();

  std::uint32_t pendingExposureTime_ = 0;  // µs
  std::uint16_t exposureLines_ = 0;
  std::uint64_t nonce_ = 0;
  std::uint8_t derivationInput_[kDerivationBytes] = {};
  std::uint32_t derivationBytes_ = 0;
  std::uint8_t miscellaneous_ = 0;
  std::uint16_t traceFlags_ = 0;
};

// The secure mode has two more lines above the image and one below it.
constexpr std::array<sCImageSensorConfig, 3> CImageSensorVD56Gx::ModesMake(std::uint32_t pixelClock,
                                                                           std::uint32_t lineLength,
                                                                           std::uint32_t frameLength,
                                                                           std::uint32_t fastFrameLength,
                                                                           std::uint16_t minFrameRate) {
  const sCImageSensorConfig plain = {.sensorId = VD56Gx::kId,
                                     .outputWidth = 1104,
                                     .outputHeight = 1312,
                                     .maxFrameRate = 15372,
                                     .minFrameRate = minFrameRate,
                                     .lineLength = lineLength,
                                     .frameLength = frameLength,
                                     .pixelClock = pixelClock,
                                     .blackLevel = 64,
                                     .ifParamA = 4,
                                     .ifParamB = 1,
                                     .linkWord = 0x528};
  sCImageSensorConfig fast = plain, secure = plain;
  fast.maxFrameRate = 17932;
  fast.frameLength = fastFrameLength;
  secure.outputHeight += 3;
  secure.regListIndex = VD56Gx::kSecureMode;
  return {plain, fast, secure};
}
