#pragma once

#include <memory>

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/CNVMParserV1.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/CNVMParserDualCamera.h"
#include "camfirm/drivers/SENSOR/CImageSensorLpdp.h"
#include "camfirm/drivers/SENSOR/FocusPixels.h"
#include "camfirm/drivers/SENSOR/LastCreated.h"
#include "camfirm/drivers/SENSOR/ShadingGrid.h"

// The IMX343, and the base of the IMX353, IMX356 and IMX403. Its module's memory either consists of sections, which
// parsers decode, or has the older fixed layout, which the driver decodes itself.
class CImageSensorIMX343 : public CImageSensorLpdp, public LastCreated<CImageSensorIMX343> {
 public:
  using ModeTable = std::span<const sCImageSensorConfig>;

  struct Chip {
    SensorFamily::Model model;  // Its modes are those of pixel-clock choice 1.
    ModeTable modes198;         // for the other choices
    ModeTable firstRevisionModes;
    std::span<const SensorFamily::ReadOutWindow> windows;
    std::span<const std::uint32_t> fineIntegration = {};  // by mode, pixel clocks
    SensorFamily::ModeSet sifrModes = {};
    SensorFamily::ModeSet photoModes = {0, 1};
    PDAF::SensorID focusPixels;
    int legacyDacOffset = 0;  // added to the focus limits of the fixed layout
  };

  // A table of register lists: one for each of its modes, and one that all share.
  struct RegisterLists {
    std::uint8_t modes;
    std::uint16_t modePairs, commonPairs;
  };

  static constexpr std::uint32_t kNvmBytes = 4096;
  static constexpr SensorFamily::PowerStep kPowerOn[] = {
      {3}, {2}, {0}, {1}, {8}, {.rail = 9, .beforeMs = 2}, {SensorFamily::PowerStep::kOnlyWait, 2}};
  static constexpr SensorFamily::PowerStep kPowerOff[] = {{.rail = 9, .afterMs = 2},
                                                          {.rail = 8, .afterMs = 2},
                                                          {1},
                                                          {0},
                                                          {2},
                                                          {3},
                                                          {SensorFamily::PowerStep::kOnlyWait, 1}};

