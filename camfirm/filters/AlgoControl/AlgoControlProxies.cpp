#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"

#include "camfirm/filters/AlgoControl/CAlgoControl.h"

CAlgoControlProcBase::CAlgoControlProcBase(const char* name, CObject* parent, std::uint64_t handleCount,
                                           eAlgoControlMapping mapping)
    : CObject(name, parent),
      handles_(static_cast<Handle*>(_ffwCalloc(handleCount, sizeof(Handle)))),
      handleCount_(handles_ ? handleCount : 0),
      mapping_(mapping) {}

CAlgoControlProcBase::~CAlgoControlProcBase() { _ffwFree(handles_); }

void CAlgoControlProcBase::MapChannel(std::uint64_t channel, std::uint64_t* index,
                                      std::uint64_t* instanceChannel) const {
  const bool perChannel = mapping_ == ALGOCONTROL_MAPPING_PER_CHANNEL;
  *index = perChannel ? channel : 0;
  *instanceChannel = perChannel ? 0 : channel;
}

void CAlgoControlProcBase::InitHandle(std::uint64_t index, CAlgoControl* primary, CAlgoControl* secondary) {
  if (index < handleCount_) handles_[index] = {primary, secondary};
}

CAlgoControlProcBase::Handle CAlgoControlProcBase::HandleGet(std::uint64_t& channel) const {
  std::uint64_t index;
  MapChannel(channel, &index, &channel);
  return index < handleCount_ ? handles_[index] : Handle{};
}

int CAlgoControlProcBase::PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) {
  return Both(&CAlgoControl::PropertyWrite, channel, id, value);
}

int CAlgoControlNoiClrProc::HITHBufferSizeGet(std::uint64_t channel, std::uint32_t* size) {
  return Both(&CAlgoControl::HITHBufferSizeGet, channel, size);
}
