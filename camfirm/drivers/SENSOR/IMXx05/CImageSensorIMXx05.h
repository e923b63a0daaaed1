#pragma once

#include <optional>

#include "camfirm/drivers/SENSOR/SensorFamily.h"

// What the IMX405 and the IMX505 share, which is nearly everything. Both read out of an array of 4224 x 3176 pixels and
// send over a serial link. In modes 4 and 5 a second, shorter exposure (SIFR) follows each image.
class CImageSensorIMXx05 : public CImageSensorFamily {
 public:
  static constexpr std::uint32_t kNvmBytes = 6144;
  static constexpr std::uint16_t kArrayWidth = 4224, kArrayHeight = 3176;

  struct ReadOutWindow {
    std::uint16_t xStart, xEnd, yStart, yEnd, digitalCropX, digitalCropY;
  };

  // A register, or a group of them with the high byte first, that every mode's list sets.
  struct ModeRegister {
    std::uint16_t address;
    std::uint8_t bytes;
    std::uint32_t values[9];  // by mode
  };

  struct Chip {
    std::uint16_t id;
    std::uint16_t address;
    const char* logSource;
    std::span<const sCImageSensorConfig> modes;
    std::span<const ReadOutWindow> windows;          // by mode
    std::span<const std::uint32_t> fineIntegration;  // by mode, pixel clocks
    std::span<const ModeRegister> modeRegisters;
    std::uint32_t photoModes;   // a bit for each
    std::uint32_t fastestMode;  // the binned one of 240 frames a second
    bool centred;               // Crops count from the window of mode 0, which lies in the middle of the array.
    std::span<const SensorFamily::PowerStep> powerOn, powerOff;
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
  std::uint32_t IDGet() const override { return chip_.id; }
  void PowerOn() override { SensorFamily::PowerSequenceRun(chip_.powerOn, powerRails_, true); }
  void PowerOff() override { SensorFamily::PowerSequenceRun(chip_.powerOff, powerRails_, false); }
  int Reset() override;
  int Standby(bool on) override;  // stops the link, whatever the argument
  eImageSensorInterface InterfaceType() const override { return SENSOR_INTERFACE_LPDP; }
  int FullLinkTraining() override;  // A failure is only logged; the receiver knows the link's state.
  // Reads up to 15 bytes of the receiver's registers over the auxiliary channel. Returns 0 or kFailed.
  int LPDPAuxRead(std::uint32_t address, std::uint8_t length, std::uint8_t* out);
  // 200 to 450 mV in steps of 25, or 0xFFFF for the default. The sensor gets it with the next mode.
  int SensorHsOutputLevelSet(std::uint16_t millivolts) override;
  // An index into the table of rates, 0xFFFF to end all changes, or a rate in units of 200 kHz.
  int MipiFreqConfigSet(std::uint64_t value) override;
  std::uint64_t MipiFreqGet(std::uint64_t index) const override { return LpdpFreqGet(index) / 2; }
  std::uint64_t LpdpFreqGet(std::uint64_t index) const override;
  std::uint64_t PixFreqGet(std::uint64_t) const override { return Mode().pixelClock; }

  // Streaming.
  using CImageSensorFamily::StreamingStart;
  int StreamingStart() override;
  int StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain) override;
  int StreamingStop() override;
  void FrameSkipIntervalSet(std::uint32_t interval) override;

  // Modes.
  void ConfigUpdate(std::uint64_t config) override;
  int ConfigSet(std::uint64_t config) override;  // resets the sensor, which must not be streaming
  void ReadOutSizeSet(bool window, std::uint16_t xStart, std::uint16_t xEnd, std::uint16_t yStart, std::uint16_t yEnd,
                      bool exact) override;
  void ReadOutOffsetGet(std::uint16_t* x, std::uint16_t* y, std::uint64_t config) const override;
  int OutputSizeSet(std::uint16_t width, std::uint16_t height) override;
  int StartPositionSet(std::uint16_t x, std::uint16_t y) override;
  void HDRConfigGet(std::uint32_t config, std::uint32_t ratio, sSensorHDRInfo* info) const override;
  bool IsSifrOnGet(std::uint64_t config) const override { return config == 4 || config == 5; }
  void BinningModeSupportGet(std::uint32_t config, std::uint32_t* modes) const override;
  int SetBinningMode(eImageSensorBinningType mode) override { return mode == 1 || mode == 2 ? 0 : 1; }
  bool IsPhotoConfiguration(std::uint32_t config) const override {
    return config < 32 && chip_.photoModes >> config & 1;
  }
  void ImageDataRegionGet(std::uint64_t config, sBTRect* region) const override;
  void SensorDigitalCropGet(std::uint16_t* x, std::uint16_t* y) const override;
  std::uint32_t FrameSizeQuery(std::uint32_t lines, bool roundUp) const override;

