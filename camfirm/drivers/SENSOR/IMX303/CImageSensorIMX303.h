#pragma once

#include "camfirm/drivers/SENSOR/CImageSensorLpdp.h"
#include "camfirm/drivers/SENSOR/LastCreated.h"

// The IMX303, and the base of the IMX313. Its first revision (ES1) has its own modes and lists, and changes the link's
// rate over two frames. The driver decodes all of its module's memory itself.
class CImageSensorIMX303 : public CImageSensorLpdp, public LastCreated<CImageSensorIMX303> {
 public:
  static constexpr std::size_t kModes = 8;
  static constexpr std::uint32_t kNvmBytes = 4096;

  // What one revision of a chip has of its own. The arrays are by mode.
  struct RevisionData {
    std::span<const sCImageSensorConfig> modes;
    std::span<const SensorFamily::ReadOutWindow> windows;
    std::uint16_t commonPairs, trailingPairs;
    std::uint8_t modePairs[kModes];
    std::uint8_t settling[kModes];
    SensorFamily::ModeSet staysAwake;  // The link does not sleep between frames.
    SensorFamily::ModeSet sifrModes;
  };
  struct Chip {
    SensorFamily::Model model;
    RevisionData first, later;
    std::uint16_t focusId;
    std::uint16_t changingSteps;  // of the first revision's link, while it changes to another rate of the table
  };

  // A run of numbers in the module's memory, and where they go in a record.
  struct sNvmDataMap {
    enum Type : std::uint8_t { kUnsigned, kAS, kQS, kUnsignedAS, kDoubleQS, kDoubleAS };

