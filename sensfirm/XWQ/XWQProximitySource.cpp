#include "sensfirm/XWQ/XWQProximitySource.h"

#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/util/VnxData.h"

void XWQProximitySource::attach() {
  VnxServiceRow* proximity = nullptr;
  if (Vnx_service_find_by_name("prox", &proximity)) Vnx_service_register_data_callback(proximity, onReport, this, this);
}

void XWQProximitySource::onReport(void* source, VnxServiceRow*, const VnxPacketHeader*, std::uint32_t headerLength,
                                  const void* data, std::uint32_t length, std::uint32_t) {
  constexpr std::uint8_t kDetection = 0xa0;
  constexpr std::uint32_t kStateOffset = 16;
  std::uint8_t report;
  std::uint16_t state;
  if (!Vnx_read(data, length, &report, headerLength) || report != kDetection) return;
  if (Vnx_read(data, length, &state, headerLength + kStateOffset))
    static_cast<XWQProximitySource*>(source)->update(state & 1);
}
