#pragma once

#include <cstdint>
#include <span>

#include "camfirm/common/misc/sConnectivity.h"
#include "camfirm/drivers/FOCUS/FocusProbes.h"

class CImageSensor;
class CNVStorage;
class CObject;
class CSMBusController;
class CSensorTuningParam;
struct sSensorModuleDeviceData;

// The drivers that discovery tries, in order. A probe returns a new driver, or null if its chip does not answer.

struct SensorProbe {
  CImageSensor* (*IsAttached)(CSMBusController* bus, const char* name, CObject* parent,
                              const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                              std::uint64_t channel);
  CSensorTuningParam* (*CreateTuning)(const char* name, CObject* parent);
};
using StorageProbe = CNVStorage* (*)(CSMBusController* bus, const char* name, CObject* parent);

using SensorProbes = std::span<const SensorProbe>;
using StorageProbes = std::span<const StorageProbe>;

SensorProbes SensorProbesGet(eSensorList list);  // The list that a channel's connectivity record names.
SensorProbes FakeSensorProbesGet();              // Drivers that can simulate their sensor.
StorageProbes StorageProbesGet();

// Tries every row once, beginning with `start` and wrapping round, until `attach` returns true. Returns that row, or
// `start` if there is none. A start beyond the table tries nothing.
template <typename Row, typename Attach>
std::uint64_t ProbeCyclic(std::span<const Row> table, std::uint64_t start, Attach attach) {
  if (start >= table.size()) return start;
  for (std::uint64_t i = 0; i < table.size(); ++i) {
    const std::uint64_t row = (start + i) % table.size();
    if (attach(table[row])) return row;
  }
  return start;
}

// The rows that answered last on one channel. They are kept over a warm restart.
struct DiscoveredRows {
  std::uint64_t sensor = 0;
  std::uint64_t focus = 0;
  std::uint64_t strobe = 0;
  std::uint64_t storage = 0;
  std::uint64_t led = 0;
};
DiscoveredRows& DiscoveredRowsOf(std::uint64_t channel);