    std::uint16_t source;
    std::uint8_t size;  // bytes
    std::uint16_t destination;
    Type type;
    std::uint8_t whole, fraction;  // bits
    std::uint8_t count = 1;
    float offset = 0;
    std::uint8_t shift = 0;
    float scale = 1;
  };

  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);
  // Returns a simulated sensor if `sensorId` and the module's data ask for this one.
  static CImageSensor* IsFakeAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                      std::uint64_t sensorId);
  // Makes the text of a serial number of eleven bytes, cut to `size`. Returns 0 if its check character is right.
  static int getSensorSerialNumStringQZT(char* out, std::size_t size, const std::uint8_t* raw);

  CImageSensorIMX303(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake);

  // Power and the link.
  int Reset() override;
  int Standby(bool on) override;    // stops the link, whatever the argument
  int FullLinkTraining() override;  // A failure is only logged.
  // Writes up to 15 bytes of the receiver's registers. Returns 0 or kFailed.
  int LPDPAuxWrite(std::uint32_t address, std::span<const std::uint8_t> data);
  std::uint32_t GetLPDPChannelAssignment(std::uint32_t lane) const override;
  // An index into the table of rates, or a rate in units of 200 kHz. It goes out with the next update.
  int MipiFreqConfigSet(std::uint64_t value) override;
  void SensorAgileMipiTrigger() override;  // once a frame
  std::uint64_t PixFreqGet(std::uint64_t) const override { return Mode().pixelClock; }

  using CImageSensorLpdp::StreamingStart;
  int StreamingStart() override;
  int StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain) override;
  int StreamingStop() override;  // stops only the link, and waits for the frame in flight

  // Modes.
  void ConfigUpdate(std::uint64_t config) override;
  int ConfigSet(std::uint64_t config) override;  // resets the sensor, which must not be streaming
  int InitSettingsSet(std::uint32_t regListIndex) override;
  void ReadOutSizeSet(bool window, std::uint16_t xStart, std::uint16_t xEnd, std::uint16_t yStart, std::uint16_t yEnd,
                      bool exact) override;
  bool IsPhotoConfiguration(std::uint32_t config) const override {
    return SensorFamily::ModeSet{0, 1, 4, 6, 7}.Has(config);
  }

  // Exposure, gain and frame length. The second image's exposure follows from the first by the requested ratio.
  std::uint32_t SensorShutterValueQuery(std::uint32_t exposure) const override;
  int ExposureUpdate(std::uint32_t exposure) override;
  int ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) override;
  int TotalVSizeSet(std::uint32_t totalV) override;
  std::uint16_t FrameRateSet(std::uint16_t rate) override;  // at once
  int DigitalGainUpdate(std::uint16_t gain) override;

  int UpdateHdrWB(std::uint16_t red, std::uint16_t blue) override { return WhiteBalanceClipUpdate(red, blue); }
  void ThumbnailGet(std::uint32_t, std::uint32_t* decimationX, std::uint32_t* decimationY, std::uint64_t* width,
                    std::uint64_t* height) const override {
    HalvedThumbnailGet(decimationX, decimationY, width, height);
  }
  std::uint64_t NonImageDataMaxSizeGet(std::uint32_t config) const override;
  int FlashOutPulseConfig(float, float) override { return 0; }  // It has no timed pulse.
  int FlashOutTrigger() override { return 0; }
  float SensorTemperatureReadGet() override;

  // The module.
  int ModuleInfoGet() override;
  int NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) override;  // stops at a page that is not ready
  void GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const override;
  int getSensorSerialNumString() override;
  std::uint32_t GetProjectID() const override { return Image()[1]; }
  std::uint32_t GetProjectVer() const override { return Image()[2]; }
  void PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const override;
  void PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions, float* yPositions) override;

  int OisCalDataGet(sOisCalData* data) override { return RecordCopy(data, &ois_); }
  int OisCalFudgeFactorSet(float factor) override;  // decodes the record again
  // These copy, but give 1, for the one build of modules that cannot be read without error correction.
  int ApsCalDataGet(sApsCalData* data) override { return RecordCopy(data, &aps_) || IsMisread(); }
  int DistCalDataGet(sDistortionCalData* data) override { return RecordCopy(data, &distortion_) || IsMisread(); }

 protected:
  static constexpr std::uint32_t kNoChannel = 0xFFFF'FFFF;

  CImageSensorIMX303(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake, const Chip& chip);

  bool IsFirstRevision() const { return Revision() == 1; }
  std::uint8_t Build() const { return Image()[4]; }
  std::uint8_t Plant() const { return Image()[3] >> 3; }
  std::uint16_t DefaultDriveLevel() const override { return GetProjectVer() == 12 ? 275 : 400; }
  virtual int RunningRateOverride(std::uint64_t rate) { return RunningLinkRateOverride(rate); }  // of later revisions
  virtual void RateChangeContinue(bool lastStep);
  void LinkParametersRenew(std::uint16_t steps);
  void LinkParametersQueue();

  virtual void ModuleInfoGetQZT();
  virtual void FocusLimitsDecode();
  virtual bool ShadingSumCoversHead() const;
  void ParseDataByMap(void* record, std::span<const sNvmDataMap> map) const;
  void DebugCommand(int command) override;

 private:
  const RevisionData& Data() const { return IsFirstRevision() ? chip_.first : chip_.later; }
  std::span<const sCImageSensorConfig> Modes() const override { return Data().modes; }
  std::span<const SensorFamily::ReadOutWindow> Windows() const override { return Data().windows; }
  std::uint32_t ListModeOf(std::uint32_t list) const { return IsFirstRevision() && list == 7 ? 1 : list; }
  void GetRegisterValues(RegisterValues* out) const;
  void ModeListSend(std::uint32_t regListIndex);
  void UpdateLpdpOutPatch();
  void PayloadsAllocate();
  void RateChangeBegin(std::uint16_t steps);
  void MultiDeviceSyncConfig() { SyncConfigure(kUsualSyncPins, syncMode_ == SENSOR_SYNC_SLAVE); }
  bool HasDoubleFrame() const { return configIndex_ == 7 && !IsFirstRevision(); }
  std::uint16_t FrameLengthCode(std::uint32_t totalV) const;
  void IntegrationQueue(std::uint32_t exposure, std::uint32_t totalV);
  void SecondIntegrationQueue(std::uint32_t lines);

  bool HasBadCorrectionSetting() const;
  bool IsMisread() const;
  void LoadDefectTable();
  void OisCalDataLoadFromNVM();
  void ApsCalDataLoadFromNVM();
  void DistortionCalDataLoadFromNVM();
  void PostDistortionCaldataLoad();
  void ShowDistortionData() const;
  void DumpDistortionC3(int chart) const;
  void DumpDistortionC4(int chart) const;
  void FocusValuesPrint() const;

  const Chip& chip_;
  RegisterValues registerValues_[kModes] = {};
  std::uint16_t requestedRows_[2] = {kNoConfig, kNoConfig};
  std::uint32_t rateChangeFrames_ = 0;  // until a change of the link's rate is complete
  sOisCalData ois_;
  sDistortionCalData distortion_ = {};
};
