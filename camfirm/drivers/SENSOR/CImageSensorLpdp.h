#pragma once

#include <array>

#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "camfirm/drivers/SENSOR/SensorFamily.h"

// The family's sensors with a serial link. They are of one design, and also share their flash output, test patterns,
// black-level readings, and the second, shorter exposure of a frame (SIFR) with its thumbnails. A driver overrides what
// its chip does otherwise.
class CImageSensorLpdp : public CImageSensorFamily {
 public:
  struct Link {
    std::uint16_t auxWindow;  // the first register of the auxiliary channel
    int auxPolls;             // how often an answer is looked for
    bool auxPollWaits;        // a tick each time
  };

  eImageSensorInterface InterfaceType() const override { return SENSOR_INTERFACE_LPDP; }
  // Reads up to 15 bytes of the receiver's registers over the auxiliary channel. Returns 0 or kFailed.
  int LPDPAuxRead(std::uint32_t address, std::uint8_t length, std::uint8_t* out);
  // 200 to 450 mV in steps of 25, or 0xFFFF for the default. The sensor gets it with the next mode.
  int SensorHsOutputLevelSet(std::uint16_t millivolts) override;

  std::uint64_t MipiFreqGet(std::uint64_t index) const override { return LpdpFreqGet(index) / 2; }
  std::uint64_t LpdpFreqGet(std::uint64_t index) const override;  // the override, if there is one

  int OutputSizeSet(std::uint16_t width, std::uint16_t height) override;
  int StartPositionSet(std::uint16_t x, std::uint16_t y) override;
  void ImageDataRegionGet(std::uint64_t config, sBTRect* region) const override;
  void BinningModeSupportGet(std::uint32_t config, std::uint32_t* modes) const override;
  int SetBinningMode(eImageSensorBinningType mode) override { return BinningTypeCheck(mode); }
  int InverseBinningGainFactorSet(std::uint16_t factor) override { return BinningGainSet(factor); }
  using CImageSensorFamily::AnalogGainUpdate;
  int AnalogGainUpdate(std::uint16_t gain) override;  // A code that the sensor holds already is not written.

  // The patterns of the link are only remembered unless the sensor streams, and take up to half a second.
  int TestPatternSet(std::uint32_t pattern, bool enable) override;

  int FlashOutPulseConfig(float delayMicroseconds, float widthMicroseconds) override;
  int FlashOutRequest(bool on) override;
  int FlashOutTrigger() override;

  int BlackLevelClampEnable(bool on) override;
  void ReadBlackLevel(int* image, int* second, bool wantTotal, bool wantColors,
                      bool wantSecond) override;  // 0 if unread

  void ThumbnailSet(std::uint64_t decimationX, std::uint64_t decimationY) override;
  // Any output may be null. The size, twice a thumbnail's, is given only if both of its outputs are.
  void ThumbnailGet(std::uint32_t config, std::uint32_t* decimationX, std::uint32_t* decimationY, std::uint64_t* width,
                    std::uint64_t* height) const override;
  void ThumbnailEnable(eImageSensorDataType kind, bool on) override;
  std::uint64_t NonImageDataMaxSizeGet(std::uint32_t config) const override;
  std::uint16_t SIFRRatioGet() const override { return sifrOn_ ? hdrRatioApplied_ : kUnity; }
  std::uint32_t SifrSkipRatioGet() const override { return sifrSkipRatio_; }

  // Levels from 100 to 104 are commands for DebugCommand. 190 makes the sensor the master of a pair, and 191 ends that.
  int DbgLevelSet(int level) override;

 protected:
  enum TestPattern : std::uint32_t {
    kColorBars,
    kGrey,
    kRed,
    kGreen,
    kBlue,
    kPseudoRandom,
    kLinkPN31,
    kLinkPRBS7,
    kLinkD10_2,
    kTestPatterns
  };
  static constexpr int kPrintFocusLimits = 104;
  static constexpr std::uint64_t kRateUnitHz = 200'000;  // of the link's rates
  static constexpr std::uint64_t kMaxRefusedRate = 4096;

  enum Lanes : std::uint8_t { kFirstLane = 0x0F, kBothLanes = 0xFF };  // their bits in the receiver's status
  struct Training {
    Lanes lanes;
    int attempts;
    std::uint8_t expectedCount = 0;  // in the third byte of the sensor's own status
  };

  // How the link sleeps between frames. The receiver needs the same values.
  struct LinkParameters {
    std::uint16_t steps;
    std::uint8_t wakeTime = 0x3E;
    std::uint16_t sleepTimes[2] = {1000, 1000};
    std::uint8_t settling = 24;
  };
  static constexpr std::uint8_t kUnset = 0xFF;

  // What a sensor writes for its role in a pair, after the registers that all have.
  struct SyncPins {
    std::span<const sSensorRegister> master, slave, alone;
  };
  static const SyncPins kUsualSyncPins;

  struct BlackLevelRegisters {
    std::uint16_t total, colors;
  };

