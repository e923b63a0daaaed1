#include "camfirm/bases/CAFilterBase.h"

int CAFilterBase::UpdateSuspend(bool) { return 0; }

int CAFilterBase::UpdateResume(bool) { return 0; }

int CAFilterBase::PropertyWrite(std::uint32_t, std::uint32_t, int) { return 0; }
