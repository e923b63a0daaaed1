#include "camfirm/filters/Algorithm/3A/CToneCurve.h"

namespace {

constexpr std::uint64_t kStackBytes = 1280;

}  // namespace

CToneCurve::CToneCurve(const char* name, CObject* parent, int priority)
    : CAFilterBase(name, parent, priority, kInputs, kOutputs, kPools) {
  Spawn(kStackBytes, 0, nullptr, true);
}

// UNBUILT: the operations below send no command yet, and the filter serves none.

int CToneCurve::LuxAdaptationTableSet(std::uint32_t, const sToneCurveLuxAdapationTable*,
                                      const sToneCurveLuxAdapationTableBias*) {
  return 0;
}
