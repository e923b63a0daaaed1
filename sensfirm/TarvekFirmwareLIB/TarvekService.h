#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "sensfirm/TarvekFirmwareLIB/TarvekMode.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekPathSelection.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekSettings.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekStatus.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekXWQClientManager.h"
#include "sensfirm/TarvekFirmwareLIB/VL62L0.h"
#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"
#include "sensfirm/Vnx/service/VnxService.h"
#include "sensfirm/Vnx/util/PowerStateLog.h"

// The proximity radar: scans as often as the host and other services need it. All scans run on its own run loop.
class TarvekService final : public VnxService {
 public:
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
  void setEndpointEnabled(HostEndpoint*, bool) override {}

 private:
  enum ScanState : std::uint8_t { kIdle, kStarting, kMeasuring, kProcessing, kScheduling, kWaiting };
  class Value;

  static std::uint64_t reportResidency(void* self, std::uint32_t state, std::uint64_t* entries);
  void registerResidency();

  VnxStatus subscribe(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length);
  VnxStatus addClient(VnxServiceRow* client, TarvekXWQClientManager::Event event);
  void fireScanTimer();

  VnxStatus readValue(std::uint8_t key, std::uint32_t capacity, Value& value);
  VnxStatus writeValue(std::uint8_t key, const std::uint8_t* data, std::uint32_t length);
  VnxStatus requestMode(std::uint8_t mode);
  VnxStatus readSerialNumber(Value& value);
  VnxStatus readRegisters(Value& value);
  VnxStatus writeRegisters(const std::uint8_t* data, std::uint32_t length);
  VnxStatus tune(std::uint8_t key, const std::uint8_t* data);
  void setPathChoice(std::uint8_t mode, std::uint8_t parameter);

  void onScanTimer();
  void startScan();
  void onScanComplete(bool isValid, std::uint64_t time);
  void scheduleNextScan();
  TarvekMode takeMode();
  void changeMode(TarvekMode mode);
  void wakeChip();
  void powerChipDown();
  void prepareChip();
  void applyUpdates();
  std::uint8_t choosePaths();
  void adjustChip(bool channelChanged);
  void chooseRate();
  void accountMode();
  void planScan();

  RunLoop* runLoop_ = nullptr;
  TimerRunLoopEventSource scanTimer_;
  TarvekStatus status_;
  VL62L0 chip_{status_};
  TarvekXWQClientManager clients_;
  TarvekPathSelection paths_;
  std::atomic<bool> isReady_ = false;

  MVK_lock stateLock_;  // guards the settings, and what is asked of the next scan
  TarvekSettings settings_;
  std::uint16_t updates_ = 0;  // VL62L0::Change
  TarvekMode requestedMode_ = TarvekMode::kIdle;
  TarvekMode pendingMode_ = TarvekMode::kIdle;
  bool hasPendingMode_ = false;
  bool haveClientsChanged_ = false;

  std::atomic<ScanState> scanState_ = kIdle;
  TarvekMode configuredMode_ = TarvekMode::kIdle;
  std::atomic<TarvekMode> currentMode_ = TarvekMode::kIdle;
  bool hasClients_ = false;
  bool isEco_ = false;
  std::uint32_t scans_ = 0;
  std::uint64_t scanStart_ = 0;  // microseconds, as the next ones
  std::uint64_t lastGainSearch_ = 0;
  std::uint64_t lastTrim_ = 0;

  MVK_lock residencyLock_;
  std::array<PowerStateLog::State, 11> residencyStates_ = {};
  PowerStateLog residency_{residencyStates_};
};
