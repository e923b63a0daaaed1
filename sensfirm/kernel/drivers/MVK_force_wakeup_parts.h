#pragma once

#include "sensfirm/kernel/drivers/MVK_force_wakeup.h"

// What the parts of the driver share.

bool _mvk_force_wakeup_is_asserted(const MVK_force_wakeup_device* self);

// Has the host read for how long the domain was held awake, and for how long it wasn't.
MVK_status _mvk_force_wakeup_report(MVK_force_wakeup_device* self);
