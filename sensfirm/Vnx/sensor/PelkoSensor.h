#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "sensfirm/Vnx/sensor/SensorController.h"
#include "sensfirm/Vnx/sensor/SensorPowerLogs.h"
#include "sensfirm/Vnx/service/VnxService.h"
#include "sensfirm/Vnx/util/PairTable.h"

class ComponentCheck;
class TypedRecordWriter;

// A sensor as a service. Clients ask for samples at an interval; the sensor has power while any of them does. A driver
// derives from it, overrides the hardware operations below and publishes what it decodes:
//
//   if (shouldReport(time)) { noteSample(time); sendSample(...); }
//
// Times and intervals are in microseconds, an interval of 0 means off. A client is known by the identity with which it
// subscribes to the sensor's data: commands carry it as `extra`. For the host that is the endpoint.
class PelkoSensor : public VnxService {
 public:
  enum FormatMode : std::uint32_t { kChipValues = 0, kUncalibrated = 1, kCalibrated = 2 };
  enum Stream : std::uint32_t { kSamples = 0, kSecondary = 1 };  // secondary samples go to every client
  static constexpr std::int32_t kNoDither = -1;
  static constexpr std::uint32_t kCurrentState = 3;  // kind of dump

  static inline bool reportsSamples = true;  // false: only sensors with their report-enable property set do

  // Hardware operations. `on` and intervals come in the order: power mode, enabled, active, configure.
  virtual VnxStatus setPowerMode(bool /*on*/) { return VNX_ST_UNSUPPORTED; }
  virtual VnxStatus setEnabled(bool /*on*/) { return VNX_ST_UNSUPPORTED; }
  virtual VnxStatus setActive(bool /*on*/) { return VNX_ST_OK; }
  virtual VnxStatus configure(std::uint32_t /*interval*/, std::uint32_t /*batch*/) { return VNX_ST_UNSUPPORTED; }
  virtual VnxStatus readRegister(std::uint32_t address, void* buffer, std::uint32_t length) = 0;
  virtual VnxStatus writeRegister(std::uint32_t address, const void* data, std::uint32_t length) = 0;
  virtual std::span<const std::uint8_t> registerList() const { return {}; }
  // Level in 1/65536, amplitude in units of the samples. Needed by sensors that publish motion samples.
  virtual std::int32_t ditherAmplitude(std::uint32_t /*level*/) { return kNoDither; }
  // Whether the test mode may change. The record is what the host sent, the new mode in its first word.
  virtual VnxStatus testSupport(std::uint32_t oldMode, std::uint32_t newMode, const void* record, std::uint32_t length);
  virtual void dumpState(std::uint32_t kind, TypedRecordWriter& writer);  // kinds: see ComponentCheck::dump
  virtual VnxStatus readTestData(std::uint32_t* /*interval*/) { return VNX_ST_UNSUPPORTED; }  // as the chip has it
  // The driver's power modes. `length` is the room, then the length of the answer.
  virtual VnxStatus readTestResult(void* /*out*/, std::uint32_t* /*length*/) { return VNX_ST_UNSUPPORTED; }

  // For drivers. Texts and tables are kept by reference.
  void setNames(std::uint32_t chip, const char* vendor, const char* part, const char* revision);
  void setSupportedIntervals(PairTable descending) { intervals_ = descending; }
  bool nearestInterval(std::uint32_t interval, TablePair* out) const;  // false: none is as short, `out` is the shortest
  // The chip's has changed. With a multiplier it leaves out that many samples but one.
  void setDriverInterval(std::uint32_t interval, std::uint32_t multiplier = 1);
  void applyBatchPeriod(std::uint32_t period);
  void broadcastInterval(std::uint32_t period);
  bool shouldReport(std::uint64_t time);  // once for each sample
  void noteSample(std::uint64_t time);
  // A packet with the sample's number in the stream, 16 bits, and the payload behind it. `extra` follows.
  void sendSample(VnxReportCode code, std::uint64_t time, const VnxBuffer& payload, Stream stream, std::uint32_t flags,
                  const VnxBuffer& extra = {});
  void notifySystick(std::uint64_t time);                     // of the last sample of a batch
  void setPower(std::uint32_t interval, const void* client);  // without a client: has another look at the requests
  void setSettleDelay(std::uint32_t delay) { settleDelay_ = delay; }
  void setSettleDeadline(std::uint64_t time) { settleDeadline_ = time; }  // samples up to then aren't reported
  void setEarliestSample(std::uint64_t time) { earliestSample_ = time; }  // likewise, whatever happens to the power

