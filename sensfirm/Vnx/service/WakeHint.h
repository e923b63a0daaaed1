#pragma once

#include "sensfirm/Vnx/service/VnxPelgarExt.h"
#include "sensfirm/Vnx/service/VnxService.h"

// The service "wakehint": the host listens to it for what is worth waking for, which Vnx_post_wake_hint tells.
class WakeHint final : public VnxService {
 public:
  VnxStatus getPropertyByName(const char* name, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) override;

 private:
  VnxPelgarExt statistics_{this};
};
