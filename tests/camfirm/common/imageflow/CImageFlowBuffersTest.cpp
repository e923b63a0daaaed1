#include "tests/camfirm/common/imageflow/ImageFlowTest.h"

namespace {

class FlowBuffersTest : public ImageFlowTest {
 protected:
  FlowBuffersTest() {
    create();
    inTask([this] {
      setUpChannel(0);
      setUpChannel(1);
      before = sharedBlocks();
    });
  }

  int enableRaw(std::uint64_t channel, std::uint32_t lines, std::uint32_t count = 4) {
    return flow->ImageCaptureLocalRawOutEnable(channel, 1280, 640, lines, count, false, false);
  }
  CBufferPool* rawPool(std::uint64_t channel) { return Pins::pool(flow->ICGet(channel), CIC_POOL_LOCAL_RAW); }
  std::uint64_t taken() const { return sharedBlocks() - before; }

  std::uint64_t before = 0;
};

TEST_F(FlowBuffersTest, CommonRawBuffersAreSharedAndOnlyChangeWhileNobodyUsesThem) {
  inTask([&] {
    for (std::uint64_t channel : {0, 1}) {
      flow->LocalRawPoolSelect(channel, RAW_POOL_SHARED);
      EXPECT_EQ(enableRaw(channel, 480), 0);
    }
    CBufferPool* pool = rawPool(0);
    EXPECT_EQ(rawPool(1), pool);
    EXPECT_EQ(taken(), 4u);

    // A camera whose frames don't fit gets its own pool while some are in use. It then frees what is idle in either.
    CBuffer* held = pool->Get(0);
    EXPECT_EQ(enableRaw(1, 960), 0);
    EXPECT_NE(rawPool(1), pool);
    EXPECT_EQ(taken(), 8u);
    flow->ImageCaptureLocalRawOutDisable(1);
    EXPECT_EQ(taken(), 4u);
    held->Release();
    flow->ImageCaptureLocalRawOutDisable(1);
    EXPECT_EQ(taken(), 0u);

    flow->LocalRawPoolSelect(1, RAW_POOL_SHARED);
    EXPECT_EQ(enableRaw(1, 960), 0);
    EXPECT_EQ(pool->BlockSize(0), 1280u * 960);

    flow->ChannelStart(1, STREAMING_STANDBY);
    flow->ImageCaptureLocalRawOutDisable(0);
    EXPECT_EQ(pool->BufferInPoolGet(), 4u);
    flow->ChannelStop(1);
    flow->ImageCaptureLocalRawOutDisable(0);
    EXPECT_EQ(taken(), 0u);
  });
}

TEST_F(FlowBuffersTest, EachStreamBringsItsOwnBuffersIntoTheCommonRawPool) {
  inTask([&] {
    for (std::uint64_t channel : {0, 1}) flow->LocalRawPoolSelect(channel, RAW_POOL_SHARED);
    enableRaw(0, 480);
    flow->ChannelStart(0, STREAMING_STANDBY);
    const std::uint64_t alone = taken();
    for (int restart = 0; restart < 2; ++restart) {
      EXPECT_EQ(enableRaw(1, 480, 5), 0);
      EXPECT_EQ(taken(), alone + 5);
      flow->ImageCaptureLocalRawOutDisable(1);
    }
    flow->ChannelStop(0);
  });
}

TEST_F(FlowBuffersTest, ACommonRawPoolServesOnlyFramesThatFitBetweenItsLines) {
  const struct {
    std::uint32_t stride, width, lines;
    bool compressed, shared;
  } cases[] = {
      {640, 320, 480, false, true},
      {640, 320, 900, false, false},   // smaller, but not with the pool's lines
      {1344, 672, 400, false, false},  // its lines would overlap
      {1280, 640, 240, true, false},
  };
  inTask([&] {
    flow->LocalRawPoolSelect(0, RAW_POOL_SHARED);
    enableRaw(0, 480);
    flow->ChannelStart(0, STREAMING_STANDBY);
    for (const auto& test : cases) {
      flow->LocalRawPoolSelect(1, RAW_POOL_SHARED);
      EXPECT_EQ(flow->ImageCaptureLocalRawOutEnable(1, test.stride, test.width, test.lines, 4, test.compressed, false),
                0);
      EXPECT_EQ(rawPool(1) == rawPool(0), test.shared) << test.stride << " x " << test.lines;
    }
    flow->ChannelStop(0);
  });
}

TEST_F(FlowBuffersTest, OwnRawBuffersAreKeptForASmallerFrameAndLimitedToThePool) {
  inTask([&] {
    enableRaw(0, 480, 100);
    EXPECT_EQ(taken(), 16u);
    const auto firstAddress = [&] {
      CBuffer* buffer = rawPool(0)->Get(0);
      const std::uint64_t address = buffer->address[0];
      buffer->Release();
      return address;
    };
    const std::uint64_t address = firstAddress();
    enableRaw(0, 240, 3);
    EXPECT_EQ(taken(), 3u);
    EXPECT_EQ(firstAddress(), address);
    EXPECT_EQ(rawPool(0)->BlockSize(0), 1280u * 240);
  });
}

TEST_F(FlowBuffersTest, AFamilyStaysUntilItsLastChannelStopsAndItsBuffersAreBack) {
  inTask([&] {
    for (std::uint64_t channel : {0, 1}) {
      EXPECT_EQ(flow->RequestAuxsclPYRBuffers(channel, 640, 480, true, 3, {}, 0), 0);
      EXPECT_EQ(flow->RequestClrBeTileBuffers(channel, 160, 120, 0, {}), 0);
    }
    EXPECT_EQ(taken(), 5u + 5 + 3);
    EXPECT_EQ(flow->AuxSclPYRYOutputStrideGet(1), 192u);
    // What would not fit into the shared buffers is refused.
    EXPECT_EQ(flow->RequestAuxsclPYRBuffers(2, 656, 480, true, 3, {}, 0), kFailed);
    EXPECT_EQ(flow->RequestClrBeTileBuffers(2, 320, 120, 0, {}), kFailed);
    const auto run = [&](std::uint64_t channel) {
      flow->ChannelStart(channel, STREAMING_STANDBY);
      flow->ChannelStop(channel);
    };
    run(0);
    EXPECT_EQ(taken(), 13u);
    CBuffer* held = flow->CommonPoolGet(Tq11BUFFPOOL_CLRBE_TILE)->Get(0);
    run(1);
    EXPECT_EQ(taken(), 3u);
    EXPECT_EQ(flow->RequestClrBeTileBuffers(0, 320, 120, 0, {}), kFailed);
    held->Release();
    EXPECT_EQ(flow->RequestClrBeTileBuffers(0, 320, 120, 0, {}), 0);
    EXPECT_EQ(flow->CommonPoolGet(Tq11BUFFPOOL_CLRBE_TILE)->BlockStride(0), 384u);
    flow->Stop();
    EXPECT_EQ(taken() + 1, 0u);  // The update buffers of phase detection, from the start, have gone too.
  });
}

TEST_F(FlowBuffersTest, ARefusedFamilyFailsAndLeavesTheFirmwareAlive) {
  inTask([&] { EXPECT_EQ(flow->RequestClrBeTileBuffers(0, 60000, 60000, 0, {}), kFailed); });
  EXPECT_NE(takeLog().find("Shared Malloc failed for ClrBe Tile buf"), std::string::npos);
}

TEST_F(FlowBuffersTest, HueMapsComeInAtLeastEightWithOrWithoutThumbnails) {
  inTask([&] {
    flow->EnableCommonHRBuffer(1, true);
    flow->AllocateBufForSifr(0, 64, 48);
    flow->ThumbnailBufCountSet(1, 20);
    flow->AllocateBufForSifr(1, 64, 48);
    const auto counts = [&](std::uint64_t channel) {
      return std::pair(
          Pins::pool(flow->ICGet(channel), CIC_POOL_THUMBNAIL)->BufferInPoolGet(),
          Pins::pool(flow->QuorlithGet(), channel * CQUORLITH_POOLS + CQUORLITH_POOL_HUE_MAP)->BufferInPoolGet());
    };
    EXPECT_EQ(counts(0), std::pair(0ul, 8ul));
    EXPECT_EQ(counts(1), std::pair(20ul, 20ul));
  });
}

TEST_F(FlowBuffersTest, TheFaceMapIsSharedAndYieldsToTheNetworks) {
  inTask([&] {
    for (std::uint64_t channel : {0, 0, 1}) flow->FDEnable(channel, 1);
    EXPECT_EQ(taken(), 1u);
    EXPECT_EQ(flow->PoolGet(1, {FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_FD})->BufferInPoolGet(), 5u);
    flow->FDDisable(0, 1);
    EXPECT_EQ(taken(), 1u);
    flow->FDDisable(1, 1);
    EXPECT_EQ(taken(), 0u);

    flow->ConfigKelbo(1, 0);
    flow->FDEnable(0, 1);
    EXPECT_EQ(taken(), 0u);
    flow->ConfigKelbo(0, 0);
    flow->FDEnable(0, 1);
    EXPECT_EQ(taken(), 1u);
  });
}

TEST_F(FlowBuffersTest, FreeingWaitsForAFilterThatKeepsABufferAndSaysSo) {
  CBuffer* held = nullptr;
  inTask([&] {
    flow->CTFBufferMalloc(0, 4096, 64);
    held = flow->PoolGet(0, {FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_CTF})->Get(0);
    const auto release = [] {
      KS_delay(0, 1200);
      static_cast<CBuffer*>(KS_inqtask_arg(0))->Release();
      CTaskPool::instance->Terminate(0);
    };
    CTaskPool::instance->Spawn("Holder", 70, 4096, release, held, false);
    flow->CTFBufferFree(0);
    EXPECT_EQ(taken(), 0u);
  });
  EXPECT_NE(takeLog().find("FlowVFlow00CTFRef: still waiting"), std::string::npos);
}

}  // namespace
