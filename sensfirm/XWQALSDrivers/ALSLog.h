#pragma once

#include <cstdint>

#include "sensfirm/Vnx/util/Vnx_log.h"

// What the ambient-light driver does, for whoever asks for it with a level above 6.
struct ALSLog {
  template <typename... Arguments>
  void note(int line, const char* format, Arguments... arguments) const {
    if (level > 6) Vnx_log(1, "ALSCT721", line, format, arguments...);
  }

  std::uint32_t level = 0;
};
