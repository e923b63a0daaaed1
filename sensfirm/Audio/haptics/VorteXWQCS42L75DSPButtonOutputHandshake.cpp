// The button output's hand-shake with the codec, and the completion of its requests.

#include <utility>

#include "sensfirm/Audio/haptics/VorteXWQCS42L75DSPButtonOutput.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr AudioLog kLog("VorteXWQCS42L75DSPButtonOutput");
using Key = ButtonOutputProperties;
using NodeKey = AudioNodeProperties;
using State = AudioNodeStates;

constexpr std::int64_t kAnswerMicroseconds = 42;  // two frames, after which a codec that is awake has answered
constexpr char kIsOwnPreWarm[] = "kClientTypeXWQ == mCurrentPreWarmAssetRequest.client";

}  // namespace

bool VorteXWQCS42L75DSPButtonOutput::_canPowerEnable() { return acceptsPowerChangeUnlessRunning(kEnabling, kLog); }

bool VorteXWQCS42L75DSPButtonOutput::_canPowerDisable() { return acceptsPowerChangeUnlessRunning(kDisabling, kLog); }

bool VorteXWQCS42L75DSPButtonOutput::_canStartIO() {
  const bool isBusy = state() == State::kRunning || value(NodeKey::kIORunning) == 1;
  if (!isBusy && state() != State::kReady) return true;
  AUDIO_LOG(isBusy ? "Plaform:: PlayAsset, Request ignored (busy): <%c%c%c%c>, state= <%c%c%c%c>, iorun=%d"
                   : "Plaform:: PlayAsset, Request ignored (not powered): <%c%c%c%c>, state= <%c%c%c%c>, iorun=%d",
            FOUR_CHARS(getIdentifier()), FOUR_CHARS(state()), value(NodeKey::kIORunning));
  return false;
}

void VorteXWQCS42L75DSPButtonOutput::watchActiveLine(std::uint32_t timeoutKey) {
  mXWQHapticsActiveES.enable();
  mXWQHapticsActiveTimeoutES.interval = value(timeoutKey);
  mXWQHapticsActiveTimeoutES.arm();
}

void VorteXWQCS42L75DSPButtonOutput::stopWatching() {
  mXWQHapticsActiveES.disable();
  mXWQHapticsActiveES.clearPending();
  mXWQHapticsActiveTimeoutES.cancel();
}

void VorteXWQCS42L75DSPButtonOutput::drivePlayLine(bool high) {
  if (high)
    sXWQPlayHaptics.set();
  else
    sXWQPlayHaptics.clear();
  recordAudioEvent(AudioEvent::kPlayLine, high, 0, 0, state());
}

void VorteXWQCS42L75DSPButtonOutput::acknowledge(Answer answer) {
  const bool isUp = answer == kRoseAtOnce || answer == kRoseLater;
  stopWatching();
  recordAudioEvent(AudioEvent::kHandshake, answer, 0, 0, state());
  tellChain(isUp ? CompletionEvent::kPowerEnable : CompletionEvent::kPowerDisable);
}

// The chain passes the event on to all its nodes, among them this one.
void VorteXWQCS42L75DSPButtonOutput::tellChain(CompletionEvent event) {
  if (VorteXWQAudioChain* chain = getChainControl()) mCallbackQueue.Enqueue({event, chain});
}

VnxStatus VorteXWQCS42L75DSPButtonOutput::_powerUp(bool* pending) {
  const VnxStatus status = askCodecToWake(pending);
  HapticsPreWarmRequest& request = mCurrentPreWarmAssetRequest;
  if (status != VNX_ST_OK && request.cb) std::exchange(request.cb, nullptr)(status, request.context, &request);
  return status;
}

// With the engine off the time-out stays armed, and later resets the neighbours that have already powered up.
VnxStatus VorteXWQCS42L75DSPButtonOutput::askCodecToWake(bool* pending) {
  if (mCurrentPreWarmAssetRequest.client != kClientTypeXWQ)
    return kLog.condition(kIsOwnPreWarm, VNX_ST_NOT_PERMITTED, "_powerUp");
  watchActiveLine(Key::kPowerUpTimeout);
  if (!sCLPEn.data()) return kLog.condition("sCLPEn.data()", VNX_ST_NOT_READY, "_powerUp");
  drivePlayLine(true);
  Vnx_sleep_us(kAnswerMicroseconds);
  *pending = !sXWQHapticsActive.data();
  if (!*pending) acknowledge(kRoseAtOnce);
  return VNX_ST_OK;
}

