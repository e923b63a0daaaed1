
/*
 * Checks how finished statistics travel from the flow through the filter to its output pins, and
 * how the statistics proxy forwards calls. A test queues a frame, finishWith answers the oldest
 * job with a bundle, and collect() lets the filter handle it before a Listener reads the message.
 * Jobs are answered in the order in which they were queued.
 */
#include "camfirm/bases/DefectRecords.h"
#include "camfirm/bases/StatMessages.h"
#include "camfirm/filters/AlgoControl/CAlgoControlFEStat.h"
#include "camfirm/filters/AlgoControl/stats/StatUnit.h"
#include "tests/camfirm/filters/AlgoControl/AlgoControlTest.h"

namespace {

using Bundle = sFlowAlgDataBundle;

class StatisticsTest : public AlgoControlTest {
 protected:
  // The flow answers the oldest job with one buffer of statistics.
  void finishWith(Bundle::eSlot slot, CBuffer* statistics) {
    {
      // The job and the bundle live in this inner block so that their references are gone before
      // collect() runs.
      const Job job = std::move(jobs.front());
      jobs.pop_front();
      const CBufferRef bundle = g->bundles.take();
      // The bundle stores a bare pointer, so it needs a reference of its own: the caller's may be
      // a temporary that ends with the call.
      statistics->Retain();
      BufferRecord<Bundle>(bundle)->buffers[slot] = statistics;
      post(g->pins[0].statistics[job.path], bundle,
           sFlowAlgDataInfo{.frameNumber = job.info.frameNumber,
                            .engineCtx = job.request,
                            .hithThumbnailOffset = offsetof(sHITHStatBuffer, thumbnail),
                            .hithLocalHistOffset = offsetof(sHITHStatBuffer, localHist)});
    }
    collect();
  }

  // Listens on an output of channel 0.
  struct Listener : rig::Tap {
    Listener(CAlgoControl& filter, eCAlgoControlOutputPin output, int depth = 8)
        : Tap(depth), algo(filter), pin(output) {
      // The output keeps a pointer to this object, so the destructor must unbind it, and the
      // filter has to outlive the listener.
      algo.BindOutput(0, 0, pin, this);
    }
    ~Listener() override { algo.BindOutput(0, 0, pin, nullptr); }

    CAlgoControl& algo;
    eCAlgoControlOutputPin pin;
  };
};

TEST_F(StatisticsTest, LocalToneMappingGetsTheNewestStatisticsWhenItFallsBehind) {
  run([&] {
    // With a depth of 1, the queue cannot hold both results, which are finished before the first
    // read.
    Listener ltm(g->algo, CALGOCONTROL_OUTPUT_LTM, 1);
    for (const std::uint32_t number : {1, 2}) {
      frame(number);
      finishWith(Bundle::kHith, g->results.take().Get());
    }
    const auto message = ltm.next();
    ASSERT_TRUE(message);
    EXPECT_EQ(message->context().frameNumber, 2u);
    const auto* hith = BufferRecord<sHITHStatBuffer>((*message)[0]);
    EXPECT_EQ(hith->header.rgbSize, sFEStatsSize::Of(size.width, size.height));
    // The header's addresses point into the very buffer that carries it, so they have to be set
    // for each buffer.
    EXPECT_EQ(hith->header.globalHist.address, reinterpret_cast<std::uintptr_t>(hith->globalHist));
    EXPECT_EQ(hith->header.globalHist.size, sizeof hith->globalHist);
    // The unread result of frame 1 has returned to the pool; only the buffer of frame 2 is still
    // out.
    EXPECT_EQ(g->results.inUse(), 1u);
  });
}

TEST_F(StatisticsTest, DefectStatisticsCarryTheirFramesSettings) {
  run([&] {
    Listener defects(g->algo, CALGOCONTROL_OUTPUT_DPC_STAT);
    frame(7, [](sMetaData& meta) { meta.ae.analogGain = 0x340, meta.ae.luxMean = 55, meta.binningV = 1; });
    finishWith(Bundle::kDefects1, g->results.take().Get());
    const auto message = defects.next();
    ASSERT_TRUE(message);
    // The message has a place for each defect buffer. Only the second was delivered, so the first
    // stays null.
    EXPECT_EQ((*message)[0], nullptr);
    // The bundle brings only the frame number and the job, so gains, lux and binning have to come
    // from the metadata of frame 7.
    const sDPCRequest& request = BufferRecord<sDPCStatBuffer>((*message)[1])->request;
    EXPECT_EQ(request.frameNumber, 7u);
    EXPECT_EQ(request.rawWidth, size.width);
    EXPECT_EQ(request.analogGain, 0x340);
    EXPECT_EQ(request.lux, 55);
    EXPECT_TRUE(request.binned);
  });
}

TEST_F(StatisticsTest, TheProxySetsOnEveryTargetButAsksOnlyThePrimary) {
  run([&] {
    CAlgoControlFEStat proxy("Proxy", nullptr, 255, 1, 1);
    // Without a primary, setters still reach the second target, but ConfigGet has nobody to ask
    // and fails.
    proxy.InitHandle(nullptr, &g->algo, nullptr, 1, 1);
    EXPECT_EQ(proxy.InputSizeConfig(640, 480), 0);
    // Both trailing arguments select what is set: channel 1 and its statistics instance 1, leaving
    // instance 0 untouched.
    EXPECT_EQ(ch(1).stat[1].cropWidth, 640u);
    EXPECT_EQ(ch(1).stat[0].cropWidth, 0u);
    sCFEStatConfig config;
    EXPECT_EQ(proxy.ConfigGet(&config), kFailed);

    proxy.InitHandle(&g->algo, nullptr, nullptr, 1, 1);
    EXPECT_EQ(proxy.ConfigGet(&config), 0);
    EXPECT_GT(config.size, kFEStatsTileOffset + kFEStatsDenseAfBytes);

    const sBTRect window = {1, 2, 3, 4};
    // Index 15 is stored. The calls with -1 and 16 must not reach savedAfWindows, whose flag stays
    // false although each call passes true.
    for (const int index : {-1, 15, 16}) proxy.AFWindow4BracketCaptureSet(index, &window, true);
    EXPECT_EQ(ch(1).stat[1].bracketAFWindow[15], window);
    EXPECT_FALSE(ch(1).stat[1].savedAfWindows[0].enabled);
  });
}

}  // namespace
