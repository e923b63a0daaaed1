#include "hardware/GenericTimer.h"
#include "hardware/Hw.h"
#include "sensfirm/kernel/MVK_cycles.h"

// A simulated processor has no cycles of its own; it goes with the system counter.
MVK_cycles::MVK_cycles() = default;
MVK_cycles::~MVK_cycles() = default;
std::uint64_t MVK_cycles::count() const { return HwRead64(GenericTimer::kCounter); }
