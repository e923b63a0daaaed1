#pragma once

#include <memory>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "camfirm/filters/IC/ProbeTables.h"
#include "standins/camhw/board/ModuleMemory.h"
#include "tests/camfirm/BoardTest.h"

// Any sensor of the main family, alone on the first bus and found as discovery finds it.
class FamilyTest : public BoardTest {
 protected:
  ~FamilyTest() override { powerOff(); }

  void plug(std::uint16_t number, const std::vector<std::uint8_t>& memory = {}) {
    for (const std::uint8_t address : {0x10, 0x20}) board.bus(0).detach(address);
    camhw::SensorChip::Model model = camhw::familySensor(number);
    std::copy_n(memory.begin(), std::min(memory.size(), model.moduleMemory.size()), model.moduleMemory.begin());
    chip = chips_.emplace_back(std::make_unique<camhw::SensorChip>(machine, model)).get();
    board.bus(0).attach(model.address, *chip);
  }

  void withSensor(const std::function<void(CImageSensor&)>& body,
                  SensorProbes probes = SensorProbesGet(eSensorList::sensorArray),
                  const sSensorModuleDeviceData* module = nullptr) {
    if (!configurator) powerOn();
    inTask([&] {
      std::unique_ptr<CImageSensor> sensor;
      ProbeCyclic(probes, 0, [&](const SensorProbe& probe) {
        sensor.reset(probe.IsAttached(configurator->SMBInstanceGet(0), "Sensor", configurator, module, 0,
                                      module ? module->sensorId : 0));
        return sensor != nullptr;
      });
      ASSERT_TRUE(sensor);
      sensor->ModuleInfoGet();
      body(*sensor);
    });
  }

  // What the chip holds once the queued writes have arrived.
  std::uint32_t held(std::uint16_t number, unsigned bytes) {
    KS_delay(0, 5);
    return chip->value(number, bytes);
  }
  bool logged(const std::string& text) { return (log_ += takeLog()).find(text) != std::string::npos; }

  camhw::SensorChip* chip = nullptr;

 private:
  std::vector<std::unique_ptr<camhw::SensorChip>> chips_;
  std::string log_;
};
