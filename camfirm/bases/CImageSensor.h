#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/bases/CDeviceDriverPeripheral.h"
#include "camfirm/bases/CIOController.h"
#include "camfirm/bases/ImageSensorRecords.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

class CNVStorageColorCal;
class CNVStorageDpc;
class CNVStorageLscCal;
class CNVStorageSerialNumber;
class CStrobeDriver;
struct sApsCalData;
struct sDistortionCalData;
struct sExtBaseCalData;
struct sOisCalData;
struct sSplitPdFrameInfo;
namespace PDAF {
struct Sensor;
}

using eImageSensorUpdateType = eDeviceI2CUpdateType;

// The defaults keep their parameters' names, which document the interface.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// The base of every image-sensor driver. An operation that a sensor does not support gives the default shown here.
//
// Results are 0 for success, else 1 or the result of the bus. Exposures count pixel clocks and frame lengths lines;
// gains, ratios and frame rates are 8.8 fixed point. A configuration is the index of a mode; ConfigGet gives mode 0
// from ConfigCountGet() on. A driver runs in the task of its capture filter and takes no lock.
class CImageSensor : public CDeviceDriverPeripheral {
 public:
  static constexpr std::uint32_t kNoConfig = 0xFFFF;  // as the partner of a context switch
  static constexpr std::uint32_t kCurrentConfig = 0xFFFF'FFFF;
  static constexpr std::uint16_t kUnity = 256;
  static constexpr std::size_t kMaxCustomSettings = 64;

  enum evtType : std::uint32_t {
    EVT_RVSYNC = 0,  // these four carry a time stamp and a frame count
    EVT_FVSYNC = 1,
    EVT_DMA_DONE = 2,
    EVT_SOURCE_GO = 3,
    EVT_MISC_SIGNAL = 4,  // the others two values, usually a register and what was written
    EVT_I2C_WRITE = 5,
    EVT_I2C_MISC = 6,
  };

  // With `simulate` the sensor gets a simulated core that signals frames without any hardware.
  CImageSensor(const char* name, CObject* parent, std::uint64_t registerBase, CSMBusController* controller,
               std::uint16_t deviceAddress, const sSensorModuleDeviceData* deviceData, bool simulate);
  ~CImageSensor() override;

  using CObject::Info;
  int Info() const override;
  int Reset() override { return 0; }
  int Standby(bool on) override { return 0; }
  void PowerRailUpdate(const sPowerRailInfo* rails) override { powerRails_ = *rails; }

  // Identity and boot.
  virtual int ModuleInfoGet() = 0;  // reads the module's memory and decodes it
  virtual void InfoGet(sCImageSensorInfo* info) const = 0;
  virtual void GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const;
  virtual int getSensorSerialNumString() { return 1; }
  virtual std::uint32_t GetProjectID() const { return 0; }
  virtual std::uint32_t GetProjectVer() const { return 0; }
  std::uint16_t ModuleInfoWordGet() const { return moduleInfo_.sensorVersion; }
  virtual bool IsTofSensor() const { return false; }
  virtual CStrobeDriver* LEDDeviceGet() { return nullptr; }  // the module's indicator
  bool IsSimulated() const { return simulate_; }
  virtual bool IsBootRequired() const { return false; }
  virtual int Boot() { return 1; }
  virtual int SecureBootSeqSet(const void* sequence, std::uint32_t size) { return 1; }
  virtual int EmbeddedDataSet(eImageSensorEmbeddedDataType type, const void* data, std::uint32_t size) { return 1; }
  virtual int PublicKeyGet(std::uint8_t* key, std::uint32_t keySize, std::uint8_t* aux, std::uint32_t auxSize) {
    return 0;
  }
  virtual int PublicKeySet(const std::uint8_t* key, std::uint32_t keySize, std::uint64_t nonce, std::uint8_t* check,
                           std::uint32_t checkSize) {
    return 0;
  }
  virtual std::uint32_t ValidateConfig() { return 0; }            // a bit for each fault
  void AuxWordSet(std::uint64_t channel) { channel_ = channel; }  // the camera channel, set by the probe
  std::uint64_t AuxWordGet() const { return channel_; }

