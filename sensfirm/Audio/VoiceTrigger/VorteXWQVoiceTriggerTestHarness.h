#pragma once

#include <span>

#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"
#include "sensfirm/Vnx/service/Vnx_status.h"

class RunLoop;
class VorteXWQVoiceTriggerController;

// Lets the host try its side of a trigger without speaking: it fakes one after some seconds.
class VorteXWQVoiceTriggerTestHarness {
 public:
  explicit VorteXWQVoiceTriggerTestHarness(VorteXWQVoiceTriggerController* controller) : mController(controller) {}

  VnxStatus init(RunLoop* runLoop);
  // The input is a byte 0 and a byte with the seconds; 0 seconds cancel. Called under the controller's lock.
  VnxStatus processCommand(std::span<const std::uint8_t> input, void* out, std::uint32_t* length);

 private:
  VnxStatus triggerAfter(std::uint32_t seconds);
  void triggerTimerEntry();

  VorteXWQVoiceTriggerController* const mController;
  RunLoop* mRunLoop = nullptr;
  TimerRunLoopEventSource mTriggerTimer;
  bool mArmed = false;
};
