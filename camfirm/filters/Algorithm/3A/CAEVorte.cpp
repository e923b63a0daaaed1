#include "camfirm/filters/Algorithm/3A/CAEVorte.h"

namespace {

constexpr std::uint64_t kStackBytes = 18432;
constexpr std::uint64_t kChannelCount[] = {1, 4, 3, 1, 2, 6};  // by use case

}  // namespace

CAEVorte::CAEVorte(const char* name, CObject* parent, int priority, eAEMultiChUseCase useCase)
    : CAEBase(name, parent, priority, kChannelCount[useCase]) {
  if (useCase != AE_USECASE_FRONT_IR) Spawn(kStackBytes, 0, nullptr, true);  // the IR filter spawns its own task
}

// UNBUILT: the operations below send no command yet, and the filter serves none.

int CAEVorte::MaxDGSet(std::uint64_t, std::uint32_t) { return 0; }

int CAEVorte::FlickerDetectionTuningParamsConfigure(std::uint64_t, const sAntiFlickerTuningParamters*) { return 0; }

int CAEVorte::ContextSwitchTransitionPointSet(std::uint64_t, std::uint32_t) { return 0; }
