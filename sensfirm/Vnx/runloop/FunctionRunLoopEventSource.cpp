/*
 * Lets a plain function serve as an event source's action: the source passes itself as context,
 * which leads back to the function.
 */
#include "sensfirm/Vnx/runloop/FunctionRunLoopEventSource.h"

void FunctionRunLoopEventSource::init(Function calledFunction, void* calledContext) {
  function = calledFunction;
  functionContext = calledContext;
  const auto call = [](void* source) {
    auto* self = static_cast<FunctionRunLoopEventSource*>(source);
    self->function(self->functionContext, self);
    return false;
  };
  RunLoopEventSource::init(call, this);
}
