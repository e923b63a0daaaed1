/*
 * Follows frames through the filter: when a frame becomes a job, which commands the flow gets
 * before it, and what holds it back. A frame may wait for a free request, for results between the
 * passes of a still, for its partner on the other channel, or for a go from the host. The tests
 * bring about one such wait, send what should end it, and read the order from `jobs`. The last one
 * mixes nearly all of this at random and leaves the final count to `run`.
 */
#include <random>
#include <set>

#include "camfirm/bases/sLTMMetaDataBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "tests/camfirm/filters/AlgoControl/AlgoControlTest.h"

using namespace algoctl;
using Codes = std::vector<int>;

namespace {

void fromHost(sMetaData& meta) { meta.rawPixelInfo.frameOrigin = sRawPixelInfo::kOriginReprocess; }
void withHighlightRecovery(sMetaData& meta) { meta.hrActive = meta.ae.sifrOn = 1; }

class FramePathTest : public AlgoControlTest {
 protected:
  // The number says which frame the result was measured on; a waiting still reacts only to its
  // own.
  void whiteBalance(std::uint32_t frame, int channel = 0) {
    const CBufferRef buffer = g->results.take();
    BufferRecord<sAWBMetaData>(buffer)->frameNumber = frame;
    g->pins[channel].awb.send({buffer});
    collect();
  }
  void toneMapping(std::uint32_t frame, int channel = 0, bool hasCurves = true) {
    const CBufferRef buffer = g->results.take();
    if (!buffer) return;
    sLTMMetaData& ltm = BufferRecord<sLTMMetaDataBuffer>(buffer)->meta;
    ltm.sequence = frame;
    ltm.gridEnable = hasCurves;
    g->pins[channel].ltm.send({buffer});
    collect();
  }
  void toneCurve(std::uint32_t frame, int channel = 0) {
    post(g->pins[channel].toneCurve, g->statistics.take().Get(), std::array<std::uint32_t, 4>{0, 0, 0, frame});
    collect();
  }

  // The go blocks its caller, so it gets a task of its own.
  void go() {
    // The lambda captures nothing, so that it converts to a plain function pointer, and the
    // fixture comes in as the task's argument. The count rises only after the go has returned to
    // its caller.
    const auto entry = [] {
      auto& test = *static_cast<FramePathTest*>(KS_inqtask_arg(0));
      test.g->algo.ReProcessingGo(0);
      ++test.goesAnswered;
      CTaskPool::instance->Terminate(0);
    };
    CTaskPool::instance->Spawn("Go", 55, 4096, entry, this, true);
    collect();
  }

