#pragma once

#include "sensfirm/Vnx/serial/SyncFramedPacket.h"
#include "sensfirm/Vnx/serial/TouchLinkTransport.h"
#include "sensfirm/Vnx/serial/TransportController.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"
#include "sensfirm/kernel/drivers/MVK_pmgr.h"
#include "sensfirm/kernel/drivers/MVK_shim.h"
#include "tests/sensfirm/Vnx/HubTest.h"

// For what runs over the serial links, with everything open that these need.
class SerialLinkTest : public HubTest {
 protected:
  void openDevices() override {
    HubTest::openDevices();
    openSerialPorts();
  }

 public:
  static void openSerialPorts() {
    for (MVK_device* device : {MVK_gpio, &_mvk_pmgr, static_cast<MVK_device*>(&_mvk_uart_0),
                               static_cast<MVK_device*>(&_mvk_uart_2), static_cast<MVK_device*>(&_mvk_shim)})
      ASSERT_EQ(MVK_dev_control(device, MVK_DEV_INIT), MVK_ST_OK);
  }
};

// The touch link with its other end.
class TouchLinkTest : public SerialLinkTest {
 protected:
  void runWithTouch(const std::function<void(RunLoop& loop, senshost::TouchController& touch)>& body) {
    runWithRunLoop([&](RunLoop& loop) { body(loop, host().touch); });
  }

  TouchLinkTransport link{LinkTransport::Wiring{7, 8, 3, &_mvk_uart_2}};
  std::uint8_t receiveBuffer[24];
  std::uint8_t controlBuffer[8];
  SyncFramedPacket receivePacket{receiveBuffer};
  SyncFramedPacket controlPacket{controlBuffer};
  TransportController controller{2, &link, 0, 1'000'000};
};
