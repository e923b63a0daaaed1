#pragma once

#include <cstdint>

class CDSControllerBase;
struct CmdContext;

namespace dsc {

// Hundredths of a degree Celsius.
struct ProjectorTemperatures {
  struct Sensor {
    std::int32_t idle;
    std::int32_t active;
    std::int32_t standby;
  } ntc, die;
  std::int32_t pukko;
};
static_assert(sizeof(ProjectorTemperatures) == 28);

// Writes them into the command's record at `offset`, and traces them.
int ProjectorTemperaturesReply(const CDSControllerBase& controller, CmdContext& command, std::uint32_t offset);

}  // namespace dsc
