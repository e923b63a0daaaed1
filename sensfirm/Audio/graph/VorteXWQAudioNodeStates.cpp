// The steps of an audio node between idle, powered and running.

#include "sensfirm/Audio/graph/VorteXWQAudioNode.h"

namespace {

constexpr AudioLog kLog("VorteXWQAudioNode");
using Key = AudioNodeProperties;
using State = AudioNodeStates;

const char* transitionText(std::uint32_t target) {
  if (target == State::kReady) return "_stateTransistion(AudioNodeStates::kReady)";
  return target == State::kPowered ? "_stateTransistion(AudioNodeStates::kPowered)"
                                   : "_stateTransistion(AudioNodeStates::kRunning)";
}

constexpr bool isInMachine(std::uint32_t state) {
  return state == State::kReady || state == State::kPowered || state == State::kRunning;
}

VnxStatus nothingToDo(bool* pending) {
  *pending = false;
  return VNX_ST_OK;
}

}  // namespace

// A running node is powered, and one that isn't started is stopped. A transition would stop the first, and power the
// second up.
bool VorteXWQAudioNode::isFulfilled(std::uint32_t key, std::uint32_t wish) {
  if (key == Key::kPreWarmed) return wish && state() == State::kRunning;
  return !wish && (state() == State::kReady || (state() == State::kPowered && !isIORunning()));
}

