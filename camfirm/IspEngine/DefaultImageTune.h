#pragma once

#include <span>

#include "camfirm/common/misc/TunableManager.h"

// Puts tunables into the default register image. Every other image starts from it, and would undo the tuning when it is
// committed. Does nothing while there is no engine.
void DefaultImageTune(std::span<const sTunable> table);
