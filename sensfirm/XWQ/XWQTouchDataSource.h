#pragma once

#include <atomic>

#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/service/Vnx_status.h"

// A state of the device that the touch controller must know. It is sent when it changes.
class XWQTouchDataSource {
 public:
  using Send = void (*)(void* context, std::uint8_t state);

  void init(RunLoop* runLoop, Send sendState, void* context);
  virtual void attach() = 0;  // to the service that knows the state
  virtual VnxStatus deliver(const void* /*data*/, std::uint32_t /*length*/, const void* /*sender*/) {
    return VNX_ST_UNSUPPORTED;
  }
  virtual VnxStatus setState(std::uint64_t /*kind*/, std::uint64_t /*state*/) { return VNX_ST_UNSUPPORTED; }
  void flush();  // sends the state again, if it is known

 protected:
  void update(std::uint8_t state);  // from any thread

 private:
  void send();

  RunLoopEventSource source_;
  Send send_ = nullptr;
  void* context_ = nullptr;
  std::atomic<std::uint8_t> state_ = 0;
  std::atomic<bool> isKnown_ = false;
};
