#include "camfirm/filters/Algorithm/3A/CLTM.h"

int CLTM::EnableRGBToneCurve(bool, bool) { return 0; }

int CLTM::StartRGBToneCurve() { return 0; }

int CLTM::StopRGBToneCurve() { return 0; }
