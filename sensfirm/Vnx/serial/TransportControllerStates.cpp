// The state machine that wakes the link and puts it to sleep, with a function for each state.

#include "sensfirm/Vnx/serial/TransportController.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

void TransportController::dispatch(Event event) {
  log(0, event);
  handle(event);
  log(1, event);
}

void TransportController::handle(Event event) {
  if (event == kHold && state_ != kHeld) {
    if (state_ == kWaking) {
      count(kResetsInWake);
      retriesLeft_ = setting(kWakeRetries);
    }
    return enter(kHeld);
  }
  switch (state_) {
    case kIdle:
      return idle(event);
    case kWaking:
      return waking(event);
    case kWoken:
      return woken(event);
    case kActive:
      return active(event);
    case kActiveWoken:
      return activeWoken(event);
    case kGoingToSleep:
      return goingToSleep(event);
    case kAcknowledgingSleep:
      return acknowledgingSleep(event);
    case kHeld:
      return held(event);
  }
}

void TransportController::enter(State state) {
  state_ = state;
  dispatch(kEntry);
}

void TransportController::stop() {
  port_.powerDownB();
  port_.powerDownA();
  timer_.cancel();
  sendSource_.cancel();
  if (inFlight_) complete(VNX_ST_ABORTED);
  if (controlPacket) queue_.remove(controlPacket);  // its handshake is over, and the next one needs it
}

void TransportController::activate() {
  port_.transport()->configureLine(LinkTransport::kAttentionLine, LinkTransport::kLineFunction,
                                   LinkTransport::kKeepPull);
  receivePacket->reset();  // what came before the sleep will not go on
  port_.retainPathB();
  port_.retainPathA();
}

void TransportController::startTimer(Parameter delay) {
  timer_.cancel();
  timer_.interval = setting(delay);
  timer_.arm();
}

bool TransportController::hasAll(Event event) {
  awaited_ &= ~(1u << event);
  return !awaited_;
}

void TransportController::idle(Event event) {
  if (event == kEntry) {
    stop();
    port_.transport()->configureLine(LinkTransport::kAttentionLine, LinkTransport::kLineRisingEdge,
                                     LinkTransport::kKeepPull);
  }
  if (!controlPacket) return;
  if (event == kRemoteWake) return enter(kWoken);
  if ((event == kEntry || event == kQueued) && !queue_.isEmpty()) enter(kWaking);
}

void TransportController::waking(Event event) {
  switch (event) {
    case kEntry:
      activate();
      expect(kRemoteWake, kWakeSent);
      count(kWakes);
      queueControl(FramedPacket::kWake);
      return startTimer(kHandshakeTimeout);
    case kRemoteWake:
    case kWakeSent:
      if (!hasAll(event)) return;
      timer_.cancel();
      count(kCompletedWakes);
      retriesLeft_ = setting(kWakeRetries);
      return enter(kActive);
    case kTimer:
      countWakeTimeout();
      return enter(kIdle);
    default:
      return;
  }
}

void TransportController::countWakeTimeout() {
  count(kWakeTimeouts);
  awaited_ = 0;
  if (retriesLeft_) {
    --retriesLeft_;
    return;
  }
  retriesLeft_ = setting(kWakeRetries);
  count(kWakeFailures);
  if (TransportRequest* request = queue_.dequeue()) request->complete(VNX_ST_ABORTED);
}

void TransportController::woken(Event event) {
  switch (event) {
    case kEntry:
      count(kRemoteWakes);
      return startTimer(kAnswerDelay);
    case kTimer:
      activate();
      return queueControl(FramedPacket::kWake);
    case kWakeSent:
      return enter(kActiveWoken);
    default:
      return;
  }
}

void TransportController::active(Event event) {
  switch (event) {
    case kEntry:
      activeUntil_ = Vnx_get_current_timestamp() + setting(kActiveWindow);
      return sendOrRest();
    case kQueued:
    case kFinished:
      return sendOrRest();
    default:
      return endActivity(event);
  }
}

void TransportController::sendOrRest() {
  if (inFlight_) return;
  if (Vnx_get_current_timestamp() > activeUntil_) {
    timer_.cancel();
    return enter(kGoingToSleep);
  }
  if (queue_.isEmpty()) return startTimer(lastPacket_ ? kLastIdleTime : kIdleTime);
  startHead();
}

void TransportController::activeWoken(Event event) {
  switch (event) {
    case kEntry:
      startTimer(kWokenTime);
      return startHead();
    case kQueued:
    case kFinished:
      return startHead();
    default:
      return endActivity(event);
  }
}

void TransportController::endActivity(Event event) {
  if (event == kTimer) return enter(kGoingToSleep);
  if (event != kRemoteSleep) return;
  timer_.cancel();
  enter(kAcknowledgingSleep);
}

void TransportController::goingToSleep(Event event) {
  switch (event) {
    case kEntry:
      expect(kRemoteSleep, kSleepSent);
      queueControl(FramedPacket::kSleep);
      return startTimer(kHandshakeTimeout);
    case kFinished:
      if (awaited_ & 1u << kSleepSent) startHead();
      return;
    case kRemoteSleep:
    case kSleepSent:
      if (hasAll(event)) enter(kIdle);
      return;
    case kTimer:
      return enter(kIdle);
    default:
      return;
  }
}

void TransportController::acknowledgingSleep(Event event) {
  switch (event) {
    case kEntry:
      return queueControl(FramedPacket::kSleep);
    case kFinished:
      return startHead();
    case kSleepSent:
      return enter(kIdle);
    default:
      return;
  }
}

void TransportController::held(Event event) {
  LinkTransport* transport = port_.transport();
  if (event == kEntry) {
    stop();
    transport->configureLine(LinkTransport::kAttentionLine, LinkTransport::kLineOff, LinkTransport::kKeepPull);
    transport->configureLine(LinkTransport::kSecondLine, LinkTransport::kLineLow, LinkTransport::kNoPull);
  }
  if (event != kRelease) return;
  transport->configureLine(LinkTransport::kSecondLine, LinkTransport::kLineFunction, LinkTransport::kPull1);
  enter(kIdle);
}
