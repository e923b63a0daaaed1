#include "sensfirm/Vnx/runloop/GpioRunLoopEventSource.h"

#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

// A controller of one pin, which keeps what it is told.
struct Pins : MVK_device {
  std::uint32_t pin, configuration;
  MVK_gpio_interrupt interrupt;
  bool off;
} pins;

MVK_status configure(MVK_device*, std::uint32_t pin, std::uint32_t configuration, MVK_gpio_interrupt* interrupt) {
  if (pin > 200) return MVK_ST_NO_MEMORY;
  pins.pin = pin;
  pins.configuration = configuration;
  pins.interrupt = *interrupt;
  pins.off = false;
  return MVK_ST_OK;
}

MVK_status turnOff(MVK_device*, std::uint32_t, std::uint32_t off) {
  pins.off = off;
  return MVK_ST_OK;
}

const MVK_method kMethods[] = {MVK_unimplemented,
                               MVK_unimplemented,
                               MVK_unimplemented,
                               MVK_METHOD(MVK_GPIO_CONFIGURE, configure),
                               MVK_unimplemented,
                               MVK_unimplemented,
                               MVK_METHOD(MVK_GPIO_INTERRUPT_OFF, turnOff)};

int calls = 0;

class GpioRunLoopEventSourceTest : public HubTest {
 protected:
  static void prepare(GpioRunLoopEventSource* source, std::uint16_t pin) {
    pins.methods = kMethods;
    MVK_gpio = &pins;
    source->init(
        [](void*) {
          ++calls;
          return false;
        },
        nullptr);
    source->setPin(pin);
    source->setArgument(0);
    RunLoop::create("loop", nullptr, 1024, 20)->addEventSource(source);
  }

  // Does nothing while the pin's interrupt is off.
  static void edge() {
    if (!pins.off) pins.interrupt.callback(pins.interrupt.context);
  }
};

TEST_F(GpioRunLoopEventSourceTest, EdgesRunTheAction) {
  run([] {
    GpioRunLoopEventSource source;
    prepare(&source, 31);
    source.debounce = 500;
    source.enable();
    EXPECT_EQ(pins.pin, 31u);
    EXPECT_EQ(pins.configuration, 0x805u);
    EXPECT_EQ(pins.interrupt.debounce_us, 500u);
    edge();
    EXPECT_EQ(calls, 1);
    EXPECT_NEAR(source.lastEdge, microseconds(), 100);

    static bool counts = false;
    source.filter = [](void* context) { return *static_cast<bool*>(context); };
    source.filterContext = &counts;
    edge();
    EXPECT_EQ(calls, 1);
    counts = true;
    edge();
    EXPECT_EQ(calls, 2);
    source.disable();
    edge();
    EXPECT_EQ(calls, 2);
  });
}

TEST_F(GpioRunLoopEventSourceTest, AOneShotSourceIsEnabledForEachEdge) {
  run([] {
    GpioRunLoopEventSource source;
    prepare(&source, 31);
    source.oneShot = true;
    for (int expected : {1, 2}) {
      source.enable();
      edge();
      edge();
      EXPECT_EQ(calls, expected);
    }
  });
}

TEST_F(GpioRunLoopEventSourceTest, ARefusedPinStopsTheSystem) {
  runToPanic("[GpioRunLoopEventSource:68] assert: ", [] {
    GpioRunLoopEventSource source;
    prepare(&source, 201);
    source.enable();
  });
}

}  // namespace
