#pragma once

#include <cstdint>
#include <optional>

#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmHostReporter.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmRadioMotion.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmServiceModule.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxServiceInterface.h"
#include "sensfirm/Motion/Shared/QvmLogRing.h"
#include "sensfirm/Vnx/service/VnxService.h"

class QvmActivityEngine;
class QvmAlarms;

// The service "qvma", the spine of the motion library. It queues the host's commands for its own run loop, where the
// modules get them, feeds the accelerometer's history while anybody demands it, and sends the library's messages and
// its log to the host.
class QvmVnxService : public VnxService {
 public:
  enum Property : std::uint32_t { kStabilisationClient = 212, kStabilisationInterval = 213, kCharger = 214 };
  enum WakeReason : std::uint8_t { kWakeForAlarm = 1, kWakeForElevation = 6, kWakeForActivity = 9 };
  // The key of sendData with which an orientation's code comes in place of both the data and their length.
  static constexpr std::uint32_t kOrientationKey = 2;

  // The modules are started, and get each command, in the order of the list.
  QvmVnxService(QvmModuleList modules, QvmAlarms& alarms) : modules_(modules), alarms_(alarms) {}

  void ready(RunLoop* mainRunLoop) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  VnxStatus getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) override;
  VnxStatus sendData(std::uint32_t key, const void* data, std::uint32_t length, void* extra,
                     const VnxSendCompletion* completion) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;
  void setEndpointEnabled(HostEndpoint* endpoint, bool enabled) override;
  void propertyChanged(MVK_argument key, MVK_argument value, MVK_argument size, void* source) override;

  // For the modules, from any thread.
  void postMessage(const void* data, std::uint32_t length, std::uint32_t flags, std::uint64_t time);
  template <typename Message>
  void postMessage(const Message& message) {
    postOrdinary(&message, sizeof message);
  }
  bool isHostAwake();
  void wakeHost(std::uint8_t reason);  // once, until it has been awake again

  // For the modules, on "qvma".
  bool isLogSent() const { return configuration_.logLevel != QvmLogRing::kSilent; }
  std::uint32_t nextPacketSequence() { return ++packetSequence_; }
  QvmAlarms& alarms() { return alarms_; }
  const QvmActivityEngine* activityEngine = nullptr;  // set when that starts

 private:
  enum HostState : std::uint32_t { kHostAsleep = 0, kHostWaking = 1, kHostAwake = 2 };

  void postOrdinary(const void* data, std::uint32_t length);
  VnxStatus setStabilisation(std::uint32_t key, const void* data, std::uint32_t length);
  void onAccelReport(const QvmSensorReport& report);
  void onAccelDemand();
  void listenToBaseband();
  void onSpeedPacket(const void* data, std::uint32_t length);
  void flushLog();

  void processCommands();
  std::optional<QvmCommand> takeCommand();
  void execute(const QvmCommand& command);
  void configure(const QvmConfigureCommand& wanted);

  const QvmModuleList modules_;
  QvmAlarms& alarms_;
  QvmHostReporter reporter_{*this};
  QvmRadioMotion radio_;
  bool isReady_ = false;

  MVK_lock hostStateLock_;
  HostState hostState_ = kHostAwake;

  QvmConfigureCommand configuration_;
  QvmStabilisationControl stabilisation_;
  std::uint32_t packetSequence_ = 0;

  QvmVnxServiceInterface accelerometer_;
  QvmVnxServiceInterface gyroscope_;
  QvmEventDemandWatcher accelDemand_{qvmEvents.accel};

  MVK_lock commandLock_;
  RunLoopEventSource commandSource_;
  QvmRingBuffer<QvmCommand, 6> commands_;
  RunLoopEventSource logSource_;
};
