#pragma once

#include <atomic>

#include "sensfirm/Vnx/runloop/RunLoopEventSource.h"
#include "sensfirm/kernel/MVK_mbi.h"

class RunLoop;

// Signalled by messages of the host for one of the mailbox's endpoints, and when the host opens it again.
struct EndpointRunLoopEventSource : RunLoopEventSource {
  void listen(RunLoop* runLoop, MVK_mbi_endpoint_id newRoute);  // waits until the host has opened the endpoint
  bool receive(std::uint64_t* message);

  MVK_mbi_endpoint_id route = 0;

  // Tells which messages only announce what is in a ring. One stands for all that come before it is received, so a host
  // that sends many requests can't fill the queue with them.
  bool (*isAnnouncement)(std::uint64_t message) = [](std::uint64_t) { return false; };
  std::atomic<bool> announced = false;  // by a message in the queue

  // For MessageTurns.
  EndpointRunLoopEventSource* nextTurn = nullptr;
  bool waitsForTurn = false;
};
