#pragma once

#include "sensfirm/Vnx/camera/Wexol.h"

// The service "ispcontrol": the camera firmware uses the sensor processor's I2C buses through it.
class WexolIspControl : public Wexol {
 public:
  VnxStatus start(RunLoop* runLoop) override;
  void ready(RunLoop* runLoop) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;

 private:
  RunLoop* ownRunLoop_ = nullptr;
  VnxServiceRow* buses_ = nullptr;
};