  void setController(SensorController* controller) { controller_ = controller; }  // done by its constructor
  SensorController& controller() const { return *controller_; }

  bool isPowered() const { return state_ & kPowered; }
  std::uint32_t sampleInterval() const { return sampleInterval_; }
  std::uint32_t sampleSpacing() const { return sampleSpacing_; }  // with what the chip leaves out
  std::uint32_t batchInterval() const { return batchInterval_; }
  std::uint32_t clientMode() const { return clientMode_; }  // the smallest that clients ask for, as the driver reads it
  FormatMode formatMode() const { return formatMode_; }
  std::uint8_t auxiliary() const { return auxiliary_; }  // set by the host, for the driver
  std::uint64_t lastSampleTime() const { return lastSampleTime_; }
  std::uint32_t sampleCount(Stream stream = kSamples) const { return counts_[stream]; }

  void ready(RunLoop* runLoop) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  void broadcast(std::uint32_t event, MVK_argument first, MVK_argument second, MVK_argument third,
                 void* extra) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;

 protected:
  void setFormatMode(FormatMode mode) { formatMode_ = mode; }
  // Refuses every property but the lock's own while the sensor is locked for a test.
  virtual VnxStatus checkLocked(std::uint32_t key) const;

  // Of properties. `length` is the room, then the length of the answer; too little room is a bad argument.
  static VnxStatus answerBytes(void* out, std::uint32_t* length, const void* data, std::uint32_t size);
  template <typename T>
  static VnxStatus answer(void* out, std::uint32_t* length, const T& value) {
    return answerBytes(out, length, &value, sizeof value);
  }
  static VnxStatus answerText(void* out, std::uint32_t* length, const char* text);  // null: unsupported
  // The table's keys, or the rates in Hz if they are intervals. Rates below 1 Hz are left out.
  static VnxStatus answerKeys(void* out, std::uint32_t* length, PairTable pairs, bool asRates = false);

 private:
  enum StateBit : std::uint8_t { kPowered = 1, kDriverPower = 2 };

  struct Names {
    std::uint32_t chip = 0;
    const char* vendor = nullptr;
    const char* part = nullptr;
    const char* revision = nullptr;
  };

  void turnOn(std::uint32_t interval);
  bool powerUp();
  void turnOff();
  void powerDown(std::uint8_t mask);
  void updateClientMode(bool reconfigure);
  void configureAgain();
  void setControl(SensorController::Control bit, bool on);
  void setBatchInterval(std::uint32_t interval, const void* client);

  VnxStatus setTestLock(bool on);
  VnxStatus setTestMode(const void* record, std::uint32_t length);
  void leaveTestMode(SensorController::TestMode mode);
  void enterTestMode(SensorController::TestMode mode, const void* record, std::uint32_t length);
  void setOwnInterval(std::uint32_t interval, void* client);

  std::optional<std::uint32_t> getNumber(std::uint32_t key) const;
  VnxStatus getBatching(void* out, std::uint32_t* length) const;
  VnxStatus getTestData(void* out, std::uint32_t* length);
  VnxStatus dumpRegisters(void* out, std::uint32_t* length);
  VnxStatus listClients(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length);
  VnxStatus readRegisters(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length);
  VnxStatus writeRegisters(const void* input, std::uint32_t inputLength);

  SensorController* controller_ = nullptr;
  ComponentCheck* check_ = nullptr;  // null: nobody watches the stream
  SensorPowerLogs powerLogs_;
  Names names_;
  PairTable intervals_;

  std::uint8_t state_ = 0;
  bool testLocked_ = false;
  bool hostPower_ = false;  // the host asks for samples
  std::uint8_t auxiliary_ = 0;
  FormatMode formatMode_ = kCalibrated;
  std::uint32_t reportEnable_ = 0;
  std::uint32_t counts_[2] = {};

  std::uint32_t settleDelay_ = 0;
  std::uint64_t settleDeadline_ = 0;
  std::uint64_t earliestSample_ = 0;
  std::uint64_t lastSampleTime_ = 0;

  std::uint32_t sampleInterval_ = 0;
  std::uint32_t sampleSpacing_ = 0;
  std::uint32_t batchInterval_ = 0;
  std::uint32_t hardwareBatch_ = 0;
  std::uint32_t publishedBatch_ = 0;
  std::uint32_t samplesPerHostBatch_ = 0;
  std::uint32_t clientMode_ = 0;
  std::uint32_t forcedClientMode_ = 0;
};
