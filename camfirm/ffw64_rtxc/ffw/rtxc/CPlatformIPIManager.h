/*
 * Rings and clears the doorbells between processors, and reports none of them as pending.
 */
#pragma once

#include "camfirm/ffw64_rtxc/ffw/CIPIManager.h"

class CPlatformIPIManager : public CIPIManager {
 public:
  using CIPIManager::CIPIManager;
  void Set(std::uint32_t number) override;
  void Clear(std::uint32_t number) override;
  std::uint32_t Pending(std::uint32_t) override { return 0; }
};
