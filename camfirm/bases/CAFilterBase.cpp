#include "camfirm/bases/CAFilterBase.h"

CAFilterBase::CAFilterBase(const char* name, CObject* parent, int priority, std::uint64_t inputs, std::uint64_t outputs,
                           std::uint64_t pools)
    : CFilter(name, parent, priority, inputs, outputs, pools) {}

int CAFilterBase::Info() const {
  CFilter::Info();
  outputter_("  bUpdateSuspended: %s\n", bUpdateSuspended ? "YES" : "NO");
  return 0;
}

void CAFilterBase::DataProcessor(std::uint64_t, std::uint64_t length, void* data) {
  deferredCommands_.RunIfTriggered(length, data);
}

int CAFilterBase::Reset(bool now) { return CFilterCmd::Send(*this, AlgorithmCmd::Reset{}, now); }

int CAFilterBase::UpdateSuspend(bool now) { return CFilterCmd::Send(*this, AlgorithmCmd::UpdateSuspend{}, now); }

int CAFilterBase::UpdateResume(bool now) { return CFilterCmd::Send(*this, AlgorithmCmd::UpdateResume{}, now); }

int CAFilterBase::PropertyWrite(std::uint32_t id, std::uint32_t value, int timeout) {
  return CFilterCmd::Send(*this, AlgorithmCmd::PropertyWrite{id, value}, kApplyNow, timeout);
}

int CAFilterBase::PropertyRead(std::uint32_t id, std::uint32_t* value) {
  AlgorithmCmd::PropertyRead command{id};
  const int result = CFilterCmd::Ask(*this, &command);
  if (result == 0) *value = command.value;
  return result;
}

int CAFilterBase::ProcessFreqSet(std::uint16_t frequency, bool now) {
  return CFilterCmd::Send(*this, AlgorithmCmd::ProcessFreqSet{frequency}, now);
}
