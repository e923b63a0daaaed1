#include "sensfirm/XWQ/XWQTouchDataSource.h"

#include "sensfirm/Vnx/runloop/MethodAction.h"

void XWQTouchDataSource::init(RunLoop* runLoop, Send sendState, void* context) {
  send_ = sendState;
  context_ = context;
  source_.init(methodAction<&XWQTouchDataSource::send>, this);
  runLoop->addEventSource(&source_);
}

void XWQTouchDataSource::flush() {
  if (isKnown_) source_.signal();
}

void XWQTouchDataSource::update(std::uint8_t state) {
  const bool changed = state_.exchange(state) != state;
  const bool wasKnown = isKnown_.exchange(true);
  if (changed || !wasKnown) source_.signal();
}

void XWQTouchDataSource::send() { send_(context_, state_); }
