#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"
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

  // A reader that doesn't initialise takes the length that the peer wrote, but no more than `size` when that isn't 0.
  // The doorbell tells the other end of a message; a reader acknowledges its interrupt there. 0: none.
  CIOPRingBuffer(const char* name, CObject* parent, void* memory, std::uint64_t size, bool reader, int irq,
                 SemaphoreId semaphore, std::uint64_t doorbell, std::uint32_t doorbellValue, bool initialise,
                 Timestamp timestamp);
  ~CIOPRingBuffer() override;
  using CObject::Info;
  int Info() const override;
  int WriteMessage(const void* data, unsigned long length, unsigned long argument, unsigned long tag);
  // `length`: the buffer's capacity on entry, the payload's length on return.
  int ReadMessage(void* buffer, unsigned long& length, bool wait, unsigned long* tag, unsigned long* argument,
                  unsigned* version);
  // Drops the next message if it is longer than `limit`, which ReadMessage would refuse for ever. Returns whether it
  // did.
  bool DiscardLongerThan(unsigned long limit);
  void DiscardAllMessage();
  void DebugInfo(ringbufferInfo* info) const;

 private:
  static int NewMessageInterruptHandler(void* ring);
  void Initialise();
  void AdoptLength(std::uint64_t size);
  void ListenTo(int irq);
  void MeasureInterval();
  void RingDoorbell() const;
  void InvalidateHeader() const;
  void Store(std::uint32_t& offset, std::uint32_t value);
  bool IsEmpty() const;
  bool WaitForMessage() const;
  IopReadStep NextRead() const;
  IopRingItem ItemAt(std::uint32_t offset) const;
  void WriteItem(std::uint32_t at, const IopRingItem& item, const void* payload);

  IopRingHeader* header_;
  std::uint8_t* area_;
  std::uint32_t length_;  // of the area
  bool reader_;
  Timestamp timestamp_;
  SemaphoreId semaphore_;  // 0: none
  int isrHandle_ = 0;
  int irq_ = kNoInterrupt;
  std::uint32_t read_ = 0;
  std::uint32_t written_ = 0;
  std::uint32_t interrupts_ = 0;
  std::uint32_t longestInterval_ = 0;
  std::uint32_t shortestInterval_ = ~0u;
  std::uint64_t lastInterrupt_ = 0;
  std::uint64_t doorbell_;
  std::uint32_t doorbellValue_;
};
