/*
 * Checks how a channel's buffer pools are reported, configured, recycled and counted. The fixture
 * sets up channel 1, pools included, before each test and tears it down afterwards, both inside
 * firmware(). Most tests build a host command as raw bytes in a Record, pass it to the generation
 * and then look at the pool or at the answer written into the same bytes. Offsets are written out
 * as numbers, so they must follow any change to the command layouts.
 */
#include <cstring>
#include <vector>

#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "tests/camfirm/common/controller/target/GenerationTest.h"

namespace {

// A host command and where its answer goes.
struct Record {
  explicit Record(std::uint32_t length) : bytes(length) {}
  template <typename T>
  Record& set(std::uint32_t offset, T value) {
    // Indexing the last byte with at() makes a write beyond the record throw before anything is
    // copied. Stepping back then finds the first byte: four bytes at offset 12 check index 15 and
    // start at 12. Copying also allows unaligned offsets.
    std::memcpy(&bytes.at(offset + sizeof value - 1) + 1 - sizeof value, &value, sizeof value);
    return *this;
  }
  template <typename T>
  T get(std::uint32_t offset) const {
    T value;
    std::memcpy(&value, &bytes.at(offset + sizeof value - 1) + 1 - sizeof value, sizeof value);
    return value;
  }
  // The command is given pointers into this record, so the record must outlive it, and a new
  // command is needed after bytes is resized.
  CHostCommand command() {
    return {reinterpret_cast<uCIspCmd*>(bytes.data()), static_cast<std::uint32_t>(bytes.size()), &reply, &auxiliary};
  }

