#include "camfirm/ffw64_rtxc/ffw/CInterruptBuffer.h"

CInterruptBuffer::CInterruptBuffer(const char* name, CObject* parent, std::uint64_t depth)
    : CObject(name, parent),
      records_(static_cast<Record*>(_ffwMalloc((depth + 1) * sizeof(Record)))),
      capacity_(records_ ? depth + 1 : 1) {}

CInterruptBuffer::~CInterruptBuffer() { _ffwFree(records_); }

bool CInterruptBuffer::Write(const Record& record) {
  const std::uint64_t next = (write_ + 1) % capacity_;
  ++writeCount_;
  if (next == read_) {
    errorCode_ = 1;
    return false;
  }
  records_[write_] = record;
  write_ = next;
  return true;
}

bool CInterruptBuffer::Read(Record* record) {
  if (read_ == write_) return false;
  *record = records_[read_];
  ++readCount_;
  read_ = (read_ + 1) % capacity_;
  return true;
}

int CInterruptBuffer::Info() const {
  CObject::Info();
  outputter_("  Depth(%zu) NodeBuf(0x%08x) wr(%u) rd(%u) rdCnt(%u) wrCnt(%u) errCode(0x%x) \n", capacity_,
             static_cast<unsigned>(reinterpret_cast<std::uintptr_t>(records_)), static_cast<unsigned>(write_),
             static_cast<unsigned>(read_), readCount_, writeCount_, errorCode_);
  return 0;
}
