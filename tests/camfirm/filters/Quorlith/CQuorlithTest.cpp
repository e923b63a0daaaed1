#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/Quorlith/BestFrame.h"
#include "camfirm/filters/Quorlith/CQuorlithTq9.h"
#include "camfirm/filters/Quorlith/HostFrame.h"
#include "camfirm/filters/Quorlith/QuorlithProperties.h"
#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace {

using Range = std::pair<std::uint64_t, std::uint64_t>;
using Numbers = std::vector<std::uint32_t>;

class CQuorlithTest : public IspTest {
 protected:
  struct Graph {
    rig::Pool images{8, 64}, records{12, sizeof(sMetaData)}, hostMetaData{8, 2048}, copies{8, 2048}, others{4, 2048};
    rig::Feed frames, slaveFrames, requests, resized;
    rig::Tap previews, sink, faces;
    CQuorlithTq9 history{"History", nullptr, 45, 4, 2};
  };

  void run(const std::function<void(CQuorlith&)>& test) {
    inTask([&] {
      g = std::make_unique<Graph>();
      CQuorlith& history = g->history;
      history.BindInput(0, 0, CQUORLITH_INPUT_FRAME, &g->frames);
      history.BindInput(0, 0, CQUORLITH_INPUT_GENERAL_PROCESS, &g->requests);
      history.BindInput(0, 0, CQUORLITH_INPUT_VISION_RESIZE, &g->resized);
      history.BindOutput(0, 0, CQUORLITH_OUTPUT_FRAME, &g->previews);
      history.BindOutput(0, 0, CQUORLITH_OUTPUT_SINK, &g->sink);
      history.BindOutput(0, 0, CQUORLITH_OUTPUT_VISION_RESIZE, &g->faces);
      history.BindBufferPool(0, 0, CQUORLITH_POOL_HOST_META, &g->copies);
      history.BindBufferPool(0, 0, CQUORLITH_POOL_META, &g->records);
      history.BindInput(1, 0, CQUORLITH_INPUT_FRAME, &g->slaveFrames);
      history.BindBufferPool(1, 0, CQUORLITH_POOL_HOST_META, &g->copies);
      history.BindBufferPool(1, 0, CQUORLITH_POOL_META, &g->records);
      history.Start();
      history.ChannelStart(0);
      test(history);
      history.ChannelStop(0, -1);
      history.Stop();
      g.reset();
    });
  }

  // Sends a frame whose time stamp is its number, and returns its preview.
  std::optional<rig::Message> frame(std::uint32_t number, const std::function<void(sMetaData&)>& adjust = {}) {
    const CBufferRef image = g->images.take(), record = g->records.take(), hostMeta = g->hostMetaData.take();
    sMetaData& meta = *BufferRecord<sMetaData>(record);
    meta.timestamp = meta.frameNumber = number;
    meta.prevMS = true;
    if (adjust) adjust(meta);
    sCIspMetaDataShared& header = *HostMetaDataOf(hostMeta).Header();
    header.timestamp = header.frameNumber = number;
    header.sectionCount = 1;
    header.offsets[kHostMetaInput] = sizeof header;
    HostMetaDataOf(hostMeta).Get<sCIspMetaDataSharedInput>()->frameRate = number;
    (meta.chIndex ? g->slaveFrames : g->frames)
        .send({image, record, hostMeta, nullptr, nullptr, image}, {.frameNumber = number});
    g->sink.Drop();
    return g->previews.next();
  }

  // Returns the numbers of the frames that have been sent since the last call, which must all be stills.
  Numbers stills() {
    Numbers numbers;
    while (const auto message = g->previews.next()) {
      EXPECT_EQ(message->context().kind, sFrameExtraInfo::kKindStill);
      EXPECT_EQ(HostMetaDataOf((*message)[QuorlithOutSlot::kHostMetaData]).Header()->frameNumber,
                message->context().frameNumber);
      numbers.push_back(message->context().frameNumber);
    }
    return numbers;
  }

  // Leaves the frames 10, 20, 30 and 40 in the history.
  void fill() {
    g->history.DepthSet(0, 4, 1);
    for (const std::uint32_t number : {10, 20, 30, 40}) frame(number);
  }

