#include "sensfirm/Vnx/endpoint/EndpointRunLoopEventSource.h"

#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

void EndpointRunLoopEventSource::listen(RunLoop* runLoop, MVK_mbi_endpoint_id newRoute) {
  route = newRoute;
  runLoop->addEventSource(this);
  enable();
  while (!MVK_mbi_is_ready(route)) {
    Vnx_log(1, "EndpointRunLoopEventSource", 41, "waiting for endpoint enable, _routing=%x", route);
    Vnx_sleep_ms(1000);
  }
  const auto arrived = [](void* source, std::uint64_t message) {
    auto* self = static_cast<EndpointRunLoopEventSource*>(source);
    self->signal();
    return self->isAnnouncement(message) && self->announced.exchange(true);  // others wait in the queue
  };
  MVK_mbi_set_handler(route, arrived, this);
  MVK_mbi_set_open_handler(
      route, [](void* source) { static_cast<EndpointRunLoopEventSource*>(source)->signal(); }, this);
  signal();  // for what came before
}

bool EndpointRunLoopEventSource::receive(std::uint64_t* message) {
  if (MVK_mbi_receive(route, message, 0) != MVK_ST_OK) return false;
  if (isAnnouncement(*message)) announced = false;  // what the ring gets from now on is announced again
  return true;
}