  // Register lists. Runs of consecutive registers go out as bursts of up to 59 bytes; bus results are not examined.
  virtual int InitSettingsSet(std::uint32_t regListIndex) = 0;
  virtual void sendSensorConfig(std::size_t count, const sSensorRegister* list);
  // Queues the bursts and triggers them. They are packed in place, so the list is garbage afterwards.
  virtual void sendSensorConfigQueued(std::size_t count, sSensorRegister* list);
  // Looks each entry's register up in the list. A missing one gives its default with `useDefault`, else no result.
  static void RegisterListSearch(const sRegSearchEntry* entries, std::size_t entryCount, const sSensorRegister* list,
                                 std::size_t listCount, std::uint8_t* out, bool useDefault);
  // Overrides from the host, written by every CustomSettingsProgram. More than kMaxCustomSettings are refused with 1.
  virtual int CustomSettingsSet(std::uint32_t count, const std::uint16_t* addresses, const std::uint8_t* values);
  virtual void CustomSettingsProgram();

  // Configurations.
  virtual int ConfigSet(std::uint64_t config) = 0;
  virtual void ConfigUpdate(std::uint64_t config) {}         // makes it current without touching the sensor
  virtual bool KeepsConfiguration() const { return false; }  // from one stream to the next
  virtual const sCImageSensorConfig* ConfigGet(std::uint64_t config) const = 0;
  std::int32_t ConfigIndexGet() const { return configIndex_; }  // -1: none yet
  std::uint32_t ConfigCountGet() const { return configCount_; }
  virtual std::uint32_t CreateNewConfig(std::uint8_t baseConfig, std::uint16_t x, std::uint16_t y, std::uint16_t width,
                                        std::uint16_t height);
  virtual void ImageDataRegionGet(std::uint64_t config, sBTRect* region) const;
  virtual std::uint32_t PixelMaxValueGet(std::uint32_t config) const;
  virtual bool IsHDRConfiguration(std::uint32_t config) const { return false; }
  virtual bool IsNonQudraConfiguration(std::uint32_t config) const { return false; }
  virtual bool IsPhotoConfiguration(std::uint32_t config) const { return false; }
  virtual int OutputSizeSet(std::uint16_t width, std::uint16_t height) = 0;
  virtual int StartPositionSet(std::uint16_t x, std::uint16_t y) = 0;
  virtual void ReadOutSizeSet(bool window, std::uint16_t xStart, std::uint16_t xEnd, std::uint16_t yStart,
                              std::uint16_t yEnd, bool exact) {}
  virtual void ReadOutOffsetGet(std::uint16_t* x, std::uint16_t* y, std::uint64_t config) const;  // or kCurrentConfig
  virtual bool IsReadOutWindowSupported() const { return true; }
  virtual void SensorDigitalCropGet(std::uint16_t* x, std::uint16_t* y) const { *x = *y = 0; }
  virtual int SetBinningMode(eImageSensorBinningType mode) { return 0; }
  virtual void BinningModeSupportGet(std::uint32_t config, std::uint32_t* modes) const { *modes = 0; }
  virtual std::uint32_t ConfigBinningModeGet(std::uint32_t config) const;
  virtual int InverseBinningGainFactorSet(std::uint16_t factor) { return 0; }
  std::uint16_t InverseBinningGainFactorGet() const { return inverseBinningGainFactor_; }
  std::uint32_t BinningGainModeGet() const { return binningGainMode_; }
  virtual int TestPatternSet(std::uint32_t pattern, bool enable) { return 0; }
  std::uint32_t NumTestPatternsGet() const { return numTestPatterns_; }

  // Switching between two configurations while streaming.
  virtual std::uint32_t ContextSwitchConfigGet(std::uint32_t config) const { return kNoConfig; }
  virtual const sCImageSensorConfig* ContextSensorConfigGet(std::uint32_t config,
                                                            eContextSwitchConfiguration context) const;
  // Returns the configuration to switch to, or kNoConfig.
  virtual std::uint32_t IsContextSwitchRequired(eContextSwitchConfiguration current,
                                                eContextSwitchConfiguration requested,
                                                eContextSwitchConfiguration* used);
  virtual int ContextSwitch(std::uint32_t config) { return 0; }
  virtual void ContextSwitchStreamingSuspend() {}
  virtual void ContextSwitchStreamingResume() {}

