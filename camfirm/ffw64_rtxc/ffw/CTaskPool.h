#pragma once

#include <atomic>
#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// Every task of the framework, with its stack and a name for it.
class CTaskPool : public CObject {
 public:
  CTaskPool(const char* name, CObject* parent, int count);
  ~CTaskPool() override;
  using CObject::Info;
  int Info() const override;

  // The new task, or 0. It gets six times `stackSize`, and runs before this returns if it is more urgent. `argument` is
  // what KS_inqtask_arg(0) answers in the task. `fpu`: its floating-point registers are kept.
  TaskId Spawn(const char* label, int priority, std::uint64_t stackSize, void (*entry)(), void* argument, bool fpu);
  TaskId SpawnPrivate(const char* label, int priority, void* stack, std::uint64_t stackSize, void (*entry)(),
                      void* argument, bool fpu);
  // 0: the caller, which never returns; the terminator task frees its stack. Another task must not hold a lock.
  int Terminate(TaskId task);
  bool IsAlive(TaskId task) const;
  const char* LabelGet(TaskId task) const;          // 0: the caller
  const char* AbsoluteLabelGet(TaskId task) const;  // 0: the idle context
  void List(Outputter to, const char* title, bool delimiters) const;
  void RTOSStats(bool, Outputter to, const char* title, bool delimiters) const;

  static CTaskPool* instance;

 private:
  // Readers take no lock, so that a crash can be printed at any time: an entry is in use only while it is complete.
  struct Entry : ffwAllocated {
    std::atomic<bool> inUse = false;
    bool ended = false;  // it waits for the terminator task
    bool ownsStack = false;
    char label[kNameBytes] = "---";
    int priority = 0;
    void* stack = nullptr;
    std::uint64_t stackSize = 0;
    TaskId task = 0;
  };

  Entry* Find(TaskId task) const;
  void Reap(Entry& entry);
  void EndCaller();
  static void Terminator();
  int InUse() const;

  ResourceId lock_;
  Entry* table_;  // the first entry is the terminator's
  QueueId freeEntries_;
  long* freeStorage_;
  QueueId ended_;  // tasks that wait for the terminator
  TaskId endedStorage_[2];
  int count_;
  int reaped_ = 0;
  int watermark_ = 0;
};
