#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

class CTaskPool : public CObject {
 public:
  CTaskPool(const char* name, CObject* parent, int count);
  ~CTaskPool() override;
  using CObject::Info;
  int Info() const override;

  // The new task, or 0. It gets six times `stackSize`, and runs before this returns if it is more urgent. `argument` is
  // what KS_inqtask_arg(0) answers in the task. `fpu`: its floating-point registers are kept.
  long Spawn(const char* label, int priority, std::uint64_t stackSize, void (*entry)(), void* argument, bool fpu);
  long SpawnPrivate(const char* label, int priority, void* stack, std::uint64_t stackSize, void (*entry)(),
                    void* argument, bool fpu);
  int Terminate(long task);  // 0: the caller, which never returns; its stack is freed by the terminator task
  bool IsAlive(long task) const;
  const char* LabelGet(long task) const;          // 0: the caller
  const char* AbsoluteLabelGet(long task) const;  // 0: the idle context
  void List(Outputter to, const char* title, bool delimiters) const;
  void RTOSStats(bool, Outputter to, const char* title, bool delimiters) const;

  static CTaskPool* instance;
};