VnxStatus VorteXWQCS42L75DSPButtonOutput::_powerDown(bool* pending) {
  if (mCurrentPreWarmAssetRequest.client != kClientTypeXWQ) return kLog.condition(kIsOwnPreWarm, VNX_ST_NOT_PERMITTED);
  if (sCLPEn.data()) {
    watchActiveLine(Key::kPowerDownTimeout);
    drivePlayLine(false);
    Vnx_sleep_us(kAnswerMicroseconds);
    *pending = sXWQHapticsActive.data();
    if (!*pending) acknowledge(kFellAtOnce);
    return VNX_ST_OK;
  }

  if (sXWQPlayHaptics.data()) {
    AUDIO_LOG("ButOut: unexpected XWQ/CLP gpio state !CLPEn && XWQPlayHaptics");
    drivePlayLine(false);
  }
  tellChain(CompletionEvent::kPowerDisable);  // the serial port waits for it, whatever the codec does
  return VNX_ST_OK;
}

void VorteXWQCS42L75DSPButtonOutput::XWQHapticsActiveAction() {
  if (!getChainControl()) {
    kLog.null("chainControl", VNX_ST_INTERNAL);
    return;
  }
  mCallbackQueue.Drain();
  locked([&] { followActiveLine(); });
  mCallbackQueue.Drain();
}

void VorteXWQCS42L75DSPButtonOutput::followActiveLine() {
  const AudioLog::Place place("XWQHapticsActiveAction");
  const bool isActive = sXWQHapticsActive.data();
  const bool goesUp = isPowerUpPending();
  const bool goesDown = isPowerDownPending();
  const HapticsPreWarmRequest& request = mCurrentPreWarmAssetRequest;
  kLog.expect(goesUp || goesDown, "powerUpPendingState || powerDownPendingState", place);
  kLog.expect(!(goesUp && request.cb && !request.enable), "!(powerUpPendingState && pendingPowerDisableCallback)",
              place);
  kLog.expect(!(goesDown && request.cb && request.enable), "!(powerDownPendingState && pendingPowerEnableCallback)",
              place);
  if (goesDown && !isActive) acknowledge(kFellLater);
  if (goesUp && isActive) acknowledge(kRoseLater);
}

void VorteXWQCS42L75DSPButtonOutput::XWQHapticsActiveTimeout() {
  {
    const MVK_lock_guard guard(&mLock);
    AUDIO_LOG("XWQHapticsActiveTimeout event state: '%c%c%c%c' pw %d io %d gpios {%d %d %d}\n", FOUR_CHARS(state()),
              value(NodeKey::kPreWarmed), value(NodeKey::kIORunning), sCLPEn.data(), sXWQPlayHaptics.data(),
              sXWQHapticsActive.data());
    stopWatching();
    ++value(state() == State::kReady ? Key::kPowerUpTimeouts : Key::kOtherTimeouts);
    value(Key::kPowerUpTimeout) = kDefaultPowerUpTimeout;
    kLog.expect(mCallbackQueue.finish(&mCurrentPreWarmAssetRequest, VNX_ST_TIMED_OUT),
                "mCallbackQueue.Enqueue(&mCurrentPreWarmAssetRequest, kQuarnReturnTimeout)");
    kLog.expect(mCallbackQueue.finish(&mCurrentPlayAssetRequest, VNX_ST_TIMED_OUT),
                "mCallbackQueue.Enqueue(&mCurrentPlayAssetRequest, kQuarnReturnTimeout)");
  }
  if (VorteXWQAudioChain* chain = getChainControl()) chain->forceReset();
}

VnxStatus VorteXWQCS42L75DSPButtonOutput::checkPlayClient(AudioLog::Place place) {
  if (!mCurrentPlayAssetRequest.cb || mCurrentPlayAssetRequest.client == kClientTypeXWQ) return VNX_ST_OK;
  return kLog.condition("nullptr == mCurrentPlayAssetRequest.cb || kClientTypeXWQ == mCurrentPlayAssetRequest.client",
                        VNX_ST_ERROR, place);
}

