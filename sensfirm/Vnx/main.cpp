// The main thread, which starts the hub and then runs most of its services.

#include "sensfirm/Vnx/app/Vnx_init.h"
#include "sensfirm/Vnx/board/HostMemoryObserver.h"
#include "sensfirm/Vnx/board/Vnx_platform.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_mgmt.h"
#include "sensfirm/kernel/MVK_start.h"
#include "sensfirm/kernel/MVK_syslog.h"
#include "sensfirm/kernel/MVK_system_init.h"

void Vnx_main() {
  constexpr std::uint32_t kPriority = 15;
  MVK_system_init();
  HostMemoryObserver::start();
  MVK_interrupts_restore(true);
  // Static storage keeps the loop off this thread's stack and alive for as long as anything refers
  // to it.
  static RunLoop main("main", nullptr, 0, kPriority);
  // The loop becomes the current one before platform setup and Vnx_init run, so code they call can
  // already look it up.
  main.setCurrent();
  MVK_mgmt_wait_started();
  Vnx_platform_setup();
  Vnx_init();
  MVK_syslog_control(MVK_SYSLOG_DRAIN, {});
  main.addPulseMonitor();
  MVK_workloop_run(&main, false);
}
