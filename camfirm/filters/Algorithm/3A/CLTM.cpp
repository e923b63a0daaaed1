#include "camfirm/filters/Algorithm/3A/CLTM.h"

// UNBUILT: the operations below send no command yet, and the filter serves none.

int CLTM::EnableRGBToneCurve(bool, bool) { return 0; }

int CLTM::StartRGBToneCurve() { return 0; }

int CLTM::StopRGBToneCurve() { return 0; }

int CLTM::DeInit() { return 0; }

int CLTM::InitParamsSet(std::uint16_t, std::uint16_t, eLTMMode) { return 0; }
int CLTM::ParamsReset(std::uint16_t, std::uint16_t) { return 0; }

int CLTM::FilterStrengthSet(std::uint16_t, bool) { return 0; }
