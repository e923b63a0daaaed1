#include "camfirm/filters/Algorithm/3A/CAEVorte.h"

int CAEVorte::MaxDGSet(std::uint64_t, std::uint32_t) { return 0; }

int CAEVorte::FlickerDetectionTuningParamsConfigure(std::uint64_t, const sAntiFlickerTuningParamters*) { return 0; }

int CAEVorte::ContextSwitchTransitionPointSet(std::uint64_t, std::uint32_t) { return 0; }
