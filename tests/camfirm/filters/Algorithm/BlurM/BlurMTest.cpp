/*
 * Tests the blur measurement on two levels. The BlurMeasure tests call the wavelet, Prepare and
 * Process directly on a Context, with drawn bars of known softness as the picture. The CBlurMTest
 * tests run the filter CBlurM in a booted firmware: a pyramid and a metadata record go in through
 * a feed, the result comes out at a tap, and a simulated host answers the remote requests. There
 * the pointers to pools, pins and filter are valid only while onBench runs its function.
 */
#include "camfirm/filters/Algorithm/BlurM/BlurM.h"

#include <gmock/gmock.h>

#include <cmath>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/filters/Algorithm/BlurM/CBlurM.h"
#include "camfirm/filters/Algorithm/BlurM/Wavelet.h"
#include "standins/camhost/BlurService.h"
#include "tests/camfirm/BootedTest.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace {

using namespace BlurM;
using testing::ElementsAre;

// Diagonal bars whose edges are `softness` pixels wide.
void barsDraw(std::uint8_t* image, const Input& input, float softness) {
  // The pattern repeats every 46 pixels along x + y and runs from 20 to 220. A softness of
  // INFINITY makes the factor 0 and gives an even picture of 120.
  for (std::uint32_t y = 0; y < input.height; ++y)
    for (std::uint32_t x = 0; x < input.width; ++x)
      image[y * input.stride + x] =
          120 + 100 * std::clamp((std::abs(int(x + y) % 46 - 23) - 11.5f) * 2 / softness, -1.0f, 1.0f);
}

std::unique_ptr<Context> contextFor(std::uint32_t width, std::uint32_t height) {
  auto context = std::make_unique<Context>();
  for (std::uint8_t level = 0; level < kBlurMLevels; ++level) {
    const std::uint32_t w = LevelExtent(width, level), h = LevelExtent(height, level);
    // Rows are 8 bytes longer than the picture is wide, so code that mixes up width and stride
    // reads the wrong pixels.
    context->inputs[level] = {level, w, h, (w + 8) * h, w + 8};
  }
  context->lux = 100;
  return context;
}

void measure(Context& context, float softness) {
  Prepare(&context);
  const Input& input = context.inputs[context.config.useLevel];
  std::vector<std::uint8_t> image(input.size);
  barsDraw(image.data(), input, softness);
  const std::uint8_t* const levels[] = {image.data(), image.data(), image.data()};
  Process(&context, levels);
}

TEST(BlurMeasure, OneStepOfTheWaveletAndTheKindsOfEdges) {
  Sample block[] = {0, 16, 32, 48}, a, h, v, d, even[2], odd[2];
  hlwt2({block, 2, 2}, {{&a, 1, 1}, {&h, 1, 1}, {&v, 1, 1}, {&d, 1, 1}}, even, odd, {});
  // The values match half the sum of the block (96 / 2), half the difference of its rows (64 / 2)
  // and a quarter of that of its columns (32 / 4). The diagonals are equal, which gives 0.
  EXPECT_THAT((std::array{a, h, v, d}), ElementsAre(48, 32, 8, 0));

  // Sharp, equal, gradual, blurred, blurred and no edge.
  Sample fine[] = {160, 96, 80, 16, 0, 64}, coarse[] = {16, 96, 160, 160, 80, 64};
  const Blur blur = detectBlur({fine, 6, 1}, {coarse, 6, 1}, 4.9f, {});
  // Five of the six places are edges and one of them is sharp, hence 1 / 5. Two of the three
  // gradual or blurred ones are blurred, hence 2 / 3.
  EXPECT_FLOAT_EQ(blur.confidence, 0.2f);
  EXPECT_FLOAT_EQ(blur.extent, 2 / 3.0f);
}

