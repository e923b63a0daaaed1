#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "interproc/IopRingFormat.h"

struct ringbufferInfo {
  std::uint32_t readOffset;
  std::uint32_t writeOffset;
  std::uint32_t read;
  std::uint32_t written;
  std::uint32_t interrupts;
};

// One end of a ring shared with another processor.
class CIOPRingBuffer : public CObject {
 public:
  static constexpr int kNoInterrupt = -1;
  using Timestamp = std::uint64_t (*)();

  CIOPRingBuffer(const char* name, CObject* parent, void* memory, std::uint64_t size, bool reader, int irq,
                 long semaphore, std::uint64_t doorbell, std::uint32_t doorbellValue, bool initialise,
                 Timestamp timestamp);
  ~CIOPRingBuffer() override;
  using CObject::Info;
  int Info() const override;
  int WriteMessage(const void* data, unsigned long length, unsigned long argument, unsigned long tag);
  // `length`: the buffer's capacity on entry, the payload's length on return.
  int ReadMessage(void* buffer, unsigned long& length, bool wait, unsigned long* tag, unsigned long* argument,
                  unsigned* version);
  void DiscardAllMessage();
  void DebugInfo(ringbufferInfo* info) const;
};
