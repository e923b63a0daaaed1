// The profilers that there are. Each adds itself to the service.

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/profile/ProfileService.h"
#include "sensfirm/Vnx/profile/SmartCoverProfiler.h"
#include "sensfirm/Vnx/profile/WakeProfiler.h"

VnxService* Services::profile() {
  static ProfileService service;
  static Profiler links(&service, Profiler::kLinks, 3);
  static SmartCoverProfiler smartCover(&service);
  static WakeProfiler hostWakes(&service);
  static Profiler motion(&service, Profiler::kMotion, 8);
  return &service;
}