  Range stored() {
    Range range;
    g->history.PTSRangeGet(0, &range.first, &range.second);
    return range;
  }

  // Hands in a raw frame of 10 bits with one output, and returns what algorithm control gets.
  std::optional<rig::Message> hostFrame(std::uint16_t session, std::uint32_t captureOffset = 64) {
    const CBufferRef image = g->images.take(), parameters = g->others.take(), descriptor = g->others.take();
    *BufferRecord<quorlith::HostFrameHeader>(parameters) = {{}, captureOffset, 128};
    auto& capture = *reinterpret_cast<quorlith::HostFrameCapture*>(parameters->address[0] + 64);
    capture.bitDepth = 10;
    capture.blackLevel = 64;
    auto& processing = *reinterpret_cast<quorlith::HostFrameProcessing*>(parameters->address[0] + 128);
    processing.exposure = quorlith::HostFrameProcessing::kManual;
    processing.ispGain = 300;
    sGeneralProcessDescr& request = *BufferRecord<sGeneralProcessDescr>(descriptor);
    request.session = session;
    request.width = 640;
    request.outputCount = 1;
    request.outputs[0].buffer = g->others.Get(0);
    g->requests.send({image, parameters, nullptr, descriptor});
    return g->previews.next();
  }

  std::unique_ptr<Graph> g;
};

TEST_F(CQuorlithTest, WithoutDepthAFrameIsOnlyPreviewed) {
  run([&](CQuorlith&) {
    EXPECT_EQ(frame(7).value().context().frameNumber, 7u);
    EXPECT_EQ(stored(), Range(0, 0));
    EXPECT_EQ(g->images.inUse() + g->records.inUse() + g->hostMetaData.inUse(), 0u);
  });
}

TEST_F(CQuorlithTest, TheOldestFrameLeavesWithThePreviewAndItsOwnCopyOfTheHostMetadata) {
  run([&](CQuorlith& history) {
    history.DepthSet(0, 3, 1);
    history.PropertyWrite(0, QUORLITH_PROPERTY_ATTACH_OLD_FRAME, 1);
    const CBuffer* first = frame(1).value()[QuorlithOutSlot::kImage];
    frame(2);
    EXPECT_EQ(frame(3).value()[QuorlithOutSlot::kOldImage], nullptr);
    const rig::Message preview = frame(4).value();
    EXPECT_EQ(stored(), Range(2, 4));
    EXPECT_EQ(preview.context().kind, sFrameExtraInfo::kKindRetained);
    EXPECT_EQ(preview[QuorlithOutSlot::kOldImage], first);
    const CBuffer* copy = preview[QuorlithOutSlot::kOldHostMetaData];
    EXPECT_EQ(copy->pool, &g->copies);
    EXPECT_EQ(HostMetaDataOf(copy).Header()->frameNumber, 1u);
    EXPECT_EQ(HostMetaDataOf(copy).Get<sCIspMetaDataSharedInput>()->frameRate, 1u);
  });
}

TEST_F(CQuorlithTest, ADepthBeyondThePoolKeepsTheLatestFrames) {
  run([&](CQuorlith& history) {
    history.DepthSet(0, 100, 1);
    for (std::uint32_t number = 1; number <= 9; ++number) EXPECT_TRUE(frame(number));
    EXPECT_EQ(stored(), Range(6, 9));
  });
}

TEST_F(CQuorlithTest, ACaptureEmptiesTheHistoryAndEndsOnlyThePropertysSuspension) {
  run([&](CQuorlith& history) {
    const auto flash = [](sMetaData& meta) { meta.flashActive = true; };
    history.DepthSet(0, 3, 1);
    frame(1);
    history.PropertyWrite(0, QUORLITH_PROPERTY_SUSPEND, 1);
    frame(2);
    EXPECT_EQ(stored(), Range(1, 1));
    frame(3, flash);
    frame(4);
    EXPECT_EQ(stored(), Range(4, 4));

    history.SuspendQueue(0, 1);
    frame(5, flash);
    frame(6);
    EXPECT_EQ(stored(), Range(0, 0));
    history.SuspendQueue(0, 0);
    frame(7);
    EXPECT_EQ(stored(), Range(7, 7));
  });
}

