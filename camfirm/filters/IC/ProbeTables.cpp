#include "camfirm/filters/IC/ProbeTables.h"

#include "camfirm/drivers/NVMParser/CNVStorageON24LS128_256.h"

namespace {

constexpr StorageProbe nvStorageArray[] = {CNVStorageON24LS128_256::IsAttached};

// Start-up clears the zero-filled data even on a warm restart, so these live among the initialised data.
[[gnu::section(".data")]] constinit DiscoveredRows discoveredRows[4] = {};

}  // namespace

SensorProbes SensorProbesGet(eSensorList) {
  return {};  // UNBUILT: the sensor drivers, each with its tuning, as a table for each list
}

SensorProbes FakeSensorProbesGet() {
  return {};  // UNBUILT: fakeSensorDetection, the two sensor drivers that have IsFakeAttached
}

StorageProbes StorageProbesGet() { return nvStorageArray; }

DiscoveredRows& DiscoveredRowsOf(std::uint64_t channel) { return discoveredRows[channel]; }
