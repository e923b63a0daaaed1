#pragma once

#include <atomic>

#include "sensfirm/kernel/MVK_quarnreport.h"

// A group of up to 16 event counters, which the host reads.
class XWQCounters {
 public:
  // The identifier has eight characters.
  constexpr XWQCounters(const char* id, const char* group, const char* subgroup, std::uint32_t channels)
      : id_(id), group_(group), subgroup_(subgroup), channels_(channels) {}

  bool publish();
  void count(std::uint32_t channel) { ++counts_[channel]; }

 private:
  const char* const id_;
  const char* const group_;
  const char* const subgroup_;
  const std::uint32_t channels_;
  std::atomic<std::uint64_t> counts_[16] = {};
};
