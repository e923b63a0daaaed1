#pragma once

#include "sensfirm/XWQ/XWQTouchDataSource.h"

struct VnxServiceRow;

// How the device lies or moves: 0 to 2. The motion library sends its orientation, the host may set the state.
class XWQMotionSource : public XWQTouchDataSource {
 public:
  void attach() override;
  VnxStatus deliver(const void* data, std::uint32_t length, const void* sender) override;
  VnxStatus setState(std::uint64_t kind, std::uint64_t state) override;

 private:
  VnxServiceRow* motion_ = nullptr;
};
