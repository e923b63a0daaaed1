#pragma once

#include <cstring>
#include <memory>
#include <optional>
#include <span>

#include "camfirm/IspEngine/Tq11/CIspOperationResKeyTq11.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

class CBuffer;

// Memory that the host has filled. Records are copied out of it, and only if they lie within it.
class HostBytes {
 public:
  HostBytes() = default;
  HostBytes(const void* start, std::uint64_t size)
      : bytes_(static_cast<const std::uint8_t*>(start), start ? size : 0) {}
  explicit HostBytes(const CBuffer* buffer, std::uint32_t plane = 0);

  template <typename Record>
  std::optional<Record> Read(std::uint64_t offset) const {
    if (!Holds(offset, sizeof(Record))) return std::nullopt;
    Record record;
    std::memcpy(&record, &bytes_[offset], sizeof record);
    return record;
  }

  bool Holds(std::uint64_t offset, std::uint64_t size) const { return offset <= Size() && size <= Size() - offset; }
  HostBytes From(std::uint64_t offset) const {
    return Holds(offset, 0) ? HostBytes(bytes_.data() + offset, Size() - offset) : HostBytes();
  }
  std::uint64_t Address() const { return reinterpret_cast<std::uintptr_t>(bytes_.data()); }
  std::uint64_t Size() const { return bytes_.size(); }

 private:
  std::span<const std::uint8_t> bytes_;
};

// A block of shared memory, which is empty if the host has refused it.
struct SharedBlock {
  struct Deleter {
    void operator()(std::uint8_t* bytes) const;
  };

  SharedBlock() = default;
  SharedBlock(std::uint64_t bytesWanted, CObject* owner);
  HostBytes Bytes() const { return {bytes.get(), size}; }

  std::unique_ptr<std::uint8_t, Deleter> bytes;
  std::uint64_t size = 0;
};

// A list of the host: a count, and for each entry its offset from the start of the list.
struct sCIspCmdChGeneralProcessListHeader {
  static std::uint32_t Count(HostBytes list) { return list.Read<std::uint32_t>(0).value_or(0); }
  static HostBytes Entry(HostBytes list, std::uint32_t index);  // empty when there is none
};

// The head of an entry of an operation list. Its configuration follows.
struct sOperationEntry {
  static constexpr std::uint32_t kNoIdentifier = 0xffff'ffff;

  std::uint32_t identifier;  // of a global operation
  CIspOperationTq11::eKind type;
  std::uint32_t reserved[2];
};

struct sActionBuffer {
  static constexpr std::uint32_t kNoBuffer = 0x7fff'ffff;

  std::uint32_t Index() const { return reference & kNoBuffer; }
  bool IsWholeBuffer() const { return reference >> 31; }
  // The part that it describes, if that lies within the buffer. The last slot needs room for the results.
  std::optional<sCIspBuffer> PartOf(HostBytes buffer, std::uint32_t slot) const;

  std::uint32_t reference;
  std::uint32_t offset;
  std::uint16_t stride, height, width, format;
  std::uint8_t reserved[68];
};
static_assert(sizeof(sActionBuffer) == 84);

// The head of an entry of an action list. Its buffers follow, by slot.
struct sActionEntry {
  bool IsLocal() const { return operation >> 31; }
  std::uint32_t Operation() const {
    return operation & 0x7fff'ffff;
  }  // an identifier, or an index into the operation list

  std::uint32_t reserved0;
  std::uint32_t operation;
  std::uint8_t reserved8[136];
  std::uint32_t bufferCount;
  std::uint32_t reserved148;
};
static_assert(sizeof(sActionEntry) == 152);

// Counts requests, by the ISP's time code.
struct sRequestStatistics : ffwAllocated {
  void Begin();
  void End();
  void Info() const;

  std::uint32_t count = 0;
  std::uint64_t first = 0;
  std::uint64_t latestBegin = 0;
  std::uint64_t last = 0;
  std::uint64_t busy = 0;
};
