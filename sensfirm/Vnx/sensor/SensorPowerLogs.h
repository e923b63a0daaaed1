#pragma once

#include <array>
#include <cstdint>

#include "sensfirm/Vnx/util/PairTable.h"
#include "sensfirm/Vnx/util/PowerStateLog.h"

// How long a sensor was on, and at which rates: counters for the host. Nothing is counted until they are registered.
class SensorPowerLogs {
 public:
  enum Mode : std::uint32_t { kOff = 0, kSingle = 1, kMultiple = 2 };

  void registerReporters(const char* sensor, PairTable intervals);  // waits for the host

  void setOn(bool on) { power_.enterState(on); }
  void setMode(Mode mode) { mode_.enterState(mode); }
  void setSampleInterval(std::uint32_t interval) { sampleInterval_.enterStateForLevel(interval); }
  void setBatchInterval(std::uint32_t interval) { batchInterval_.enterStateForLevel(interval); }

 private:
  static constexpr std::size_t kIntervals = 15;
  static constexpr std::size_t kBatchIntervals = 10;

  std::array<std::uint32_t, kIntervals> intervals_ = {};
  std::array<PowerStateLog::State, 2> powerStates_ = {};
  std::array<PowerStateLog::State, 3> modeStates_ = {};
  std::array<PowerStateLog::State, kIntervals + 1> sampleStates_ = {};  // the last is "off"
  std::array<PowerStateLog::State, kBatchIntervals + 1> batchStates_ = {};

  PowerStateLog power_;
  PowerStateLog mode_;
  PowerStateLog sampleInterval_;
  PowerStateLog batchInterval_;
};
