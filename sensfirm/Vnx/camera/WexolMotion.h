#pragma once

#include "sensfirm/Vnx/camera/Wexol.h"

// The service "wexol": takes the motion library's stabilisation records to the camera firmware, and asks the motion
// library for what that wants.
class WexolMotion : public Wexol {
 public:
  void ready(RunLoop* runLoop) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;

 private:
  VnxServiceRow* motionLibrary_ = nullptr;
};
