#include "camfirm/filters/Keypoint/CKeypoint.h"

#include "camfirm/bases/KeypointRecords.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CPool.h"

CKeypoint::CKeypoint(const char* name, CObject* parent, int priority, std::uint32_t poolDepth, std::uint64_t channels,
                     std::uint64_t inputs, std::uint64_t outputs, std::uint64_t pools)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, inputs, outputs, pools),
      channelCount_(channels),
      records_(new CPool(static_cast<int>(poolDepth), sizeof(sCIOObjectCmd), alignof(sCIOObjectCmd))) {}

CKeypoint::~CKeypoint() { delete records_; }

int CKeypoint::PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) {
  return CChannelCmd::Send(*this, channel, KeypointCmd::PropertyWrite{id, value});
}

int CKeypoint::PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value) {
  KeypointCmd::PropertyRead command{id, *value};
  const int result = CChannelCmd::Ask(*this, channel, &command);
  *value = command.value;
  return result;
}

bool CKeypoint::RequestOutputBuffer(std::uint64_t channel) {
  if (CBufferPool* pool = Pool(PoolIndexGet(channel, 0, CKEYPOINT_POOL)))
    outputBuffer_ = CBufferRef::Adopt(pool->Get(0));
  outputPayload_ = BufferRecord<sKeypointThresholds>(outputBuffer_);
  if (!outputPayload_) return false;
  outputBuffer_->PayloadSet(sizeof(sKeypointThresholds));
  return true;
}

void CKeypoint::ReleaseOutputBuffer() {
  outputBuffer_.Reset();
  outputPayload_ = nullptr;
}
