#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

enum eExternalInterruptTriggerMode : int;

// Callbacks for each interrupt number, at most five, the newest called first. They run in interrupt context: record
// what happened and signal a task.
class CISRManagerBase : public CObject {
 public:
  using Callback = int (*)(void* argument);  // non-zero: handled
  using NumberCallback = int (*)(void* argument, int number);

  CISRManagerBase(const char* name, CObject* parent, std::uint32_t lines);
  ~CISRManagerBase() override;
  using CObject::Info;
  int Info() const override;
  virtual std::uint32_t PendingInterrupts() = 0;
  virtual void Mask(int number) = 0;
  virtual void Unmask(int number) = 0;
  virtual void SetExtIntSource(int source);
  virtual void SetExtIntMode(int number, eExternalInterruptTriggerMode mode);
  virtual void ExtIntMask(int number);
  virtual void ExtIntUnmask(int number);
  virtual void ServiceRoutine() = 0;

  int Register(int number, Callback callback, void* argument);  // a handle; 0 when all five are taken
  int Register(int number, NumberCallback callback, void* argument);
  void Unregister(int handle);
  void Stats(Outputter to, const char* title, bool delimit) const;
};

class CISRManager : public CISRManagerBase {
 public:
  using CISRManagerBase::CISRManagerBase;
  static CISRManager* instance;
  static std::uint32_t irq_flag;  // bit 7: an interrupt was taken
};
