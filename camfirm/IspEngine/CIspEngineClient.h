#pragma once

#include <cstdint>
#include <iterator>

#include "camfirm/drivers/FE/InterruptHandlerTable.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

class CIspHWRegConfigTq11;

// A user's handle on the ISP engine: it describes jobs, hands them to the engine's server, and receives their
// completions. It has no task.
class CIspEngineClient : public CObject {
 public:
  // Called in the execution loop's task, so it must not block. For a completed job the source is
  // eAispInterruptSource::SourceDone, `bits` is the SourceDoneBit of its data source, and `job` and `tag` are as given.
  // `bits` is 0 for an aborted one.
  using InterruptHandler = int (*)(void* context, std::uint32_t bits, eAispInterruptSource source, std::uint32_t job,
                                   std::uint32_t tag);

  static constexpr std::uint32_t kNoIndex = 0xFFFF'FFFF;  // as a job slot or a DMA manager

  // A job ends with one of these. The first says that it is done, and the others, by its data source, that it was
  // aborted: what it should have written is undefined.
  static constexpr eAispInterruptSource kJobEnds[] = {eAispInterruptSource::SourceDone, eAispInterruptSource{89},
                                                      eAispInterruptSource{90}};
  struct JobEndHandles {
    int handles[std::size(kJobEnds)] = {};
  };

  using CObject::CObject;

  // Submits the job in a slot with the sections that its destinations need, and returns without waiting. Jobs with the
  // same row (0 or 1) and column (0 to 3) start in order. `manager` may be kNoIndex. Returns kFailed if the server
  // refuses the job; otherwise it ends exactly once.
  virtual int SourceGo(eDataSource source, std::uint32_t job, std::uint32_t manager, std::uint32_t tag,
                       std::uint32_t row, std::uint32_t column, bool dump) = 0;
  // Adds a destination to a source in a job slot. They stay until eDataDestination::None clears the source.
  virtual void DataDestinationConfig(eDataSource source, eDataDestination destination, std::uint32_t job) = 0;

  // Returns a handle, or 0 when the source already has 16 handlers. The newest handler is called first.
  virtual int InterruptRegister(eAispInterruptSource source, InterruptHandler handler, void* context);
  virtual void InterruptUnregister(int handle);
  // The same for all of kJobEnds, which it also unmasks and masks again.
  JobEndHandles JobEndsRegister(InterruptHandler handler, void* context);
  void JobEndsUnregister(const JobEndHandles& ends);
  // Counted; every source starts masked.
  virtual void Mask(eAispInterruptSource source);
  virtual void Unmask(eAispInterruptSource source);

  virtual int CheckProcessingDestinations(std::uint32_t ticks) = 0;
  virtual std::uint32_t DataDestinationsGet(eDataSource source) = 0;
  virtual CIspHWRegConfigTq11* RegConfigGet() = 0;  // the client's own image, or null

  // The interrupt callback of the client's connection.
  static bool ISRCallbackWithSource(void* client, eAispInterruptSource source, std::uint32_t bits, std::uint32_t job,
                                    std::uint32_t tag);

 protected:
  CPooledLock lock_;

 private:
  InterruptHandlerTable<InterruptHandler> handlers_;
  std::uint32_t unmaskCounts_[kInterruptSources] = {};
};
