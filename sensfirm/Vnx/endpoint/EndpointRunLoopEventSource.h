#pragma once

#include "sensfirm/Vnx/runloop/RunLoopEventSource.h"
#include "sensfirm/kernel/MVK_mbi.h"

class RunLoop;

// Signalled by messages of the host for one of the mailbox's endpoints, and when the host opens it again.
struct EndpointRunLoopEventSource : RunLoopEventSource {
  void listen(RunLoop* runLoop, MVK_mbi_endpoint_id newRoute);  // waits until the host has opened the endpoint

  bool receive(std::uint64_t* message) { return MVK_mbi_receive(route, message, 0) == MVK_ST_OK; }

  MVK_mbi_endpoint_id route = 0;

  // For MessageTurns.
  EndpointRunLoopEventSource* nextTurn = nullptr;
  bool waitsForTurn = false;
};
