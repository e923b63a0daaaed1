/*
 * Holds a small, fixed-size history of failures and recoveries that needs no allocation. Counting
 * saturates, while the histories overwrite their older entry.
 */
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "sensfirm/kernel/MVK_status.h"

// What went wrong on a sequence, for a debugger. Times in microseconds.
class SequenceErrors {
 public:
  void record(MVK_status status, std::span<const std::uint32_t> program);
  void startRecovery();
  void endRecovery();

  std::uint8_t total() const { return total_; }
  std::uint8_t count(MVK_status status) const { return counts_[indexOf(status)]; }

 private:
  // Has to match the list in indexOf; the additional element of counts_ takes what isn't listed
  // there.
  static constexpr std::size_t kStatuses = 10;
  static constexpr std::size_t kProgramWords = 4;

  struct Snapshot {
    std::uint32_t program[kProgramWords];  // its beginning
    std::uint64_t time;
  };
  // While a recovery runs, `end` is older than `start`, being 0 or left from an earlier one.
  struct Recovery {
    std::uint64_t start;
    std::uint64_t end;
  };

  static std::size_t indexOf(MVK_status status);

  Snapshot snapshots_[2] = {};
  Recovery recoveries_[2] = {};
  std::uint8_t total_ = 0;  // the counters stop at 255
  std::uint8_t counts_[kStatuses + 1] = {};
  std::uint8_t nextSnapshot_ = 0;
  std::uint8_t recovery_ = 0;
};
