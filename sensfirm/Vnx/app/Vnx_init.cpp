#include "sensfirm/Vnx/app/Vnx_init.h"

#include "sensfirm/Vnx/app/ServicePhases.h"
#include "sensfirm/Vnx/app/ServiceTable.h"
#include "sensfirm/Vnx/endpoint/HostEndpoint.h"
#include "sensfirm/Vnx/endpoint/RingSizes.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/runloop/Vnx_deferred.h"
#include "sensfirm/Vnx/sensor/PelkoSensor.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_patchbay.h"
#include "sensfirm/kernel/MVK_power.h"

namespace {

void sizeAccelerometerHistory() {
  VnxEndpointRow* row = Vnx_endpoint_row(HostEndpoint::kHost, "accel");
  row->depth = 0;
  row->reports = 0;
  row->requests = 0;
  row->history = MVK_patchbay_get<std::uint32_t>("aclH");
}

}  // namespace

void Vnx_init() {
  RunLoop* const main = RunLoop::current();
  Vnx_deferred_init(main);
  sizeAccelerometerHistory();
  PelkoSensor::reportsSamples = MVK_patchbay_get<std::uint8_t>("nCal");

  ServicePhases phases(main);
  phases.start(Vnx_service_table());
  phases.attachEndpoints();
  phases.finish();

  Vnx_log(1, "Vnx_init", 305, "===( XWQ IS READY )===");
  if (MVK_patchbay_get<std::uint32_t>("napE")) MVK_power_keep_awake(false);
}