TEST_F(CQuorlithTest, ARequestSelectsItsFramesAndDropsTheOlderOnes) {
  const struct {
    const char* what;
    sQuorlithSnapShot request;
    Numbers sent;
    Range left;
  } cases[] = {
      {"oldest", {.numOfReqFrames = 1, .selection = QUORLITH_SELECT_OLDEST}, {10}, {20, 40}},
      {"latest two", {.numOfReqFrames = 2, .selection = QUORLITH_SELECT_LATEST}, {30, 40}, {0, 0}},
      {"before a time", {.numOfReqFrames = 1, .selection = QUORLITH_SELECT_BY_PTS, .timestamp = 24}, {20}, {30, 40}},
      {"after a time", {.numOfReqFrames = 1, .selection = QUORLITH_SELECT_BY_PTS, .timestamp = 26}, {30}, {40, 40}},
      {"retained", {.retain = 1, .numOfReqFrames = 2, .selection = QUORLITH_SELECT_LATEST}, {30, 40}, {10, 40}},
      {"listed", {.numOfReqFrames = 3, .requestForm = 1, .frameIndex = {1, 1, 2}}, {20, 20, 30}, {40, 40}},
      {"listed beyond the end", {.numOfReqFrames = 1, .requestForm = 1, .frameIndex = {9}}, {40}, {0, 0}},
  };
  run([&](CQuorlith& history) {
    for (const auto& each : cases) {
      SCOPED_TRACE(each.what);
      fill();
      EXPECT_EQ(history.SnapShot(0, &each.request), 0);
      EXPECT_EQ(stills(), each.sent);
      EXPECT_EQ(stored(), each.left);
    }
    EXPECT_EQ(history.SnapShot(0, &cases[0].request), 1) << "the history is empty";
  });
}

TEST_F(CQuorlithTest, ARetainedFrameKeepsItsOwnRecords) {
  run([&](CQuorlith& history) {
    fill();
    const sQuorlithSnapShot request = {.retain = 1, .numOfReqFrames = 1};
    history.SnapShot(0, &request);
    const rig::Message still = g->previews.next().value();
    EXPECT_TRUE(still.context().flags & sFrameExtraInfo::kRetain);
    EXPECT_EQ(still[QuorlithOutSlot::kHostMetaData]->pool, &g->copies);
    EXPECT_EQ(BufferRecord<sMetaData>(still[QuorlithOutSlot::kMetaData])->rawPixelInfo.frameOrigin,
              sRawPixelInfo::kOriginMemory);
  });
}

TEST_F(CQuorlithTest, AFlashFrameIsSentAtOnceAndAgainIfTheFlashAsksForIt) {
  run([&](CQuorlith& history) {
    history.DepthSet(0, 1, 1);
    constexpr std::uint32_t kFrontCameraAlone = 0b0100;  // That is no matter of the rear cameras.
    history.PropertyWrite(2, QUORLITH_PROPERTY_STILL_CHANNEL_MASK, kFrontCameraAlone);
    frame(4);
    const auto first =
        frame(5, [](sMetaData& meta) { meta.flashActive = meta.flash.commandValue = meta.flash.option = 1; });
    const auto second = g->previews.next();
    EXPECT_FALSE(BufferRecord<sMetaData>(first.value()[QuorlithOutSlot::kMetaData])->flashSecondOutput);
    EXPECT_TRUE(BufferRecord<sMetaData>(second.value()[QuorlithOutSlot::kMetaData])->flashSecondOutput);
    EXPECT_NE(first.value()[QuorlithOutSlot::kHostMetaData], second.value()[QuorlithOutSlot::kHostMetaData]);
    EXPECT_EQ(stills(), Numbers{});
  });
}

