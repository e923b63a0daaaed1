#pragma once

#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"
#include "sensfirm/XWQALSDrivers/ALSExposure.h"
#include "sensfirm/XWQALSDrivers/ALSXWQDriver.h"

// A light sensor with six channels. Each of its results becomes a report with the light's intensity and colour.
class ALSCT721 final : public ALSXWQDriver {
 public:
  void handleInterrupt() override;
  std::uint32_t integrationTime() const override;
  VnxStatus loadALSCalibrationData(const void* block, std::uint32_t length) override;
  VnxStatus setSensorEnabled(bool on) override;
  VnxStatus setALSReportInterval(std::uint32_t interval) override;
  VnxStatus updateGain() override;
  void alsWakeUpCallback() override;

  VnxStatus init(RunLoop* runLoop) override;
  VnxStatus probe(RunLoop* runLoop, std::uint32_t* score) override;
  VnxStatus start(RunLoop* runLoop) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;

 private:
  static constexpr std::uint32_t kCycleTime = 2780;  // microseconds of integration

  struct [[gnu::packed]] Result {
    bool isValid() const { return status & 2; }
    bool isSaturated() const { return status & 4; }

    std::uint8_t status;
    ALSCounts channels;
  };
  static_assert(sizeof(Result) == 13);

  struct Light {
    ALSCounts counts;
    ALSChannels channels;
    float lux;
    float colorTemperature;  // K
  };

  static std::uint8_t integrationCode(std::uint32_t microseconds);
  void takeResult(const Result& result, std::uint64_t time);
  bool adapt(const ALSCounts& counts, bool isSaturated);  // true: the sensor has started anew
  Light measure(const ALSCounts& counts) const;
  Light brightest(const ALSCounts& counts) const;
  float timeScale() const;
  void report(std::uint8_t status, const Light& light, std::uint64_t time);

  bool adaptsItself() const { return hasAutomaticGain_ && !detectsOcclusion_; }
  bool isSecondRevision() const { return (revision_ & 3) == 3; }
  VnxStatus switchOn(std::uint32_t interval);  // until it is switched off
  VnxStatus switchOff();
  VnxStatus disableSensor();
  VnxStatus restartSensor();
  void selectMode(std::uint32_t interval);
  VnxStatus updateIntegrationTime();
  void enableSensorTimerCallback();
  void readAZOffsetsCallback();

  VnxStatus setReportInterval(std::uint32_t interval);
  VnxStatus setTestGain(std::uint32_t mask);
  VnxStatus setTestMode(bool on);
  VnxStatus setOcclusionDetection(bool on);
  VnxStatus setSynchronised(bool on);

  ALSCalibration calibration_;
  ALSExposure exposure_{calibration_, log_};
  TimerRunLoopEventSource enableTimer_;
  TimerRunLoopEventSource autoZeroTimer_;

  std::uint32_t chipWord_ = 0;
  std::uint8_t revision_ = 0;
  std::uint8_t integrationCode_ = 36;

  bool isPowered_ = false;
  bool isTesting_ = false;
  bool isPausing_ = false;            // in full sun, until the enable timer expires
  bool followsWakeHint_ = false;      // until the first report
  std::uint32_t wantedInterval_ = 0;  // what the host has asked for meanwhile
  bool hasAutomaticGain_ = false;
  bool detectsOcclusion_ = false;
  bool isSynchronised_ = false;
  bool reportsAutoZero_ = false;
  bool reportsCounts_ = false;

  std::uint32_t reports_ = 0;
  ALSCounts overrides_ = {};
  std::array<bool, kALSChannels> isOverridden_ = {};
  std::array<std::int16_t, kALSChannels> autoZero_ = {};
};
