#include "sensfirm/Vnx/app/PelkoApp.h"

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/endpoint/EndpointAdapter.h"
#include "sensfirm/Vnx/endpoint/HostEndpoint.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/runloop/Vnx_deferred.h"
#include "sensfirm/Vnx/service/VnxCommand.h"
#include "sensfirm/Vnx/service/VnxPacket.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_panic.h"

VnxService* Services::application() {
  static PelkoApp service;
  return &service;
}

VnxStatus PelkoApp::fail(int line, VnxStatus status) {
  Vnx_log_failure(kSource, line, status);
  return status;
}

VnxStatus PelkoApp::start(RunLoop* runLoop) {
  wake_.init(methodAction<&PelkoApp::wakeHost>, this);
  panic_.init(methodAction<&PelkoApp::stop>, this);
  load_.init(methodAction<&PelkoApp::burden>, this);
  memoryHold_.init(methodAction<&PelkoApp::beginMemoryHold>, this);
  memoryRelease_.init(methodAction<&PelkoApp::endMemoryHold>, this);
  for (TimerRunLoopEventSource* source : {&wake_, &panic_, &memoryHold_, &memoryRelease_})
    runLoop->addEventSource(source);
  runLoop_ = runLoop;
  loaded_ = nullptr;
  return VNX_ST_OK;
}

void PelkoApp::ready(RunLoop*) {
  constexpr std::uint32_t kConsumerPage = 12;
  constexpr std::uint32_t kConsumerControl = 1;
  if (Vnx_service_find(kConsumerPage, kConsumerControl, &haptics_)) return;
  if (Vnx_service_find_by_name("xwq-haptics-audio", &haptics_))
    Vnx_log(1, kSource, 123, "PelkoApp Haptics Audio Service Found");
}

void PelkoApp::dispatchCommand(MVK_argument input, MVK_argument inputLength, MVK_argument out, MVK_argument outLength,
                               VnxRequest* request, void* extra) {
  if (request->code == VNX_COMMAND_ADD_SOURCE)
    runLoop_->addEventSource(input.as<RunLoopEventSource*>());
  else if (request->code == VNX_COMMAND_REMOVE_SOURCE)
    runLoop_->removeEventSource(input.as<RunLoopEventSource*>());
  else
    return VnxService::dispatchCommand(input, inputLength, out, outLength, request, extra);
  Vnx_request_complete(request, VNX_ST_OK);
}

void PelkoApp::wakeHost() {
  constexpr std::uint32_t kIndex = 1;
  constexpr char kPayload[] = "\0scheduled wake";
  static_assert(sizeof kPayload == 16);
  if (!endpoint()) return;
  VnxPacketHeader header;
  Vnx_packet_header_init(&header, VNX_REPORT_SCHEDULED_WAKE, sizeof kPayload, VNX_KIND_REPORT, 0);
  const VnxBuffer buffers[] = {{&header, sizeof header}, {kPayload, sizeof kPayload}};
  endpoint()->adapter->sendReport(record(), kIndex, VNX_FLAG_WAKE, buffers);
}

void PelkoApp::stop() { MVK_panic("scheduled panic"); }

void PelkoApp::burden() {
  const bool enabled = loadMasksInterrupts_ && MVK_interrupts_disable();
  MVK_delay_us(loadTime_);
  if (enabled) MVK_interrupts_restore(true);
}

void PelkoApp::beginMemoryHold() { Vnx_deferred_call(limitMemoryHold, this, false); }

void PelkoApp::endMemoryHold() {
  memoryRelease_.cancel();  // or it would end what somebody else holds by then
  Vnx_deferred_cancel();
}

// Runs while the host's memory is held awake, and says for how long.
void PelkoApp::limitMemoryHold(void* context) {
  auto* self = static_cast<PelkoApp*>(context);
  if (!self->memoryHoldSeconds_) return self->endMemoryHold();
  self->memoryRelease_.start(self->memoryHoldSeconds_ * std::uint64_t{1'000'000}, 0);
}
