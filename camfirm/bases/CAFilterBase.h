#pragma once

#include "camfirm/bases/CDeferredCommands.h"
#include "camfirm/bases/FilterCommand.h"
#include "camfirm/ffw64_rtxc/ffw/CFilter.h"

// The base of the algorithm filters that serve one channel. The derived filter spawns the task and serves the commands
// of AlgorithmCmd. FilterCommand.h describes what the operations return and what `now` means.
class CAFilterBase : public CFilter {
 public:
  CAFilterBase(const char* name, CObject* parent, int priority, std::uint64_t inputs, std::uint64_t outputs,
               std::uint64_t pools);
  using CObject::Info;
  int Info() const override;
  void DataProcessor(std::uint64_t pin, std::uint64_t length, void* data) override;

  virtual int Reset(bool now);
  virtual int UpdateSuspend(bool now);
  virtual int UpdateResume(bool now);
  virtual int PropertyWrite(std::uint32_t id, std::uint32_t value, int timeout);
  virtual int PropertyRead(std::uint32_t id, std::uint32_t* value);
  int ProcessFreqSet(std::uint16_t frequency, bool now);

 protected:
  CDeferredCommands deferredCommands_{this};  // handlers receive a CAFilterBase*
  bool bUpdateSuspended = false;
  std::uint16_t processFrequency_ = 1;  // every n-th frame is processed
};
