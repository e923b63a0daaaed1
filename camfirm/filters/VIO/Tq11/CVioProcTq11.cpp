#include "camfirm/filters/VIO/Tq11/CVioProcTq11.h"

namespace {

constexpr std::uint64_t kStackBytes = 16384;

}  // namespace

CVioProcTq11::CVioProcTq11(const char* name, CObject* parent, int priority, std::uint32_t, std::uint64_t channels)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 1, 1, 1) {
  Spawn(kStackBytes, 0, nullptr, true);
}

std::uint32_t CVioProcTq11::EnableGet(std::uint64_t) { return 0; }  // UNBUILT: no channel can be enabled

// UNBUILT: the host's settings
int CVioProcTq11::SetEnable(std::uint64_t, std::uint32_t) { return 0; }
int CVioProcTq11::SetConfig(std::uint64_t, std::uint32_t, const void*, std::uint32_t) { return 0; }
int CVioProcTq11::SetParameters(std::uint64_t, std::uint32_t, std::uint32_t) { return 0; }
int CVioProcTq11::SetBlobSize(std::uint64_t, std::uint32_t) { return 0; }
int CVioProcTq11::SetReserveSize(std::uint64_t, std::uint32_t, std::uint32_t) { return 0; }
std::uint32_t CVioProcTq11::GetOutputSize(std::uint64_t) { return 0; }
