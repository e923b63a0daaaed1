#pragma once

#include <optional>

#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "camfirm/drivers/SENSOR/CImageSensorLpdp.h"
#include "camfirm/drivers/SENSOR/DefectList.h"
#include "camfirm/drivers/SENSOR/ShadingGrid.h"
#include "camfirm/drivers/SENSOR/SyscfgImage.h"

// What the IMX405 and the IMX505 share, which is nearly everything. Both read out of an array of 4224 x 3176 pixels and
// send over a serial link. In modes 4 and 5 a second, shorter exposure (SIFR) follows each image.
class CImageSensorIMXx05 : public CImageSensorLpdp {
 public:
  static constexpr std::uint32_t kNvmBytes = 6144;
  static constexpr std::uint16_t kArrayWidth = 4224, kArrayHeight = 3176;

  // A register, or a group of them with the high byte first, that every mode's list sets.
  struct ModeRegister {
    std::uint16_t address;
    std::uint8_t bytes;
    std::uint32_t values[9];  // by mode
  };

  struct Chip {
    SensorFamily::Model model;
    std::span<const SensorFamily::ReadOutWindow> windows;  // by mode
    std::span<const std::uint32_t> fineIntegration;        // by mode, pixel clocks
    std::span<const ModeRegister> modeRegisters;
    std::uint32_t photoModes;                         // a bit for each
    std::uint32_t fastestMode;                        // the binned one of 240 frames a second
    bool logsWindow;                                  // compares the rows that it reads with those of the table
    std::span<const sSensorRegister> trainingExtras;  // written before the link's other training set-up
  };

  // The record of a mode. Frame rates are 8.8; a binned mode has shorter lines and a higher least rate.
  static constexpr sCImageSensorConfig ModeRecord(std::uint16_t id, std::uint32_t index, std::uint16_t width,
                                                  std::uint16_t height, bool binned, std::uint16_t maxFrameRate,
                                                  std::uint32_t frameLength, std::uint16_t cropX, std::uint16_t cropY) {
    return {.sensorId = id,
            .outputWidth = width,
            .outputHeight = height,
            .binH = binned,
            .binV = binned,
            .maxFrameRate = maxFrameRate,
            .minFrameRate = static_cast<std::uint16_t>(binned ? 2 * kUnity : kUnity),
            .lineLength = binned ? 2556u : 4712u,
            .frameLength = frameLength,
            .pixelClock = 1'020'000'000,
            .regListIndex = index,
            .blackLevel = 16,
            .ifParamA = 5,
            .ifParamB = 1,
            .cropX = cropX,
            .cropY = cropY,
            .linkWord = 0x0100'0416,
            .pixelFormat = eFEPixelFormat{1}};
  }

  // Power and the link.
  int Reset() override;
  int Standby(bool on) override;    // stops the link, whatever the argument
  int FullLinkTraining() override;  // A failure is only logged; the receiver knows the link's state.
  // An index into the table of rates, 0xFFFF to end all changes, or a rate in units of 200 kHz.
  int MipiFreqConfigSet(std::uint64_t value) override;
  std::uint64_t PixFreqGet(std::uint64_t) const override { return Mode().pixelClock; }

