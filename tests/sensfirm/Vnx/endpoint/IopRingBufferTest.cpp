#include "sensfirm/Vnx/endpoint/IopRingBuffer.h"

#include <cstring>
#include <deque>
#include <random>

#include "standins/senshost/SharedRing.h"
#include "tests/sensfirm/Vnx/HubTest.h"

using senshost::SharedRing;

namespace {

// The processors see each other's writes only where caches are cleaned and invalidated.
constexpr std::size_t kBytes = 192 + 1000;
alignas(64) std::uint8_t cached[kBytes];  // the firmware's view
alignas(64) std::uint8_t memory[kBytes];  // the peer's

struct Ring : IopRingBuffer {
  void clean(const void* address, std::size_t length) const override { copy(memory, cached, address, length); }
  void invalidate(const void* address, std::size_t length) const override { copy(cached, memory, address, length); }

  static void copy(std::uint8_t* to, const std::uint8_t* from, const void* address, std::size_t length) {
    const std::size_t offset = static_cast<const std::uint8_t*>(address) - cached;
    ASSERT_LE(offset + length, kBytes);
    std::memcpy(to + offset, from + offset, length);
  }
};

class IopRingBufferTest : public HubTest {
 protected:
  static std::uint32_t& word(std::size_t offset) { return *reinterpret_cast<std::uint32_t*>(memory + offset); }
  static bool write(IopRingBuffer& ring, std::uint32_t tag, const std::string& text) {
    const auto half = static_cast<std::uint32_t>(text.size() / 2);
    const VnxBuffer buffers[] = {{text.data(), half},
                                 {text.data() + half, static_cast<std::uint32_t>(text.size() - half)}};
    return ring.write(tag, 4, buffers);
  }
  static std::string read(IopRingBuffer& ring, std::uint32_t* tag) {
    IopRingBuffer::Record record;
    if (!ring.peek(&record)) return {};
    *tag = record.tag;
    const std::string text(static_cast<const char*>(record.payload), record.length);
    ring.pop(record);
    return text;
  }
};

TEST_F(IopRingBufferTest, RecordsArriveInOrderBothWays) {
  run([] {
    for (const bool outwards : {true, false}) {
      Ring ring;
      ASSERT_TRUE(ring.init(cached, kBytes, true));
      SharedRing peer(memory);
      std::mt19937 random(1);
      std::deque<std::string> sent;
      std::uint32_t written = 0;
      std::uint32_t taken = 0;
      for (int turn = 0; turn < 5000; ++turn) {
        if (random() % 2) {
          const std::string text(1 + random() % 300, static_cast<char>('a' + turn % 26));
          if (!(outwards ? write(ring, written, text) : peer.write({written, 4, text}))) continue;
          sent.push_back(text);
          ++written;
          continue;
        }
        std::uint32_t tag = ~0u;
        std::string text;
        if (!outwards) {
          text = read(ring, &tag);
        } else if (const auto record = peer.read()) {
          text = record->bytes;
          tag = record->key;
        }
        ASSERT_EQ(text, sent.empty() ? "" : sent.front());
        if (sent.empty()) continue;
        ASSERT_EQ(tag, taken++);
        sent.pop_front();
      }
      EXPECT_GT(taken, 1000u);
    }
  });
}

TEST_F(IopRingBufferTest, Layouts) {
  constexpr std::uint32_t kMark = 0x20515758;
  const struct {
    IopRingLayout layout;
    std::uint32_t version, writeOffset, area, newWrite;
    std::uint32_t item[4];
  } cases[] = {
      {{}, 0x70006, 128, 192, 64, {kMark, 10, 7, 4}},
      {{.alignment = 64, .older = true}, 0x60006, 128, 192, 64, {10, 7, 4, kMark}},
      {{.alignment = 4, .older = false}, 0x70006, 12, 16, 28, {kMark, 10, 7, 4}},
  };
  run([&] {
    for (const auto& c : cases) {
      std::memset(memory, 0xee, kBytes);
      Ring ring;
      ASSERT_TRUE(ring.init(cached, kBytes, true, c.layout));
      EXPECT_TRUE(write(ring, 7, "0123456789"));
      EXPECT_EQ(word(0), kBytes - c.area);
      EXPECT_EQ(word(4), c.version);
      EXPECT_EQ(word(c.writeOffset), c.newWrite);
      EXPECT_EQ(std::memcmp(memory + c.area, c.item, sizeof c.item), 0);
      EXPECT_EQ(std::memcmp(memory + c.area + 16, "0123456789\0\0", 12), 0);

      std::uint32_t tag = 0;
      EXPECT_EQ(read(ring, &tag), "0123456789");
      EXPECT_EQ(tag, 7u);
      ring.reset();
      EXPECT_EQ(word(c.writeOffset), 0u);
      EXPECT_EQ(word(c.area), 0u);
    }
  });
}

TEST_F(IopRingBufferTest, RefusesWhatItCantHold) {
  run([] {
    Ring ring;
    const VnxBuffer buffers[17] = {{"x", 1}};
    EXPECT_FALSE(ring.write(0, 0, {buffers, 1}));
    EXPECT_FALSE(ring.init(cached, 192, true));
    ASSERT_TRUE(ring.init(cached, kBytes, true));
    EXPECT_FALSE(ring.write(0, 0, buffers));
    EXPECT_TRUE(ring.write(0, 0, {buffers, 16}));
    const VnxBuffer huge[] = {{nullptr, ~0u}, {"xx", 2}};
    EXPECT_FALSE(ring.write(0, 0, huge));
  });
}

TEST_F(IopRingBufferTest, StopsWhenThePeerWritesNonsense) {
  const struct {
    std::size_t offset;
    std::uint32_t value;
    bool reads;
    int line;
  } cases[] = {
      {0, 0, false, 553},    {0, 1001, false, 553},  {64, 1000, false, 554}, {128, ~0u, false, 555},
      {0, 1001, true, 734},  {128, 1000, true, 736}, {260, 0, true, 765},    {260, ~0u, true, 766},
      {260, 900, true, 773}, {260, 49, true, 777},
  };
  for (const auto& c : cases)
    runToPanic("ringbuffer abort at iop_ringbuffer:" + std::to_string(c.line), [&] {
      Ring ring;
      ring.init(cached, kBytes, true);
      std::uint32_t tag;
      write(ring, 0, "text");
      read(ring, &tag);
      write(ring, 0, "text");
      word(c.offset) = c.value;
      if (c.reads)
        read(ring, &tag);
      else
        write(ring, 0, "text");
    });
}

}  // namespace
