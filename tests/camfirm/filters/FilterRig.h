#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <optional>
#include <vector>

#include "camfirm/bases/FrameMessages.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

// What surrounds a filter under test. All of it is for use in a task.
namespace rig {

// Lets the filters do what they have been sent.
inline void settle(int milliseconds = 5) { KS_delay(0, milliseconds); }

// A pool whose buffers must all be back when it goes.
class Pool : public CBufferPoolStatic {
 public:
  Pool(std::uint64_t count, unsigned long size, unsigned long stride = 64, std::uint64_t planes = 1)
      : CBufferPoolStatic("Pool", nullptr, count, planes, Each(size).data(), Each(64).data(), Each(stride).data()) {}
  ~Pool() override { EXPECT_EQ(inUse(), 0u); }

  std::uint64_t inUse() const { return Capacity() - BufferInPoolGet(); }
  // Returns a buffer of zeros, or nothing.
  CBufferRef take() {
    CBufferRef buffer = CBufferRef::Adopt(Get(0));
    if (buffer) std::memset(reinterpret_cast<void*>(buffer->address[0]), 0, buffer->size[0]);
    return buffer;
  }

 private:
  static std::vector<unsigned long> Each(unsigned long value) {
    return std::vector<unsigned long>(CBuffer::kPlanesMax, value);
  }
};

// A pipe into a filter.
struct Feed : CPipe {
  explicit Feed(int depth = 8) : CPipe("Feed", nullptr, depth) {}

  void send(const std::vector<CBuffer*>& buffers, const sFrameExtraInfo& info = {}) {
    ffwMsg message{};
    message.kind = eMsgClass::BufferList;
    message.list.count = buffers.size();
    std::ranges::copy(buffers, message.list.buffers);
    info.AttachTo(message);
    EXPECT_EQ(Post(&message, 0), 0);
    settle(1);
  }
};

struct Message {
  CBuffer* operator[](std::size_t slot) const { return slot < buffers.size() ? buffers[slot].Get() : nullptr; }
  template <typename Context = sFrameExtraInfo>
  Context context() const {
    Context value;
    std::memcpy(static_cast<void*>(&value), bytes, sizeof value);
    return value;
  }

  std::vector<CBufferRef> buffers;
  std::uint8_t bytes[ffwMsg::kContextMax];
};

// A pipe out of a filter, which the test reads.
struct Tap : CPipe {
  explicit Tap(int depth = 8) : CPipe("Tap", nullptr, depth) { AttachFilter(this); }
  ~Tap() override { Drop(); }

  std::optional<Message> next() {
    ffwMsg received;
    if (Pend(&received, 0) != 0) return std::nullopt;
    Message message;
    for (CBuffer* buffer : received.Buffers()) message.buffers.push_back(CBufferRef::Adopt(buffer));
    std::memcpy(message.bytes, received.list.context, sizeof message.bytes);
    return message;
  }
};

}  // namespace rig
