#pragma once

#include <cstdint>

struct VnxServiceRow;

// Numbers for the host's statistics, which a service with their extension collects.
class TarvekStatistics {
 public:
  void setTarget(VnxServiceRow* target) { target_ = target; }

  void push(std::uint32_t id, float value) const;  // one more of a distribution
  void count(std::uint32_t id) const;
  void flush() const;

 private:
  VnxServiceRow* target_ = nullptr;
};
