#pragma once

#include "sensfirm/kernel/MVK_status.h"

// Publishes the kernel's figures to the host whenever the system has come up, and in crash records.
MVK_status MVK_statistics_init();
