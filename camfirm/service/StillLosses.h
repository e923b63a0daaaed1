#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

struct sMetaData;

// The stills that won't come although they have been promised. The frame history takes the stills of several cameras at
// one instant, and each says how many there are (`sMetaData::ChannelsInSync`). Later filters let them wait for each
// other. So whoever drops one of them reports it here, and the others go on without it.
class StillLosses {
 public:
  // The frame history sends a new set, whose tag an older one may have had.
  static void SetBegin(const sMetaData& still);
  static void Add(const sMetaData& still);
  // The others of its set are lost, or come so late that this one can't wait for them.
  static void AddOthers(const sMetaData& still);
  static bool IsLost(const sMetaData& still);
  // Returns how many stills of its set go on together, this one included. One that counts as lost goes alone.
  static std::uint32_t StillsLeft(const sMetaData& still);

  // A filter in which stills wait has a semaphore signalled for every loss.
  static void Watch(SemaphoreId semaphore);
  static void Unwatch(SemaphoreId semaphore);
};
