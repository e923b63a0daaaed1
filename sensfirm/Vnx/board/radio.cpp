/*
 * Sets one GPIO line per bit, lowest bit first. The first failure ends the loop, so the line after
 * it keeps its old level.
 */
#include "sensfirm/Vnx/board/radio.h"

#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"

namespace {

struct Line {
  std::uint32_t pin;
  int source;  // of its log entry
};
constexpr Line kLines[] = {{6, 33}, {5, 38}};

}  // namespace

VnxStatus radio_signal_motion(std::uint32_t bits) {
  for (const Line& line : kLines) {
    const MVK_status status = MVK_dev_call(MVK_gpio, MVK_GPIO_SET_LEVEL, line.pin, bits & 1);
    if (MVK_ST_IS_ERROR(status)) {
      Vnx_log_failure("radio", line.source, status);
      return Vnx_status_of(status);
    }
    // With bits = 2, pin 6 gets 0 and pin 5 gets 1.
    bits >>= 1;
  }
  return VNX_ST_OK;
}
