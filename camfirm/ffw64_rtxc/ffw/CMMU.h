#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

class CMMULogger;

// Maps host memory into the firmware's address space, and unmaps it after the last user.
class CMMU : public CObject {
 public:
  static constexpr std::uint32_t kHidden = 1;      // left out of the short log
  static constexpr std::uint32_t kBaseRegion = 2;  // never nested in another

  CMMU(const char* name, CObject* parent, bool wiring, bool tracking);
  ~CMMU() override;
  using CObject::Info;
  int Info() const override;
  void InitLogger();

  // 0: done, or nothing to do.
  std::uint32_t WireShared(std::uint64_t address, std::uint64_t length, std::uint32_t flags, std::uint64_t tag = 0,
                           bool force = false);
  std::uint32_t UnwireShared(std::uint64_t address, std::uint64_t length, std::uint32_t flags, std::uint64_t tag = 0);
  std::uint64_t BaseRegionLength(std::uint64_t address) const;
  CMMULogger* GetLoggerInstance() const;
  bool IfDMASanityCheckEnabled() const;
  bool IsWiringEnabled() const;

  static CMMU* instance;
  static std::uint64_t cacheLineSize;
  static std::uint64_t wiringPageSize;
  static std::uint64_t wiringPageMask;
};