  // Streaming.
  using CImageSensorLpdp::StreamingStart;
  int StreamingStart() override;
  int StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain) override;
  int StreamingStop() override;
  std::uint32_t GetFrameCount() override { return RegisterRead(SensorFamily::kFrameCounter, 1); }
  void FrameSkipIntervalSet(std::uint32_t interval) override;

  // Modes.
  void ConfigUpdate(std::uint64_t config) override;
  int ConfigSet(std::uint64_t config) override;  // resets the sensor, which must not be streaming
  void ReadOutSizeSet(bool window, std::uint16_t xStart, std::uint16_t xEnd, std::uint16_t yStart, std::uint16_t yEnd,
                      bool exact) override;
  void ReadOutOffsetGet(std::uint16_t* x, std::uint16_t* y, std::uint64_t config) const override;
  bool IsSifrOnGet(std::uint64_t config) const override { return config == 4 || config == 5; }
  bool IsPhotoConfiguration(std::uint32_t config) const override {
    return config < 32 && chip_.photoModes >> config & 1;
  }
  std::uint32_t FrameSizeQuery(std::uint32_t lines, bool roundUp) const override;

  // Exposure, gain and frame length. The driver's own copies change only when the bus has accepted the update.
  std::uint32_t FineIntegrationGet(std::uint32_t config) const override;
  std::uint32_t MinEITGet(std::uint32_t config) const override;
  std::uint32_t SensorShutterValueQuery(std::uint32_t exposure) const override;
  int ExposureUpdate(std::uint32_t exposure) override;
  int ExposureUpdate(std::uint32_t exposure, std::uint32_t secondExposure) override;
  int ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) override;
  int ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t secondTotalV, std::uint32_t exposure,
                               std::uint32_t secondExposure) override;
  int TotalVSizeSet(std::uint32_t totalV) override;
  int TotalVSizeSet(std::uint32_t totalV, std::uint32_t secondTotalV) override;
  std::uint16_t FrameRateSet(std::uint16_t rate) override;  // goes out with the next update
  using CImageSensorLpdp::AnalogGainUpdate;
  int AnalogGainUpdate(std::uint16_t gain, std::uint16_t secondGain) override;
  int DigitalGainUpdate(std::uint16_t gain) override;
  int DigitalGainUpdate(std::uint16_t gain, std::uint16_t secondGain) override;

  float SensorTemperatureReadGet() override;

  // The second image.
  void SifrSkipRatioSet(std::uint32_t ratio) override;
  std::uint32_t SifrReadoutOffsetQuery(std::uint32_t lines) const override { return (lines + 1) & ~1u; }
  std::uint32_t OffsetForSifrRDHeightGet() const override { return kSecondImageLead; }

  // The module.
  int NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) override;
  void InfoGet(sCImageSensorInfo* info) const override;
  void PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const override;

 protected:
  template <typename Driver>
  static CImageSensor* ProbeAndLog(const SensorFamily::Model& model, CSMBusController* bus, const char* name,
                                   CObject* parent, const sSensorModuleDeviceData* deviceData, std::uint64_t channel) {
    return SensorFamily::Probe<Driver>(model, bus, name, parent, deviceData, channel, [&](std::uint16_t identity) {
      return IdentityExamine(model, bus, identity, channel);
    });
  }
  static bool IdentityExamine(const SensorFamily::Model& model, CSMBusController* bus, std::uint16_t identity,
                              std::uint64_t channel);

  CImageSensorIMXx05(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake, const Chip& chip);

  // Parts of InitSettingsSet.
  void ModeListSend(std::uint32_t mode, std::size_t pairs,
                    std::initializer_list<std::span<const sSensorRegister>> extras);
  void SetHSOutputReg(int millivolts);

  int StreamingStartWith(std::uint32_t gain);
  std::uint16_t DefaultDriveLevel() const override;
  // The window starts from the corner of mode 0.
  SensorFamily::ModeGeometry GeometryOf(std::uint32_t config) const override;
  std::span<const SensorFamily::ReadOutWindow> Windows() const override { return chip_.windows; }

  // Prints the header, and says whether this module's memory is read with error correction.
  virtual SensorFamily::NvmCorrection NvmHeaderExamine(Nvm::Bytes header) const = 0;
  static void NvmHeaderPrint(Nvm::Bytes header);
  // The parts that every module has, its colour, its serial number and its date.
  void ModuleInfoComplete(const sModuleColorRatios& color);
  virtual const SensorFamily::ShadingGrid& Grid() const = 0;
  void LoadDefectTable();
  virtual void HermitDefectsAdd() = 0;

  const Chip& chip_;
  bool linkRateChanges_ = true;
  SensorFamily::SyscfgImage syscfg_;

 private:
  static constexpr std::uint32_t kLinesMask = 0x7FFFE;
  static constexpr std::uint32_t kSecondImageLead = 113;  // lines

  struct Rows {
    std::uint32_t start, end;
    bool operator==(const Rows&) const = default;
  };

  SensorFamily::PixelPosition Corner() const;  // of mode 0 in the array
  void LinkStop();
  int LinkRateOverride(std::uint64_t rate);
  int LinkRateTrigger();
  Rows OwnWindowPrepare(std::uint32_t* height);
  std::uint32_t QuietLine(const Rows& rows, bool exact) const;
  void IntegrationQueue(std::uint16_t reg, std::uint32_t exposure, std::uint32_t frameLines);

  std::optional<Rows> programmedRows_;
};
