#include "camfirm/filters/DIDuv/CAICamProcKelbo1.h"

namespace {

constexpr std::uint64_t kStackBytes = 4096;

}  // namespace

CAICamProcKelbo1::CAICamProcKelbo1(const char* name, CObject* parent, int priority, std::uint32_t,
                                   std::uint64_t channels)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 2, 1, 2) {
  Spawn(kStackBytes, 0, nullptr, true);
}

// UNBUILT: the debug area of replay metadata.
std::uint32_t CAICamProcKelbo1::MetaDataSize() const { return 12672; }
