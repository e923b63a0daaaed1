#include "sensfirm/Vnx/endpoint/MessageTurns.h"

#include <utility>

#include "sensfirm/Vnx/endpoint/EndpointRunLoopEventSource.h"
#include "sensfirm/kernel/MVK_interrupt.h"

namespace {

bool busy = false;
EndpointRunLoopEventSource* waiting = nullptr;  // linked by `nextTurn`

}  // namespace

bool MessageTurns::begin(EndpointRunLoopEventSource* source) {
  const MVK_interrupt_guard masked;
  if (!std::exchange(busy, true)) return true;
  if (!std::exchange(source->waitsForTurn, true)) source->nextTurn = std::exchange(waiting, source);
  return false;
}

void MessageTurns::end() {
  EndpointRunLoopEventSource* next;
  {
    const MVK_interrupt_guard masked;
    busy = false;
    next = std::exchange(waiting, nullptr);
  }
  while (next) {  // with interrupts enabled, since a more urgent run loop takes over at once
    EndpointRunLoopEventSource* source = std::exchange(next, next->nextTurn);
    source->waitsForTurn = false;
    source->signal();
  }
}
