#pragma once

#include "sensfirm/Vnx/runloop/RunLoopEventSource.h"

// Calls a function each time it is signalled.
struct FunctionRunLoopEventSource : RunLoopEventSource {
  using Function = void (*)(void* context, FunctionRunLoopEventSource* source);

  void init(Function calledFunction, void* calledContext);

  Function function = nullptr;
  void* functionContext = nullptr;
};
