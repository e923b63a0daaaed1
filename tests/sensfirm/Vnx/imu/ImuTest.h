/*
 * Provides the fixture that the inertial tests share: it builds the accelerometer, the gyroscope
 * and their driver, starts them on a run loop, and then hands them to the test's body. Tests talk
 * to the services through their rows with set() and get(), and to the chip's model directly
 * through imu().
 */
#pragma once

#include "sensfirm/Vnx/bus/SPISCMController.h"
#include "sensfirm/Vnx/imu/BMI262.h"
#include "sensfirm/Vnx/imu/ComboAccel.h"
#include "sensfirm/Vnx/imu/ComboGyro.h"
#include "sensfirm/Vnx/imu/FilteringAccelController.h"
#include "tests/sensfirm/Vnx/BusTest.h"
#include "tests/sensfirm/Vnx/sensor/SensorTest.h"

// The accelerometer, the gyroscope and their driver, with the chip's model behind the bus.
struct InertialServices {
  InertialServices() {
    for (VnxServiceRow* row : rows) Vnx_service_internal_command(row, VNX_COMMAND_INIT, nullptr, row);
  }

  VnxStatus start(RunLoop* runLoop) {
    std::uint32_t score = 0;
    // The driver has to find its chip before a row is started. A status other than zero ends the
    // start and is passed on.
    if (const VnxStatus status = Vnx_service_internal_command(&driverRow, VNX_COMMAND_PROBE, runLoop, &score))
      return status;
    for (VnxServiceRow* row : rows)
      if (const VnxStatus status = Vnx_service_internal_command(row, VNX_COMMAND_START, runLoop)) return status;
    return VNX_ST_OK;
  }

  // Members are built in this order, and later ones take pointers to earlier ones. The rows point
  // into the object too, so it must not be copied or moved.
  ComboAccel accel;
  ComboGyro gyro;
  FilteringAccelController accelController{&accel};
  SensorController gyroController{&gyro};
  SPISCMController bus{&_mvk_scm_spi0};
  BMI262 driver{&bus, &accel, &gyro};

  VnxServiceRow accelRow{.name = "accel", .service = &accel};
  VnxServiceRow gyroRow{.name = "gyro", .service = &gyro};
  VnxServiceRow driverRow{.name = "bmi262", .flags = VNX_SERVICE_LOCAL, .service = &driver};
  VnxServiceRow* const rows[3] = {&accelRow, &gyroRow, &driverRow};
};

class ImuTest : public BusTest {
 protected:
  static constexpr std::uint8_t kBMI262 = 8;
  static constexpr std::uint8_t kBMI282 = 12;

  // The body runs with the services started. Their samples arrive while it serves the run loop.
  void runWithServices(std::uint8_t chip, const std::function<void(InertialServices&, RunLoop&)>& body,
                       std::uint8_t revision = 1) {
    runWithRunLoop([&](RunLoop& runLoop) {
      // The probe reads these, so they are set before start().
      imu().registers[1] = chip;
      imu().registers[2] = revision;
      static InertialServices services;
      ASSERT_EQ(services.start(&runLoop), VNX_ST_OK);
      body(services, runLoop);
    });
  }

  static senshost::Imu& imu() { return host().sensors.imu; }

  static VnxStatus set(VnxServiceRow& row, std::uint32_t key, std::vector<std::uint32_t> words,
                       void* client = nullptr) {
    return Vnx_service_set_property(&row, key, words.data(), words.size() * sizeof words[0], client);
  }

  static std::vector<std::uint32_t> get(VnxServiceRow& row, std::uint32_t key, std::size_t words = 1) {
    std::vector<std::uint32_t> value(words);
    // Goes in as the room in bytes and comes back as the bytes filled in.
    std::uint32_t length = words * sizeof value[0];
    EXPECT_EQ(Vnx_service_get_property(&row, key, value.data(), &length), VNX_ST_OK) << key;
    value.resize(length / sizeof value[0]);
    return value;
  }

  static void expectEvenlySpaced(const std::vector<std::uint64_t>& times, std::uint64_t interval) {
    // Ends this helper, not the calling test.
    ASSERT_GE(times.size(), 3u);
    // Times that run backwards wrap to a huge unsigned difference and fail as well.
    for (std::size_t i = 1; i < times.size(); ++i) EXPECT_NEAR(times[i] - times[i - 1], interval, 2) << i;
  }
};
