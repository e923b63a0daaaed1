#include "sensfirm/Vnx/camera/WexolControl.h"

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/camera/Tolvin.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/util/VnxData.h"

namespace {

constexpr Wexol::Type kLinks[] = {Wexol::kMotion, Wexol::kFaceModule, Wexol::kCameraControl};

VnxStatus getStatistics(void* out, std::uint32_t* length) {
  WexolLinkStats statistics[std::size(kLinks)] = {};
  for (std::size_t i = 0; i < std::size(kLinks); ++i) {
    std::uint32_t size = sizeof statistics[i];
    if (VnxServiceRow* link = Wexol::findIspService(kLinks[i]))
      Vnx_service_get_property(link, Wexol::kStatistics, &statistics[i], &size);
  }
  return Vnx_answer(out, length, statistics);
}

VnxStatus setForAll(std::uint32_t key, const void* data, std::uint32_t length) {
  for (const Wexol::Type type : kLinks)
    if (VnxServiceRow* link = Wexol::findIspService(type)) Vnx_service_set_property(link, key, data, length);
  return VNX_ST_OK;
}

// The data begins with the link's type, which the link gets too.
VnxStatus setForOne(std::uint32_t key, const void* data, std::uint32_t length) {
  std::uint32_t type;
  if (!Vnx_read(data, length, &type)) return VNX_ST_BAD_ARGUMENT;
  VnxServiceRow* link = Wexol::findIspService(type);
  return link ? Vnx_service_set_property(link, key, data, length) : VNX_ST_BAD_ARGUMENT;
}

}  // namespace

VnxService* Services::motionLinkControl() {
  static WexolControl service;
  return &service;
}

VnxStatus WexolControl::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  if (key == Wexol::kStatistics) return getStatistics(out, length);
  if (key != Tolvin::kLastPayload) return VnxService::getProperty(key, out, length, extra);
  VnxServiceRow* link = Wexol::findIspService(Wexol::kFaceModule);
  return link ? Vnx_service_get_property(link, key, out, length) : VNX_ST_BAD_ARGUMENT;
}

VnxStatus WexolControl::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  switch (key) {
    case Wexol::kSuspended:
      return VNX_ST_OK;  // the links get it themselves
    case Wexol::kStatistics:
      return setForAll(key, data, length);
    case Wexol::kOpen:
    case Wexol::kSetUp:
    case Wexol::kStabilisationClient:
      return setForOne(key, data, length);
    case Tolvin::kHexdump: {
      VnxServiceRow* link = Wexol::findIspService(Wexol::kFaceModule);
      return link ? Vnx_service_set_property(link, key, data, length) : VNX_ST_BAD_ARGUMENT;
    }
    default:
      return VnxService::setProperty(key, data, length, extra);
  }
}

VnxStatus WexolControl::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                                       std::uint32_t* length) {
  if (code != Wexol::kPing && code != Wexol::kReadPing)
    return VnxService::processCommand(code, input, inputLength, out, length);
  std::uint8_t type;
  if (!Vnx_read(input, inputLength, &type)) return VNX_ST_BAD_ARGUMENT;
  VnxServiceRow* link = Wexol::findIspService(type);
  if (!link) return VNX_ST_BAD_ARGUMENT;
  const auto* rest = static_cast<const std::uint8_t*>(input) + sizeof type;
  return Vnx_service_command(link, code, rest, inputLength - sizeof type, out, length);
}
