/*
 * Holds the state of the proximity radar service: its timers, the chip, the detector, the client
 * list and what has been asked of the next scan. Both timers lead to onScanTimer() and the chip
 * answers through onScanComplete(), while requests come in through the overridden methods. A
 * request such as the first state subscription leaves a note under stateLock_ and signals the scan
 * timer, unless a measurement is running. The order of the members matters, since some are built
 * from others above them.
 */
#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "sensfirm/TarvekFirmwareLIB/TarvekCalibration.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekDetector.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekMeasurement.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekMode.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekPathSelection.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekReports.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekSettings.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekStatistics.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekStatus.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekTolvinCoexManager.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekXWQClientManager.h"
#include "sensfirm/TarvekFirmwareLIB/VL62L0.h"
#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"
#include "sensfirm/Vnx/service/VnxService.h"
#include "sensfirm/Vnx/util/PowerStateLog.h"

// The proximity radar: scans as often as the host and other services need it. All scans run on its own run loop.
class TarvekService final : public VnxService {
 public:
  // Has to succeed before start() and ready(), which use the run loop and the timers that are set
  // up here.
  VnxStatus init(RunLoop* runLoop) override;
  VnxStatus start(RunLoop* runLoop) override;
  void ready(RunLoop* runLoop) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus getPropertyByName(const char* name, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) override;
  VnxStatus readData(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length,
                     VnxRequest* request) override;
  VnxStatus writeData(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length,
                      VnxRequest* request) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;
  // The empty body means that enabling or disabling an endpoint changes nothing in the service.
  void setEndpointEnabled(HostEndpoint*, bool) override {}

 private:
  // kMeasuring is the one state in which fireScanTimer() doesn't signal the timer.
  enum ScanState : std::uint8_t { kIdle, kStarting, kMeasuring, kProcessing, kScheduling, kWaiting };
  enum FastLimiter : std::uint8_t { kFullScan, kFastScan, kUnlimited };  // while something is near
  // Declared without its body, which is enough here because the methods below take it by
  // reference.
  class Value;

  // Static, so that it can be handed to the reporter as a plain function. The service comes back
  // as self.
  static std::uint64_t reportResidency(void* self, std::uint32_t state, std::uint64_t* entries);
  void registerResidency();

  VnxStatus subscribe(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length);
  VnxStatus addClient(VnxServiceRow* client, TarvekXWQClientManager::Event event);
  void fireScanTimer();  // with the lock, under which the reason was noted

  VnxStatus readValue(std::uint8_t key, std::uint32_t capacity, Value& value);
  VnxStatus writeValue(std::uint8_t key, const std::uint8_t* data, std::uint32_t length);
  VnxStatus requestMode(std::uint8_t mode);
  VnxStatus readSerialNumber(Value& value);
  VnxStatus readRegisters(Value& value);
  VnxStatus readDetector(std::uint8_t key, Value& value);
  VnxStatus writeRegisters(const std::uint8_t* data, std::uint32_t length);
  VnxStatus tune(std::uint8_t key, const std::uint8_t* data);
  VnxStatus controlDetector(std::uint8_t key, const std::uint8_t* data);
  void restartDetector(std::uint8_t what);
  VnxStatus simulateFaceModule(const std::uint8_t* data);
  VnxStatus loadCalibration(const std::uint8_t* data);
  void setPathChoice(std::uint8_t mode, std::uint8_t parameter);

  void onScanTimer();
  void checkMeasurement();
  void startScan();
  void onScanComplete(bool isValid, std::uint64_t time);
  void processScan();
  void measure();
  TarvekDetector::Scan describeScan();
  void detect(const TarvekDetector::Scan& scan);
  void pushEvent(const TarvekDetector::Event& event) const;

  std::uint32_t statusWord();
  std::uint16_t overridden(std::uint16_t state) const;
  TarvekReports::State describeState(std::uint32_t word, std::uint16_t state) const;
  TarvekReports::Output latestOutput() const;
  // The body isn't in the header, so a call needs the definition in its own source file or an
  // instantiation elsewhere.
  template <typename Report>
  void post(const Report& report);
  void reportState(std::uint32_t word);
  void reportEnd();
  void dispatchState(std::uint32_t word);
  void sendDetails(std::uint32_t word);
  void postValues(const TarvekReports::Header& header);
  void postSignals(const TarvekReports::Header& header);