// The wish is stored only after the transition, which has to see the previous one.
VnxStatus VorteXWQAudioNode::setWish(std::uint32_t key, std::uint32_t wish, std::uint32_t target) {
  if (!isFulfilled(key, wish)) AUDIO_PASS(kLog.call(transitionText(target), _stateTransistion(target), "_setProperty"));
  value(key) = wish;
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioNode::_stateTransistion(std::uint32_t target) {
  const std::uint32_t current = state();
  const VnxStatus status = isInMachine(current) ? transition(current, target) : kLog.refusal(VNX_ST_INTERNAL);
  if (status != VNX_ST_OK) recordAudioEvent(AudioEvent::kTransitionFailed, getIdentifier(), current, target);
  return status;
}

// A transition to the current state takes back the step that is pending, if there is one.
VnxStatus VorteXWQAudioNode::transition(std::uint32_t current, std::uint32_t target) {
  using Self = VorteXWQAudioNode;
  const auto is = [&](std::uint32_t from, std::uint32_t to) { return current == from && target == to; };

  if (is(State::kReady, State::kPowered)) return step(&Self::_powerUp, target, current);
  if (is(State::kPowered, State::kReady)) return step(&Self::_powerDown, target, current);
  if (is(State::kPowered, State::kRunning)) return step(&Self::_startAudio, target, current);
  if (is(State::kRunning, State::kPowered)) return step(&Self::_stopAudio, target, current);

  if (is(State::kReady, State::kReady))
    return isPowerUpPending() ? step(&Self::_powerDown, target, State::kPowered) : VNX_ST_OK;
  if (is(State::kPowered, State::kPowered)) {
    if (isPowerDownPending()) return step(&Self::_powerUp, target, State::kReady);
    return isIORunning() ? step(&Self::_stopAudio, target, current) : VNX_ST_OK;
  }
  if (is(State::kRunning, State::kRunning))
    return isIORunning() ? VNX_ST_OK : step(&Self::_startAudio, target, current);

  AUDIO_LOG("AudioNode::_stateTransistion('%c%c%c%c') <%c%c%c%c, state: %c%c%c%c> failed: 0x%x", FOUR_CHARS(target),
            FOUR_CHARS(getIdentifier()), FOUR_CHARS(current), VNX_ST_NOT_PERMITTED);
  return kLog.refusal(VNX_ST_NOT_PERMITTED, "_stateTransistion");
}

VnxStatus VorteXWQAudioNode::step(Hook hook, std::uint32_t target, std::uint32_t whilePending) {
  bool pending = false;
  AUDIO_PASS((this->*hook)(&pending));
  state() = pending ? whilePending : target;
  return VNX_ST_OK;
}

// Goes through the class's own _setProperty, so that a node that propagates the key takes its neighbours along.
VnxStatus VorteXWQAudioNode::request(std::uint32_t key, std::uint32_t wish, std::uint32_t target, bool* pending) {
  _setProperty(key, &wish, sizeof wish);
  *pending = state() != target;
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioNode::_powerEnable(bool* pending) {
  if (!isInMachine(state())) return VNX_ST_INTERNAL;
  return state() == State::kReady ? request(Key::kPreWarmed, 1, State::kPowered, pending) : nothingToDo(pending);
}

VnxStatus VorteXWQAudioNode::_powerDisable(bool* pending) {
  if (!isInMachine(state())) return VNX_ST_INTERNAL;
  if (state() == State::kRunning) return kLog.refusal(VNX_ST_BUSY);
  return state() == State::kPowered ? request(Key::kPreWarmed, 0, State::kReady, pending) : nothingToDo(pending);
}

VnxStatus VorteXWQAudioNode::_startIO(bool* pending) {
  if (!isInMachine(state())) return VNX_ST_INTERNAL;
  if (state() == State::kReady) return kLog.refusal(VNX_ST_NOT_READY);
  return state() == State::kPowered ? request(Key::kIORunning, 1, State::kRunning, pending) : nothingToDo(pending);
}

VnxStatus VorteXWQAudioNode::_stopIO(bool* pending) {
  if (!isInMachine(state())) return VNX_ST_INTERNAL;
  return state() == State::kRunning ? request(Key::kIORunning, 0, State::kPowered, pending) : nothingToDo(pending);
}

bool VorteXWQAudioNode::isPowerSettled() {
  return (state() == State::kReady && !isPowerUpPending()) || (state() == State::kPowered && !isPowerDownPending());
}

bool VorteXWQAudioNode::_canPowerEnable() {
  if (state() == State::kRunning)
    AUDIO_LOG("Power enable request on node '%c%c%c%c' ignored (io running), state <%c%c%c%c>, iorun %d",
              FOUR_CHARS(getIdentifier()), FOUR_CHARS(state()), value(Key::kIORunning));
  return isPowerSettled();
}

bool VorteXWQAudioNode::_canPowerDisable() {
  if (state() == State::kRunning)
    AUDIO_LOG("Power disable request on node '%c%c%c%c' ignored (io running), state <%c%c%c%c>, iorun %d",
              FOUR_CHARS(getIdentifier()), FOUR_CHARS(state()), value(Key::kIORunning));
  return isPowerSettled();
}

bool VorteXWQAudioNode::acceptsPowerChangeUnlessRunning(PowerChange change, const AudioLog& log) {
  if (state() == State::kRunning)
    Vnx_log(AudioLog::kLevel, log.file, __LINE__,
            change == kEnabling
                ? "ButOut Power Enable request ignored (io running): <%c%c%c%c>, state= <%c%c%c%c>, iorun=%d"
                : "ButOut Power Disable request ignored (io running): <%c%c%c%c>, state= <%c%c%c%c>, iorun=%d",
            FOUR_CHARS(getIdentifier()), FOUR_CHARS(state()), value(Key::kIORunning));
  return state() == State::kReady || state() == State::kPowered;
}

bool VorteXWQAudioNode::_canStartIO() { return state() == State::kPowered && !isIORunning(); }

void VorteXWQAudioNode::_forceReset() {
  const std::uint32_t current = state();
  if (current == State::kRunning) kLog.expectCall(transitionText(State::kPowered), _stateTransistion(State::kPowered));
  if (current == State::kRunning || current == State::kPowered)
    kLog.expectCall(transitionText(State::kReady), _stateTransistion(State::kReady));
  if (!isInMachine(current))
    AUDIO_LOG("AudioNode() '%c%c%c%c' cannot reset from state '%c%c%c%c'\n", FOUR_CHARS(getIdentifier()),
              FOUR_CHARS(current));
  value(Key::kPreWarmed) = 0;
  value(Key::kIORunning) = 0;
}

bool VorteXWQAudioNode::canPowerEnable() {
  return locked([&] { return _canPowerEnable(); });
}

bool VorteXWQAudioNode::canPowerDisable() {
  return locked([&] { return _canPowerDisable(); });
}

bool VorteXWQAudioNode::canStartIO() {
  return locked([&] { return _canStartIO(); });
}

VnxStatus VorteXWQAudioNode::powerEnable(bool* pending) {
  return locked([&] { return _powerEnable(pending); });
}

VnxStatus VorteXWQAudioNode::powerDisable(bool* pending) {
  return locked([&] { return _powerDisable(pending); });
}

VnxStatus VorteXWQAudioNode::startIO(bool* pending) {
  return locked([&] { return _startIO(pending); });
}

VnxStatus VorteXWQAudioNode::stopIO(bool* pending) {
  return locked([&] { return _stopIO(pending); });
}

void VorteXWQAudioNode::handleIOCompletion(VnxStatus status) {
  locked([&] { _handleIOCompletion(status); });
}

void VorteXWQAudioNode::handlePowerEnableCompletion() {
  locked([&] { _handlePowerEnableCompletion(); });
}

void VorteXWQAudioNode::handlePowerDisableCompletion() {
  locked([&] { _handlePowerDisableCompletion(); });
}

void VorteXWQAudioNode::forceReset() {
  locked([&] { _forceReset(); });
}
