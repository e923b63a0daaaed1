#include "camfirm/service/StillLosses.h"

#include <algorithm>
#include <bit>
#include <iterator>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/protocol/CameraChannels.h"

namespace {

constexpr std::uint32_t kAllCameras = 0xf;

struct Set {
  std::uint32_t id = 0;
  std::uint32_t lost = 0;  // a bit for each camera
};

// A later loss takes the place of the oldest one, for which nobody waits any more.
constinit Set sets[8];
constinit std::uint32_t oldest = 0;
constinit SemaphoreId watchers[4] = {};  // 0: free

// Each pair of cameras counts its own frames.
std::uint32_t IdOf(const sMetaData& still) {
  return still.SyncTag() | std::uint32_t{IsInRearPair(still.chIndex)} << 24;
}

Set* Find(const sMetaData& still) {
  Set* set = std::ranges::find(sets, IdOf(still), &Set::id);
  return set != std::end(sets) ? set : nullptr;
}

std::uint32_t MaskOf(const sMetaData& still) { return 1u << still.chIndex; }

void LossesAdd(const sMetaData& still, std::uint32_t lost) {
  if (still.ChannelsInSync() < 2) return;
  {
    const CInterruptLock lock;
    Set* set = Find(still);
    if (!set) *(set = &sets[oldest++ % std::size(sets)]) = {IdOf(still)};
    if ((set->lost & lost) == lost) return;
    set->lost |= lost;
  }
  for (const SemaphoreId watcher : watchers)
    if (watcher) KS_signal(watcher);
}

void WatcherReplace(SemaphoreId from, SemaphoreId to) {
  const CInterruptLock lock;
  if (SemaphoreId* place = std::ranges::find(watchers, from); place != std::end(watchers)) *place = to;
}

}  // namespace

void StillLosses::SetBegin(const sMetaData& still) {
  const CInterruptLock lock;
  if (Set* set = Find(still)) *set = {};
}

void StillLosses::Add(const sMetaData& still) { LossesAdd(still, MaskOf(still)); }
void StillLosses::AddOthers(const sMetaData& still) { LossesAdd(still, kAllCameras & ~MaskOf(still)); }

bool StillLosses::IsLost(const sMetaData& still) {
  const CInterruptLock lock;
  const Set* set = Find(still);
  return set && set->lost & MaskOf(still);
}

std::uint32_t StillLosses::StillsLeft(const sMetaData& still) {
  const CInterruptLock lock;
  const Set* set = Find(still);
  if (!set || set->lost == 0) return still.ChannelsInSync();
  const int left = still.ChannelsInSync() - std::popcount(set->lost);
  return set->lost & MaskOf(still) ? 1 : std::max(left, 1);
}

void StillLosses::Watch(SemaphoreId semaphore) { WatcherReplace(0, semaphore); }
void StillLosses::Unwatch(SemaphoreId semaphore) { WatcherReplace(semaphore, 0); }
