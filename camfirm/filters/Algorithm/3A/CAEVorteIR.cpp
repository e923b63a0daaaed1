#include "camfirm/filters/Algorithm/3A/CAEVorteIR.h"

namespace {

constexpr std::uint64_t kStackBytes = 8192;

}  // namespace

CAEVorteIR::CAEVorteIR(const char* name, CObject* parent, int priority, std::uint64_t, eAEMultiChUseCase useCase)
    : CAEVorte(name, parent, priority, useCase) {
  Spawn(kStackBytes, 0, nullptr, true);
}
