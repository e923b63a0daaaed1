/*
 * Links the face module with the services here. Packets from the module are posted to subscribers
 * as VNX_REPORT_FACE_MODULE; in the other direction, the module's commands subscribe this service
 * to proximity state and mode, whose messages sendData turns into TolvinStatus reports. init
 * creates the service's own run loop, and ready looks up the proximity service. When the link
 * closes, the subscriptions are dropped and the session is ended on the module's behalf.
 */
#include "sensfirm/Vnx/camera/Tolvin.h"

#include <algorithm>

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/endpoint/InterruptSharedMemoryEndpoint.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_hexdump.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_once.h"

namespace {

// Null until init has run.
RunLoop* ownRunLoop = nullptr;

void createRunLoop() {
  constexpr std::uint32_t kPriority = 20;
  // Static, because the run loop goes on using it after this function has returned.
  alignas(16) static std::uint8_t stack[0x1000];
  ownRunLoop = RunLoop::create("tolvin", stack, sizeof stack, kPriority);
  ownRunLoop->addPulseMonitor();
}

VnxStatus fail(VnxStatus status) {
  Vnx_log_failure("Tolvin", 0, status);
  return status;
}

}  // namespace

VnxService* Services::faceModuleLink() {
  static Tolvin service;
  return &service;
}

RunLoop* Tolvin::runLoop() { return ownRunLoop; }

VnxStatus Tolvin::init(RunLoop* runLoop) {
  static MVK_once created;
  // However often init is called, the loop and its static stack are set up once, before the base
  // class initialises.
  MVK_thread_once(&created, createRunLoop);
  return Wexol::init(runLoop);
}

void Tolvin::ready(RunLoop*) {
  // As long as proximity_ is null, subscribe answers VNX_ST_NOT_READY and closed does nothing.
  Vnx_service_find_by_name("prox", &proximity_);
  Wexol::ready(ownRunLoop);
}

VnxStatus Tolvin::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  if (key != kLastPayload) return Wexol::getProperty(key, out, length, extra);
  // `*length` is the room on entry and the size on return; with too little room it stays
  // unchanged.
  if (*length < lastLength_) return VNX_ST_NO_ROOM;
  std::memcpy(out, lastPayload_, lastLength_);
  *length = lastLength_;
  return VNX_ST_OK;
}

VnxStatus Tolvin::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  if (key == kHexdump) {
    std::uint32_t enabled;
    if (!Vnx_read(data, length, &enabled)) return VNX_ST_BAD_ARGUMENT;
    hexdump_ = enabled;
    return VNX_ST_OK;
  }
  const VnxStatus status = Wexol::setProperty(key, data, length, extra);
  // Checked after the base class has taken the value, so isSuspended gives the new state. Resuming
  // posts nothing.
  if (key == kSuspended && status == VNX_ST_OK && isSuspended()) endSession();
  return status;
}

// The first byte of a message selects its layout. An unknown event is answered as unsupported
// without a log entry, unlike a message that is too short to read.
VnxStatus Tolvin::parseStatus(const void* message, std::uint32_t length, TolvinStatus* status) {
  *status = {};
  std::uint8_t event;
  if (!Vnx_read(message, length, &event)) return fail(VNX_ST_ERROR);
  if (event == ProximitySubscription::kState) {
    ProximityState state;
    // Read from the start again, as ProximityState includes the event byte; a mode is read from
    // behind that byte.
    if (!Vnx_read(message, length, &state)) return fail(VNX_ST_ERROR);
    status->value = state.time;
    status->detail = state.state;
  } else if (event == ProximitySubscription::kMode) {
    if (!Vnx_read(message, length, &status->state, sizeof event)) return fail(VNX_ST_ERROR);
    // A mode message brings no time of its own, so the time of parsing stands in for it.
    status->value = Vnx_get_current_timestamp();
  } else {
    return VNX_ST_UNSUPPORTED;
  }
  status->event = static_cast<ProximitySubscription::Event>(event);
  return VNX_ST_OK;
}

VnxStatus Tolvin::sendData(std::uint32_t, const void* data, std::uint32_t length, void*,
                           const VnxSendCompletion* completion) {
  TolvinStatus status;
  // Relies on VNX_ST_OK being zero, as do the other tests of this form.
  if (const VnxStatus error = parseStatus(data, length, &status)) return error;
  const VnxBuffer buffer{&status, sizeof status};
  return sendReport({VNX_REPORT_FACE_MODULE_LINK, VNX_KIND_REPORT, takeMotionIndex(), {&buffer, 1}}, completion);
}

VnxStatus Tolvin::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                                 std::uint32_t* length) {
  // Needs the four subscription codes to be consecutive, with both codes for the state before
  // kSubscribeMode.
  if (code >= kSubscribeState && code <= kUnsubscribeMode) return answerSubscription(code, out, length);
  return Wexol::processCommand(code, input, inputLength, out, length);
}

