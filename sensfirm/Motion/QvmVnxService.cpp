#include "sensfirm/Motion/QvmVnxService.h"

#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr char kSource[] = "QvmVnxService";

// How the baseband sets up its link, and the answer.
constexpr std::uint8_t kConfigure = '@';
struct [[gnu::packed]] BasebandRequest {
  std::uint8_t type;
  std::uint16_t configuration;
};
struct [[gnu::packed]] BasebandAnswer {
  VnxStatus status;
  std::uint8_t type;
};
constexpr std::uint16_t kLastConfiguration = 3;
constexpr std::uint32_t kWithoutMotion = 4;  // of the answer's key

}  // namespace

void QvmVnxService::add(ChargerListener* listener) {
  const MVK_lock_guard guard(&lock_);
  chargerListeners_.append(listener);
}

void QvmVnxService::ready(RunLoop*) {
  fusion_.setUp();
  isReady_ = true;
}

VnxStatus QvmVnxService::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  switch (key) {
    case kStabilisationClient:
      return Vnx_answer(out, length, std::uint8_t{hasStabilisationClient_});
    case kStabilisationInterval:
      return Vnx_answer(out, length, stabilisationInterval_);
    default:
      return VnxService::getProperty(key, out, length, extra);
  }
}

VnxStatus QvmVnxService::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  if (key == kStabilisationClient || key == kStabilisationInterval) return setStabilisation(key, data, length);
  if (key != kCharger) return VnxService::setProperty(key, data, length, extra);
  const MVK_lock_guard guard(&lock_);
  for (const ChargerListener* listener = chargerListeners_.first(); listener; listener = listener->next)
    listener->notify(listener->context, data, length);
  return VNX_ST_OK;
}

VnxStatus QvmVnxService::setStabilisation(std::uint32_t key, const void* data, std::uint32_t length) {
  std::uint32_t value;
  if (length != sizeof value || !Vnx_read(data, length, &value)) return VNX_ST_BAD_ARGUMENT;
  if (key == kStabilisationClient)
    hasStabilisationClient_ = value;
  else
    stabilisationInterval_ = value;
  fusion_.configure(hasStabilisationClient_, stabilisationInterval_);
  return VNX_ST_OK;
}

VnxStatus QvmVnxService::sendData(std::uint32_t, const void* data, std::uint32_t length, void*,
                                  const VnxSendCompletion* completion) {
  if (!completion || !completion->function || !isReady_) return VNX_ST_ERROR;
  BasebandRequest request;
  if (length != sizeof request || !Vnx_read(data, length, &request) || request.type != kConfigure)
    return VNX_ST_UNSUPPORTED;
  const std::uint16_t configuration = request.configuration;
  const BasebandAnswer answer{configuration <= kLastConfiguration ? VNX_ST_OK : VNX_ST_BAD_ARGUMENT, kConfigure};
  completion->function(completion->object, completion->word, &answer, sizeof answer,
                       configuration & 1 ? 0 : kWithoutMotion);
  Vnx_log(1, kSource, 0, "recvBBUartConfig,config,0x%02x,result,0x%08x", configuration, answer.status);
  return answer.status;
}
