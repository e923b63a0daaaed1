#pragma once

#include <cstdint>

#include "interproc/HostMetaData.h"

// Where the sections lie in this channel's host metadata.
struct IcHostMetaState {
  struct Section {
    bool enabled = false;
    std::uint32_t offset = 0;
    std::uint32_t size = 0;
  };

  Section sections[kHostMetaSectionCount];
};
