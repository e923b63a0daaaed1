#pragma once

#include <cstdint>

#include "camfirm/bases/FilterCommand.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

struct _clkblk;

// What the detection filters have in common: one port for each channel, and calls of the coprocessor that may be lost.
class CDetectionFilter : public CMultiFilter {
 public:
  static constexpr int kDbgDetails = 30;
  static constexpr int kDbgVerbose = 40;

  ~CDetectionFilter() override;

 protected:
  CDetectionFilter(const char* name, CObject* parent, int priority, std::uint32_t identifier, std::uint64_t channels,
                   std::uint64_t inputs, std::uint64_t outputs, std::uint64_t pools);
  // Starts the task, with one trigger semaphore.
  void TaskSpawn();
  // Sets the level of this filter and of the debug utility.
  void DbgLevelsSet(int level);

  // The coprocessor gets a second to answer. After each call, AnswerExpect makes the filter's task look for calls that
  // are overdue; OverdueComplete gives them up, and returns whether others are under way.
  void AnswerExpect();
  virtual bool OverdueComplete() { return false; }
  static bool IsOverdue(std::uint64_t callTime);
  // Takes the buffers of a call back, which then can serve again, if its answer was lost: after three seconds, if later
  // calls have been answered. From a silent coprocessor it takes one call back every three seconds, to try it again.
  // Returns false if the answer may still come.
  bool Reclaim(std::uint64_t callTime);
  // From a lost answer to the next one, frames don't wait for theirs: they would hold up the camera's preview.
  bool IsSilent() const { return retriedAt_ > answeredAt_; }
  void AnswerNote() { answeredAt_ = IspTimeCodeGet(); }
  int SignalProcessor(SemaphoreId semaphore) override;

  std::uint32_t identifier_;

 private:
  _clkblk* timer_ = nullptr;
  SemaphoreId timerExpired_ = 0;
  bool expectsAnswer_ = false;
  std::uint64_t answeredAt_ = 0, retriedAt_ = 0;  // time codes
};

// The commands of the attention and the face filter.
namespace DcnCmd {

using PropertyWrite = PropertyCmd<1>;
using Reserved = PlainCmd<2>;

}  // namespace DcnCmd

// The base of the attention filter.
class CDcnProc : public CDetectionFilter {
 public:
  static constexpr std::uint64_t kInputs = 4;
  static constexpr std::uint64_t kOutputs = 2;
  static constexpr std::uint64_t kPools = 1;
  static constexpr std::uint64_t kPostProcInput = 3;

  CDcnProc(const char* name, CObject* parent, int priority, std::uint32_t identifier, std::uint64_t channels,
           std::uint64_t inputs, std::uint64_t outputs, std::uint64_t pools)
      : CDetectionFilter(name, parent, priority, identifier, channels, inputs, outputs, pools) {}

  int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) {
    return CChannelCmd::Send(*this, channel, DcnCmd::PropertyWrite{id, value});
  }
};

// The base of the face filter, which has the same pins and commands.
class CFDDcnProc : public CDcnProc {
 public:
  using CDcnProc::CDcnProc;
};
