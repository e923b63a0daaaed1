#pragma once

#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/XWQ/XWQTouchDataSource.h"

// Whether something is near: 0 or 1.
class XWQProximitySource : public XWQTouchDataSource {
 public:
  void attach() override;

 private:
  static void onReport(void* source, VnxServiceRow* row, const VnxPacketHeader* header, std::uint32_t headerLength,
                       const void* data, std::uint32_t length, std::uint32_t flags);
};