  // Exposure, gain and frame length. The driver's own copies change only when the bus has accepted the update.
  std::uint32_t LatchPointLineCountGet(eImageSensorUpdateType) const override { return 1; }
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
  int AnalogGainUpdate(std::uint16_t gain) override;
  int AnalogGainUpdate(std::uint16_t gain, std::uint16_t secondGain) override;
  int DigitalGainUpdate(std::uint16_t gain) override;
  int DigitalGainUpdate(std::uint16_t gain, std::uint16_t secondGain) override;
  int InverseBinningGainFactorSet(std::uint16_t factor) override;

  // The module's memory.
  int NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) override;
  void InfoGet(sCImageSensorInfo* info) const override;

  // UNBUILT: defects, black level, temperature, test patterns, flash, thumbnails, the second image's skip ratio, the
  // serial number, lens shading and the calibration getters.

 protected:
  using NvmHeader = std::uint8_t[SensorFamily::kNvmPageBytes];
  enum NvmCorrection : std::uint8_t { kCorrectionOn = 0x21, kCorrectionOff = 0x29 };

  CImageSensorIMXx05(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake, const Chip& chip);

  // Powers the sensor if the supply leaves that to the driver, and checks its identity and memory. It stays powered
  // only if a driver is returned.
  template <typename Driver>
  static CImageSensor* Probe(const Chip& chip, CSMBusController* bus, const char* name, CObject* parent,
                             const sSensorModuleDeviceData* deviceData, std::uint64_t channel) {
    sPowerRailInfo rails;
    Driver* driver = Answers(chip, bus, channel, &rails) ? new Driver(name, parent, bus, deviceData, false) : nullptr;
    if (!driver) {
      SensorFamily::PowerSequenceRun(chip.powerOff, rails, false);
      return nullptr;
    }
    driver->AuxWordSet(channel);
    driver->PowerRailUpdate(&rails);
    return driver;
  }

  // Parts of InitSettingsSet.
  void MakerListSend(std::size_t pairs);
  void ModeListSend(std::uint32_t mode, std::size_t pairs,
                    std::initializer_list<std::span<const sSensorRegister>> extras);
  void SetHSOutputReg(int millivolts);
  void TimingReadBack();
  std::uint16_t LinkRate() const;  // in units of 200 kHz
  std::uint16_t ConfigurationCode() const;

  int StreamingStartWith(std::uint32_t gain);
  void RevisionRead();
  std::uint8_t Revision() const { return moduleInfo_.sensorVersion & 0xFF; }
  std::uint16_t BoardDriveLevel() const;
  std::uint16_t DefaultDriveLevel() const;
  // Prints the header, and says whether this module's memory is read with error correction.
  virtual NvmCorrection NvmHeaderExamine(const NvmHeader& header) const = 0;
  static void NvmHeaderPrint(const NvmHeader& header);

  const Chip& chip_;
  std::uint16_t driveLevel_ = 0;  // mV
  bool linkRateChanges_ = true;
  std::uint32_t secondTotalV_ = 0;
  bool sifrOn_ = false;
  std::uint32_t sifrSkipRatio_ = 0;
  std::uint32_t thumbnailDecimation_[2] = {8, 8};

 private:
  static constexpr std::uint32_t kLinesMask = 0x7FFFE;

  struct Rows {
    std::uint32_t start, end;
    bool operator==(const Rows&) const = default;
  };

  static bool Answers(const Chip& chip, CSMBusController* bus, std::uint64_t channel, sPowerRailInfo* rails);
  void LinkStop();
  int LinkRateOverride(std::uint64_t rate);
  void LinkRateQueue(std::uint16_t rate);
  int LinkRateTrigger();
  Rows OwnWindowPrepare(std::uint32_t* height);
  std::uint32_t QuietLine(const Rows& rows, bool exact) const;
  void IntegrationQueue(std::uint16_t reg, std::uint32_t exposure, std::uint32_t frameLines);

  std::uint32_t linkRateOverride_ = 0;  // in units of 200 kHz; 0: the table's
  std::optional<Rows> programmedRows_;
  std::uint32_t readOutHeight_ = 0;
};
