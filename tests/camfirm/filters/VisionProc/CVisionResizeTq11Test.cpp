#include "camfirm/filters/VisionProc/CVisionResizeTq11.h"

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/FE/DmaRegisters.h"
#include "camfirm/drivers/FE/RegisterBlock.h"
#include "camfirm/drivers/FE/VisionRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"
#include "camfirm/filters/VisionProc/VisionResizePlan.h"
#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace {

using namespace VisionRegisters;

TEST(VisionResizePlanTest, SplitsTheReductionBetweenSubsamplingAndResampler) {
  const struct {
    sRectSize input, crop;
    bool force;
    int levelX, levelY;
    sRectSize resampled;
  } cases[] = {
      {{1920, 1440}, {1920, 1440}, true, 2, 2, {480, 360}},
      {{1920, 1440}, {216, 256}, true, 1, 1, {108, 128}},
      {{1920, 1440}, {216, 256}, false, 0, 0, {216, 256}},
      {{4224, 3024}, {1600, 800}, true, 1, 1, {400, 400}},   // wide: 7.4 counts as 3.7
      {{1920, 1440}, {640, 1280}, true, 1, 1, {320, 640}},   // the resampler takes over a step
      {{1920, 4400}, {640, 4400}, true, 2, 2, {160, 1100}},  // which is too much for it here
  };
  for (const auto& each : cases) {
    const auto plan = VisionResizePlan(each.input, {0, 0, each.crop.width, each.crop.height}, {216, 256}, each.force);
    EXPECT_EQ(std::tuple(plan.levelX, plan.levelY, plan.crop.width, plan.crop.height),
              std::tuple(each.levelX, each.levelY, each.resampled.width, each.resampled.height));
  }
}

// The IR camera's filter.
class CVisionResizeTq11Test : public IspTest {
 protected:
  struct Graph {
    rig::Pool records{6, sizeof(sMetaData)}, hostMetaData{6, 12288}, images{2, 448 * 256, 448}, copies{1, 64 * 1440};
    CPooledSemaphore programmed;
    rig::Feed input;
    rig::Tap resized, fullSize;
    CVisionResizeTq11 filter{"VisionRes3", nullptr, 46, 4, 3, true};
  };

  void run(const std::function<void(CVisionResize&)>& test) {
    inTask([&] {
      g = std::make_unique<Graph>();
      g->filter.BindInput(0, &g->input);
      g->filter.BindOutput(CVisionResize::kOutputImage, &g->resized);
      g->filter.BindOutput(CVisionResize::kOutputIR, &g->fullSize);
      g->filter.BindBufferPool(CVisionResize::kPoolImage, &g->images);
      g->filter.BindBufferPool(CVisionResize::kPoolIR, &g->copies);
      g->filter.Start();
      test(g->filter);
      g->filter.Stop();
      g.reset();
    });
  }

  void announce(std::uint32_t number, sRectSize size = {1920, 1440}, std::uint32_t bank = 0) {
    const CBufferRef record = g->records.take(), hostMeta = g->hostMetaData.take();
    sMetaData& meta = *BufferRecord<sMetaData>(record);
    meta.chIndex = 3;
    meta.frameWidth = size.width;
    meta.frameHeight = size.height;
    meta.engineSourceMode = Number(SensorInterfaceSource(3));
    HostMetaDataOf(hostMeta).Header()->sectionCount = kHostMetaSectionCount;
    HostMetaDataOf(hostMeta).Header()->offsets[kHostMetaFaces] = 512;
    g->input.send({record, hostMeta, nullptr}, {.frameNumber = number, .bank = bank, .programmed = g->programmed});
  }
  void dmaDone() {
    isp.top.raise(eAispInterruptSource::VisionDmaDone, 4);
    rig::settle();
  }
  std::uint32_t& word(std::uint32_t offset, int bank = 0, int unit = 0) {
    return isp.banks[bank].word(kUnits[unit] + offset);
  }

  std::unique_ptr<Graph> g;
};