TEST(BlurMeasure, TilesAndThresholdsFollowTheFrame) {
  const auto context = contextFor(2016, 1512);
  context->isFD = 1;
  context->winX[0] = 700;
  context->winWidth[0] = context->winHeight[0] = 300;
  Prepare(context.get());
  // Refers into the context, so each later Prepare shows through it without another lookup.
  const sBlurMRoiSet& set = context->config.roiSets[1];
  EXPECT_EQ(context->config.useLevel, 1);
  EXPECT_EQ(set.AFTile_subWinWidthNearestPow2[BLURM_DEFAULT], 64);
  // Five tiles, 64 pixels wide, start 54 pixels apart, so neighbours overlap by 10. The sixth
  // entry is unused and stays 0.
  EXPECT_THAT(std::vector(set.starts[0].AFTile_TileStartX, set.starts[0].AFTile_TileStartX + 6),
              ElementsAre(108, 162, 216, 270, 324, 0));
  // 248 is the furthest right at which a region of 256 pixels still fits into 504.
  EXPECT_EQ(set.starts[BLURM_FD].AFTile_TileStartX[0], 504 - 256);
  EXPECT_EQ(context->config.roiSets[0].enable[BLURM_FD], 0u);

  constexpr struct {
    std::uint16_t channel, lux;
    float centre, face;
  } kCases[] = {{0, 3, 0.4f, 0.4f},    {0, 20, 4, 0.5f},       {0, 100, 7.0102f, 0.5f},
                {1, 30, 0.15f, 0.15f}, {1, 40, 2.3057f, 0.2f}, {2, 9000, 30, 30}};
  // On channel 0, going from lux 3 to 100 raises the centre threshold from 0.4 to 7.0102, but that
  // for faces just from 0.4 to 0.5.
  for (const auto& [channel, lux, centre, face] : kCases) {
    context->channel = channel;
    context->lux = lux;
    Prepare(context.get());
    EXPECT_NEAR(set.blurTh[BLURM_DEFAULT], centre, 1e-3) << channel << " " << lux;
    EXPECT_FLOAT_EQ(set.blurTh[BLURM_FD], face);
  }
}

TEST(BlurMeasure, SharpnessFallsWithBlurAlsoInTheLargestRegion) {
  const auto context = contextFor(1000, 1000);
  context->isFD = 1;
  context->winWidth[0] = context->winHeight[0] = 500;
  measure(*context, 1);
  // Must be a copy, because the next measurement overwrites the output. The reference below is
  // meant to follow it, up to the even picture at the end.
  const sBlurMTile sharp = context->output.tiles[0];
  measure(*context, 12);
  const sBlurMTile& soft = context->output.tiles[0];
  EXPECT_GT(sharp.sharpnessL1[BLURM_DEFAULT], 5 * soft.sharpnessL1[BLURM_DEFAULT]);
  EXPECT_GT(sharp.blurConf[BLURM_DEFAULT], soft.blurConf[BLURM_DEFAULT]);
  EXPECT_NEAR(sharp.sharpnessL1[BLURM_FD], sharp.sharpnessL1[BLURM_DEFAULT], 2);
  // A measured tile without edges has an extent of 1, as the even picture below shows, so 0 here
  // means that tile 15 is not in use.
  EXPECT_EQ(context->output.tiles[15].blurExtent[BLURM_DEFAULT], 0);

  measure(*context, INFINITY);
  EXPECT_EQ(std::tuple(soft.sharpnessL1[0], soft.sharpnessL2[0], soft.blurConf[0], soft.blurExtent[0]),
            std::tuple(0, 0, 0, 1));
}

TEST(BlurMeasure, RegionsThatDoNotFitAndOtherVersionsAreNotMeasured) {
  const auto context = contextFor(100, 20);
  context->isFD = context->isTTF = 1;
  context->winWidth[0] = context->winHeight[0] = 1000;
  context->winY[0] = 100;
  measure(*context, 1);
  EXPECT_EQ(context->result, kMeasured);
  EXPECT_THAT(context->output.tiles[0].blurExtent, ElementsAre(0, 0, 0, 0));
  context->version = 2;
  // Passing no levels works because the version is checked before any picture is read.
  Process(context.get(), nullptr);
  EXPECT_EQ(context->result, kIncompatibleVersion);
}

