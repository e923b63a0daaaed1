#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CChannelManager.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

struct chDescriptor {
  const char* name;
  std::uint32_t type;
  void* ring;
  std::uint64_t entries;
};

// Channels whose other end is the host: each group has a doorbell in both directions.
class CRealChannel : public CChannelManager {
 public:
  // `ipi` is the number of both doorbells.
  CRealChannel(const char* name, CObject* parent, int priority, int ipi, const chDescriptor* channels,
               std::uint64_t count);
  ~CRealChannel() override;
  void SignalManage() override;
  void DoorBellCoalesce() override;

  static void DoorBellRing(void* manager);  // at once
  static void DoorBellRingThrottled(void* manager);

 private:
  std::uint32_t deferred_ = 0;  // doorbells since the last that was rung
  ResourceId lock_;
  int ipi_;
};