// Channel 0 is the master of channel 1 at first. Frames 1xx are the slave's, and the last two digits are the sync tag.
class CQuorlithGroupTest : public CQuorlithTest {
 protected:
  static constexpr std::uint64_t kBothChannels = 1u << 31 | 0b11 << 16;
  static constexpr sQuorlithSnapShot kLatest = {.numOfReqFrames = 1, .selection = QUORLITH_SELECT_LATEST};

  void runGroup(const std::function<void(CQuorlith&)>& test) {
    run([&](CQuorlith& history) {
      history.ChannelStart(1);
      history.PropertyWrite(0, QUORLITH_PROPERTY_SYNC_ENABLE, 1);
      history.MSControlEnable(0b11);
      for (const int channel : {0, 1}) history.DepthSet(channel, 2, 1);
      history.EnqueueFrameEnable(1, true, false);
      test(history);
      history.ChannelStop(1, -1);
    });
  }

  // Returns the numbers of all the frames that are sent on.
  Numbers member(std::uint32_t number, std::uint32_t channelsInSync = 2, bool ofBracket = false) {
    Numbers sent;
    auto message = frame(number, [=, this](sMetaData& meta) {
      meta.chIndex = number / 100;
      meta.prevMS = meta.statMS = meta.chIndex == leader;
      meta.syncTag = number % 100;
      meta.syncTag = meta.SyncWordWith(channelsInSync);
      meta.ae.bktValid = ofBracket;
    });
    for (; message; message = g->previews.next()) sent.push_back(message->context().frameNumber);
    return sent;
  }

  // The host asks for a still of both cameras while the newest frame is the master's alone, so it waits.
  void awaitStill(CQuorlith& history) {
    for (const std::uint32_t number : {1, 101}) member(number);
    member(2, 1);
    EXPECT_EQ(history.SnapShot(kBothChannels, &kLatest), 0);
  }

  std::uint32_t leader = 0;
};

TEST_F(CQuorlithGroupTest, AFrameWaitsForItsPartnerAndTheMasterGoesFirst) {
  runGroup([&](CQuorlith&) {
    EXPECT_EQ(member(101), Numbers{});
    EXPECT_EQ(member(1), (Numbers{1, 101}));
    EXPECT_EQ(member(2), Numbers{});  // Its partner is lost.
    EXPECT_EQ(member(103), Numbers{});
    EXPECT_EQ(member(3), (Numbers{3, 103}));
    EXPECT_EQ(member(4), Numbers{});  // This one still waits when the channels stop.
  });
}

TEST_F(CQuorlithGroupTest, AStillOfABracketGoesOutAloneIfItsPartnerIsLost) {
  runGroup([&](CQuorlith& history) {
    history.BindOutput(1, 0, CQUORLITH_OUTPUT_FRAME, &g->previews);
    constexpr bool kOfBracket = true;
    EXPECT_EQ(member(1, 2, kOfBracket), Numbers{});
    EXPECT_EQ(member(2, 2, kOfBracket), Numbers{1});
    EXPECT_EQ(member(102, 2, kOfBracket), (Numbers{2, 102}));
    EXPECT_EQ(member(3, 2, kOfBracket), Numbers{});
    EXPECT_EQ(member(4, 1), (Numbers{3, 4}));
    EXPECT_EQ(member(105, 2, kOfBracket), Numbers{});
    EXPECT_EQ(member(5), (Numbers{105, 5}));  // The master's is of the preview.
  });
}

TEST_F(CQuorlithGroupTest, AStillTakesTheFramesOfOneInstant) {
  runGroup([&](CQuorlith& history) {
    for (const std::uint32_t number : {1, 101, 102, 2}) member(number);
    EXPECT_EQ(history.SnapShot(kBothChannels, &kLatest), 0);
    EXPECT_EQ(stills(), (Numbers{2, 102}));
    EXPECT_EQ(g->images.inUse(), 0u);

    history.DepthSet(0, 3, 1);
    for (const std::uint32_t missedBySlave : {3, 4}) member(missedBySlave, 1);
    for (const std::uint32_t number : {5, 105}) member(number);
    EXPECT_EQ(history.SnapShot(kBothChannels, &kLatest), 0);
    EXPECT_EQ(stills(), (Numbers{5, 105}));
  });
}