  // A mode's list, as far as it follows from the mode's records.
  using ModeList = std::array<sSensorRegister, 30>;
  using RegisterValues = std::array<std::uint16_t, 10>;

  CImageSensorLpdp(const char* name, CObject* parent, CSMBusController* bus, const sSensorModuleDeviceData* deviceData,
                   bool fake, const SensorFamily::Model& model, const Link& link);

  virtual std::uint16_t DefaultDriveLevel() const { return BoardDriveLevel(); }
  std::uint16_t BoardDriveLevel() const { return DriveLevelOfCamera(channel_); }
  static std::uint16_t DriveLevelOfCamera(std::uint64_t channel);
  bool IsDriveLevel(int millivolts) const { return millivolts >= 200 && millivolts <= maxDriveLevel_; }
  virtual void LinkPatternStart(TestPattern pattern);
  virtual void DebugCommand(int command) = 0;
  void FocusLimitsPrint(const char* tag, int infinity, int macro) const;
  const char* LegacyFocusLimitsPrint() const;  // returns the module's code
  void FocusCalibrationPrint(std::uint32_t project, std::uint16_t infinity, std::uint16_t macro) const;
  void RegistersUpdateSlowly(std::initializer_list<sSensorRegister> bytes);
  void LinkPN31Start();

  void AuxAddressSet(std::uint32_t address);
  bool AuxAnswerWait();                             // gives up after the link's number of polls
  void LinkTrainingWait(const Training& training);  // The outcome is only logged.
  std::uint16_t LinkRate() const;
  void LinkRateQueue(std::uint16_t rate);
  // Queues a rate that is not in the table and makes it the override. A change of more than 5 % is refused with 1.
  int RunningLinkRateOverride(std::uint64_t rate);
  void FrameInFlightWait();
  void SyncConfigure(const SyncPins& pins, bool follows);

  // The sensor maker's lists are not public. These stand in for them with as many writes.
  void MakerListSend(std::size_t pairs);
  ModeList ModeListMake(std::uint32_t config, std::uint32_t clocksPerPixel) const;
  void MadeListSend(const ModeList& list, std::size_t pairs);
  // The digital crop, the columns and rows read, the output size and the rows sent, as a mode's list sets them.
  static RegisterValues RegisterValuesOf(std::span<const sSensorRegister> list, std::uint8_t defaultEndRowHigh = 0x0B);
  std::uint32_t TimingReadBack();  // returns the first row that is read out
  // Queues the first and the last row as one burst: those sent, and before them with `alsoRead` the same as those read.
  // `bytes` must live until the trigger.
  void RowsQueue(std::uint32_t start, std::uint32_t end, bool alsoRead, std::uint8_t (&bytes)[10]);
  void ImageStreamEnable();

  // A second gain of 0 is not written.
  int AnalogGainsUpdate(std::uint16_t gain, std::uint16_t secondGain, std::uint8_t secondImage);
  int DigitalGainsUpdate(std::uint16_t gain, std::uint16_t secondGain);
  int WhiteBalanceClipUpdate(std::uint16_t red, std::uint16_t blue);  // of the second image; 4096 is a gain of 1

  void BlackLevelsRead(BlackLevelRegisters registers, int* values, bool wantTotal, bool wantColors);
  void SecondBlackLevelsRead(BlackLevelRegisters registers, int* values);

  void FlashHiPeriod1Line();
  void FlashPulseQueue(float delayMicroseconds, float widthMicroseconds, std::uint32_t delayMask);
  void FlashFramesQueue();

  void ThumbnailSizesSet(std::uint64_t decimationX, std::uint64_t decimationY);  // without telling the sensor
  // As ThumbnailGet, but with a thumbnail's own size in the current mode.
  void HalvedThumbnailGet(std::uint32_t* decimationX, std::uint32_t* decimationY, std::uint64_t* width,
                          std::uint64_t* height) const;
  std::uint64_t ThumbnailPixels(const sCImageSensorConfig& mode) const;
  // The size of a mode's image divided by the thumbnails' decimation. A thumbnail is half as wide and half as high.
  SensorFamily::PixelPosition DecimatedSize(const sCImageSensorConfig& mode) const;

  std::uint16_t driveLevel_ = 0;  // mV
  std::uint16_t maxDriveLevel_ = 450;
  bool namesItselfInErrors_ = false;
  std::span<const std::uint16_t> linkRates_;
  std::uint32_t linkRateOverride_ = 0;  // 0: the table's
  LinkParameters linkParameters_ = {.steps = 0x0200};
  std::uint8_t linkUpdate_ = kUnset, linkSleeps_ = kUnset;
  std::uint32_t secondTotalV_ = 0;
  std::uint32_t readOutHeight_ = 0;
  sApsCalData aps_;
  bool sifrOn_ = false;
  std::uint32_t sifrSkipRatio_ = 0;
  std::uint8_t thumbnailDecimation_[2] = {8, 8};

 private:
  void TestPatternStart(std::uint32_t pattern);
  void LinkPatternStop();

  const Link& link_;
  std::uint32_t testPattern_ = kColorBars;
};
