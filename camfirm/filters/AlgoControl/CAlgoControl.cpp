#include "camfirm/filters/AlgoControl/CAlgoControl.h"

int CAlgoControl::PropertyWrite(std::uint64_t, std::uint32_t, std::uint32_t) { return 0; }

int CAlgoControl::LTMRGBToneCurveEnable(std::uint64_t, bool) { return 0; }
