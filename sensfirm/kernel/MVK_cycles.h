#pragma once

#include <cstdint>

// Counts the processor's cycles while it exists. Afterwards the counter is as it was.
class MVK_cycles {
 public:
  MVK_cycles();
  ~MVK_cycles();
  MVK_cycles(const MVK_cycles&) = delete;
  MVK_cycles& operator=(const MVK_cycles&) = delete;

  std::uint64_t count() const;

 private:
  std::uint64_t control_ = 0;
  std::uint64_t enabled_ = 0;
};
