#pragma once

#include "sensfirm/Vnx/util/VnxData.h"
#include "tests/sensfirm/Vnx/BusTest.h"
#include "tests/sensfirm/Vnx/ServiceProperties.h"

// For services whose chips sit on the board: a service comes up as the hub starts it, and the test lets time pass on
// its run loop.
class DriverTest : public BusTest {
 protected:
  struct Driver : ServiceProperties {
    Driver(const char* name, VnxService* service) : ServiceProperties{{.name = name, .service = service}} {}

    VnxStatus find(RunLoop& main) {
      Vnx_service_internal_command(&row, VNX_COMMAND_INIT, &main, &row);
      std::uint32_t score = row.score;
      const VnxStatus status = Vnx_service_internal_command(&row, VNX_COMMAND_PROBE, &main, &score);
      row.score = static_cast<std::uint16_t>(score);
      return status;
    }
    void start(RunLoop& main) {
      ASSERT_EQ(find(main), VNX_ST_OK);
      ASSERT_EQ(Vnx_service_internal_command(&row, VNX_COMMAND_START, &main), VNX_ST_OK);
    }
  };
};
