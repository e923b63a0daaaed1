#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

class CMMULogger;
enum eLogOperation : std::uint32_t;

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

  // 0: done, or nothing to do, as for all addresses that the host doesn't share.
  std::uint32_t WireShared(std::uint64_t address, std::uint64_t length, std::uint32_t flags, std::uint64_t tag = 0,
                           bool force = false);
  std::uint32_t UnwireShared(std::uint64_t address, std::uint64_t length, std::uint32_t flags, std::uint64_t tag = 0);
  std::uint64_t BaseRegionLength(std::uint64_t address) const;
  CMMULogger* GetLoggerInstance() const { return logger_; }
  bool IfDMASanityCheckEnabled() const { return dmaSanityCheck_; }
  bool IsWiringEnabled() const { return wiring_; }

  static CMMU* instance;
  static std::uint64_t cacheLineSize;
  static std::uint64_t wiringPageSize;
  static std::uint64_t wiringPageMask;

 private:
  struct Pages {
    std::uint64_t start;
    std::uint64_t length;
  };
  static Pages PagesOf(std::uint64_t address, std::uint64_t length, std::uint32_t found);
  static std::uint32_t Wire(const Pages& pages);
  static std::uint32_t Unwire(const Pages& pages);
  std::uint32_t Change(eLogOperation operation, std::uint64_t address, std::uint64_t length, std::uint32_t flags,
                       std::uint64_t tag, bool force);
  ResourceId Lock();

  CMMULogger* logger_ = nullptr;
  bool wiring_;
  bool tracking_;
  ResourceId lock_ = 0;  // taken on first use: this object is older than the resource pool
  bool dmaSanityCheck_ = false;
};