  std::vector<std::uint8_t> bytes;
  std::uint32_t reply = 0;
  std::uint32_t auxiliary = 0;
};

class BuffersTest : public GenerationTest {
 protected:
  BuffersTest() {
    firmware([this] { generation->ChannelSetupBase(channel(1)); });
  }
  ~BuffersTest() override {
    firmware([this] { generation->ChannelTearDownBase(channel(1)); });
  }
  CBufferPoolDynamic& pool(ePoolKind kind) { return *channel(1).pool[kind]; }
};

TEST_F(BuffersTest, PoolInformationFitsTheRecord) {
  constexpr std::uint32_t kHeader = 16;
  constexpr std::uint32_t kEntry = 16;
  struct Case {
    std::uint32_t wanted;
    std::uint32_t room;
    std::uint32_t entries;
  };
  // The count is the least of what was asked for, the 25 pools there are and the entries the
  // record has room for. Asking for ~0u therefore gives 25, and asking for 25 with room for 4
  // gives 4.
  for (const auto& [wanted, room, entries] : {Case{25, 25, 25}, {~0u, 25, 25}, {3, 25, 3}, {25, 4, 4}, {0, 25, 0}}) {
    Record record(kHeader + room * kEntry);
    record.set(12, wanted);
    firmware([&] {
      CHostCommand command = record.command();
      EXPECT_EQ(generation->BufferPoolInfoGet(channel(1), command), entries) << wanted;
    });
  }

  Record record(kHeader + 25 * kEntry);
  record.set(12, 25u);
  generation->capture[1]->configuration.rawWidth = 1000;
  generation->capture[1]->configuration.rawHeight = 10;
  firmware([&] {
    CHostCommand command = record.command();
    generation->BufferPoolInfoGet(channel(1), command);
  });
  // 1000 pixels of two bytes take 2000 bytes, rounded up to a multiple of 64: 2048 a line, for 10
  // lines.
  EXPECT_EQ(record.get<std::uint32_t>(kHeader + POOL_SENSOR_RAW * kEntry + 8), 2048u * 10);
  constexpr std::uint32_t kUnit = 6;
  EXPECT_EQ(record.get<std::uint16_t>(kHeader + POOL_META * kEntry + kUnit), 1);
  EXPECT_EQ(record.get<std::uint16_t>(kHeader + POOL_SENSOR_RAW * kEntry + kUnit), 64);
  const std::uint32_t last = kHeader + 24 * kEntry;
  // An entry's first field is not its position: entry 24 carries 28. The pool number after it
  // combines the channel, here 1, with the pool kind.
  EXPECT_EQ(record.get<std::uint16_t>(last), 28);
  EXPECT_EQ(record.get<std::uint16_t>(last + 2), 1 * kPoolStride + POOL_DEPTH_META);
  EXPECT_EQ(record.get<std::uint32_t>(last + 8), 1536u);
}

TEST_F(BuffersTest, PoolConfigurationFromTheHost) {
  Record record(156);
  const auto configure = [&] {
    int result = 0;
    firmware([&] {
      CHostCommand command = record.command();
      result = generation->BufferPoolConfig(channel(1), command);
    });
    return result;
  };
  // The pool kind is at 12, the number of planes at 148. Planes follow each other every 32 bytes
  // from 16, so the second one starts at 48.
  record.set<std::uint16_t>(12, POOL_PREVIEW).set(144, 64u).set<std::uint16_t>(148, 2);
  record.set(16, 9000u).set(20, 100u).set(48, 4500u).set(52, 50u);
  EXPECT_EQ(configure(), 0);
  EXPECT_EQ(pool(POOL_PREVIEW).Blocks(), 2u);
  EXPECT_EQ(pool(POOL_PREVIEW).BlockSize(1), 4500u);
  EXPECT_FALSE(pool(POOL_PREVIEW).Compression());

  // The word at 152 turns compression on. A block is then the sum of three parts, 10 + 20 + 30 =
  // 60, and the plain size of 9000 still in the record is ignored.
  record.set(152, 1u).set(24, 10u).set(28, 20u).set(32, 30u);
  EXPECT_EQ(configure(), 0);
  EXPECT_EQ(pool(POOL_PREVIEW).BlockSize(0), 60u);
  EXPECT_TRUE(pool(POOL_PREVIEW).Compression());

  // At least one plane is needed and five are too many. A refused command must leave the pool as
  // it was, hence the two blocks checked after the loop.
  for (const std::uint16_t planes : {0, 5}) {
    record.set<std::uint16_t>(148, planes);
    EXPECT_NE(configure(), 0);
  }
  EXPECT_EQ(pool(POOL_PREVIEW).Blocks(), 2u);
  // kChannelPools is one past the last kind.
  record.set<std::uint16_t>(12, kChannelPools);
  EXPECT_NE(configure(), 0);
  // Succeeds although ChannelSetupBase makes no pool of this kind, as ChannelSetupTest shows for
  // channel 2.
  record.set<std::uint16_t>(12, POOL_STAT_PIXEL).set<std::uint16_t>(148, 1);
  EXPECT_EQ(configure(), 0);
}

TEST_F(BuffersTest, OutputConfigurationShapesItsPool) {
  Record record(56);
  record.set(12, 1920u).set(16, 1080u).set(20, 0u).set(24, 2u).set(28, 1920u).set(32, 1920u).set(44, 1088u);
  firmware([&] { generation->BufferOutputConfigure(channel(1), record.command(), OUTPUT_MAIN); });
  // The first plane has 1084 lines, neither the 1080 nor the 1088 of the command, and the second
  // has half as many, 542.
  EXPECT_EQ(pool(POOL_PREVIEW).BlockSize(0), 1084u * 1920);
  EXPECT_EQ(pool(POOL_PREVIEW).BlockSize(1), 542u * 1920);
  // Configuring the main output also passes its colour range, the 2 at offset 24, on to
  // OUTPUT_SCL1.
  EXPECT_EQ(channel(1).output[OUTPUT_SCL1].colorRange, 2u);

  // The capture output is configured from a record four bytes shorter. It shapes the rendered raw
  // pool, with two bytes a pixel: 1920 * 2 = 3840 a line.
  record.bytes.resize(52);
  firmware([&] { generation->BufferOutputConfigure(channel(1), record.command(), OUTPUT_CAPTURE); });
  EXPECT_EQ(channel(1).output[OUTPUT_CAPTURE].bufferWidth, 1920u);
  EXPECT_EQ(pool(POOL_RENDERED_RAW).BlockSize(0), 3840u * 1080);
}

// The pool manager still recycles after a reset, and would put every buffer back where it was taken from.
TEST_F(BuffersTest, RecycledBuffersComeBackAfterAReset) {
  constexpr std::uint32_t kBytes = 4096;
  const unsigned long size = kBytes;
  const unsigned long alignment = 64;
  firmware([&] {
    pool(POOL_PREVIEW).Configure(1, &size, &alignment, &alignment);
    // Recycling has to be running before ChannelCommonInit, or the reset would have nothing to
    // stop.
    generation->BufferRecycleStart(channel(1));
    generation->ChannelCommonInit(1);
  });
  camhost::HostChannel& lending = *host.channels.find("BUF_H2T");
  // The host lends a buffer by naming its address, a tag and the pool it is meant for; ringing the
  // channel's group then tells the firmware to look.
  const camhost::RingMessage message = {host.window.allocate(kBytes), 7, PoolNumber(1, POOL_PREVIEW)};
  ASSERT_TRUE(lending.ring.give(message));
  host.chip.port.ring(lending.group);
  firmware([&] {
    // Gives the firmware's other tasks time to take the message. Without the wait the pool could
    // still be empty here.
    KS_delay(0, 1);
    EXPECT_EQ(pool(POOL_PREVIEW).BufferInPoolGet(), 1u);
    generation->BufferReturn(channel(1));
    EXPECT_EQ(pool(POOL_PREVIEW).BufferInPoolGet(), 0u);
  });
}

TEST_F(BuffersTest, LocalStreamingBuffers) {
  struct Case {
    std::uint32_t localRawMode;
    std::uint16_t framesPerSecond;
    bool paired;
    std::uint32_t skipRatio;
    std::uint32_t count;
  };
  constexpr std::uint32_t kExtra = 2;
  for (const Case& expected : {Case{0, 30, false, 0, 8},
                               {1, 30, false, 0, 6},
                               {2, 30, false, 0, 7},
                               {0, 120, false, 0, 12},
                               {0, 30, true, 1, 16},
                               {0, 30, true, 3, 11}}) {
    sDSCChannelInfo& info = channel(1);
    info.buffers.extra = kExtra;
    info.buffers.localRawMode = expected.localRawMode;
    // The rate has to fit 16 bits with its eight fraction bits: 120 becomes 30720, but 256 would
    // wrap to 0.
    info.configuration.frameRate = static_cast<std::uint16_t>(expected.framesPerSecond << 8);
    info.multiCam.skipRatio = expected.skipRatio;
    firmware([&] {
      // Compared with the first row's 8, either local raw mode needs fewer buffers and 120 frames
      // a second needs more. A paired channel needs 16 when no frames are skipped, but only 11 at
      // a skip ratio of 3.
      EXPECT_EQ(generation->LocalStreamingBufferCountGet(info, expected.paired), expected.count)
          << expected.localRawMode << ' ' << expected.skipRatio;
    });
  }
}

}  // namespace