TEST_F(CQuorlithGroupTest, TheNextSetStandsInForAFrameThatWasTakenAlone) {
  runGroup([&](CQuorlith& history) {
    awaitStill(history);
    EXPECT_EQ(stills(), Numbers{});
    member(3);
    EXPECT_EQ(member(103), (Numbers{3, 103, 3, 103})) << "the stills and the previews";

    member(4, 1);
    constexpr std::uint64_t kOnlyTheMaster = 1u << 31 | 0b01 << 16;
    EXPECT_EQ(history.SnapShot(kOnlyTheMaster, &kLatest), 0);
    member(5);
    EXPECT_EQ(member(105), (Numbers{5, 5, 105}));
  });
}

TEST_F(CQuorlithGroupTest, TheSlaveTakesAnAwaitedStillAloneIfItsMasterStartsAnew) {
  runGroup([&](CQuorlith& history) {
    history.BindOutput(1, 0, CQUORLITH_OUTPUT_FRAME, &g->previews);
    awaitStill(history);
    history.ChannelStop(0, -1);
    history.ChannelStart(0);
    EXPECT_EQ(member(103), (Numbers{103, 103}));
    EXPECT_EQ(member(104), Numbers{104});
  });
}

TEST_F(CQuorlithGroupTest, TheMasterTakesAnAwaitedStillAloneIfItsPartnerPausesOrStops) {
  for (const bool stops : {false, true})
    runGroup([&](CQuorlith& history) {
      awaitStill(history);
      if (stops) history.ChannelStop(1, -1);
      std::uint32_t number = 3;
      while (number < 60 && member(number, 1) == Numbers{number}) ++number;
      EXPECT_EQ(number, stops ? 3u : 33u) << "this frame is sent twice";
      EXPECT_EQ(member(number + 1, 1), Numbers{number + 1});
      // Both cameras stop before this one.
      EXPECT_EQ(history.SnapShot(kBothChannels, &kLatest), stops ? 1 : 0);
    });
}

TEST_F(CQuorlithGroupTest, TheMasterTakesAnAwaitedStillAloneIfTheHostSeparatesTheCameras) {
  runGroup([&](CQuorlith& history) {
    history.BindOutput(1, 0, CQUORLITH_OUTPUT_FRAME, &g->previews);
    for (const int channel : {0, 1}) history.PDEEnable(channel, true, false);
    awaitStill(history);
    history.MSControlEnable(0);
    history.PropertyWrite(0, QUORLITH_PROPERTY_SYNC_ENABLE, 0);
    EXPECT_EQ(member(103, 1), Numbers{103});
    EXPECT_EQ(member(3, 1), (Numbers{3, 3}));
    EXPECT_EQ(member(4, 1), Numbers{4});
  });
}

// Depth is measured from both cameras, so their frames also meet after one of them has started anew.
TEST_F(CQuorlithGroupTest, AnAwaitedStillComesAlthoughACameraOutsideTheGroupTakesTheLead) {
  runGroup([&](CQuorlith& history) {
    history.BindOutput(1, 0, CQUORLITH_OUTPUT_FRAME, &g->previews);
    for (const int channel : {0, 1}) history.PDEEnable(channel, true, false);
    history.ChannelStop(1, -1);
    history.ChannelStart(1);
    awaitStill(history);
    leader = 1;
    member(3);
    EXPECT_EQ(member(103), (Numbers{103, 3, 103, 3})) << "the stills and the previews";
  });
}

TEST_F(CQuorlithGroupTest, ACameraInNoGroupKeepsItsFramesAlthoughTheLeaderKeepsNone) {
  runGroup([&](CQuorlith& history) {
    history.BindOutput(1, 0, CQUORLITH_OUTPUT_FRAME, &g->previews);
    for (const int channel : {0, 1}) history.PDEEnable(channel, true, false);
    member(1);
    member(101);
    history.MSControlEnable(0);
    history.DepthSet(0, 0, 1);
    member(2);
    member(102);
    EXPECT_EQ(history.SnapShot(1, &kLatest), 0);
    EXPECT_EQ(stills(), Numbers{102});
  });
}

