#include "sensfirm/Vnx/serial/TransportRequest.h"

void TransportRequest::complete(VnxStatus status) {
  const Completion done = completion;
  void* const doneContext = context;
  busy = false;  // now its owner may already use it again
  if (done) done(doneContext, status, this);
}
