#pragma once

#include "sensfirm/Vnx/service/VnxService.h"

// The service "wexolcontrol": through it the host reaches the links to the camera firmware, which have no endpoint to
// the host. It names them by Wexol::Type.
class WexolControl : public VnxService {
 public:
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;
};
