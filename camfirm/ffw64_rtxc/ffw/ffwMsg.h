#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

class CBuffer;

enum class eMsgClass : std::uint8_t { Data = 1, BufferList = 2, Command = 4 };

// Word 0 of pipe messages and of command records.
constexpr std::uint32_t MsgWord(std::uint32_t length, std::uint64_t sequence, eMsgClass kind) {
  return length | static_cast<std::uint32_t>(sequence & 0xffff) << 8 | static_cast<std::uint32_t>(kind) << 24;
}

// The message of every pipe.
struct ffwMsg {
  static constexpr std::uint32_t kDataMax = 160;
  static constexpr std::uint32_t kCommandDataMax = 156;
  static constexpr std::uint32_t kBuffersMax = 19;
  static constexpr std::uint32_t kBuffersMaxWithContext = 14;
  static constexpr std::uint32_t kContextMax = 40;
  static constexpr std::uint32_t kBufferListLength = 120;  // a list's length without its context

  struct BufferList {
    std::uint64_t count;
    union {
      CBuffer* buffers[kBuffersMax];  // any may be null
      struct {
        CBuffer* unused[kBuffersMaxWithContext];
        std::uint8_t context[kContextMax];
      };
    };
  };
  struct Command {
    std::int32_t code;
    std::uint8_t data[kCommandDataMax];
  };

  std::uint8_t length;  // of what follows byte 15
  std::uint8_t sequence[2];
  eMsgClass kind;
  std::uint8_t unused[12];
  union {
    std::uint8_t data[kDataMax];
    Command command;
    BufferList list;
  };

  void WordSet(std::uint32_t word) { __builtin_memcpy(this, &word, sizeof word); }

  // The buffers that the message refers to. Any may be null.
  std::span<CBuffer* const> Buffers() const {
    const bool has = kind == eMsgClass::BufferList;
    return {list.buffers, has ? std::min(static_cast<std::uint32_t>(list.count), kBuffersMax) : 0};
  }
};
static_assert(sizeof(ffwMsg) == 176);
static_assert(offsetof(ffwMsg, list.buffers) == 24 && offsetof(ffwMsg, list.context) == 136);
