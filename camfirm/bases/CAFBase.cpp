#include "camfirm/bases/CAFBase.h"

int CAFBase::OneShot(std::uint64_t, bool) { return 0; }
