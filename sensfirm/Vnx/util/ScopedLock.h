#pragma once

#include "sensfirm/kernel/MVK_lock.h"

// Guards may nest on one thread: the outermost releases.
using ScopedLock = MVK_lock_guard;