class CBlurMTest : public BootedTest {
 protected:
  static constexpr std::uint16_t kWidth = 640, kHeight = 480;
  static constexpr unsigned long kPlane = kWidth * kHeight / 4, kAlignment = 64;

  CBlurMTest() {
    camhost::serveBlurMeasure(host);
    // The former handler is captured by value and answers first. onRequest therefore sees a
    // finished answer and can spoil it before the firmware reads it.
    host.channels.serve = [this, daemon = host.channels.serve](std::uint32_t address) {
      daemon(address);
      sBackChannelRpc& rpc = host.window.at<sBackChannelRecord>(address)->rpc;
      if (rpc.identifier != kRemoteRequest) return;
      ++requests;
      onRequest(rpc);
    };
    boot();
  }

  void onBench(const std::function<void()>& test) {
    inTask([&] {
      const CEnvironment& channels = *CEnvironment::instance;
      CRPCClient backChannel("RPCDaemon", nullptr, 56, channels.ChannelManagerGet("IO_T2H"),
                             channels.ChannelIndexGet("IO_T2H"));
      backChannel.EnabledSet(1 << 18);
      const unsigned long sizes[] = {kPlane, kPlane, kPlane}, alignments[] = {kAlignment, kAlignment, kAlignment};
      const unsigned long strides[] = {kWidth / 2, kWidth / 2, kWidth / 2};
      void* memory =
          CSharedMemory::Malloc(8 * kPlane, SharedMemoryTag("MISC"), nullptr, nullptr, CACHE_MODE_LEGACY, "", 0);
      {
        // This block ends before the memory is freed, so the pool is gone by then. The filter is
        // declared last and so destroyed first, while its pins still exist.
        CBufferPoolStatic pyramidPool("Pyramids", nullptr, memory, 8 * kPlane, 2, 3, sizes, alignments, strides);
        rig::Pool recordPool(2, sizeof(sMetaData));
        rig::Feed feed;
        rig::Tap tap;
        CBlurM blur("BlurM", nullptr, 58, 0);
        std::tie(pyramids, records, input, output, filter) = std::tuple(&pyramidPool, &recordPool, &feed, &tap, &blur);
        blur.BindInput(BLURM_INPUT_PIN_FRAME, &feed);
        blur.BindOutput(BLURM_OUTPUT_PIN_CAF, &tap);
        blur.Start();
        test();
        blur.Stop();
        // Messages left in the tap refer to buffers and must go before the pools do.
        tap.Drop();
      }
      CSharedMemory::Free(memory);
    });
  }
  void send() {
    const CBufferRef pyramid = CBufferRef::Adopt(pyramids->Get(0)), record = records->take();
    barsDraw(BufferRecord<std::uint8_t>(pyramid), {0, kWidth / 2, kHeight / 2, kPlane, kWidth / 2}, 2);
    BufferRecord<sMetaData>(record)->af.targetPosition = 77;
    input->send({pyramid, record}, {.frameNumber = 9, .width = kWidth, .height = kHeight});
  }
  std::vector<std::uint8_t> measured() {
    send();
    rig::settle();
    const auto message = output->next();
    if (!message) return {};
    const auto* bytes = BufferRecord<std::uint8_t>((*message)[0]);
    return {bytes, bytes + sizeof(sBlurMOutput)};
  }
  void modeSet(std::uint32_t mode) { filter->PropertyWrite(ISP_PROPERTY_BLURM_RPC_MODE, mode, -1); }

  int requests = 0;
  std::function<void(sBackChannelRpc&)> onRequest = [](sBackChannelRpc&) {};
  CBufferPoolStatic* pyramids = nullptr;
  rig::Pool* records = nullptr;
  rig::Feed* input = nullptr;
  rig::Tap* output = nullptr;
  CBlurM* filter = nullptr;
};

