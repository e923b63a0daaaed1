#pragma once

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// The token that one processor holds at a time.
class CIPSynchro : public CObject {
 public:
  CIPSynchro(const char* name, CObject* parent, bool available);
  ~CIPSynchro() override;
  using CObject::Info;
  int Info() const override;
  virtual void TokenGet() = 0;
  virtual void TokenGive() = 0;
  static CIPSynchro* instance;

 protected:
  SemaphoreId semaphore_;
};

// The token lies in a register that the host shares.
class CIPSynchroReal : public CIPSynchro {
 public:
  CIPSynchroReal(const char* name, CObject* parent, bool available);
  void TokenGet() override;
  void TokenGive() override;
};
