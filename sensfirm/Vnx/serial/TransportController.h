#pragma once

#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"
#include "sensfirm/Vnx/serial/FramedPacket.h"
#include "sensfirm/Vnx/serial/RequestQueue.h"
#include "sensfirm/Vnx/serial/TransportPort.h"

// A serial link that either side can put to sleep. It is woken when a packet is to be sent or when the other side asks
// for it, and goes back to sleep, with a handshake both times.
//
// The owner sets the packets before anything is sent. All but submit belongs to the run loop.
class TransportController : TransportPort::Listener {
 public:
  enum Option : std::uint32_t { kStartsHeld = 1, kWithoutKeepAwake = 2 };

  enum Parameter : std::uint32_t {
    // Microseconds.
    kHandshakeTimeout = 0x1020000,
    kAnswerDelay = 0x1020001,
    kPacketGap = 0x1020002,
    kWokenTime = 0x1020003,     // the link stays up after the other side has woken it
    kActiveWindow = 0x1020004,  // ... after a wake of ours
    kLastIdleTime = 0x1020005,  // after a packet that is marked as the last
    kIdleTime = 0x1020006,

    kWakeRetries = 0x1020007,  // before a packet is given up

    // Counters.
    kWakes = 0x1020100,
    kCompletedWakes = 0x1020101,
    kWakeTimeouts = 0x1020102,
    kWakeFailures = 0x1020103,
    kResetsInWake = 0x1020104,
    kRemoteWakes = 0x1020105,
  };
  static constexpr std::uint32_t kCounters = 6;

  constexpr TransportController(std::uint32_t index, LinkTransport* transport, std::uint32_t options,
                                std::uint32_t baud)
      : port_(index, transport, baud), options_(options) {}

  void start(RunLoop* runLoop);

  // Others than the above are the port's.
  VnxStatus setParameter(std::uint32_t key, std::uint32_t value);
  VnxStatus getParameter(std::uint32_t key, std::uint32_t* value);
  VnxStatus setExtendedParameter(std::uint32_t key, const void* data, std::uint32_t length) {
    return port_.setExtendedParameter(key, data, length);
  }
  VnxStatus getExtendedParameter(std::uint32_t key, void* out, std::uint32_t* length) {
    return port_.getExtendedParameter(key, out, length);
  }

  // A finished packet, which stays here until it is completed. From any thread.
  void submit(FramedPacket* packet);

  void reset() { enter(kIdle); }
  void holdInReset(bool hold) { dispatch(hold ? kHold : kRelease); }
  bool isHeldInReset() const { return state_ == kHeld; }

  FramedPacket* receivePacket = nullptr;  // completed for every packet that comes
  FramedPacket* controlPacket = nullptr;  // for the handshakes
  std::uint32_t parameterWord = 0;

 private:
  enum State : std::uint32_t {
    kIdle,
    kWaking,
    kWoken,
    kActive,
    kActiveWoken,
    kGoingToSleep,
    kAcknowledgingSleep,
    kHeld,
  };
  enum Event : std::uint32_t {
    kEntry,
    kQueued,
    kRemoteWake,
    kTimer,
    kRemoteSleep,
    kFinished,
    kRelease,
    kHold,
    kWakeSent,
    kSleepSent,
  };

  void received(const void* data, std::size_t length) override;
  void finished(VnxStatus status) override { sendStep(status); }
  void takePacket(FramedPacket::Parsed parsed);

  template <Event event>
  static bool raise(void* controller) {
    static_cast<TransportController*>(controller)->dispatch(event);
    return false;
  }
  void dispatch(Event event);
  void handle(Event event);
  void enter(State state);

  void idle(Event event);
  void waking(Event event);
  void woken(Event event);
  void active(Event event);
  void activeWoken(Event event);
  void goingToSleep(Event event);
  void acknowledgingSleep(Event event);
  void held(Event event);

  void stop();
  void activate();
  void startTimer(Parameter delay);
  void expect(Event first, Event second) { awaited_ = 1u << first | 1u << second; }
  bool hasAll(Event event);
  void countWakeTimeout();
  void sendOrRest();
  void endActivity(Event event);  // when either side wants to sleep

  void queueControl(FramedPacket::Kind kind);
  void startHead();
  void sendStep(VnxStatus status);
  void complete(VnxStatus status);

  std::uint32_t* find(std::uint32_t key);
  std::uint32_t setting(Parameter key) const { return settings_[key - kHandshakeTimeout]; }
  void count(Parameter counter) { ++counters_[counter - kWakes]; }
  void log(std::uint32_t moment, Event event) const;

  TransportPort port_;
  const std::uint32_t options_;

  State state_ = kIdle;
  std::uint32_t awaited_ = 0;  // a bit for each event
  std::uint64_t activeUntil_ = 0;
  bool lastPacket_ = false;

  RequestQueue queue_;
  FramedPacket* inFlight_ = nullptr;
  std::size_t left_ = 0;  // of it, for the port
  std::uint64_t nextSend_ = 0;

  RunLoopEventSource submitSource_;
  RunLoopEventSource attentionSource_;
  DelayedRunLoopEventSource sendSource_;
  DelayedRunLoopEventSource timer_;

  // In the order of their keys.
  std::uint32_t settings_[8] = {50000, 2000, 500, 50000, 40000, 0, 5000, 0};
  std::uint32_t counters_[kCounters] = {};
  std::uint32_t retriesLeft_ = 0;
};