  int goesAnswered = 0;
};

TEST_F(FramePathTest, FirstFrameSetsTheFlowUpAndLaterOnesSendOnlyWhatChanged) {
  run([&] {
    RecordingFlow& flow = g->flows[kVideo];
    frame(1);
    ASSERT_EQ(framesAtFlow(), Numbers{1});
    EXPECT_EQ(g->algo.blocks, "raw bayer rgb ycc scaler ");
    EXPECT_EQ(flow.codes[1], FlowCmd::Setup::kCode);
    EXPECT_EQ(flow.setup.inputConfig.width, 4032);
    EXPECT_EQ(flow.setup.inputConfig.height, 3024);
    EXPECT_EQ(flow.setup.outStrmCount, 1u);
    EXPECT_EQ(flow.setup.outStrm[0].width, 32);
    EXPECT_EQ(flow.setup.engineClient, &g->pins[0].client);
    EXPECT_EQ(flow.setup.dstEn, FLOWBASE_DST_RSCL0 | FLOWBASE_DST_BAYER | FLOWBASE_DST_RSM | FLOWBASE_DST_NOI |
                                    FLOWBASE_DST_CLR | FLOWBASE_DST_BES);
    EXPECT_NE(jobs[0].message[FlowSlot::kImage], nullptr);
    finish();

    // Taken after the first frame, whose setup may allocate. From then on a frame must leave the
    // amount of heap in use as it was.
    const std::uint64_t heap = heap_space_allocated();
    for (std::uint32_t number = 2; number < 30; ++number) {
      flow.codes.clear();
      frame(number);
      ASSERT_EQ(flow.codes,
                (Codes{FlowCmd::AlgDataUpdate::kCode, FlowCmd::PyramidConfig::kCode, FlowCmd::TileGDC::kCode}));
      EXPECT_EQ(heap_space_allocated(), heap);
      finish();
      EXPECT_EQ(requestsOut() + g->raw.inUse() + g->records.inUse() + g->statistics.inUse(), 0u);
    }

    frame(30, [](sMetaData& meta) { meta.inputRect = {16, 8, 2000, 1500}; });
    EXPECT_EQ(flow.input.width, 2000);
    EXPECT_EQ(flow.input.height, 1500);
    finish();

    ch().out.pyrPixFmt = DMA_YCC42010_2PLANE;
    frame(31);
    EXPECT_EQ(BufferRecord<sMetaData>(jobs.back().message[FlowSlot::kMetaData])->pyramidBitDepth, 10);
  });
}

TEST_F(FramePathTest, ChangeOfOutputsRebuildsTheFlowAndGivesUpItsJobs) {
  run([&] {
    frame(1);
    frame(2);
    // The change is left pending from frame 0 on, so frame 3 is the one that takes it up.
    ch().out.besOutEnablePending[kOutAux] = true;
    ch().out.besOutEnableFrame[kOutAux] = 0;
    g->flows[kVideo].codes.clear();
    frame(3);
    Codes lifecycle = g->flows[kVideo].codes;
    // Codes above Exit are updates of single blocks and do not matter here.
    std::erase_if(lifecycle, [](int code) { return code > FlowCmd::Exit::kCode; });
    EXPECT_EQ(lifecycle,
              (Codes{FlowCmd::Stop::kCode, FlowCmd::Exit::kCode, FlowCmd::Setup::kCode, FlowCmd::Start::kCode}));
    EXPECT_EQ(g->flows[kVideo].setup.outStrmCount, 2u);
    // The stop gave up the jobs of frames 1 and 2 along with their requests, so only frame 3 holds
    // one.
    EXPECT_EQ(framesAtFlow(), Numbers{3});
    EXPECT_EQ(requestsOut(), 1u);
  });
}

TEST_F(FramePathTest, FrameRunsThroughTheRealFlowAndEngine) {
  useRealFlow = true;
  size = {64, 16};
  for (std::uint32_t source = kFirstEngineSource; source < kDataSources; ++source)
    isp.top.onGo(eDataSource{source}, [this](const camhw::TopLevel::Go& go) {
      // `go` may be gone by the time the clock calls back, so it is captured by copy.
      machine.clock.after(machine::Clock::kHz / 200, [=, this] { isp.top.finish(go.source); });
    });
  run([&] {
    RecordingFlow& flow = g->flows[kVideo];
    Pins& pins = g->pins[0];
    // Must come before the first frame, or the flow's setup would be noted and not carried out.
    flow.real = true;
    flow.BindInput(0, 0, FLOWBASE_INPUT_FRAME, &pins.toRealFlow);
    flow.BindInput(0, 0, FLOWBASE_INPUT_JOB_ACK, &pins.acknowledgements);
    flow.BindOutput(0, 0, FLOWBASE_OUTPUT_FRAME, &pins.pictures);
    flow.BindOutput(0, 0, FLOWBASE_OUTPUT_ALG_DATA, &pins.statistics[kVideo]);
    flow.BindBufferPool(0, 0, VFLOWTq11_BUFFER_POOL_BES0, &g->images);
    flow.BindBufferPool(0, 0, VFLOWTq11_BUFFER_POOL_ALG_DATA, &g->bundles);
    flow.Start();
    flow.ChannelStart(0);

    // Twice the number of job slots, so that slots have to be freed and used again.
    for (std::uint32_t number = 1; number <= 2 * kJobSlots; ++number) {
      frame(number);
      rig::settle(30);
      const auto picture = pins.pictures.next();
      ASSERT_TRUE(picture) << number;
      EXPECT_EQ(picture->context().frameNumber, number);
      EXPECT_EQ(picture->context().width, 32);
      EXPECT_EQ(requestsOut(), 0u);
    }

    // The jobs of two steps follow each other at once, and each must run with its own request.
    ch().raw.hrEnable[kUsePreview] = true;
    frame(50, withHighlightRecovery);
    rig::settle(50);
    EXPECT_EQ(pins.pictures.next().value().context().frameNumber, 50u);
    EXPECT_EQ(requestsOut(), 0u);

    frame(100);  // the stop finds these two under way
    frame(101);
  });
}

TEST_F(FramePathTest, RequestThatComesBackGoesToTheChannelThatWaits) {
  run([&] {
    // Channel 0 takes all the requests there are, so channel 1 has to wait with its frame.
    for (std::uint32_t number = 1; number <= Client::nbrOfReq; ++number) frame(number);
    frame(100, {}, 1);
    EXPECT_EQ(ch(1).State(), kWaitingForResource);
    finish();
    EXPECT_EQ(framesAtFlow().back(), 100u);

    // All requests are out again. The stop gives up the jobs of channel 0, and one of their
    // requests starts frame 101.
    frame(101, {}, 1);
    stop(0);
    EXPECT_EQ(framesAtFlow(), (Numbers{100, 101}));
  });
}

TEST_F(FramePathTest, FlashStillWaitsBetweenItsPassesWhileVideoGoesOn) {
  run([&] {
    const auto passes = [&] { return each([](const Job& job) { return job.path == kStill ? job.info.pass : 99; }); };
    // Results for other frames must not move the still on: white balance 9 and tone mapping 11 add
    // no job, while each result for 10 brings the next pass. Video frames 11 and 12, shown as 99,
    // go in between.
    still(10, MULTI_PASS_FLASH, [](sMetaData& meta) { meta.passStepModes |= kStartAtPassZero.Of(1); });
    whiteBalance(9);
    frame(11);
    EXPECT_EQ(passes(), (Numbers{0, 99}));
    whiteBalance(10);
    toneMapping(11);
    EXPECT_EQ(passes(), (Numbers{0, 99, 1}));
    toneMapping(10);
    frame(12);
    g->algo.blocks.clear();
    toneCurve(10);
    EXPECT_EQ(passes(), (Numbers{0, 99, 1, 2, 99, 3}));
    EXPECT_EQ(g->algo.blocks, "raw bayer rgb ycc scaler ");
    EXPECT_EQ(g->algo.stillFramesInFlight_, 1u);
    finishAll();
    EXPECT_EQ(g->algo.stillFramesInFlight_ + g->records.inUse(), 0u);
  });
}

TEST_F(FramePathTest, StillGoesOnWhenToneMappingHasNoCurvesForIt) {
  run([&] {
    still(10, MULTI_PASS_HELD_OUTPUT);
    // Tone mapping for frame 9 does not count; for 10, the answer that there are no curves is
    // enough to go on.
    toneMapping(9, 0, false);
    EXPECT_EQ(jobs.size(), 1u);
    toneMapping(10, 0, false);
    ASSERT_EQ(jobs.size(), 2u);
    EXPECT_EQ(jobs[1].info.pass, 2);
  });
}

// The other camera's picture may have left already.
TEST_F(FramePathTest, StillInWorkGoesAloneWhenDepthOfPhotographsBegins) {
  run([&] {
    still(10, MULTI_PASS_HELD_OUTPUT, [](sMetaData& meta) {
      meta.syncTag = 10;
      meta.syncTag = meta.SyncWordWith(2);
      meta.masterChannel = kTeleChannel;
    });
    for (const int channel : {0, 1}) g->algo.PDEEnable(channel, false, true);
    toneMapping(10);
    ASSERT_EQ(jobs.size(), 2u);
    // The record named two channels, but this pass must leave as one alone.
    EXPECT_EQ(jobs[1].info.channelsInSync, 1);
  });
}

TEST_F(FramePathTest, StillWhoseFirstPassWaitsStartsAsAStillAfterAVideoFrame) {
  run([&] {
    still(10, MULTI_PASS_FLASH);
    // With no pass zero, the still has no job until its white balance comes, and the video frame
    // overtakes it.
    frame(11);
    ASSERT_EQ(framesAtFlow(), Numbers{11});
    whiteBalance(10);
    ASSERT_EQ(framesAtFlow(), (Numbers{11, 10}));
    EXPECT_EQ(jobs[1].path, kStill);
    EXPECT_EQ(jobs[1].info.pass, 1);
  });
}

TEST_F(FramePathTest, HighlightRecoveryMakesTheHueMapInAStepOfItsOwn) {
  run([&] {
    ch().raw.hrEnable[kUsePreview] = true;
    frame(1, withHighlightRecovery);
    EXPECT_EQ(each([](const Job& job) { return job.info.step; }), (Numbers{0, 1}));
    EXPECT_EQ(g->algo.blocks, "hue raw bayer rgb ycc scaler ");
    EXPECT_EQ(g->flows[kVideo].setup.dstEn, FLOWBASE_DST_HUE_MAP);
    // The second step needs the hue map that the first one makes, so it has to wait until the
    // queue is empty.
    EXPECT_TRUE(jobs.at(1).info.flags & sFrameExtraInfo::kWaitForEmptyQueue);
    EXPECT_NE(jobs.at(1).message[FlowSlot::kHueMap], nullptr);
    frame(2);
    EXPECT_EQ(framesAtFlow(), (Numbers{1, 1, 2}));
  });
}

TEST_F(FramePathTest, OrderedPairLeavesWideFirstWhicheverIsTheMaster) {
  const auto paired = [](sMetaData& meta) { meta.syncTag = meta.SyncWordWith(2); };
  run([&] {
    ch(0).orderSync = ch(1).orderSync = true;
    frame(1, {}, 1);
    EXPECT_EQ(framesAtFlow(), Numbers{1});  // It has no partner to wait for.
    // Frame 2 belongs to a pair, so it is held until channel 0 has sent its partner.
    frame(2, paired, 1);
    EXPECT_EQ(framesAtFlow(), Numbers{1});
    const auto ofMaster = [&](sMetaData& meta) {
      paired(meta);
      meta.prevMS = 0;
    };
    frame(3, ofMaster, 0);
    // Frame 3 came later but goes first, and frees frame 2 right behind it.
    EXPECT_EQ(framesAtFlow(), (Numbers{1, 3, 2}));

    frame(4, paired, 1);
    g->algo.PDEEnable(0, false, false);  // The order ends, and nobody waits any more.
    collect();
    EXPECT_EQ(framesAtFlow(), (Numbers{1, 3, 2, 4}));
  });
}

TEST_F(FramePathTest, FrameFromTheHostWaitsForItsGoInEitherOrder) {
  run([&] {
    frame(1, fromHost);
    EXPECT_EQ(framesAtFlow(), Numbers{});
    go();
    EXPECT_EQ(framesAtFlow(), Numbers{1});
    // The go returns only when the job has ended, not when the frame leaves.
    EXPECT_EQ(goesAnswered, 0);
    finish();
    rig::settle(50);
    EXPECT_EQ(goesAnswered, 1);

    go();
    frame(2, fromHost);
    EXPECT_EQ(framesAtFlow(), Numbers{2});
    // The early go was used up by frame 2, so frame 3 waits for another.
    frame(3, fromHost);
    EXPECT_EQ(ch().State(), kWaitingForGo);
    stop();
    // Stopping the channel also releases the caller of the second go, whose job was never
    // answered.
    EXPECT_EQ(goesAnswered, 2);
  });
}

TEST_F(FramePathTest, FramesWithImpossibleMetadataAreRefused) {
  run([&] {
    // Each of these five must leave no job and hold up nothing behind it: a channel 2, a bktIndex
    // of 200, a mode past the last, an image without a record, and a second buffer of only 64
    // bytes.
    frame(1, [](sMetaData& meta) { meta.chIndex = kChannels; });
    frame(2, [](sMetaData& meta) { meta.ae.bktIndex = 200; });
    still(3, eMultiPassMode{kMultiPassModes});
    g->pins[0].frames.send({g->raw.take().Get()});
    g->pins[0].frames.send({g->raw.take().Get(), g->statistics.take().Get()});
    frame(4);
    EXPECT_EQ(framesAtFlow(), Numbers{4});
  });
}

TEST_F(FramePathTest, EverythingComesBackOnceAfterRandomFramesStillsDropsAndStops) {
  run([&] {
    // The fixed seed gives the same random numbers in each run.
    std::mt19937 random(7);
    const auto below = [&](std::uint32_t limit) { return random() % limit; };
    std::uint32_t finished = 0;
    for (std::uint32_t number = 1; number < 6000; ++number) {
      const int channel = below(kChannels);
      // `awaited` is the frame in the channel's multi-pass record, so that the results sent below
      // fit it and can set the next pass off.
      const std::uint32_t action = below(100), awaited = ch(channel).mpInfo.frame;
      const bool paired = number > 3000;  // from then on records also wait for their partners
      const Edit vary = [&](sMetaData& meta) {
        if (below(4) == 0) withHighlightRecovery(meta);
        meta.awbReflowRequest = below(2);
        // The marked channel changes every 500 numbers: at 3600, 7 % 2 marks channel 1.
        if (paired) meta.prevMS = meta.statMS = number / 500 % kChannels == meta.chIndex;
        meta.passStepModes |= kStartAtPassZero.Of(below(2));
      };
      ch(channel).raw.hrEnable.fill(true);
      ch(channel).orderSync = ch(channel).pair.msControl = paired;
      // Of 100 draws, 22 send a frame, 5 a still, 18 results, 2 restart the channel, 1 changes the
      // outputs, and 52 finish a job if there is one.
      if (action < 22) {
        frame(number, vary, channel);
      } else if (action < 27) {
        still(number, eMultiPassMode{std::uint32_t(below(kMultiPassModes))}, vary, channel);
      } else if (action < 45) {
        whiteBalance(awaited, channel);
        if (below(2)) toneMapping(awaited, channel);
        if (below(2)) toneCurve(awaited, channel);
      } else if (action < 47) {
        stop(channel);
        start(channel);
      } else if (action < 48) {
        ch(channel).out.outputConfigChanged = true;
      } else if (!jobs.empty()) {
        finish(below(jobs.size()), below(5) == 0);
        ++finished;
      }
      const Numbers requests = each([](const Job& job) { return job.request; });
      // No two open jobs may share a request. Once frames are paired, a record that waits for its
      // partner may hold a request without having a job yet.
      ASSERT_EQ(std::set(requests.begin(), requests.end()).size(), jobs.size()) << number;
      ASSERT_TRUE(paired ? requestsOut() >= jobs.size() : requestsOut() == jobs.size()) << number;
    }
    // Guards against a mix in which hardly a job gets finished and the checks above prove little.
    EXPECT_GT(finished, 1500u);
  });
}

}  // namespace
