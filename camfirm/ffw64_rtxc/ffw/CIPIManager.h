#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Doorbells shared with the host.
class CIPIManager : public CObject {
 public:
  CIPIManager(const char* name, CObject* parent);
  ~CIPIManager() override;
  virtual void Set(std::uint32_t number) = 0;    // rings the host's
  virtual void Clear(std::uint32_t number) = 0;  // acknowledges ours
  virtual std::uint32_t Pending(std::uint32_t number) = 0;
  static CIPIManager* instance;
};