TEST(BestFrameTest, WeighsSharpnessByAge) {
  const struct {
    std::uint32_t exposure, age, newScore;
    std::size_t best;
  } cases[] = {
      {9'000, 1, 4, 1}, {20'000, 1, 3'900, 0}, {20'000, 2, 3'900, 1}, {20'000, 7, 2'900, 0}, {20'000, 8, 4, 1}};
  const auto stored = std::make_unique<sMetaData>(), incoming = std::make_unique<sMetaData>();
  stored->frameRate = incoming->frameRate = 30 * 256;
  stored->af.usedWindowScores[0] = 4'000;
  for (const auto& each : cases) {
    incoming->ae.exposureTime = each.exposure;
    incoming->af.usedWindowScores[1] = each.newScore;
    const quorlith::Candidate candidates[] = {{stored.get(), each.age}, {incoming.get(), 0}};
    EXPECT_EQ(quorlith::PickBestQuorlithFrame(candidates), each.best) << "age " << each.age;
  }
}

TEST_F(CQuorlithTest, OnlyFloodFramesOfTheIRCameraGoToFaceDetection) {
  run([&](CQuorlith&) {
    for (const auto& [channel, strobe, relayed] : {std::tuple{3, 1, true}, {3, 4, false}, {0, 1, false}}) {
      const CBufferRef record = g->records.take(), image = g->images.take();
      sMetaData& meta = *BufferRecord<sMetaData>(record);
      meta.chIndex = channel;
      meta.ae.strobe.type = strobe;
      g->resized.send({nullptr, record, nullptr, image});
      EXPECT_EQ(g->faces.next().has_value(), relayed);
      EXPECT_EQ(g->sink.next().value()[1], image.Get());
    }
  });
}

TEST_F(CQuorlithTest, SessionsAreLimitedAndTheirNumbersReused) {
  run([&](CQuorlith& history) {
    std::uint16_t session, active;
    for (int i = 0; i < 10; ++i) EXPECT_EQ(history.GeneralProcessSessionStart(GENERAL_PROCESSING_FULL, &session), 0);
    EXPECT_EQ(history.GeneralProcessSessionStart(GENERAL_PROCESSING_FULL, &session), kFailed);
    EXPECT_EQ(history.GeneralProcessSessionStop(3, &active), 0);
    EXPECT_EQ(history.GeneralProcessSessionStop(12, &active), kFailed);
    EXPECT_EQ(active, 9);
    history.GeneralProcessSessionStart(GENERAL_PROCESSING_FULL, &session);
    EXPECT_EQ(session, 3);
  });
  EXPECT_TRUE(logged("Maximum general process sessions reached!"));
}

TEST_F(CQuorlithTest, AFrameOfTheHostIsDescribedAsCaptureWouldOrRefusedWithItsBuffers) {
  run([&](CQuorlith& history) {
    std::uint16_t session = 0;
    EXPECT_FALSE(hostFrame(session));
    history.GeneralProcessSessionStart(GENERAL_PROCESSING_FULL, &session);
    EXPECT_FALSE(hostFrame(session, 2040));  // a section that runs past its buffer
    EXPECT_EQ(g->others.inUse(), 0u);

    const rig::Message sent = hostFrame(session).value();
    sMetaData& meta = *BufferRecord<sMetaData>(sent[QuorlithOutSlot::kMetaData]);
    EXPECT_EQ(sent.context().kind, sFrameExtraInfo::kKindHostSettings);
    EXPECT_EQ(meta.frameWidth, 640u);
    EXPECT_EQ(meta.ae.ispGain, 300u);
    EXPECT_EQ(meta.ae.rangeGain, 273u);
    EXPECT_EQ(meta.blackLevel, 4096u);
    EXPECT_EQ(meta.wbGains[0], 4096u);
    EXPECT_TRUE(meta.generalProcess.outputs[sGeneralProcessBuffers::kImage0].buffer);
    meta.generalProcess.Release();
  });
  EXPECT_TRUE(logged("Session not started!"));
}

}  // namespace
