#include "camfirm/filters/Algorithm/3A/CToneCurve.h"

int CToneCurve::LuxAdaptationTableSet(std::uint32_t, const sLATable*, const sLATableBias*) { return 0; }
