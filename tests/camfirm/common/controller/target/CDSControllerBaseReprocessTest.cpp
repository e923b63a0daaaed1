/*
 * Checks two kinds of data that the host hands over as one block. A set file is a header followed
 * by commands, which SetFileLoad runs one after another for a channel. Reprocess metadata starts
 * with offsets to its sections, from which lens positions go to the lens service and motion
 * samples into a pipe. The tests write both byte by byte, so they can also state lengths, counts
 * and offsets that do not match the data.
 */
#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/sMotionDataMeta.h"
#include "tests/camfirm/common/controller/target/GenerationTest.h"

namespace {

class Bytes : public std::vector<std::uint8_t> {
 public:
  using vector::vector;
  template <typename T>
  Bytes& put(std::size_t offset, T value) {
    // Grows to fit and fills any gap with zeros, so fields can be written in any order and those
    // left out read as zero.
    if (size() < offset + sizeof value) resize(offset + sizeof value);
    std::memcpy(data() + offset, &value, sizeof value);
    return *this;
  }
};

class SetFileTest : public GenerationTest {
 protected:
  // The header takes 20 bytes: the version at 0, the sub-version at 4 and the number of commands
  // at 16.
  SetFileTest() { file.put(0, 7u).put(4, 8u).put(16, 0u); }

  // Appends a length word and that many bytes, and counts the command in the header. The code lies
  // four bytes into the command, so it is written only if the length is at least 6; otherwise it
  // would make the file longer than stated.
  void add(std::uint16_t code, std::uint32_t length) {
    const std::size_t at = file.size();
    file.put(at, length);
    file.resize(at + 4 + length);
    if (length >= 6) file.put(at + 8, code);
    file.put(16, ++count);
  }
  int load() {
    int result = 0;
    firmware(
        [&] { result = generation->SetFileLoad(channel(2), file.data(), static_cast<std::uint32_t>(file.size())); });
    return result;
  }
  std::size_t ran() const { return generation->commands.size(); }

  Bytes file;
  std::uint32_t count = 0;
};

TEST_F(SetFileTest, RunsItsCommandsForTheChannel) {
  EXPECT_EQ(load(), 0);
  EXPECT_EQ(channel(2).setFileVersion, 7u);
  EXPECT_EQ(channel(2).setFileSubVersion, 8u);

  // The odd length puts the next length word at 20 + 4 + 15 = 39, so the loader may not rely on
  // alignment.
  add(0x0204, 15);
  add(0x0306, 12);
  EXPECT_EQ(load(), 0);
  EXPECT_EQ(generation->commands, (std::vector<TestGeneration::Command>{{0x0204, 2, 15}, {0x0306, 2, 12}}));
}

TEST_F(SetFileTest, StopsAtTheFirstFailure) {
  add(0x0204, 12);
  add(0x0205, 12);
  // The refused command is itself recorded, so a count of one means that the second was never
  // tried.
  generation->refused = 0x0204;
  EXPECT_NE(load(), 0);
  EXPECT_EQ(ran(), 1u);
}

TEST_F(SetFileTest, RefusesWhatDoesNotFit) {
  add(0x0204, 12);
  const Bytes good = file;
  struct Case {
    const char* what;
    std::uint32_t length;
    std::size_t fileSize;
  };
  // The good file has 36 bytes: 20 of header, 4 of length and 12 of command. A length of 13 would
  // need 37, and one of ~0u would wrap to a small end if added up in 32 bits. The last size is one
  // byte short of the header.
  for (const auto& [what, length, size] : {Case{"cut", 12, good.size() - 1},
                                           {"longer than the file", 13, good.size()},
                                           {"endless", ~0u, good.size()},
                                           {"without a header", 8, good.size()},
                                           {"empty", 0, good.size()},
                                           {"no file", 12, 19}}) {
    file = good;
    file.put(20, length);
    // Comes after the length is written, because put() could make the file longer again.
    file.resize(size);
    EXPECT_NE(load(), 0) << what;
    EXPECT_EQ(ran(), 0u) << what;
  }
  file = good;
  file.put(16, ~0u);  // more commands than there are
  EXPECT_NE(load(), 0);
  // The command that is there runs before the missing one is noticed, so a failed load may already
  // have had effects.
  EXPECT_EQ(ran(), 1u);
}

TEST_F(SetFileTest, HoldsNoOther) {
  // Long enough to be well formed, so it is the code that gets it refused.
  add(0x0111, 40);
  EXPECT_NE(load(), 0);
  EXPECT_EQ(ran(), 0u);
}

// Hands out the test's own pool and pipe as the motion input, so the test can read what the replay
// sends there.
struct TestFlow : CImageFlowTq11 {
  using CImageFlowTq11::CImageFlowTq11;
  void MotionCaputreInputInfoGet(CBufferPool** pool, CPipe** pipe) override {
    *pool = motionPool;
    *pipe = motionPipe;
  }
  CBufferPool* motionPool = nullptr;
  CPipe* motionPipe = nullptr;
};

class MetadataReplayTest : public GenerationTest {
 protected:
  static constexpr std::uint32_t kCapture = 200;
  static constexpr std::uint32_t kLens = 700;
  static constexpr std::uint32_t kMotion = 800;

