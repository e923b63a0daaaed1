#include "sensfirm/Vnx/service/Vnx_wake_hint.h"

#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

void Vnx_post_wake_hint() {
  constexpr std::uint8_t kHint = 0;
  static VnxServiceRow* service = nullptr;
  if (service || Vnx_service_find_by_name("wakehint", &service))
    Vnx_service_post_wake_hint(service, 0, Vnx_get_current_timestamp(), &kHint, sizeof kHint);
}
