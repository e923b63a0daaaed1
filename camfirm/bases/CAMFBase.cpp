#include "camfirm/bases/CAMFBase.h"

int CAMFBase::ChannelStart(std::uint64_t) { return 0; }

int CAMFBase::ChannelStop(std::uint64_t, int) { return 0; }

int CAMFBase::PropertyWrite(std::uint64_t, std::uint32_t, std::uint32_t, int) { return 0; }

bool CAMFBase::ChannelInMF(std::uint64_t) const { return false; }
