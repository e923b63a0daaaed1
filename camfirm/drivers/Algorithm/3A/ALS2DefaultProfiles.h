#pragma once

#include "camfirm/bases/LensShadingCommands.h"

// Makes the candidates that a channel uses until the host sends its own. They are a lattice of nine radial corrections
// of map A by seven of map B, in steps of about 2 % at the corners; candidate 0 changes nothing.
void ALS2DefaultProfilesMake(std::uint32_t channel, sALS2Profiles& out);
