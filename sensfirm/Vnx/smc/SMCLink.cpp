#include "sensfirm/Vnx/smc/SMCLink.h"

#include <algorithm>
#include <utility>

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/endpoint/EndpointAdapter.h"
#include "sensfirm/Vnx/endpoint/HostEndpoint.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/smc/SMCControl.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_printf.h"
#include "sensfirm/kernel/MVK_tag.h"

namespace {

constexpr char kSource[] = "SMC";
constexpr std::uint64_t kAnswerTimeout = 500'000;  // microseconds
constexpr std::uint64_t kReadyTimeout = 20'000'000;

// Of a command; its data follows.
struct CommandStart {
  enum Operation : std::uint8_t { kRead = 16, kWrite = 17 };
  Operation operation;
  std::uint8_t zero;
  std::uint8_t length;
  std::uint8_t zero2;
  std::uint32_t key;
};
static_assert(sizeof(CommandStart) == 8);

// What the answer to a command begins with.
struct Answer {
  std::uint8_t error;
  std::uint8_t unused;
  std::uint8_t length;
  std::uint8_t unused2[5];
};
static_assert(sizeof(Answer) == 8);

// The value that sets a pin, or 0.
constexpr std::uint32_t pinValue(std::uint32_t level) {
  constexpr std::uint32_t kWithBit8 = 0x100;
  constexpr std::uint32_t kOnlyWithHigh = 0xe00;
  const std::uint32_t value = level & 0xff;
  if (value == 1) return level & kWithBit8 ? 0x3000003 : 0x3000001;
  return value || level & kOnlyWithHigh ? 0 : 0x3000000;
}

}  // namespace

SMCLink::Lock::Lock(MVK_lock* lock, int line) : lock_(lock) {
  if (MVK_lock_acquire(lock) != MVK_ST_OK) Vnx_panic_assert(kSource, line);
}

VnxService* Services::systemManagementLink() {
  static SMCLink service;
  return &service;
}

void SMCLink::writeGpio(std::uint8_t pin, std::uint32_t level, SMCRequest::Completion completion, void* context) {
  SMCRequest request{.completion = completion, .context = context, .key = 0, .isWrite = true, .data = {}, .length = 4};
  const auto fail = [&](int line, VnxStatus status) {
    Vnx_log_failure(kSource, line, status);
    request.complete(status);
  };
  const std::uint32_t value = pinValue(level);
  if (!value) return fail(488, VNX_ST_BAD_ARGUMENT);
  VnxServiceRow* link;
  if (!Vnx_service_find_by_name("smc", &link)) return fail(491, VNX_ST_NO_SERVICE);

  char key[5];
  MVK_snprintf(key, sizeof key, "gP%02x", pin);
  request.key = MVK_tag(key);
  std::memcpy(request.data, &value, sizeof value);
  const VnxStatus status = Vnx_service_command(link, kRequest, &request, sizeof request);
  if (status != VNX_ST_OK) request.complete(status);
}

VnxStatus SMCLink::start(RunLoop* runLoop) {
  const auto expired = [](void* self) {
    static_cast<SMCLink*>(self)->timedOut();
    return false;
  };
  timeout_.init(expired, this);
  runLoop->addEventSource(&timeout_);
  return VNX_ST_OK;
}

void SMCLink::ready(RunLoop*) {
  Vnx_service_find_by_name("compass", &compass_);
  Vnx_service_find_by_name("qvma", &motionLibrary_);
  Vnx_log(1, kSource, 232, "%s service ready!!\n", "smc");
}

VnxStatus SMCLink::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  if (key == SMCControl::kEnabled) return VNX_ST_UNSUPPORTED;
  return VnxService::setProperty(key, data, length, extra);
}

// Whoever is attached to the link's endpoint isn't a subscriber.
void SMCLink::endpointEvent(HostEndpoint* endpoint, std::uint32_t type, MVK_argument argument) {
  if (type != kSubscribe) VnxService::endpointEvent(endpoint, type, argument);
}

