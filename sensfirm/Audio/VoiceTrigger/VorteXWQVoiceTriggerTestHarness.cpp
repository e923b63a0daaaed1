#include "sensfirm/Audio/VoiceTrigger/VorteXWQVoiceTriggerTestHarness.h"

#include "sensfirm/Audio/VoiceTrigger/VorteXWQVoiceTriggerController.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {
constexpr const AudioLog& kLog = VorteXWQVoiceTriggerController::kLog;
}

VnxStatus VorteXWQVoiceTriggerTestHarness::init(RunLoop* runLoop) {
  if (!runLoop) return kLog.null("inRunLoop", VNX_ST_BAD_ARGUMENT);
  mRunLoop = runLoop;
  mTriggerTimer.init(methodAction<&VorteXWQVoiceTriggerTestHarness::triggerTimerEntry>, this);
  mArmed = false;
  runLoop->addEventSource(&mTriggerTimer);
  return VNX_ST_OK;
}

VnxStatus VorteXWQVoiceTriggerTestHarness::processCommand(std::span<const std::uint8_t> input, void* out,
                                                          std::uint32_t* length) {
  constexpr std::uint8_t kTriggerAfter = 0;
  if (!input.data()) return kLog.null("inBuffer", VNX_ST_BAD_ARGUMENT);
  if (input.empty()) return kLog.condition("!(0 == inBufferSize)", VNX_ST_BAD_ARGUMENT);
  if (input[0] != kTriggerAfter) {
    AUDIO_LOG("VoiceTrig: unknown test command: %d", input[0]);
    return VNX_ST_BAD_ARGUMENT;
  }
  const std::uint32_t seconds = input.size() > 1 ? input[1] : 0;
  AUDIO_TRY("triggerAfter(arg0)", triggerAfter(seconds));
  if (out && length) Vnx_answer(out, length, seconds);
  return VNX_ST_OK;
}

VnxStatus VorteXWQVoiceTriggerTestHarness::triggerAfter(std::uint32_t seconds) {
  constexpr std::uint64_t kMicrosecondsPerSecond = 1'000'000;
  if (!mRunLoop) return kLog.null("mRunLoop", VNX_ST_INTERNAL);
  if (mArmed) mTriggerTimer.cancel();
  mArmed = seconds != 0;
  mTriggerTimer.interval = seconds * kMicrosecondsPerSecond;
  if (mArmed) mTriggerTimer.arm();
  return VNX_ST_OK;
}

void VorteXWQVoiceTriggerTestHarness::triggerTimerEntry() {
  const VorteXWQVoiceTriggerLock locked;
  mArmed = false;
  if (!mController) {
    kLog.null("mController", VNX_ST_INTERNAL);
    return;
  }
  kLog.call("mController->_sendTriggerEvent(Vnx_get_current_timestamp(), 0, 0)",
            mController->_sendTriggerEvent({static_cast<std::int64_t>(Vnx_get_current_timestamp()), 0, 0}));
}
