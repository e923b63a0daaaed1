#pragma once

#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "tests/sensfirm/Vnx/BusTest.h"

// For services whose chips sit on the board: a service comes up as the hub starts it, and the test lets time pass on
// its run loop.
class DriverTest : public BusTest {
 protected:
  struct Driver {
    Driver(const char* name, VnxService* service) : row{.name = name, .service = service} {}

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

    template <typename T>
    VnxStatus set(std::uint32_t key, const T& value, void* client = nullptr) {
      return Vnx_service_set_property(&row, key, &value, sizeof value, client);
    }
    template <typename T>
    T get(std::uint32_t key) {
      T value{};
      std::uint32_t length = sizeof value;
      EXPECT_EQ(Vnx_service_get_property(&row, key, &value, &length), VNX_ST_OK) << key;
      EXPECT_EQ(length, sizeof value) << key;
      return value;
    }

    VnxServiceRow row;
  };

  static void serve(RunLoop& main, std::uint64_t us) {
    std::atomic<bool> done = false;
    interruptAfter(us, [&] {
      done = true;
      main.wake();
    });
    main.runUntil(done);
  }
};
