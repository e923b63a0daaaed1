#pragma once

#include <cstdint>

#include "interproc/HostHandshake.h"

class CObject;

// Agrees with the host on the channels and makes them, with their managers. Memory that the host names outside the
// shared window counts as not given; without usable memory for the channels this goes on waiting. There is room for
// so many boot arguments; the information tells how many came.
void RealChannelCreateTarget(CObject* parent, int priority, std::uint32_t extraHeapRequest, bool option,
                             sBootInformation* boot, std::uint32_t* bootArgs, std::uint64_t room);