TEST_F(CVisionResizeTq11Test, ProgramsTheFramesBankAndSendsTheImageWhenItIsWritten) {
  run([&](CVisionResize& filter) {
    const sBTRect crop{64, 32, 1728, 1024};
    filter.InputCropSet(&crop);
    announce(7, {1920, 1440}, 1);
    EXPECT_EQ(KS_waitt(g->programmed, 1), 0);
    EXPECT_EQ(isp.top.word(kInputSelects[0]), 12u);
    EXPECT_EQ(word(kInputSize, 1), PairWord(1920, 1440));
    EXPECT_EQ(word(kPreProcessing, 1), 0x501u);
    EXPECT_EQ(word(kPipe0Resampler + Resampler::kSourceSize, 1), PairWord(480, 360));
    EXPECT_EQ(word(kPipe0Resampler + Resampler::kOffsetX, 1), 16u * 8);
    EXPECT_EQ(word(kPipe0Resampler + Resampler::kStepX, 1), 0x2'0000u);
    EXPECT_EQ(word(kPipe0Resampler + Resampler::kInverseStepX, 1), 0x8000u);
    EXPECT_EQ(word(kPipe0Dma, 1) & 1, 1u);
    EXPECT_FALSE(g->resized.next());

    dmaDone();
    const rig::Message sent = g->resized.next().value();
    EXPECT_EQ(static_cast<std::uint32_t>(sent[VisionResizeSlot::kImage]->address[0]),
              word(kPipe0Dma + DmaRegisters::kWrite.address, 1));
    EXPECT_EQ(std::pair(sent.context().frameNumber, sent.context().width), std::pair(7u, std::uint16_t{216}));
    EXPECT_EQ(word(kPipe0Dma, 1) & 1, 0u);
  });
}

TEST_F(CVisionResizeTq11Test, TheIRFrameHasFixedStepsStatisticsAndACopy) {
  run([&](CVisionResize& filter) {
    filter.PropertyWrite(3, CVisionResize::kPropertyIROutput, 1);
    announce(1, {1104, 1315});
    EXPECT_EQ(word(kPipe0Resampler + Resampler::kStepY), 0x1'4800u);
    EXPECT_EQ(word(kMmsWindowSize), PairWord(216, 256));
    EXPECT_EQ(word(kPipe0Dma + DmaRegisters::kWrite.size, 0, 1), PairWord(1104, 1315));
    word(kMmsResults + 20) = 77;
    dmaDone();
    const rig::Message copy = g->fullSize.next().value();
    EXPECT_EQ(copy[0]->pool, &g->copies);
    const auto* faces = HostMetaDataOf(copy[VisionResizeSlot::kHostMetaData]).Bytes(kHostMetaFaces);
    EXPECT_EQ(reinterpret_cast<const std::uint32_t*>(faces)[2336], 77u);
    EXPECT_TRUE(g->resized.next());

    // Without a buffer for the copy, the small image would leave before it is written.
    announce(2, {1104, 1315});
    EXPECT_FALSE(g->resized.next());
    EXPECT_EQ(g->images.inUse(), 0u);
    EXPECT_EQ(word(kPipe0Dma) & 1, 0u);
  });
}

TEST_F(CVisionResizeTq11Test, AStopWaitsForTheDmaAndReleasesTheQueue) {
  run([&](CVisionResize& filter) {
    for (std::uint32_t number = 0; number < 5; ++number) announce(number);
    EXPECT_EQ(g->records.inUse(), 4u);
    bool written = false;
    machine.clock.after(machine::Clock::kHz / 10, [&] {
      written = true;
      isp.top.raise(eAispInterruptSource::VisionDmaDone, 4);
    });
    filter.Stop();
    EXPECT_TRUE(written);
    EXPECT_EQ(g->resized.next().value().context().frameNumber, 0u);
    EXPECT_EQ(g->records.inUse(), 0u);
  });
  EXPECT_TRUE(logged("Buffer reference cannot be put to the queue!"));
}

TEST_F(CVisionResizeTq11Test, AStopGivesUpAFrameThatNeverComes) {
  run([&](CVisionResize& filter) {
    announce(0);
    filter.Stop();
    EXPECT_FALSE(g->resized.next());
    EXPECT_EQ(g->records.inUse() + g->images.inUse(), 0u);

    filter.Start();
    announce(1);
    dmaDone();
    EXPECT_EQ(g->resized.next().value().context().frameNumber, 1u);
  });
}

}  // namespace
