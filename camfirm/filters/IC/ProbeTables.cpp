#include "camfirm/filters/IC/ProbeTables.h"

#include "camfirm/drivers/NVMParser/CNVStorageON24LS128_256.h"
#include "camfirm/drivers/SENSOR/IMX405/CImageSensorIMX405.h"
#include "camfirm/drivers/SENSOR/IMX505/CImageSensorIMX505.h"
#include "camfirm/service/SensorTuning/CSensorTuningParamModel.h"

namespace {

constexpr StorageProbe nvStorageArray[] = {CNVStorageON24LS128_256::IsAttached};

// Start-up clears the zero-filled data even on a warm restart, so these live among the initialised data.
[[gnu::section(".data")]] constinit DiscoveredRows discoveredRows[4] = {};

}  // namespace

// UNBUILT: the other sensor drivers, and the other lists.
SensorProbes SensorProbesGet(eSensorList list) {
  static constexpr SensorProbe sensorArray[] = {
      {CImageSensorIMX405::IsAttached, CSensorTuningParamIMX405::Create},
      {CImageSensorIMX505::IsAttached, CSensorTuningParamIMX505::Create},
  };
  return list == eSensorList::sensorArray ? sensorArray : SensorProbes{};
}

SensorProbes FakeSensorProbesGet() {
  return {};  // UNBUILT: fakeSensorDetection, the two sensor drivers that have IsFakeAttached
}

StorageProbes StorageProbesGet() { return nvStorageArray; }

DiscoveredRows& DiscoveredRowsOf(std::uint64_t channel) { return discoveredRows[channel]; }