TEST_F(CBlurMTest, FirmwareAndHostGetTheSameResult) {
  onBench([&] {
    const std::vector<std::uint8_t> own = measured();
    ASSERT_FALSE(own.empty());
    const auto& result = *reinterpret_cast<const sBlurMOutput*>(own.data());
    EXPECT_GT(result.tiles[14].sharpnessL2[BLURM_DEFAULT], 10);
    EXPECT_EQ(result.config.lensPosition, 77);
    for (const std::uint32_t mode : {1, 2, 3}) {
      modeSet(mode);
      EXPECT_TRUE(measured() == own);
    }
    EXPECT_EQ(requests, 3);
    std::uint32_t mode = 0;
    filter->PropertyRead(ISP_PROPERTY_BLURM_RPC_MODE, &mode);
    // Mode 3 was written last but reads back as 2.
    EXPECT_EQ(mode, 2u);
  });
}

TEST_F(CBlurMTest, ABadAnswerOfTheHostGivesNoResult) {
  onBench([&] {
    modeSet(BLURM_ON_HOST);
    onRequest = [&](sBackChannelRpc& rpc) {
      // The pyramid has levels 0 to 2, so an answer that names level 3 must be refused.
      host.window.at<Context>(rpc.buffers[0].address)->output.config[offsetof(sBlurMConfig, useLevel)] = 3;
    };
    EXPECT_TRUE(measured().empty());
    for (const std::uint32_t status : {kHostFailed, kHostOk, kHostTearsDown}) {
      onRequest = [status](sBackChannelRpc& rpc) { rpc.result = status; };
      EXPECT_EQ(measured().empty(), status != kHostOk);
    }
    EXPECT_TRUE(measured().empty());
    // Five frames were sent but four requests made: once the host has said that it tears down, the
    // filter stops asking it.
    EXPECT_EQ(requests, 4);
  });
  EXPECT_THAT(host.log.text(), testing::HasSubstr("RPC ERROR: BLURM RPC_STATUS=RUN_ERROR_OTHERS!!!"));
}

TEST_F(CBlurMTest, WhileTheHostMeasuresFramesAreDroppedAndCommandsWait) {
  script("reply IO_T2H 20ms\n");
  onBench([&] {
    modeSet(BLURM_ON_HOST);
    send();
    send();
    // The second frame came while the first was with the host. It was dropped at once, so one
    // record is still held.
    EXPECT_EQ(records->inUse(), 1u);
    filter->PropertyWrite(ISP_PROPERTY_BLURM_LOG, 6, -1);
    std::uint32_t flags = 0;
    filter->PropertyRead(ISP_PROPERTY_BLURM_LOG, &flags);
    EXPECT_EQ(flags, 6u);
    // No settling is needed here: the property commands waited for the answer, so the first result
    // is already out and the dropped frame has none.
    EXPECT_TRUE(output->next() && !output->next());

    send();
    filter->Stop();
    // Stopping in the middle of a request gives the record back and delivers no result.
    EXPECT_TRUE(requests == 2 && records->inUse() == 0 && !output->next());
  });
}

TEST_F(CBlurMTest, TheAskedNumberOfFramesIsWrittenAsFiles) {
  onBench([&] {
    filter->PropertyWrite(ISP_PROPERTY_BLURM_WRITE, 1, -1);
    measured();
    EXPECT_EQ(host.debugFiles.files["CH0-00000009-pos77.ctx"].size(), 591796u);
    // An 80x60 picture with a stride of 320 needs 19200 bytes, yet the file holds the whole plane
    // of 76800.
    EXPECT_EQ(host.debugFiles.files["CH0-00000009-pos77.640x480.2.80x60-320.pyr"].size(), kPlane);
    host.debugFiles.files.clear();
    measured();
    EXPECT_TRUE(host.debugFiles.files.empty());
  });
}

}  // namespace
