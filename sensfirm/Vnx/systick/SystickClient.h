#pragma once

#include <cstdint>

#include "sensfirm/Vnx/runloop/RunLoopEventSource.h"

struct SystickSlot;

// Whoever wants to do something again and again: has it ticked by the accelerometer's samples when they come often
// enough, so that the processor needn't wake for it, and by a timer otherwise.
//
//   runLoop->addEventSource(&client);  // where it wants the ticks
//   client.setParameter(period);
//   client.start();
//
// A client is bound to the service "systick" at its first use, for ever.
class SystickClient : public RunLoopEventSource {
 public:
  enum Mode : std::uint32_t { kNone = 0, kSamples = 1, kTimer = 2 };  // what ticks it
  using Callback = void (*)(void* context, SystickClient* client);

  SystickClient(Callback onTick, void* callbackContext, Callback onModeChange = nullptr);
  SystickClient(const SystickClient&) = delete;
  SystickClient& operator=(const SystickClient&) = delete;

  // For the next start.
  void setParameter(std::uint64_t period);  // microseconds
  void setOption(bool repeat);              // otherwise the first tick is the last

  // A watched client must tick or be stopped within 2 seconds each time, or the system stops.
  void start(bool watched = false);
  void stop();

  Mode mode() const { return mode_; }
  std::uint64_t lastTick() const { return lastTick_; }  // when it was due, or the sample's time

  bool direct = false;     // the callback runs at once, on the thread that ticks
  Mode fallback = kTimer;  // while samples come too seldom

  // For the service.
  void setInterval(std::uint32_t interval);  // of the samples, 0 when there are none
  void tick(std::uint64_t time);

 private:
  void ensureRegistered();
  void startTimer();
  void updateDeadline(std::uint64_t from);
  void setEarlyDeadline();
  void deliver() { onTick_(callbackContext_, this); }

  const Callback onTick_;
  const Callback onModeChange_;
  void* const callbackContext_;
  SystickSlot* slot_ = nullptr;
  Mode mode_ = kNone;
  std::uint64_t lastTick_ = 0;
};