// Other processors, for whom `extra` names their endpoint, must not say which function is called.
void SMCLink::dispatchCommand(MVK_argument input, MVK_argument inputLength, MVK_argument out, MVK_argument outLength,
                              VnxRequest* request, void* extra) {
  if (request->code == kRequest && extra) return Vnx_request_complete(request, VNX_ST_NOT_ALLOWED);
  if (request->code == VNX_COMMAND_HOST_RESPONSE)
    takeResponse(*input.as<const VnxPacketHeader*>());
  else if (request->code == VNX_COMMAND_HOST_PACKET)
    takeNotice(*input.as<const VnxPacketHeader*>());
  else
    return VnxService::dispatchCommand(input, inputLength, out, outLength, request, extra);
  Vnx_request_complete(request, VNX_ST_OK);
}

VnxStatus SMCLink::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                                  std::uint32_t* length) {
  if (code != kRequest) return VnxService::processCommand(code, input, inputLength, out, length);
  *length = 0;
  SMCRequest request;
  if (!Vnx_read(input, inputLength, &request) || request.length > sizeof request.data) return VNX_ST_BAD_ARGUMENT;
  queue(request);
  return VNX_ST_OK;
}

void SMCLink::queue(const SMCRequest& request) {
  const Lock guard(&lock_, 608);
  if (queued_ == kQueue) {
    Vnx_log_failure(kSource, 611, VNX_ST_NO_ROOM);
    return request.complete(VNX_ST_NO_ROOM);
  }
  queue_[queued_++] = request;
  sendNext();
}

void SMCLink::sendNext() {
  if (!queued_ || isInFlight_) return;
  if (!isPeerReady_) {
    if (!std::exchange(isWaitingForPeer_, true)) timeout_.start(kReadyTimeout, 0);
    return;
  }
  isInFlight_ = true;
  const SMCRequest& request = queue_[0];
  send(kRequest, request.key, request.isWrite, {request.data, static_cast<std::uint32_t>(request.length)});
  sentIndex_ = index_;
  timeout_.start(kAnswerTimeout, 0);
}

void SMCLink::send(std::uint16_t code, std::uint32_t key, bool isWrite, VnxBuffer data) {
  const CommandStart command{.operation = isWrite ? CommandStart::kWrite : CommandStart::kRead,
                             .zero = 0,
                             .length = static_cast<std::uint8_t>(data.length),
                             .zero2 = 0,
                             .key = key};
  VnxPacketHeader header;
  Vnx_packet_header_init(&header, code, sizeof command + data.length, VNX_KIND_REQUEST, ++index_);
  const VnxBuffer buffers[] = {{&header, sizeof header}, {&command, sizeof command}, data};
  if (endpoint()) endpoint()->adapter->sendReport(record(), 0, 0, buffers);
}

// After a sleep, what the controller has sent meanwhile is served later than the time-out.
void SMCLink::timedOut() {
  const std::uint16_t late = sentIndex_;
  if (endpoint()) endpoint()->receive();
  const Lock guard(&lock_, 715);
  if (isWaitingForPeer_) MVK_panic("SMC-XWQ Link failed to be ready in time");
  if (isInFlight_ && sentIndex_ == late) finish(VNX_ST_TIMED_OUT);
}

// An answer that came too late, or to a command that isn't in the queue, has another index.
void SMCLink::takeResponse(const VnxPacketHeader& packet) {
  const Lock guard(&lock_, 715);
  if (!isInFlight_ || packet.index != sentIndex_) return;
  const auto* payload = reinterpret_cast<const std::uint8_t*>(&packet + 1);
  std::uint8_t error;
  if (!Vnx_read(payload, packet.length, &error) || error) return finish(VNX_ST_ERROR);
  if (queue_[0].isWrite) return finish(VNX_ST_OK);
  Answer answer;
  if (!Vnx_read(payload, packet.length, &answer) || answer.length > packet.length - sizeof answer)
    return finish(VNX_ST_ERROR);
  finish(VNX_ST_OK, payload + sizeof answer, answer.length);
}

void SMCLink::finish(VnxStatus status, const void* data, std::uint32_t length) {
  timeout_.cancel();
  isInFlight_ = false;
  queue_[0].complete(status, data, length);
  std::move(queue_ + 1, queue_ + queued_, queue_);
  --queued_;
  sendNext();
}
