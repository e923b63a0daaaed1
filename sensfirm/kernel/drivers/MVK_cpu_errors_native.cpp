#include "sensfirm/kernel/drivers/MVK_cpu_errors.h"

void _mvk_cpu_watch_errors() {}
