#include "sensfirm/Vnx/service/Vnx_command.h"

#include <atomic>
#include <cstring>

#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr std::uint32_t kPropertyBytes = 252;

struct Result {
  RunLoop* const caller = RunLoop::current();
  VnxStatus status = VNX_ST_OK;
  std::atomic<bool> done = false;
};

void finish(void* context, VnxRequest*, VnxStatus status, VnxBuffers) {
  auto* result = static_cast<Result*>(context);
  RunLoop* const caller = result->caller;
  result->status = status;
  result->done = true;  // from here on the result may be gone
  if (caller && caller != RunLoop::current()) caller->wake();
}

void wait(const Result& result) {
  if (result.done) return;
  if (!result.caller) Vnx_panic_assert("vnx", 0, "no run loop to wait in");
  result.caller->runUntil(result.done);
}

// The request has its code, and room when an answer may come later. Afterwards it tells the answer's length.
VnxStatus send(VnxServiceRow* row, VnxRequest& request, MVK_argument input, MVK_argument inputLength, MVK_argument out,
               MVK_argument outLength, void* extra) {
  if (!row) {
    Vnx_log_failure("vnx", 339);
    return VNX_ST_NO_SERVICE;
  }
  Result result;
  request.completion = finish;
  request.context = &result;
  row->entry(row->service, input, inputLength, out, outLength, &request, extra);
  wait(result);
  return result.status;
}

// Whatever could be wrong with the arguments of the simple calls.
VnxStatus check(bool good, int line) {
  if (good) return VNX_ST_OK;
  Vnx_log_failure("vnx", line);
  return VNX_ST_BAD_ARGUMENT;
}

}  // namespace

VnxStatus Vnx_service_command(VnxServiceRow* row, std::uint32_t code, const void* input, std::uint32_t inputLength,
                              void* out, std::uint32_t* outLength, void* extra) {
  VnxRequest request{.code = code};
  if (out && outLength) {
    request.reply = out;
    request.replyLength = *outLength;
  }
  const VnxStatus status = send(row, request, input, inputLength, out, outLength, extra);
  if (outLength) *outLength = request.replyLength;
  return status;
}

VnxStatus Vnx_service_internal_command(VnxServiceRow* row, VnxCommand code, MVK_argument input,
                                       MVK_argument inputLength, MVK_argument out, MVK_argument outLength,
                                       void* extra) {
  VnxRequest request{.code = code};
  return send(row, request, input, inputLength, out, outLength, extra);
}

VnxStatus Vnx_service_broadcast(std::uint32_t event, MVK_argument first, MVK_argument second, MVK_argument third,
                                void* extra) {
  VnxStatus status = VNX_ST_OK;
  for (VnxServiceRow* row : Vnx_registered_services)
    status = Vnx_service_internal_command(row, VNX_COMMAND_BROADCAST, event, first, second, third, extra);
  return status;
}

VnxStatus Vnx_service_set_property(VnxServiceRow* row, std::uint32_t key, const void* data, std::uint32_t length,
                                   void* extra) {
  if (length > kPropertyBytes) return VNX_ST_NO_ROOM;
  if (const VnxStatus status = check(row, 631)) return status;
  if (const VnxStatus status = check(data && length, 632)) return status;
  std::uint8_t input[sizeof key + kPropertyBytes];
  std::memcpy(input, &key, sizeof key);
  std::memcpy(input + sizeof key, data, length);
  return Vnx_service_command(row, VNX_COMMAND_SET_PROPERTY, input, sizeof key + length, nullptr, nullptr, extra);
}

VnxStatus Vnx_service_get_property(VnxServiceRow* row, std::uint32_t key, void* out, std::uint32_t* length,
                                   void* extra) {
  if (const VnxStatus status = check(row, 654)) return status;
  if (const VnxStatus status = check(out && length, 655)) return status;
  return Vnx_service_command(row, VNX_COMMAND_GET_PROPERTY, &key, sizeof key, out, length, extra);
}

VnxStatus Vnx_service_send_data(VnxServiceRow* row, const void* data, std::uint32_t length, void* extra) {
  if (const VnxStatus status = check(row, 734)) return status;
  if (const VnxStatus status = check(data, 735)) return status;
  return Vnx_service_internal_command(row, VNX_COMMAND_SEND_DATA, 0, data, length, nullptr, extra);
}

VnxStatus Vnx_service_send_data_async(VnxServiceRow* row, std::uint32_t key, const void* data, std::uint32_t length,
                                      void* extra, decltype(VnxSendCompletion::function) completion, void* object) {
  if (!row || !data || !length) return VNX_ST_BAD_ARGUMENT;
  const VnxSendCompletion record{.function = completion, .object = object, .word = 0};
  return Vnx_service_internal_command(row, VNX_COMMAND_SEND_DATA_ASYNC, key, data, length, &record, extra);
}