  // Clocks and the link. Frequencies are in Hz; setters refuse an index beyond the count with 1.
  void MainClockSet(std::uint32_t hz) { mainClock_ = hz; }
  std::uint32_t MainClockGet() const { return mainClock_; }
  virtual void InputClockSet(std::uint32_t hz) { inputClock_ = hz; }
  std::int32_t ChargePumpFreqCountGet() const { return chargePumpFreqCount_; }
  std::uint32_t ChargePumpFreqIndexGet() const { return chargePumpFreqIndex_; }
  virtual int ChargePumpFreqConfigSet(std::uint64_t index);  // unchecked
  virtual std::uint64_t ChargePumpFreqGet(std::uint64_t index) const { return 0; }
  std::uint32_t MipiFreqCountGet() const { return mipiFreqCount_; }
  std::uint32_t MipiFreqIndexGet() const { return mipiFreqIndex_; }
  virtual int MipiFreqConfigSet(std::uint64_t index);
  virtual std::uint64_t MipiFreqGet(std::uint64_t index) const { return 0; }
  virtual std::uint64_t LpdpFreqGet(std::uint64_t index) const { return 0; }
  std::uint32_t PixFreqIndexGet() const { return pixFreqIndex_; }
  int PixFreqConfigSet(std::uint64_t index);
  virtual std::uint64_t PixFreqGet(std::uint64_t index) const { return 0; }
  std::int32_t AgileFreqCountGet() const { return agileFreqCount_; }
  std::uint32_t AgileFreqIndexGet() const { return agileFreqIndex_; }
  virtual int CurrAgileFreqArraySet(std::uint32_t index, const std::uint32_t* array, std::uint32_t count);
  virtual void SensorAgileMipiTrigger() {}
  virtual eImageSensorInterface InterfaceType() const { return SENSOR_INTERFACE_MIPI; }
  virtual int LpdpLinkTraining();
  virtual int FullLinkTraining() { return 1; }
  virtual int FastLinkTraining();
  virtual std::uint32_t GetLPDPChannelAssignment(std::uint32_t lane) const { return 0xFFFF'FFFF; }
  virtual int SensorHsOutputLevelSet(std::uint16_t millivolts) { return 1; }

  // Streaming. The forms with values program the first frame as well.
  virtual int StreamingStart() = 0;
  virtual int StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain) { return 0; }
  virtual int StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain,
                             std::uint32_t secondExposure) {
    return 0;
  }
  virtual int StreamingStop() = 0;
  bool IsStreaming() const { return streaming_; }
  virtual std::uint32_t GetFrameCount() { return 0xFFFF'FFFF; }
  virtual void FrameSkipIntervalSet(std::uint32_t interval) {}
  virtual void SetSyncMode(eImageSensorMultiSync mode) { syncMode_ = mode; }
  eImageSensorMultiSync SyncModeGet() const { return syncMode_; }
  void SyncParameterSet(std::uint32_t delayLines) { syncParameter_ = delayLines; }
  void SyncFlagSet(bool flag) { syncFlag_ = flag; }
  // These go to the simulated core, if there is one.
  void StreamingStartSimulate();
  void StreamingStopSimulate();
  virtual void AttachSema(SemaphoreId frameStart, SemaphoreId frameEnd, SemaphoreId dmaDone);

  // Exposure, gain and frame length. The forms with a second value serve the second image of a frame (SIFR).
  virtual std::uint16_t FrameRateSet(std::uint16_t rate) = 0;  // returns the rate that was applied
  virtual int AESettingsUpdate(std::uint16_t analogGain, std::uint32_t exposure, std::uint16_t digitalGain);
  virtual int AnalogGainUpdate(std::uint16_t gain) = 0;
  virtual int AnalogGainUpdate(std::uint16_t gain, std::uint16_t secondGain) { return AnalogGainUpdate(gain); }
  virtual int DigitalGainUpdate(std::uint16_t gain) = 0;
  virtual int DigitalGainUpdate(std::uint16_t gain, std::uint16_t secondGain) { return DigitalGainUpdate(gain); }
  virtual int ExposureUpdate(std::uint32_t exposure) = 0;
  virtual int ExposureUpdate(std::uint32_t exposure, std::uint32_t secondExposure) { return ExposureUpdate(exposure); }
  virtual void ExposureUpdatePrepare() {}  // comes before ExposureWithTotalVUpdate
  virtual int ExposureTimeUpdate(std::uint32_t microseconds);
  virtual int ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) = 0;
  virtual int ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t secondTotalV, std::uint32_t exposure,
                                       std::uint32_t secondExposure) {
    return ExposureWithTotalVUpdate(totalV, exposure);
  }
  virtual int TotalVSizeSet(std::uint32_t totalV) = 0;
  virtual int TotalVSizeSet(std::uint32_t totalV, std::uint32_t secondTotalV) { return TotalVSizeSet(totalV); }
  // Frames that pass before an update acts, and the lines before the frame's end at which it is latched.
  virtual std::uint32_t ExposureUpdateDelayGet() const { return 1; }
  virtual std::uint32_t GainUpdateDelayGet() const { return 0; }
  virtual std::uint32_t LatchPointLineCountGet(eImageSensorUpdateType kind) const = 0;
  virtual bool IsUpdateAllowed(eImageSensorUpdateType kind, bool frameEndSeen) const { return true; }
  virtual void UpdateQuietTime() {}

  // What the sensor would make of a value. The gain is replaced by the nearest possible one; its code is returned.
  virtual std::uint32_t SensorAnalogGainQuery(std::uint16_t& gain) const = 0;
  virtual std::uint32_t SensorShutterValueQuery(std::uint32_t exposure) const;
  virtual std::uint32_t FrameSizeQuery(std::uint32_t lines, bool roundUp) const { return lines; }
  virtual std::uint32_t FineIntegrationGet(std::uint32_t config) const { return 0; }
  virtual std::uint32_t coarseIntLinesMinGet(std::uint32_t config) const { return 1; }
  virtual std::uint32_t MinEITGet(std::uint32_t config) const;              // pixel clocks
  virtual std::uint32_t MaxIntegrationTimeGet(std::uint32_t config) const;  // µs

  // Timing of the current configuration. Times are in µs; without a configuration they are 0.
  std::uint32_t TotalVGet() const { return totalV_; }
  std::uint32_t TotalHGet() const { return totalH_; }
  std::uint32_t IntegrationMarginGet() const { return integrationMargin_; }
  float LineTimeGet() const { return lineTime_; }
  float FrameTimeGet() const { return static_cast<float>(totalV_) * lineTime_; }
  virtual float MinFrameTimeGet() const;
  virtual float ReadOutTimeGet() const;
  virtual std::uint32_t GetMinVSizeForBracketing() const;
  virtual std::uint32_t SensorExtraVBGet() const { return 0; }

  // HDR, and the second image of a frame.
  virtual int UpdateHdrWB(std::uint16_t red, std::uint16_t blue);
  virtual int UpdateHdrRatio(std::uint16_t ratio);
  virtual std::uint32_t HDRUpdateDelayGet(std::uint16_t ratio, std::uint16_t lastRatio) const { return 0; }
  void HdrRatioSet(std::uint16_t ratio) { hdrRatioApplied_ = ratio; }
  virtual std::uint16_t HdrRatioGet() const;
  virtual void HDRConfigGet(std::uint32_t config, std::uint32_t ratio, sSensorHDRInfo* info) const;
  virtual void HDRConfigUpdate() {}
  virtual bool IsSifrOnGet(std::uint64_t config) const { return false; }
  virtual bool OmitsIdleSifr() const { return false; }  // a frame has no second image while that is switched off
  virtual std::uint16_t SIFRRatioGet() const { return kUnity; }
  virtual void SifrSkipRatioSet(std::uint32_t ratio) {}
  virtual std::uint32_t SifrSkipRatioGet() const { return 0; }
  virtual std::uint32_t SifrBinningFactorGet(std::uint64_t config) const { return 1; }
  virtual std::uint32_t SifrReadoutOffsetQuery(std::uint32_t lines) const { return lines; }
  virtual std::uint32_t OffsetForSifrRDHeightGet() const { return 0; }

  // The sensor's flash output.
  virtual int FlashOutPulseConfig(float delayMicroseconds, float widthMicroseconds) { return 0; }
  virtual int FlashOutRequest(bool on) { return 0; }
  virtual int FlashOutTrigger() { return 0; }
  virtual void StrobeOutputSelect(std::uint32_t output) {}

  // Side data: thumbnails, phase pixels and embedded lines.
  virtual const sSensorStreamInfo* StreamInfoGet(std::uint32_t config) const { return &streamInfo_; }
  virtual std::uint64_t NonImageDataMaxSizeGet(std::uint32_t config) const { return 0; }
  virtual void ThumbnailSet(std::uint64_t decimationX, std::uint64_t decimationY) {}
  virtual void ThumbnailGet(std::uint32_t config, std::uint32_t* decimationX, std::uint32_t* decimationY,
                            std::uint64_t* width, std::uint64_t* height) const {}
  virtual void ThumbnailEnable(eImageSensorDataType kind, bool on) {}
  virtual void SidebandDisable(bool disable) {}
  virtual void SideDataSetup(std::uint32_t config) {}  // before the streams are asked for
  virtual void SideDataOutputEnable(bool on) {}        // for the next frame
  virtual int SplitPdEnable(bool on) { return 1; }
  virtual bool SplitPdEnabledGet() const { return false; }
  virtual std::uint32_t SplitPdLineLengthGet() const { return 0; }
  virtual void SplitPdWindowSet(const sBTRect& window) {}
  virtual void SplitPdFrameInfoGet(sSplitPdFrameInfo* info) const {}
  virtual std::uint32_t GetEmbDataHdrSize() const { return 0; }
  virtual std::uint64_t FocusPixelMaxCountGet(bool alternative) const { return 0; }
  virtual int PDAFInfoGet(std::uint32_t config, PDAF::Sensor* description) const;
  virtual const void* PDPPresetGet(std::uint32_t config) { return nullptr; }

  // Black level and temperature. Black levels are five values: the total, then the four colours.
  virtual int BLCUpdateSuspend() { return 0; }
  virtual int BLCUpdateResume() { return 0; }
  virtual int BlackLevelClampEnable(bool on) { return 0; }
  virtual void ReadBlackLevel(int* image, int* second, bool wantTotal, bool wantColors, bool wantSecond);
  virtual void ReadEVMBlackLevel(int* values, bool wantTotal, bool wantColors);
  virtual float SensorTemperatureReadGet() { return temperature_; }   // °C; -1: not read
  void TemperatureAtRestEnable(bool on) { measuresAtRest_ = on; }     // also while the sensor does not stream
  float SensorTemperatureGet() const { return temperatureReading_; }  // the last reading

  // The module's memory. NVMDataGet returns the number of bytes available, and copies them unless `out` is null.
  virtual std::uint32_t NVMDataGet(std::uint32_t offset, std::uint8_t* out, std::uint32_t length, bool reload);
  virtual int NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) { return 0; }
  bool IsExternalNVMDataLoaded(std::uint32_t offset, std::uint32_t length) const { return deviceData_ != nullptr; }
  // Takes the module information from a separate memory device. Sections that are null or invalid are skipped.
  virtual void NVStorageInit(CNVStorageSerialNumber* serial, CNVStorageColorCal* color, CNVStorageLscCal* shading,
                             CNVStorageDpc* defects);
  // CRC-8, high bit first, starting at 0. The polynomial is given without its lowest term: 0xEA for CRC-8/DVB-S2.
  static std::uint8_t ComputeCRC8(const std::uint8_t* data, std::size_t length, std::uint8_t polynomial);

  // Calibration. A record that the module lacks gives 1.
  virtual void StaticDefectTableGet(std::uint32_t config, sCImageSensorStaticDefecTableInfo* info, std::uint32_t* count,
                                    sCIspStaticDPCData* entries) const;
  virtual void PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const;
  virtual void PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions, float* yPositions);
  static void PerModuleComputeUniformLSCGridPos(std::uint8_t columns, std::uint8_t rows, float x0, float x1, float y0,
                                                float y1, float* xPositions, float* yPositions);
  // Before ModuleInfoGet: a module with tables on two grids is to use the other one.
  void ShadingGridSwitchSet(bool on) { shadingGridSwitch_ = on; }
  void LscOffsetsGet(std::uint32_t* first, std::uint32_t* second, std::uint32_t* third) const;
  virtual int OisCalDataGet(sOisCalData* data) { return 1; }
  virtual int OisCalFudgeFactorSet(float factor) { return 0; }
  virtual int ApsCalDataGet(sApsCalData* data) { return 1; }
  virtual int UpdateApsCalData(eLensApsCalibrationSource source) { return 1; }
  virtual int DistCalDataGet(sDistortionCalData* data) { return 1; }
  virtual int ExtBaseCalDataGet(sExtBaseCalData* data) { return 1; }
  virtual int ExtBaseCalDataSet(sExtBaseCalData* data) { return 1; }  // may complete the caller's record
  virtual int DacFromPFL(float focalLength, std::uint16_t* dac) { return 1; }
  virtual void PflDacFitGet(std::uint32_t (&fit)[3]) const {}
  virtual bool FactoryAFSyncGet() const { return false; }
  virtual int FPDCGet(sCIspCmdChSensorFPDCGet* record);
  virtual void OpticalCenterGet(std::int16_t* x, std::int16_t* y) const { *x = *y = 0; }
  virtual float GetFixedPinHoleFocalLength(bool& valid) const;

  // The most recent 256 events, for finding out why a stream stopped.
  void EventLog(evtType type, std::uint64_t value, std::uint32_t argument);
  void EventDump() const;

 protected:
  const sCImageSensorConfig* CurrentConfigGet() const;  // null without one

  const sSensorModuleDeviceData* const deviceData_;
  const std::uint16_t deviceAddress_;
  const bool simulate_;
  std::uint64_t channel_ = kNoId;
  sPowerRailInfo powerRails_;

  std::int16_t configIndex_ = -1;
  std::uint16_t configCount_ = 0;
  std::uint32_t mainClock_ = 0;  // the pixel clock, Hz
  std::uint32_t inputClock_ = 0;
  std::uint16_t totalH_ = 0;             // pixel clocks of a line
  std::uint32_t totalV_ = 0;             // lines of a frame
  std::uint16_t integrationMargin_ = 0;  // lines between exposure and frame length
  float lineTime_ = 0;                   // µs
  bool streaming_ = false;
  sSensorStreamInfo streamInfo_;

  std::uint16_t mipiFreqCount_ = 1;
  std::uint16_t mipiFreqIndex_ = 0;
  std::uint16_t pixFreqCount_ = 0;
  std::uint16_t pixFreqIndex_ = 0;
  std::int16_t chargePumpFreqCount_ = 0;
  std::uint16_t chargePumpFreqIndex_ = 0;
  std::int16_t agileFreqCount_ = 1;
  std::uint16_t agileFreqIndex_ = 0;
  std::uint16_t agileFreqPrevious_ = 0;
  bool fastLinkTraining_ = false;

  std::uint16_t inverseBinningGainFactor_ = kUnity;
  std::uint32_t binningGainMode_ = 1;
  std::uint32_t numTestPatterns_ = 0;
  std::uint32_t hdrWhiteBalance_ = 0;
  std::uint16_t hdrRatioRequested_ = kUnity;
  std::uint16_t hdrRatioApplied_ = kUnity;
  eImageSensorMultiSync syncMode_ = SENSOR_SYNC_OFF;
  std::uint32_t syncParameter_ = 0;
  bool syncFlag_ = false;
  std::int16_t temperature_ = -1;
  float temperatureReading_ = 0;
  bool measuresAtRest_ = false;

  // The module's memory is the data buffer. The driver allocates it with _ffwCalloc, and this class frees it.
  bool nvmCached_ = false;
  sCImageSensorModuleInfo moduleInfo_;
  CNVStorageLscCal* lscCal_ = nullptr;
  std::uint32_t lscOffsets_[3] = {};
  bool shadingGridSwitch_ = false;

 private:
  static constexpr std::uint32_t kEvents = 256;

  struct Event {
    evtType type;
    std::uint32_t argument;
    std::uint64_t value;
  };

  void SerialNumberTake(CNVStorageSerialNumber& serial);
  void ColorCalTake(CNVStorageColorCal& color);
  void BurstLog(const std::uint8_t* burst);

  CImageSensor* simulatedCore_ = nullptr;
  std::uint32_t eventCounter_ = 0;
  Event events_[kEvents] = {};
  std::uint16_t customCount_ = 0;
  std::uint16_t customAddresses_[kMaxCustomSettings] = {};
  std::uint8_t customValues_[kMaxCustomSettings] = {};
};

#pragma GCC diagnostic pop