  // Returns a new driver, or null if the sensor or its memory does not answer.
  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);

  CImageSensorIMX343(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake);

  // Power and the link.
  int Reset() override;
  int Standby(bool on) override;    // 1 unless the sensor streams
  int FullLinkTraining() override;  // A failure is only logged.
  // An index into the table of rates, or a rate in units of 200 kHz, which only a running link takes.
  int MipiFreqConfigSet(std::uint64_t value) override;
  std::uint64_t PixFreqGet(std::uint64_t choice) const override;

  // Streaming. A slave is started by its master, unless its first frame is programmed.
  int StreamingStart() override;
  int StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain) override;
  int StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain,
                     std::uint32_t secondExposure) override;
  int StreamingStop() override;
  void FrameSkipIntervalSet(std::uint32_t interval) override;

  // Modes.
  void ConfigUpdate(std::uint64_t config) override;
  int ConfigSet(std::uint64_t config) override;  // resets the sensor, which must not be streaming
  int InitSettingsSet(std::uint32_t regListIndex) override;
  void ReadOutSizeSet(bool window, std::uint16_t xStart, std::uint16_t xEnd, std::uint16_t yStart, std::uint16_t yEnd,
                      bool exact) override;
  bool IsSifrOnGet(std::uint64_t config) const override { return chip_.sifrModes.Has(config); }
  bool IsPhotoConfiguration(std::uint32_t config) const override { return chip_.photoModes.Has(config); }
  std::uint32_t FrameSizeQuery(std::uint32_t lines, bool roundUp) const override;

  // Exposure, gain and frame length. The driver's own copies change only when the bus has accepted the update.
  std::uint32_t FineIntegrationGet(std::uint32_t config) const override;
  std::uint32_t coarseIntLinesMinGet(std::uint32_t) const override { return 4; }
  std::uint32_t MinEITGet(std::uint32_t config) const override;
  std::uint32_t MaxIntegrationTimeGet(std::uint32_t config) const override;
  std::uint32_t SensorShutterValueQuery(std::uint32_t exposure) const override;
  std::uint32_t GetMinVSizeForBracketing() const override;
  int ExposureUpdate(std::uint32_t exposure) override;  // limited to half a frame
  int ExposureUpdate(std::uint32_t exposure, std::uint32_t secondExposure) override;
  int ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) override;
  int ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t secondTotalV, std::uint32_t exposure,
                               std::uint32_t secondExposure) override;
  int TotalVSizeSet(std::uint32_t totalV) override;
  int TotalVSizeSet(std::uint32_t totalV, std::uint32_t secondTotalV) override;
  std::uint16_t FrameRateSet(std::uint16_t rate) override;  // at once
  using CImageSensorLpdp::AnalogGainUpdate;
  int AnalogGainUpdate(std::uint16_t gain, std::uint16_t secondGain) override;
  int DigitalGainUpdate(std::uint16_t gain) override;
  int DigitalGainUpdate(std::uint16_t gain, std::uint16_t secondGain) override;

  // The quiet time is the part of a frame in which the sensor must not be written to.
  virtual std::uint32_t ComputeQuietTime(std::uint32_t rows, bool exact);
  virtual void UpdateSifrQuietTime() { quietTimeStale_ = true; }

  // The second image and its thumbnails.
  void SifrSkipRatioSet(std::uint32_t ratio) override;
  std::uint32_t SifrReadoutOffsetQuery(std::uint32_t lines) const override { return (lines + 15) & ~15u; }
  std::uint32_t OffsetForSifrRDHeightGet() const override { return 57; }
  int UpdateHdrWB(std::uint16_t red, std::uint16_t blue) override { return WhiteBalanceClipUpdate(red, blue); }
  void ThumbnailGet(std::uint32_t config, std::uint32_t* decimationX, std::uint32_t* decimationY, std::uint64_t* width,
                    std::uint64_t* height) const override;
  std::uint64_t NonImageDataMaxSizeGet(std::uint32_t config) const override;

  int FlashOutPulseConfig(float delayMicroseconds, float widthMicroseconds) override;
  int FlashOutRequest(bool on) override;

  // Black levels of the first image that lie beyond 64 either way are given as 0.
  int BlackLevelClampEnable(bool on) override;
  void ReadBlackLevel(int* image, int* second, bool wantTotal, bool wantColors, bool wantSecond) override;
  void ReadEVMBlackLevel(int* values, bool wantTotal, bool wantColors) override;
  float SensorTemperatureReadGet() override;
  int DbgLevelSet(int level) override;  // returns the level after the call

  // The module.
  int ModuleInfoGet() override;
  int NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) override;
  int NVMReadByteFromSensor(std::uint32_t offset, std::uint8_t* out);  // 1 for a simulated sensor
  void GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const override;
  int getSensorSerialNumString() override;
  std::uint32_t GetProjectID() const override;
  std::uint32_t GetProjectVer() const override;
  void PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const override;
  void PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions, float* yPositions) override;
  int PDAFInfoGet(std::uint32_t config, PDAF::Sensor* description) const override;  // returns whether it is for photos
  std::uint64_t FocusPixelMaxCountGet(bool alternative) const override { return focusPixels_.MaxCount(alternative); }
  int FPDCGet(sCIspCmdChSensorFPDCGet* record) override;

  int OisCalDataGet(sOisCalData* data) override { return RecordCopy(data, &ois_); }
  int OisCalFudgeFactorSet(float factor) override;  // decodes the record again, as one of the fixed layout
  int ApsCalDataGet(sApsCalData* data) override;
  int UpdateApsCalData(eLensApsCalibrationSource source) override;
  int DistCalDataGet(sDistortionCalData* data) override;
  int ExtBaseCalDataGet(sExtBaseCalData* data) override;
  // Thermal values go into the actuator's record. Those that `data` lacks are filled in from there.
  int ExtBaseCalDataSet(sExtBaseCalData* data) override;
  int DacFromPFL(float, std::uint16_t*) override { return 0; }  // only says that the records for it exist

 protected:
  static constexpr std::uint32_t kLinesMask = 0x7'FFFE, kIntegrationMask = 0x3'FFFE, kBinnedIntegrationMask = 0x3'FFFC;
  static constexpr std::uint32_t kClocksPerPixel = 2;  // The sensor's own clock has twice the modes' pixel clock.

  struct Integration {
    std::uint16_t margin;  // lines
    std::uint32_t mask;
  };
  struct Rows {
    std::uint32_t start, end;
    bool operator==(const Rows&) const = default;
  };

  CImageSensorIMX343(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake, const Chip& chip);

  ModeTable Modes() const override { return ModesOf(pixFreqIndex_); }
  ModeTable ModesOf(std::uint64_t choice) const;
  std::span<const SensorFamily::ReadOutWindow> Windows() const override { return chip_.windows; }
  bool IsFirstRevision() const { return Revision() < 2; }
  bool Uses198() const { return pixFreqIndex_ != 1; }
  std::uint8_t FabCode() const { return static_cast<std::uint8_t>(moduleInfo_.sensorVersion >> 14); }

  // Parts of ConfigSet and InitSettingsSet.
  virtual Integration IntegrationOf(std::uint32_t config) const;
  virtual void OutputConfigure();
  virtual void MultiDeviceSyncConfig() { SyncConfigure(kUsualSyncPins, FollowsMaster()); }
  bool FollowsMaster() const { return syncMode_ == SENSOR_SYNC_SLAVE || syncMode_ == SENSOR_SYNC_EXTERNAL; }
  virtual std::uint32_t ListModeOf(std::uint32_t regListIndex) const;  // the mode whose list serves it
  void ModeListSend(const RegisterLists& lists, std::uint32_t regListIndex);
  virtual void GetRegisterValues(RegisterValues* out) const;  // for each mode
  void RegisterValuesFill(RegisterValues* out, std::uint8_t defaultEndRowHigh) const;
  bool RowsProgram(const Rows& rows, std::uint32_t height, bool alsoRead);  // Returns whether it sent new ones.

  // Parts of the link's operations.
  virtual void SetHSOutputReg(int millivolts);
  std::optional<std::uint8_t> DriveLevelCode(int millivolts) const;  // reports a level that is out of range
  void LanesSet();
  void sendInit(std::span<const sSensorRegister> list);
  void LinkTrain(std::uint8_t trainingMode);
  // The descendants' MipiFreqConfigSet: an index, 0xFFFF to keep the link awake, or a rate.
  int LinkRateForce(std::uint64_t value, std::size_t updateBytes);
  void LinkPowerProgram(std::size_t updateBytes);
  static void AdcSupplySet(bool raised, bool tele);
  virtual std::uint16_t StreamingRegister() const;
  int StreamingStartWith(std::uint32_t gain);
  float TemperatureReadWithLink(const Thermometer& thermometer);

  // Parts of ModuleInfoGet.
  void SectionParserCreate();
  template <typename Parser>
  void LayoutParserCreate() {
    char name[kNameBytes];
    layoutParser_.reset(new Parser(NameAppend(name, "NVM"), this, Image()));
  }
  void ModuleInfoDecode();
  int ModuleInfoGet_New();
  int ModuleInfoGet_Old();
  void FocusPixelsDecode(bool fromParser);
  void LoadDefectTable(std::size_t directoryBase, std::size_t hermitBase, SensorFamily::PixelPosition origin);
  virtual const SensorFamily::ShadingGrid& Grid() const { return SensorFamily::kGrid15x11; }
  // A byte of the build information, whose place depends on the layout.
  enum BuildByte { kFormat, kProject, kVersion, kBuild, kConfig, kBuildStep, kActuator };
  std::uint8_t Build(BuildByte which) const;
  std::uint16_t ConfigurationCode() const { return static_cast<std::uint16_t>(Build(kBuild) << 8 | Build(kConfig)); }

  const Chip& chip_;
  bool newLayout_ = false;
  std::unique_ptr<CNVMParserDualCamera> sectionParser_;
  std::unique_ptr<CNVMParserV1> layoutParser_;
  sExtBaseCalData extrinsic_ = {};
  RegisterValues registerValues_[10] = {};

  Rows programmedRows_ = {kNoConfig, 0};
  bool quietTimeStale_ = false;

 private:
  void IntegrationQueue(std::uint16_t reg, std::uint32_t exposure, std::uint32_t frameLines, std::uint32_t mask);
  void StreamingSwitchOn();
  void SifrQuietTimeRenew();
  void BlackLevelsLimit(int* values, const char* set) const;
  void LinkPatternStart(TestPattern pattern) override;
  void DebugCommand(int command) override;

  const Nvm::BuildInfo* BuildInfo() const;
  template <typename Query>
  int ParserAsk(Query query) const {
    return sectionParser_ ? query(*sectionParser_) : layoutParser_ ? query(*layoutParser_) : 1;
  }
  int SerialNumberAndDateTake();

  std::uint32_t LegacyProject() const;
  void ModuleInfoGetQFX();
  void OisCalDataLoadFromNVM();
  void ApsCalDataLoadFromNVM();
  void ApsRegistersLoad();
  void ApsFocalLengthsLoad();
  void ApsPeaksLoad();

  std::uint32_t integrationMask_ = kIntegrationMask;
  SensorFamily::FocusPixels focusPixels_;
  sOisCalData ois_;
};