  MetadataReplayTest() {
    firmware([this] {
      // The generation's own flow is deleted before its pointer is replaced, as nothing would
      // refer to it afterwards.
      delete generation->flow_;
      flow = new TestFlow("Flow", generation, 45, pools, 4);
      generation->flow_ = flow;
      const unsigned long size = sizeof(sMotionDataMeta);
      const unsigned long alignment = 8;
      flow->motionPool = pool = new CBufferPoolStatic("motion", flow, 4, 1, &size, &alignment, nullptr);
      flow->motionPipe = pipe = new CPipe("MotionIn", flow, 4);
      pipe->AttachFilter(flow);
    });
    // The layout version of the metadata. 294 is high enough for the motion section, 293 is not.
    metadata.put<std::uint16_t>(0, 294);
  }
  ~MetadataReplayTest() override {
    // Done before the base class takes the rest apart, so the pipe no longer refers to the flow as
    // its filter.
    firmware([this] { pipe->AttachFilter(nullptr); });
  }

  void replay() {
    firmware([this] {
      auto* record = reinterpret_cast<sCIspMetaDataShared*>(metadata.data());
      EXPECT_EQ(generation->RawReprocessMetadataProcess(record, static_cast<std::uint32_t>(metadata.size())), 0);
    });
  }

  Bytes metadata;
  TestFlow* flow = nullptr;
  CBufferPoolStatic* pool = nullptr;
  CPipe* pipe = nullptr;
};

TEST_F(MetadataReplayTest, LensPositionsOfTheFramesChannel) {
  // The word at 20 locates the capture section, which names the channel, here 3. Without it the
  // lens positions could not be assigned to a camera.
  metadata.put(20, kCapture).put<std::uint16_t>(kCapture + 458, 3);
  metadata.put(72, kLens).put<std::uint16_t>(kLens, 4).put<std::uint16_t>(kLens + 2, 2);
  // Entries start 8 bytes into the section and take 80 bytes each, so the second is at 88.
  // Positions have eight fraction bits: 384 / 256 is 1.5 and -256 / 256 is -1.
  metadata.put(kLens + 8, std::uint64_t{1000}).put(kLens + 8 + 24, 384).put(kLens + 8 + 28, -256);
  metadata.put(kLens + 88, std::uint64_t{2000}).resize(kLens + 8 + 160);
  replay();
  // A section of layout 5 must be passed over, so 2000 stays the latest time and 3000 never
  // appears.
  metadata.put<std::uint16_t>(kLens, 5).put(kLens + 88, std::uint64_t{3000});  // another layout
  replay();
  firmware([] {
    _sLenPositionXY position;
    ASSERT_EQ(CLensService::instance->GetLenXYByIndex(3, 0, &position), 0);
    EXPECT_EQ(position.timeCode, 1000u);
    EXPECT_EQ(position.x, 1.5f);
    EXPECT_EQ(position.measuredY, -1.0f);
    ASSERT_EQ(CLensService::instance->GetLatestLenXY(3, &position), 0);
    EXPECT_EQ(position.timeCode, 2000u);
  });
}

TEST_F(MetadataReplayTest, MotionSamplesGoToTheMotionInput) {
  metadata.put(104, kMotion).put<std::uint16_t>(kMotion + 2, 2);
  metadata.put(kMotion + 8, std::uint64_t{5}).put<std::uint16_t>(kMotion + 8 + 16, 1);  // not a sample
  metadata.put(kMotion + 108, std::uint64_t{6}).put<std::uint16_t>(kMotion + 108 + 16, 2);
  // Attitude has 30 fraction bits and rotation 16: 2^29 / 2^30 is 0.5 and -32768 / 65536 is -0.5.
  // Entries take 100 bytes, so two of them end at 8 + 200 = 208.
  metadata.put(kMotion + 108 + 24, 1 << 29).put(kMotion + 108 + 88, -32768).resize(kMotion + 208);
  replay();
  firmware([this] {
    ffwMsg message;
    ASSERT_EQ(pipe->Pend(&message, 0), 0);
    ASSERT_EQ(message.Buffers().size(), 1u);
    CBuffer* buffer = message.Buffers()[0];
    const auto& sample = *reinterpret_cast<const sMotionDataMeta*>(buffer->address[0]);
    EXPECT_EQ(sample.timeCode, 6u);
    EXPECT_EQ(sample.attitude.w, 0.5);
    EXPECT_EQ(sample.rotation.x, -0.5f);
    // The receiver has to release the buffer; otherwise the pool would not be back at four.
    buffer->Release();
    // Nothing else is waiting, so the entry of kind 1 was not sent on.
    EXPECT_NE(pipe->Pend(&message, 0), 0);
    EXPECT_EQ(pool->BufferInPoolGet(), 4u);
  });

  metadata.put<std::uint16_t>(0, 293);  // has no such section
  replay();
  firmware([this] { EXPECT_EQ(pool->BufferInPoolGet(), 4u); });
}

// Whatever the host writes, only its metadata is read.
TEST_F(MetadataReplayTest, HostileSections) {
  // The metadata is 120 bytes long: 1 and 119 lie inside it, 120 is just past the end, and the two
  // largest would overflow a careless sum.
  for (const std::uint32_t offset : {1u, 119u, 120u, 0x7fff'ffffu, ~0u}) {
    for (const std::uint32_t field : {20u, 72u, 92u, 104u}) {
      // All bits set make any count that is read as large as it can be.
      metadata.assign(120, 0xff);
      metadata.put<std::uint16_t>(0, 0xffff);
      for (const std::uint32_t other : {20u, 72u, 92u, 104u}) metadata.put(other, 0u);
      metadata.put(field, offset);
      // Gives up spare capacity, so a read past the end leaves the allocation, where a memory
      // checker can notice it.
      metadata.shrink_to_fit();
      replay();
    }
  }

  metadata.assign(120, 0);
  // The section's first four bytes just fit, 116 + 4 = 120, but not one of the 65535 entries it
  // claims does. No channel may receive a position.
  metadata.put(72, 116u).put<std::uint16_t>(116, 4).put<std::uint16_t>(118, 0xffff);
  replay();
  firmware([] {
    _sLenPositionXY position;
    for (std::uint32_t channel = 0; channel < kServiceChannels; ++channel)
      EXPECT_EQ(CLensService::instance->GetLatestLenXY(channel, &position), kFailed);
  });
}

}  // namespace
