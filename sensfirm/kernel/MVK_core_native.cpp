#include "sensfirm/kernel/MVK_core.h"

std::uint32_t MVK_core_kind() { return 0; }
void MVK_core_configure() {}
