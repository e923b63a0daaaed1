#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

enum eExternalInterruptTriggerMode : int;

// Callbacks for each interrupt number, at most five, the newest called first. They run in interrupt context: record
// what happened and signal a task.
class CISRManagerBase : public CObject {
 public:
  static constexpr int kInterrupts = 32;     // of a line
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

 protected:
  void Dispatch(int number);  // in interrupt context

 private:
  struct Record {
    int handle = 0;  // 0: free
    Callback callback = nullptr;
    NumberCallback numberCallback = nullptr;
    void* argument = nullptr;
    Record* next = nullptr;
  };
  struct Interrupt {
    Record records[5];
    Record* newest = nullptr;
    std::uint64_t registered = 0;
    std::uint64_t count = 0;
  };
  struct Line : ffwAllocated {
    Interrupt interrupts[kInterrupts];
    std::uint64_t count = 0;
  };

  Interrupt* Find(int number) const;
  int Register(int number, const Record& record);

  Line* lines_;
  int lineTot_;
};

class CISRManager : public CISRManagerBase {
 public:
  CISRManager(const char* name, CObject* parent, std::uint32_t lines);
  ~CISRManager() override;
  static CISRManager* instance;
  static std::uint32_t irq_flag;  // bit 7: an interrupt was taken
};

// Called by the interrupt vector: serves everything that is pending and returns the frame to resume.
extern "C" std::uint64_t* irqc(std::uint64_t* frame);
