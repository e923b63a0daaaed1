#pragma once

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

  // The patterns of the link are only remembered unless the sensor streams, and take up to half a second.
  int TestPatternSet(std::uint32_t pattern, bool enable) override;

  int FlashOutPulseConfig(float delayMicroseconds, float widthMicroseconds) override;
  int FlashOutRequest(bool on) override;
  int FlashOutTrigger() override;

  int BlackLevelClampEnable(bool on) override;
  void ReadBlackLevel(int* image, int* second, bool wantTotal, bool wantColors,
                      bool wantSecond) override;  // 0 if unread

  void ThumbnailSet(std::uint64_t decimationX, std::uint64_t decimationY) override;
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
  };
  static constexpr int kPrintFocusLimits = 104;

  CImageSensorLpdp(const char* name, CObject* parent, CSMBusController* bus, const sSensorModuleDeviceData* deviceData,
                   bool fake, const SensorFamily::Model& model, const Link& link);

  virtual std::uint16_t DefaultDriveLevel() const { return BoardDriveLevel(); }
  std::uint16_t BoardDriveLevel() const;
  static bool IsDriveLevel(int millivolts) { return millivolts >= 200 && millivolts <= 450; }
  virtual void LinkPatternStart(TestPattern pattern);
  virtual void DebugCommand(int command) = 0;
  void FlashHiPeriod1Line();
  // The size of a mode's image divided by the thumbnails' decimation. A thumbnail is half as wide and half as high.
  SensorFamily::PixelPosition DecimatedSize(const sCImageSensorConfig& mode) const;

  std::uint16_t driveLevel_ = 0;  // mV
  bool sifrOn_ = false;
  std::uint32_t sifrSkipRatio_ = 0;
  std::uint8_t thumbnailDecimation_[2] = {8, 8};

 private:
  void TestPatternStart(std::uint32_t pattern);
  void LinkPatternStop();
  void RegistersUpdateSlowly(std::initializer_list<sSensorRegister> bytes);

  const Link& link_;
  std::uint32_t testPattern_ = kColorBars;
};
