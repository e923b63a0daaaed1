#include "camfirm/filters/Algorithm/3A/CAEVorteIR.h"

#include "camfirm/filters/Algorithm/3A/AEChannel.h"

namespace {

constexpr std::uint64_t kStackBytes = 8192;

}  // namespace

CAEVorteIR::CAEVorteIR(const char* name, CObject* parent, int priority, std::uint64_t channel,
                       eAEMultiChUseCase useCase)
    : CAEVorte(name, parent, priority, useCase) {
  char child[kNameBytes];
  Record(channel)->algorithm = new CAEAFE(NameAppend(child, "AEIR"), this);
  Spawn(kStackBytes, 0, nullptr, true);
}
