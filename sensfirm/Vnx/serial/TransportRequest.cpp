#include "sensfirm/Vnx/serial/TransportRequest.h"

void TransportRequest::complete(VnxStatus status) {
  busy = false;
  if (completion) completion(context, status, this);
}
