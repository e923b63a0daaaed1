#pragma once

#include <cstddef>
#include <cstdint>

// What the camera firmware sends on IO_T2H. The host answers in the same record.
struct sBackChannelHeader {
  std::uint32_t unused;
  std::uint16_t code;  // a host command's
  std::uint16_t status;
};

// A request for work to the host's daemon.
struct sBackChannelRpc {
  static constexpr std::uint16_t kCode = 0x7000;
  static constexpr std::uint32_t kBuffersMax = 8;
  enum : std::uint32_t { kFileInformation = 4, kFileRead = 5, kFileWrite = 6 };  // others are their senders' own

  struct Buffer {
    std::uint32_t address;
    std::uint32_t addressHigh;
    std::uint32_t length;
    std::uint32_t flags;
  };

  std::uint32_t one;  // always 1
  std::uint32_t identifier;
  std::uint32_t unused[2];
  std::uint32_t result;  // the host's
  std::uint32_t unused2[9];
  std::uint32_t bufferTot;
  Buffer buffers[kBuffersMax];
};

struct sBackChannelRecord {
  sBackChannelHeader header;
  union {
    std::uint32_t words[47];
    sBackChannelRpc rpc;
  };
};
static_assert(sizeof(sBackChannelRecord) == 196 && offsetof(sBackChannelRecord, rpc.result) == 24 &&
              offsetof(sBackChannelRecord, rpc.buffers) == 68);

// The first buffer of the requests about debug files; the second one is what is read or written.
struct sCIspCmdBackChannelDbgRPCFileInfo {
  char name[192];
  std::uint32_t nameLength;
  union {
    std::uint32_t fileSize;  // the host's answer to a request for information
    std::uint32_t readOffset;
    std::uint32_t writeLength;
  };
  union {
    std::uint32_t readLength;
    std::uint32_t append;  // 0: the file is written anew
  };
  std::uint32_t result;  // the host's; 0: done
};
static_assert(sizeof(sCIspCmdBackChannelDbgRPCFileInfo) == 208 &&
              offsetof(sCIspCmdBackChannelDbgRPCFileInfo, fileSize) == 196);

struct sTraceRecord {
  static constexpr std::uint16_t kCode = 0x0e04;

  std::uint32_t unused;
  std::uint16_t code;
  std::uint16_t unused2;
  std::uint32_t unused3;
  std::uint32_t kind;  // shifted left by 8, and the subkind
  std::uint32_t arguments[4];
  std::uint64_t timeCode;
  std::uint64_t microseconds;
};
static_assert(sizeof(sTraceRecord) == 48 && offsetof(sTraceRecord, timeCode) == 32);

struct sTraceBlock {
  static constexpr std::uint32_t kRecords = 64;

  sBackChannelHeader header;
  std::uint32_t unused;
  std::uint32_t count;
  sTraceRecord records[kRecords];
};
static_assert(sizeof(sTraceBlock) == 3088 && offsetof(sTraceBlock, records) == 16);
