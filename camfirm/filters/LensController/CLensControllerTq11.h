#pragma once

#include <cstdint>

#include "camfirm/filters/LensController/CLensControllerTq10.h"

// The lens controller of generation 11.
class CLensControllerTq11 : public CLensControllerTq10 {
 public:
  CLensControllerTq11(const char* name, CObject* parent, int priority, std::uint32_t reserved, std::uint64_t channels);

 private:
  std::span<const Board> Boards() const override;
  std::uint32_t FirstSyncSource() const override { return Number(eAispInterruptSource::SensorInterface0); }
};
