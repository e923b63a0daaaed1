#pragma once

#include <cstdint>

#include "sensfirm/Vnx/service/Vnx_status.h"

struct I2CProgram;

// How often a device was used; counters of the host's tools.
struct BusStatistics {
  std::uint32_t reads = 0;
  std::uint32_t failedReads = 0;
  std::uint32_t writes = 0;
  std::uint32_t failedWrites = 0;
  std::uint32_t transfers = 0;
  std::uint32_t failedTransfers = 0;
};
static_assert(sizeof(BusStatistics) == 24);

// A slave on any of the buses, as its driver sees it.
class BusDevice {
 public:
  enum Kind : std::uint32_t { kSpiSequencer = 1, kI2C = 2, kI2CSequencer = 3 };

  virtual Kind busKind() = 0;
  virtual VnxStatus start() { return VNX_ST_OK; }
  virtual VnxStatus read(std::uint32_t address, void* buffer, std::uint32_t length) = 0;
  virtual VnxStatus write(std::uint32_t address, const void* data, std::uint32_t length) = 0;
  virtual VnxStatus writeRead(const void* /*data*/, std::uint32_t /*length*/, void* /*result*/,
                              std::uint32_t /*resultLength*/) {
    return VNX_ST_UNSUPPORTED;
  }
  virtual VnxStatus transferCommands(const I2CProgram& program, void* result, std::uint32_t length) = 0;
  virtual VnxStatus runQueued(void* /*result*/) { return VNX_ST_UNSUPPORTED; }
  virtual void getStatistics(BusStatistics* out) { *out = {}; }
  virtual void resetStatistics() {}
};