VnxStatus VorteXWQCS42L75DSPButtonOutput::_startAudio(bool*) {
  const bool isActive = sXWQHapticsActive.data();
  AUDIO_PASS(checkPlayClient());
  if (!sCLPEn.data()) return kLog.condition("sCLPEn.data()", VNX_ST_NOT_READY);
  if (!sXWQPlayHaptics.data()) return kLog.condition("sXWQPlayHaptics.data()", VNX_ST_NOT_READY);
  if (!isActive && !awaitActiveLine()) return kLog.condition("hapticsActive", VNX_ST_NOT_READY);
  value(Key::kLastPlayedTag) = mCurrentPlayAssetRequest.tag;
  return VNX_ST_OK;
}

bool VorteXWQCS42L75DSPButtonOutput::awaitActiveLine() {
  constexpr int kAttempts = 10;
  AUDIO_LOG("Haptic active GPIO low on start, waiting for transition");
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    recordAudioEvent(AudioEvent::kWaitForActiveLine, attempt, 0, 0, state());
    Vnx_sleep_us(kAnswerMicroseconds);
    if (sXWQHapticsActive.data()) return true;
  }
  AUDIO_LOG("_startAudio: sXWQHapticsActive GPIO low, failed after %d attempts", kAttempts);
  return false;
}

VnxStatus VorteXWQCS42L75DSPButtonOutput::_stopAudio(bool*) { return checkPlayClient(); }

void VorteXWQCS42L75DSPButtonOutput::handleIOCompletion(VnxStatus status) {
  VorteXWQAudioIOHandler::handleIOCompletion(status);
  mCallbackQueue.Drain();
}

void VorteXWQCS42L75DSPButtonOutput::_handleIOCompletion(VnxStatus status) {
  kLog.expect(mCallbackQueue.finish(&mCurrentPlayAssetRequest, status),
              "mCallbackQueue.Enqueue(&mCurrentPlayAssetRequest, kQuarnReturnSuccess)");
  const std::uint32_t off = 0;
  _propagatePropertyChangeUpstream(NodeKey::kIORunning, &off, sizeof off);
  _propagatePropertyChangeDownstream(NodeKey::kIORunning, &off, sizeof off);
  VorteXWQAudioIOHandler::_setProperty(NodeKey::kIORunning, &off, sizeof off);
}

void VorteXWQCS42L75DSPButtonOutput::handlePowerEnableCompletion() {
  VorteXWQAudioIOHandler::handlePowerEnableCompletion();
  mCallbackQueue.Drain();
}

void VorteXWQCS42L75DSPButtonOutput::handlePowerDisableCompletion() {
  VorteXWQAudioIOHandler::handlePowerDisableCompletion();
  mCallbackQueue.Drain();
}

void VorteXWQCS42L75DSPButtonOutput::_handlePowerEnableCompletion() { completePowerChange(State::kPowered); }

void VorteXWQCS42L75DSPButtonOutput::_handlePowerDisableCompletion() { completePowerChange(State::kReady); }

void VorteXWQCS42L75DSPButtonOutput::completePowerChange(std::uint32_t newState, AudioLog::Place place) {
  state() = newState;
  kLog.expect(mCallbackQueue.finish(&mCurrentPreWarmAssetRequest, VNX_ST_OK),
              "mCallbackQueue.Enqueue(&mCurrentPreWarmAssetRequest, kQuarnReturnSuccess)", place);
}

void VorteXWQCS42L75DSPButtonOutput::forceReset() {
  VorteXWQAudioIOHandler::forceReset();
  mCallbackQueue.Drain();
}

void VorteXWQCS42L75DSPButtonOutput::_forceReset() {
  stopWatching();
  mXWQHapticsActiveES.RunLoopEventSource::disable();
  sXWQPlayHaptics.clear();
  state() = State::kReady;
  kLog.expect(mCallbackQueue.finish(&mCurrentPreWarmAssetRequest, VNX_ST_ABORTED),
              "mCallbackQueue.Enqueue(&mCurrentPreWarmAssetRequest, kQuarnReturnAborted)");
  kLog.expect(mCallbackQueue.finish(&mCurrentPlayAssetRequest, VNX_ST_ABORTED),
              "mCallbackQueue.Enqueue(&mCurrentPlayAssetRequest, kQuarnReturnAborted)");
  VorteXWQAudioIOHandler::_forceReset();
}
