#pragma once

#include <memory>

#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMX405/CImageSensorIMX405.h"
#include "camfirm/drivers/SENSOR/IMX505/CImageSensorIMX505.h"
#include "tests/camfirm/BoardTest.h"

class IMXx05Test : public BoardTest {
 protected:
  using Probe = decltype(&CImageSensorIMX405::IsAttached);

  std::unique_ptr<CImageSensor> attach(Probe probe) {
    return std::unique_ptr<CImageSensor>(probe(configurator->SMBInstanceGet(0), "Sensor", configurator, nullptr, 0, 0));
  }
  void withSensor(Probe probe, const std::function<void(CImageSensor&)>& body) {
    powerOn();
    inTask([&] {
      const auto sensor = attach(probe);
      ASSERT_TRUE(sensor);
      sensor->ModuleInfoGet();
      body(*sensor);
    });
  }
  void become505() {
    board.bus(0).attach(0x20, chip);
    chip.setValue(0x0000, 2, 0x0505);
  }
  // What the chip holds once the queued writes have arrived.
  std::uint32_t held(std::uint16_t number, unsigned bytes) {
    KS_delay(0, 2);
    return chip.value(number, bytes);
  }

  camhw::SensorChip& chip = board.wide.sensor;
};
