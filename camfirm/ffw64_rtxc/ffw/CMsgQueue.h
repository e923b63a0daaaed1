#pragma once

#include "camfirm/ffw64_rtxc/ffw/CFifo.h"

class CBuffer;
class CPool;

enum class eCListMsgCmdType : std::uint32_t { Command = 0, BufferRef = 1 };

// Commands and buffer references that a filter keeps for later. References are copied, not retained.
class CMsgQueue : public CFifo {
 public:
  static constexpr std::uint32_t kDataMax = 160;
  static constexpr std::uint32_t kBuffersMax = 14;
  static constexpr std::uint32_t kContextMax = 56;
  using Callback = void (*)(void* owner, std::uint64_t code, std::uint64_t length, void* data);

  struct sEntry {
    eCListMsgCmdType type;
    std::uint64_t first;   // command code, or input pin
    std::uint64_t second;  // data length, or number of buffers
    union {
      struct {
        std::uint8_t data[kDataMax];
        Callback callback;
      };
      struct {
        CBuffer* buffers[kBuffersMax];
        std::uint64_t contextLength;
        std::uint8_t context[kContextMax];
      };
    };
  };
  static_assert(sizeof(sEntry) == 200);

  // `pool` holds blocks of sizeof(sEntry) and may serve several queues. `owner` is what callbacks get.
  CMsgQueue(CPool* pool, void* owner, std::uint64_t depth);

  // 0, or all ones when the pool or the queue has no room.
  int Put(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength, const void* context);
  int Put(std::uint64_t code, std::uint64_t length, const void* data, Callback callback);
  int Put(const sEntry* entry);  // taken from the pool by the caller; it goes back there when the queue is full

  // The oldest entry, if it is of that kind, else null. The caller gives it back to the pool.
  sEntry* Get(eCListMsgCmdType* type);  // of any kind
  sEntry* GetCmd();
  sEntry* GetBuffRef();
  sEntry* PeekByIndex(std::uint64_t index) const;
  void DropByIndex(std::uint64_t index);  // returns the entry to the pool
  void ProcessCmd();                      // runs the oldest commands, up to a buffer reference

 private:
  sEntry* GetIf(eCListMsgCmdType type);

  CPool* pool_;
  void* owner_;
};
