#include "camfirm/filters/PDAF/CPDAF.h"

namespace {

constexpr std::uint64_t kStackBytes = 8192;

}  // namespace

CPDAF::CPDAF(const char* name, CObject* parent, int priority, std::uint64_t channels)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, kInputs, kOutputs, kPools) {
  Spawn(kStackBytes, 0, nullptr, true);
}

int CPDAF::configure(std::uint64_t, const PDAF::Sensor&) { return 0; }  // UNBUILT: the command

void CPDAF::rpcSetupChanged() {}  // UNBUILT: the host's pixel engine

// UNBUILT: the command
int CPDAF::setDebug(std::uint64_t, std::uint32_t, bool) { return 0; }
