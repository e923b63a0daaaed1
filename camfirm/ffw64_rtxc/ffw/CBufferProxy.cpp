#include "camfirm/ffw64_rtxc/ffw/CBufferProxy.h"

void CBufferProxy::Retain(bool first, bool second) {
  if (retain_ > 0) reference_->Retain(first, second);
  CBuffer::Retain(first, second);
}

// The window goes first: its cache is written back while the memory is still held. Then it may be somebody else's.
void CBufferProxy::Release(bool first, bool second) {
  CBuffer* held = retain_ > 0 ? reference_ : nullptr;
  CBuffer::Release(first, second);
  if (held) held->Release(first, second);
}

void CBufferProxy::SetRef(CBuffer* buffer) {
  reference_ = buffer;
  buffer->Retain();
}
