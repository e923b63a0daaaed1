#pragma once

#include "camfirm/bases/CDeferredCommands.h"
#include "camfirm/bases/FilterCommand.h"
#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"
#include "camfirm/ffw64_rtxc/ffw/ffwMsg.h"

// What the exposure, white-balance and focus filters have in common: the commands of AlgorithmCmd, deferred commands
// and an output message. The derived filter spawns the task. FilterCommand.h describes what the operations return and
// what `now` means.
class CAlgorithmFrontEnd : public CMultiFilter {
 public:
  using CMultiFilter::CMultiFilter;
  void DataProcessor(std::uint64_t pin, std::uint64_t length, void* data) override;

  virtual int Reset(std::uint64_t channel, bool now);
  virtual int UpdateSuspend(std::uint64_t channel, bool now);
  virtual int UpdateResume(std::uint64_t channel, bool now);
  virtual int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value, int timeout);
  virtual int PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value);

 protected:
  ffwMsg outputMessage_{};
  CDeferredCommands deferredCommands_{this};  // handlers receive a CAlgorithmFrontEnd*
};
