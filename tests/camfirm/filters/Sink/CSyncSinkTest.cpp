#include "camfirm/filters/Sink/CSyncSink.h"

#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/filters/HostRig.h"

namespace {

using rig::HostSide;

class CSyncSinkTest : public IspTest {
 protected:
  struct Frame {
    CBufferRef meta, image;
  };

  void run(const std::function<void()>& test) {
    inTask([&] {
      side = std::make_unique<HostSide>(host, *environment);
      side->lend(POOL_META, 16);
      side->lend(POOL_PREVIEW, 16);
      test();
      side.reset();
    });
  }

  // The history announces the frame, as it does before the flow has begun with it.
  Frame open(std::uint32_t number) {
    Frame frame{HostSide::take(side->metaData), HostSide::take(side->previews)};
    side->fromHistory.send({frame.meta}, {.frameNumber = number});
    return frame;
  }
  void finish(Frame& frame) {
    side->fromFlow.send({frame.image, frame.meta});
    frame = {};
  }

  // "7x2" for frame 7 with two buffers, and "-" for a buffer that comes back undelivered.
  std::string told() {
    std::string text;
    for (const HostSide::Arrival& arrival : side->arrivals())
      text += arrival.delivered
                  ? std::to_string(arrival.info.frameNumber) + 'x' + std::to_string(arrival.buffers.size()) + ' '
                  : "- ";
    return text;
  }

  std::unique_ptr<HostSide> side;
};

TEST_F(CSyncSinkTest, AFrameWaitsForItsLastHolderAndForEarlierFrames) {
  run([&] {
    Frame first = open(1), second = open(2);
    CBufferRef stillInUse = first.meta;
    finish(second);
    finish(first);
    EXPECT_EQ(told(), "");
    stillInUse.Reset();
    EXPECT_EQ(told(), "1x2 2x2 ");
  });
}

TEST_F(CSyncSinkTest, MetadataOfADroppedFrameGoesBackAndHoldsNobodyUp) {
  run([&] {
    Frame dropped = open(1), next = open(2);
    finish(next);
    dropped.meta.Reset();
    EXPECT_EQ(told(), "- 2x2 ");
  });
}

TEST_F(CSyncSinkTest, StillsOvertakeAndTheFirmwaresOwnBuffersAreLeftOut) {
  run([&] {
    rig::Pool own(1, 64);
    const Frame waiting = open(1);
    {
      const CBufferRef still = HostSide::take(side->previews), raw = own.take();
      side->fromStillFlow.send({still, nullptr, raw}, {.frameNumber = 9});
    }
    EXPECT_EQ(told(), "9x1 ");
  });
}

TEST_F(CSyncSinkTest, AStuckFrameIsDroppedWhenTheQueueIsFull) {
  run([&] {
    Frame stuck = open(0);
    std::string expected;
    for (std::uint32_t number = 1; number <= CSyncSink::kGroupsMax; ++number) {
      EXPECT_EQ(told(), "");
      Frame frame = open(number);
      finish(frame);
      expected += std::to_string(number) + "x2 ";
    }
    EXPECT_EQ(told(), expected);
    stuck = {};
    EXPECT_EQ(told(), "- - ");
  });
  EXPECT_TRUE(logged("sync buffer for ch=0 is full!!"));
}

TEST_F(CSyncSinkTest, AStopHandsOverWhatWaits) {
  run([&] {
    Frame stuck = open(1), next = open(2);
    finish(next);
    side->sink.ChannelStop(0);
    EXPECT_EQ(told(), "2x2 ");
  });
}

}  // namespace
