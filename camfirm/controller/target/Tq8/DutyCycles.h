#pragma once

#include <array>
#include <cstdint>

#include "camfirm/common/controller/target/CDSControllerBase.h"

namespace dsc {

inline constexpr std::uint32_t kDutyCycleRows = 22;

// On which frames each optional processing step runs, in one group of the decimation service.
struct DutyCycleTable {
  std::uint32_t mode;
  std::array<sDSCDutyCycle, kDutyCycleRows> rows;
};

// In the order of their installation.
extern const std::array<DutyCycleTable, 7> kDutyCycles;

}  // namespace dsc
