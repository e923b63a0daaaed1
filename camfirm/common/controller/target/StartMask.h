#pragma once

#include <cstdint>

// The channels that a platform starts when its host doesn't name any. `previous`: those of the last start, which stay
// where a platform has no rule.
std::uint32_t DefaultStartMask(std::uint32_t platform, std::uint32_t previous);
