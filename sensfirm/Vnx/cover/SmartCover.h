#pragma once

#include <array>
#include <cstdint>

#include "sensfirm/Vnx/runloop/GpioRunLoopEventSource.h"
#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"
#include "sensfirm/Vnx/service/VnxService.h"
#include "sensfirm/kernel/MVK_lock.h"

// Tells the host whether a cover is attached and closed. Magnets raise pins when the cover and its flap are near; since
// other magnets do so too, the proximity radar has to confirm what the flap seems to do.
class SmartCover final : public VnxService {
 public:
  using Time = unsigned long long;  // microseconds

  enum State : std::uint32_t {
    kDetached = 0,
    kOpen = 1,
    kWaitForClose = 2,
    kClosed = 3,
    kWaitForOpen = 4,
    kClosedUnknown = 5,
    kWaitUnknown = 6,
  };
  enum Event : std::uint32_t { kCoverChanged = 1, kRadarUpdated = 2, kTimedOut = 3 };

  void onEvent(Time time, Event event);
  void subscribeRadar(bool on);
  void reportCover(Time time, bool closed, bool unknown);
  void reportAttach(Time time, bool attached);

  VnxStatus start(RunLoop* runLoop) override;
  void ready(RunLoop* runLoop) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  VnxStatus getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) override;
  VnxStatus readData(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length,
                     VnxRequest* request) override;
  VnxStatus sendData(std::uint32_t key, const void* data, std::uint32_t length, void* extra,
                     const VnxSendCompletion* completion) override;  // from the radar
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;
  bool matchUsage(std::uint32_t page, std::uint32_t usage) override;

 private:
  enum Moment : std::uint32_t {  // pairs: high or set, then low or clear
    kAttachMoment = 0,
    kCoverMoment = 2,
    kCaseMoment = 4,
    kRadarMoment = 6,
    kTimeoutMoment = 8,
    kOpenReportMoment,
    kClosedReportMoment,
    kOpenQueryMoment,
    kClosedQueryMoment,
    kMoments,
  };
  enum Step : std::uint32_t {  // what the profiler records, with its values
    kIsClosedAsked = 400,      // not closed
    kAttachSensed,             // level, whether only that is reported
    kCoverSensed,              // likewise
    kCaseSensed,               // level, 1
    kRadarTimedOut,
    kStateMachine,     // old and new state, event
    kCoverReported,    // closed, unknown
    kAttachReported,   // attached
    kRadarSubscribed,  // on, status
    kRadarSensed,      // flags
    kSimulated,        // kind, level
  };
  struct SimulatedEvent {
    Time delay;  // microseconds
    std::uint32_t kind;
    std::uint8_t level;
    std::uint8_t unused[3];
  };
  static_assert(sizeof(SimulatedEvent) == 16);

  struct RadarEvent {
    Time time;
    std::uint16_t flags;
  };

  static void profile(Step step, std::uint32_t first = 0, std::uint32_t second = 0, std::uint32_t third = 0);
  bool readPin(const GpioRunLoopEventSource& sensor) const;
  void note(Moment moment, bool level, Time time) { times_[moment + !level] = time; }
  void attachSensorChanged();
  void coverSensorChanged();
  void caseSensorChanged();
  void radarUpdated();
  void radarTimedOut();
  void simulateNext();

  void attachChanged(Time time);
  void setState(State state);

  VnxStatus simulate(const void* input, std::uint32_t length);
  bool takeSimulated(SimulatedEvent* event);
  void play(const SimulatedEvent& event);

  // Flags are bytes, as the host reads them.
  std::uint8_t isVerbose_ = false;
  std::uint8_t attachOnly_ = false;  // the cover's pin is reported as it is
  std::uint8_t hold_ = false;        // the radar is left alone
  VnxServiceRow* radar_ = nullptr;

  GpioRunLoopEventSource attachSensor_;
  GpioRunLoopEventSource coverSensor_;
  GpioRunLoopEventSource caseSensor_;
  RunLoopEventSource radarUpdate_;
  TimerRunLoopEventSource radarTimeoutTimer_;
  TimerRunLoopEventSource simulation_;

  MVK_lock lock_;  // guards what other threads write: the next two
  RadarEvent radarEvent_ = {};
  struct {
    std::array<SimulatedEvent, 8> events;
    std::uint32_t first;
    std::uint32_t count;
  } simulated_ = {};

  State state_ = kDetached;
  std::uint16_t coverReport_ = 0x0080;  // the report's number, then its data
  std::uint16_t attachReport_ = 0x0001;
  std::array<Time, kMoments> times_ = {};
  Time coverChange_ = 0;
  Time radarTimeout_ = 3'000'000;  // microseconds, 0 for none

  std::uint8_t isAttached_ = false;
  std::uint8_t isCoverNear_ = false;
  std::uint8_t isCaseNear_ = false;
  std::uint8_t isRadarNear_ = false;
};
