// The host's properties of the service, most of which are parameters and counters of the link.

#include "sensfirm/Vnx/serial/UartBasebandService.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

enum Property : std::uint32_t {
  kLinkOptions = 65,
  kBaud = 66,
  kStatistics = 208,
  kHeldInReset = 209,
  kDefaultPrefix = 210,
  kWakeRetries = 212,
  kHandshakeTimeout = 213,
};
constexpr std::uint32_t kLinkOptionsParameter = 0x1010000;

VnxStatus refuse(int line) {
  Vnx_log_failure("Baseband", line, VNX_ST_BAD_ARGUMENT);
  return VNX_ST_BAD_ARGUMENT;
}

}  // namespace

VnxStatus UartBasebandService::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  constexpr std::uint32_t kLinkOptionsBytes = 12;
  switch (key) {
    case kLinkOptions:
      if (*length < kLinkOptionsBytes) return refuse(188);
      *length = kLinkOptionsBytes;
      return link_->getExtendedParameter(kLinkOptionsParameter, out, length);
    case kBaud:
      return answerParameter(TransportPort::kBaud, out, length);
    case kStatistics:
      return answerStatistics(out, length);
    case kHeldInReset:
      return Vnx_answer(out, length, std::uint32_t{link_->isHeldInReset()});
    case kDefaultPrefix:
      return out ? BasebandPacket::getDefaultPrefix(out, length) : refuse(198);
    case kWakeRetries:
      return answerParameter(TransportController::kWakeRetries, out, length);
    case kHandshakeTimeout:
      return answerParameter(TransportController::kHandshakeTimeout, out, length);
    default:
      return VnxService::getProperty(key, out, length, extra);
  }
}

VnxStatus UartBasebandService::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  std::uint32_t value = 0;
  switch (key) {
    case kLinkOptions:
      return link_->setExtendedParameter(kLinkOptionsParameter, data, length);
    case kBaud:
      return setParameter(TransportPort::kBaud, data, length, 272);
    case kStatistics:
      return clearStatistics();
    case kHeldInReset:
      if (!Vnx_read(data, length, &value)) return refuse(253);
      if (attentionPin_ == kNoPin) hold(value);
      return VNX_ST_OK;
    case kDefaultPrefix:
      return BasebandPacket::setDefaultPrefix(data, length);
    case kWakeRetries:
      return setParameter(TransportController::kWakeRetries, data, length, 281);
    case kHandshakeTimeout:
      return setParameter(TransportController::kHandshakeTimeout, data, length, 292);
    default:
      return VnxService::setProperty(key, data, length, extra);
  }
}

VnxStatus UartBasebandService::answerParameter(std::uint32_t parameter, void* out, std::uint32_t* length) {
  std::uint32_t value = 0;
  const VnxStatus status = link_->getParameter(parameter, &value);
  return status ? status : Vnx_answer(out, length, value);
}

VnxStatus UartBasebandService::setParameter(std::uint32_t parameter, const void* data, std::uint32_t length, int line) {
  std::uint32_t value;
  return Vnx_read(data, length, &value) ? link_->setParameter(parameter, value) : refuse(line);
}

VnxStatus UartBasebandService::answerStatistics(void* out, std::uint32_t* length) {
  for (std::uint32_t i = 0; i < TransportController::kCounters; ++i)
    link_->getParameter(TransportController::kWakes + i, &statistics_.link[i]);
  return Vnx_answer(out, length, statistics_);
}

VnxStatus UartBasebandService::clearStatistics() {
  statistics_ = {};
  for (std::uint32_t i = 0; i < TransportController::kCounters; ++i)
    link_->setParameter(TransportController::kWakes + i, 0);
  return VNX_ST_OK;
}
