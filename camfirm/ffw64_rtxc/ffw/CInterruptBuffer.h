#pragma once

#include <atomic>
#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Records on their way from an interrupt handler, or one task, to one other task.
class CInterruptBuffer : public CObject {
 public:
  // Their meaning is the user's: commonly the interrupt, which of its causes, and a value.
  struct Record {
    std::uint32_t source;
    std::uint32_t causes;
    std::uint64_t value;
    std::uint32_t unused = 0;
  };

  CInterruptBuffer(const char* name, CObject* parent, std::uint64_t depth);
  ~CInterruptBuffer() override;
  using CObject::Info;
  int Info() const override;

  bool Write(const Record& record);  // false: full, the record is dropped and the error code set
  bool Read(Record* record);         // false: empty
  std::uint32_t ErrorCode() const { return errorCode_; }

 private:
  Record* records_;
  std::uint64_t capacity_;  // one more than the depth: a place stays empty
  std::atomic<std::uint64_t> write_ = 0;
  std::atomic<std::uint64_t> read_ = 0;
  std::uint32_t readCount_ = 0;
  std::uint32_t writeCount_ = 0;
  std::uint32_t errorCode_ = 0;
};