VnxStatus Tolvin::answerSubscription(std::uint32_t code, void* out, std::uint32_t* length) {
  // subscribe replaces `*length` by the size of the proximity service's answer, so the caller's
  // room is kept for the answer written at the end.
  const std::uint32_t room = *length;
  const auto event = code < kSubscribeMode ? ProximitySubscription::kState : ProximitySubscription::kMode;
  const VnxStatus status = subscribe(event, code == kSubscribeState || code == kSubscribeMode, out, length);
  // Without a first value there is nothing to translate, and the caller gets the empty answer.
  if (status != VNX_ST_OK || !*length) return status;
  // Parsed into a local, because `out` holds the proximity service's message and then receives the
  // translated one.
  TolvinStatus latest;
  if (const VnxStatus error = parseStatus(out, *length, &latest)) return error;
  *length = room;
  return Vnx_answer(out, length, latest);
}

VnxStatus Tolvin::subscribe(ProximitySubscription::Event event, bool isWanted, void* out, std::uint32_t* length) {
  if (!proximity_) return fail(VNX_ST_NOT_READY);
  // Names this service's record as the subscriber, which has to be the same when unsubscribing.
  const ProximitySubscription request{event, record(), isWanted};
  return Vnx_service_command(proximity_, ProximitySubscription::kCommand, &request, sizeof request, out, length);
}

void Tolvin::broadcast(std::uint32_t event, MVK_argument first, MVK_argument second, MVK_argument third, void* extra) {
  // A closing with a nonzero first argument is left to the base class.
  if (event == VNX_EVENT_LINK_CLOSED && !first.as<std::uint32_t>()) return closed();
  Wexol::broadcast(event, first, second, third, extra);
}

// Nobody is left there to unsubscribe.
void Tolvin::closed() {
  if (!proximity_) return;
  Vnx_service_internal_command(proximity_, VNX_COMMAND_BROADCAST, VNX_EVENT_LINK_CLOSED, 0, {}, {}, record());
  // Both are dropped whether or not they were subscribed, and failures are ignored.
  subscribe(ProximitySubscription::kState, false);
  subscribe(ProximitySubscription::kMode, false);
  endSession();
}

// Nor to tell that the face module is off, for whose windows the radar would wait.
void Tolvin::endSession() {
  const std::uint64_t now = Vnx_get_current_timestamp();
  const std::uint64_t off[] = {now, 0};
  Vnx_service_post_data(record(), VNX_REPORT_FACE_MODULE, 0, now, off, sizeof off);
}

void Tolvin::dispatchCommand(MVK_argument input, MVK_argument inputLength, MVK_argument out, MVK_argument outLength,
                             VnxRequest* request, void* extra) {
  // A source only for the two codes below; for others the argument goes on to the base class
  // untouched.
  auto* source = input.as<RunLoopEventSource*>();
  if (request->code == VNX_COMMAND_ADD_SOURCE)
    ownRunLoop->addEventSource(source);
  else if (request->code == VNX_COMMAND_REMOVE_SOURCE)
    ownRunLoop->removeEventSource(source);
  else
    return Wexol::dispatchCommand(input, inputLength, out, outLength, request, extra);
  // Reached only for the two codes handled here; the base class gets its requests uncompleted.
  Vnx_request_complete(request, VNX_ST_OK);
}

void Tolvin::deliverToSubscribers(const VnxPacketHeader& packet) {
  // The payload lies directly behind the header.
  const void* payload = &packet + 1;
  const bool fits = packet.length <= VNX_POSTED_BYTES;
  if (fits)
    Vnx_service_post_data(record(), VNX_REPORT_FACE_MODULE, 0, link()->lastInterrupt(), payload, packet.length);
  else
    fail(VNX_ST_NO_ROOM);
  // A payload too long to post is still kept, cut to size, for getProperty.
  keepPayload(payload, packet.length);
  // Confirmed after posting, and not at all if it didn't fit, so the module gets no confirmation
  // for a payload that was dropped.
  if (fits && packet.kind() == VNX_KIND_CONFIRMED) confirm(packet);
}

void Tolvin::keepPayload(const void* payload, std::uint32_t length) {
  // The length is kept in one byte, so lastPayload_ must not grow beyond 255 bytes.
  lastLength_ = static_cast<std::uint8_t>(std::min<std::uint32_t>(length, sizeof lastPayload_));
  std::memcpy(lastPayload_, payload, lastLength_);
  if (!hexdump_) return;
  // The dump covers the whole payload, not just the part kept. Pause and resume have to stay
  // paired, so no return may come between them.
  RunLoop::pausePulseMonitor();
  Vnx_hexdump("tolvin_payload", payload, length);
  RunLoop::resumePulseMonitor();
}

void Tolvin::confirm(const VnxPacketHeader& packet) {
  constexpr std::uint32_t kNothing = 0;
  const VnxBuffer buffer{&kNothing, sizeof kNothing};
  // Code and index are the packet's own, with the response bit added, so that the module can match
  // the confirmation to what it sent.
  const auto code = static_cast<std::uint16_t>(packet.code | VNX_RESPONSE_BIT);
  sendReport({code, VNX_KIND_CONFIRMATION, packet.index, {&buffer, 1}});
}
