#include "camfirm/bases/CAWBBase.h"

int CAWBBase::PreflashRunCntSet(std::uint64_t, std::uint8_t, std::uint8_t, bool) { return 0; }

int CAWBBase::GainsUnderFlashSet(std::uint64_t, const sBTRGB16*, bool) { return 0; }
