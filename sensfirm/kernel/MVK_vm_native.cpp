#include "sensfirm/kernel/MVK_vm.h"

// Natively every register is in reach, by its physical address.
std::uint64_t MVK_vm_map_io(std::uint64_t physical, std::size_t) { return physical; }
