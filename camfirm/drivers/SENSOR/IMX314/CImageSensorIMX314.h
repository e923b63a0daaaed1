#pragma once

#include <array>

#include "camfirm/drivers/SENSOR/CImageSensorMipi.h"

// The IMX314, and the base of the IMX354. Both have the same identity, and a second one among the maker's registers.
class CImageSensorIMX314 : public CImageSensorMipi {
 public:
  static constexpr std::uint32_t kNvmBytes = 2176;
  static constexpr SensorFamily::InfoWords kInfo = {
      .busSpeed = 400'000, .sensorKind = 7, .widthRegister = 0x0174, .modeRegister = 0x0100};

  static constexpr sCImageSensorConfig ModeRecord(std::uint16_t id, std::uint32_t index, std::uint16_t width,
                                                  std::uint16_t height, std::uint16_t cropX, std::uint16_t cropY) {
    const bool binned = index == 4;  // only vertically
    return {.sensorId = id,
            .outputWidth = width,
            .outputHeight = height,
            .binV = binned,
            .maxFrameRate = static_cast<std::uint16_t>(binned ? 15344 : 7672),
            .minFrameRate = 296,
            .lineLength = 4616,
            .frameLength = binned ? 1264u : 2528u,
            .pixelClock = 349'714'284,
            .regListIndex = index,
            .blackLevel = 64,
            .ifParamA = 5,
            .ifParamB = 1,
            .cropX = cropX,
            .cropY = cropY,
            .linkWord = 0x0100'0416};
  }

  // Returns a simulated sensor if `sensorId` and the module's data ask for this one.
  static CImageSensor* IsFakeAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                      std::uint64_t sensorId);
  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);

  CImageSensorIMX314(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake);

  int StreamingStart() override;

  void ConfigUpdate(std::uint64_t config) override;
  int InitSettingsSet(std::uint32_t regListIndex) override;
  int OutputSizeSet(std::uint16_t width, std::uint16_t height) override;
  int StartPositionSet(std::uint16_t x, std::uint16_t y) override;
  int SetBinningMode(eImageSensorBinningType mode) override { return BinningTypeCheck(mode); }
  int InverseBinningGainFactorSet(std::uint16_t factor) override { return BinningGainSet(factor); }
  bool IsNonQudraConfiguration(std::uint32_t) const override { return true; }
  std::uint32_t HDRUpdateDelayGet(std::uint16_t ratio, std::uint16_t lastRatio) const override {
    return lastRatio == kUnity && ratio != kUnity ? 2 : 0;
  }
  // A mode without a partner stays as it is.
  const sCImageSensorConfig* ContextSensorConfigGet(std::uint32_t config,
                                                    eContextSwitchConfiguration context) const override;
  std::uint32_t IsContextSwitchRequired(eContextSwitchConfiguration current, eContextSwitchConfiguration requested,
                                        eContextSwitchConfiguration* used) override;
  int ContextSwitch(std::uint32_t config) override;

  int MipiFreqConfigSet(std::uint64_t index) override;
  std::uint64_t MipiFreqGet(std::uint64_t index) const override;
  std::uint64_t PixFreqGet(std::uint64_t) const override { return Mode().pixelClock; }
  int ChargePumpFreqConfigSet(std::uint64_t index) override;
  std::uint64_t ChargePumpFreqGet(std::uint64_t index) const override;

  int ExposureUpdate(std::uint32_t exposure) override;
  int ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) override;
  int TotalVSizeSet(std::uint32_t totalV) override;
  std::uint16_t FrameRateSet(std::uint16_t rate) override;
  int AnalogGainUpdate(std::uint16_t gain) override;  // A code that the sensor holds already is not written.

  int TestPatternSet(std::uint32_t pattern, bool enable) override;
  float SensorTemperatureReadGet() override;
  int BlackLevelClampEnable(bool on) override;
  void ReadBlackLevel(int* image, int* second, bool wantTotal, bool wantColors, bool wantSecond) override;

  int ModuleInfoGet() override;
  int NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) override;
  void GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const override;
  int getSensorSerialNumString() override;
  void PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const override;
  void PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions, float* yPositions) override;

 protected:
  static constexpr std::uint16_t kIdentity314 = 0x314, kIdentity354 = 0x354;
  static constexpr std::uint32_t kStandInVersion = 0;  // of the register lists

  CImageSensorIMX314(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake, const SensorFamily::Model& model);

  static void Unlock(CSMBusController* bus);
  static std::optional<std::uint16_t> SecondIdentityRead(CSMBusController* bus);
  virtual void RevisionFind();
  void RevisionSet(std::uint8_t revision) {
    moduleInfo_.sensorVersion = (moduleInfo_.sensorVersion & 0xFF00) | revision;
  }
  void ResetAndUnlock();
  void ChargePumpProgram();
  void LinkRateProgram();

 private:
  static constexpr UniformGrid kGrid = {13, 9};

  // Where a layout of the module's memory keeps its values. All are 0 for one that is not known.
  struct NvmMap {
    std::uint16_t format, project, plant, version, build, config, lens, ircf;
    std::uint16_t otherParts[4];
    std::uint16_t serial, checksum, color, colorSelector, colorOverride, shading;
  };

  bool IsFirstRevision() const { return Revision() < 2; }
  std::span<const sCImageSensorConfig> Modes() const override;
  std::span<const SensorFamily::ReadOutWindow> Windows() const override;
  void MultiDeviceSyncConfig();
  void BlackLevelsRead(std::uint16_t totalRegister, int* values, bool wantTotal, bool wantColors);
  void NVMSetMap(std::uint8_t first);
  void LoadDefectTable();
  static SensorFamily::PixelPosition GetDerivedDefect(std::size_t list, std::uint32_t direction,
                                                      SensorFamily::PixelPosition first);

  NvmMap map_ = {};
  bool switched_ = false;                       // to the partner's context
  std::optional<std::uint16_t> savedLinkRate_;  // the index that applies when the context ends
};