  void scheduleNextScan();
  TarvekMode takeMode();
  TarvekMode chooseMode() const;
  void changeMode(TarvekMode mode);
  void endScans(TarvekMode next);
  void timeTrigger(TarvekMode from, TarvekMode to);
  void limitScans();
  void wakeChip();
  void powerChipDown();
  void prepareChip();
  void switchChirps();
  void applyUpdates();
  std::uint16_t chooseOverride() const;
  std::uint8_t choosePaths();
  void adjustChip(bool channelChanged);
  void chooseRate();
  void accountMode();
  void planScan();

  // Null until init() has created the service's own loop.
  RunLoop* runLoop_ = nullptr;
  TimerRunLoopEventSource scanTimer_;
  TimerRunLoopEventSource coexTrigger_;
  // Members are built in the order of their declaration, so coexTrigger_ exists when coex_ is
  // given it, just as status_ does for chip_ below. Keep both pairs in this order.
  TarvekTolvinCoexManager coex_{coexTrigger_};
  TarvekStatus status_;
  VL62L0 chip_{status_};
  TarvekXWQClientManager clients_;
  TarvekPathSelection paths_;
  TarvekStatistics statistics_;
  // Atomic, as ready() sets it and processCommand() reads it without taking a lock.
  std::atomic<bool> isReady_ = false;

  // addClient() holds it across both the note and the signal, so the timer's side can't see one
  // half of a request if it takes the lock as well.
  MVK_lock stateLock_;  // guards the settings, and what is asked of the next scan
  TarvekSettings settings_;
  std::uint16_t updates_ = 0;  // VL62L0::Change
  TarvekMode requestedMode_ = TarvekMode::kIdle;
  TarvekMode pendingMode_ = TarvekMode::kIdle;
  // Needed beside pendingMode_, since kIdle is a mode like the others and can't stand for "none".
  bool hasPendingMode_ = false;
  // Set when the state subscribers go from none to one, and not for later ones.
  bool haveClientsChanged_ = false;

  // Atomic, because fireScanTimer() reads it on the thread of a command while the scans run on the
  // service's own loop.
  std::atomic<ScanState> scanState_ = kIdle;
  TarvekMode configuredMode_ = TarvekMode::kIdle;
  std::atomic<TarvekMode> currentMode_ = TarvekMode::kIdle;
  TarvekMode previousMode_ = TarvekMode::kIdle;  // none that the service chose itself
  bool hasClients_ = false;
  bool isEco_ = false;
  std::uint32_t scans_ = 0;
  // Needs 64 bits: a 32-bit count of microseconds would overflow after 2^32 of them, about 71.6
  // minutes.
  std::uint64_t scanStart_ = 0;  // microseconds, as the next ones
  std::uint64_t processedStart_ = 0;
  std::uint64_t activeStart_ = 0;  // while nothing was near yet
  std::uint64_t limiterTime_ = 0;
  std::uint64_t lastGainSearch_ = 0;
  // init() sets it to the current time, so it isn't zero once the chip has been probed.
  std::uint64_t lastTrim_ = 0;

  TarvekCalibration calibration_;
  TarvekMeasurement measurement_ = {};
  TarvekDetector detector_;
  FastLimiter fastLimiter_ = kUnlimited;
  bool usesSingleChirp_ = false;
  // Starts at 1, which as a factor changes nothing.
  float gainFactor_ = 1;  // The calibration's factor for the channel in use.
  bool owesReport_ = false;
  // Tells whether pendingExcess_ holds a value, since 0 may be one.
  bool hasPendingExcess_ = false;
  float pendingExcess_ = 0;  // for the statistics
  std::uint8_t activity_ = 0;
  // Eight bits wide, so after 255 it starts again at 0.
  std::uint8_t reportCounter_ = 0;
  std::uint16_t reportedState_ = 0;

  // Separate from stateLock_, so a residency report doesn't hold up a change of the settings.
  MVK_lock residencyLock_;
  // One entry for each name that registerResidency() lists, now 11. Both have to grow together.
  std::array<PowerStateLog::State, 11> residencyStates_ = {};
  // Works on the array above, which therefore has to be declared first.
  PowerStateLog residency_{residencyStates_};
};
