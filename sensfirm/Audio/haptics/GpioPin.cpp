#include "sensfirm/Audio/haptics/GpioPin.h"

#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"

void GpioPin::set() const {
  if (!useCount || !*useCount) {
    MVK_dev_call(MVK_gpio, MVK_GPIO_SET_LEVEL, pin, 1);
    if (settleMs) Vnx_sleep_ms(settleMs);
  }
  if (useCount) ++*useCount;
}

void GpioPin::clear() const {
  if (!useCount || *useCount == 1) MVK_dev_call(MVK_gpio, MVK_GPIO_SET_LEVEL, pin, 0);
  if (useCount && *useCount) --*useCount;
}

bool GpioPin::data() const {
  std::uint8_t level = 0;
  MVK_dev_call(MVK_gpio, MVK_GPIO_GET_LEVEL, pin, &level);
  return level & 1;
}
