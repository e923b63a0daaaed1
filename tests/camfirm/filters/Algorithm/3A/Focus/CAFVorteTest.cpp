/*
 * Drives the autofocus filter CAFVorte frame by frame and checks where it sends the lens. A Camera
 * feeds statistics, metadata, phase and blur records to one channel, takes the result from the
 * capture pin and echoes its target in the metadata of the next frame, so that filter and camera
 * form a closed loop. withFilter binds two such cameras, streams both channels, runs the body of a
 * test and takes everything down again. The tests change the fields of a Camera between frames and
 * compare the paths of the lens, which starts at 0 unless a test sets it elsewhere.
 */
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"

#include <memory>

#include "camfirm/bases/CPDAFResult.h"
#include "camfirm/bases/FocusDebugSections.h"
#include "camfirm/bases/FocusHostRecords.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/LensApsMode.h"
#include "camfirm/bases/sBlurMOutput.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/filters/Algorithm/3A/Focus/AFProperties.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/CMotionService.h"
#include "tests/camfirm/drivers/Algorithm/3A/Focus/FocusRig.h"
#include "tests/camfirm/filters/FilterRig.h"
#include "tests/camfirm/service/ServiceTest.h"

namespace {

using Path = std::vector<int>;
using PDAF::Status;

constexpr std::uint32_t kNewStats = 1849, kRestriction = 1858, kHintLater = 1862, kBlurMeasure = 1864;

struct HostRecord {
  sCIspMetaDataShared header;
  sCIspMetaDataSharedAF af;
  sCIspMetaDataSharedCBAFDebug debug;
};

// Plays the statistics and capture of one camera: the lens follows a result at once, and the next frame echoes it.
struct Camera {
  Camera(CAFVorte& filter, std::uint64_t channel) {
    filter.BindInput(channel, 0, CAFBase::INPUT_STATISTICS, &frames);
    filter.BindInput(channel, 0, CAFBase::INPUT_PDAF, &phases);
    filter.BindInput(channel, 0, CAFBase::INPUT_BLUR, &blurs);
    filter.BindOutput(channel, 0, CAFBase::OUTPUT_CAPTURE, &capture);
    filter.BindBufferPool(channel, 0, CAFBase::POOL_RESULT, &results);
    for (CBufferRef buffer : {results.take(), results.take()}) EXPECT_TRUE(buffer);
    meta.statMS = meta.prevMS = meta.ae.isStable = 1;
    meta.frameRate = 30 * 256;
    meta.ae.luxMean = 100;
  }

  template <typename Record>
  CBufferRef holding(const Record& record) {
    CBufferRef buffer = inputs.take();
    *BufferRecord<Record>(buffer) = record;
    return buffer;
  }
  const sAFMetaData& frame() {
    // The picture is judged at the position echoed last, before this frame's result moves the
    // lens. A move therefore shows in the statistics one frame later.
    const float sharpness = FocusStatistics::sharpness(lens(), peak);
    statistics.fill(0, 800'000 * sharpness);
    // Phase and blur records go out ahead of the statistics, so that they are already waiting when
    // the message arrives for which the filter sends its result.
    if (pdaf.status != Status::kNotAvailable) phases.send({holding(pdaf).Get()});
    blur.tiles[0] = {{sharpness}, {sharpness}, {0.1f}, {0.5f}};
    blur.config.lensPosition = lens();
    blurs.send({holding(blur).Get()});
    host.header.sectionCount = kHostMetaSectionCount;
    host.header.offsets[kHostMetaAF] = offsetof(HostRecord, af);
    host.header.offsets[kHostMetaCbafDebug] = offsetof(HostRecord, debug);
    // This buffer needs a name because the filter writes its reports into it; they are copied back
    // into host after the send for the tests to read.
    const CBufferRef hostBuffer = holding(host);
    frames.send({holding(statistics).Get(), holding(meta).Get(), hostBuffer});
    host = *BufferRecord<HostRecord>(hostBuffer);
    meta.af.flashScanRequest = 0;

    const std::optional<rig::Message> message = capture.next();
    EXPECT_TRUE(message);
    if (message) result = *BufferRecord<sAFMetaData>((*message)[0]);
    // Copies just the sAFReport part. The target and the sequence number are not in it and follow
    // below, past the check for a stuck lens, which must not appear to have moved.
    static_cast<sAFReport&>(meta.af) = result;
    if (result.moveKind == 0 || stuck) return result;
    if (result.targetPosition != lens()) path.push_back(result.targetPosition);
    meta.af.targetPosition = result.targetPosition;
    meta.af.moveSeq = result.moveSeq;
    return result;
  }
  // Returns the moves of the lens.
  Path run(int count) {
    for (int i = 0; i < count; ++i) frame();
    // Empties the path for the next call. Moves from direct calls of frame() collect in it too, so
    // they appear in the result of the next run().
    return std::exchange(path, {});
  }
  int lens() const { return meta.af.targetPosition; }

  // One frame takes up to five buffers: statistics, metadata, host record, phase and blur. Each
  // has the size of a HostRecord, so a larger record must not be passed to holding().
  rig::Pool inputs{5, sizeof(HostRecord)}, results{2, sizeof(sAFMetaData)};
  rig::Feed frames, phases, blurs;
  rig::Tap capture;
  FocusStatistics statistics;
  sMetaData meta = {};
  CPDAFResult pdaf = {};
  sBlurMOutput blur = {};
  HostRecord host = {};
  sAFMetaData result = {};
  double peak = 100;
  bool stuck = false;
  Path path;
};

class CAFVorteTest : public ServiceTest {
 protected:
  // Runs the body in a task, with channels 0 and 1 streaming.
  void withFilter(const std::function<void(Camera& wide, Camera& tele)>& body) {
    firmware([&] {
      filter = new CAFVorte("AF", nullptr, 48, 0, 4);
      // The cameras own the pins and pools that the filter is bound to. They live until the lambda
      // ends, which is after the filter has been stopped and deleted.
      const auto wide = std::make_unique<Camera>(*filter, 0), tele = std::make_unique<Camera>(*filter, 1);
      for (Camera* camera : {wide.get(), tele.get()}) camera->statistics.layOut(1);
      filter->Start();
      for (std::uint64_t channel : {0, 1}) filter->ChannelStart(channel);
      filter->AllocateAFHistoryBuffers(0, 1, kApplyNow);
      body(*wide, *tele);
      for (std::uint64_t channel : {0, 1}) filter->ChannelStop(channel, -1);
      filter->Stop();
      delete filter;
    });
  }
  void set(std::uint32_t property, std::uint32_t value) { filter->PropertyWrite(0, property, value, -1); }
  void continuous(std::uint8_t mode) {
    const sCIspCmdVorteChAFContinuousFocusEnable record = {{}, 1, mode};
    filter->ContinuousFocusEnable(0, &record);
  }
  Path searchPositions(std::uint64_t channel = 0) {
    std::uint8_t positions[256];
    sAFSearchPos list = {positions};
    filter->SearchPositionGet(channel, &list);
    return {positions, positions + list.count};
  }

  CAFVorte* filter = nullptr;
};

// A full search steps by 32 from 0. The lens already stands there, so the first target adds
// nothing to the path and three frames give two moves, 32 and 64.
TEST_F(CAFVorteTest, ASearchWaitsForTheEchoOfEachMoveAndSurvivesAReset) {
  withFilter([&](Camera& wide, Camera&) {
    filter->OneShot(0, kApplyNow);
    EXPECT_EQ(wide.run(3), (Path{32, 64}));
    // While stuck, the camera echoes neither target nor sequence number, so the filter must send
    // no further move and keep repeating the number it asked for. The step to 96 happens here and
    // is missing from the path.
    wide.stuck = true;
    const std::uint16_t asked = wide.frame().moveSeq;
    EXPECT_EQ(wide.frame().moveKind, 0);
    EXPECT_EQ(wide.result.moveSeq, asked);
    wide.stuck = false;
    wide.meta.af.moveSeq = asked;
    // The right number alone does not release the search: it goes on to 128 once moveInProgress is
    // 0 as well.
    wide.meta.af.moveInProgress = 1;
    EXPECT_EQ(wide.run(2), Path{});
    wide.meta.af.moveInProgress = 0;
    EXPECT_EQ(wide.run(1), Path{128});

    filter->Reset(0, kApplyNow);
    // Channel 9 does not stream, so a request for it must not start a search here. The next
    // request, for channel 0, ends at 96, the multiple of 32 nearest to the peak of 100.
    filter->OneShot(9, kApplyNow);
    EXPECT_EQ(wide.run(2), Path{});
    filter->OneShot(0, kApplyNow);
    EXPECT_EQ(wide.run(12).back(), 96);
  });
}

TEST_F(CAFVorteTest, StatisticsThatPointOutsideTheirBufferAreDropped) {
  withFilter([&](Camera& wide, Camera&) {
    // Every input buffer has the size of a HostRecord, so this section would begin 64 bytes before
    // the end. No result may come out, and all buffers must return to their pools.
    wide.statistics.header.miscOffset = sizeof(HostRecord) - 64;
    wide.frames.send({wide.holding(wide.statistics).Get(), wide.holding(wide.meta).Get()});
    EXPECT_FALSE(wide.capture.next());
    EXPECT_EQ(wide.inputs.inUse() + wide.results.inUse(), 0u);
  });
}

TEST_F(CAFVorteTest, EveryVersionOfTheHintSearchesOnceForEachChangeOfTheScene) {
  withFilter([&](Camera& wide, Camera&) {
    wide.blur.config.roiSets[0].enable[0] = 1;
    wide.blur.config.roiSets[0].tilesX[0] = wide.blur.config.roiSets[0].tilesY[0] = 1;
    set(AF_PROPERTY_HINT, 1);
    continuous(1);
    wide.meta.af.targetPosition = wide.peak;
    // Options stay set from one round to the next, so the last round has both kHintLater and
    // kBlurMeasure. The peak moves to 180, back to 100 and to 180 again, so each round ends with a
    // real change.
    for (const std::uint32_t option : {0u, kHintLater, kBlurMeasure}) {
      set(kNewStats, option != 0);
      set(option, 1);
      wide.run(40);  // Other scores are a change too.
      EXPECT_EQ(wide.run(30), Path{}) << option;
      EXPECT_TRUE(wide.host.debug.hintArmed);
      wide.peak = wide.peak == 100 ? 180 : 100;
      EXPECT_EQ(wide.run(4), Path{}) << option;
      EXPECT_NE(wide.run(45), Path{}) << option;
      EXPECT_NEAR(wide.lens(), wide.peak, 3) << option;
    }
  });
}

TEST_F(CAFVorteTest, TheHintWaitsForTheExposureAndNoticesMotionAndFaces) {
  withFilter([&](Camera& wide, Camera&) {
    set(AF_PROPERTY_HINT, 1);
    continuous(1);
    wide.meta.ae.isStable = 0;
    wide.run(20);
    EXPECT_FALSE(wide.host.debug.hintArmed);
    wide.meta.ae.isStable = 1;
    // Five stable frames are too few to arm the hint and nine are enough. The twenty unstable ones
    // before them do not count.
    EXPECT_EQ(wide.run(5), Path{});
    EXPECT_FALSE(wide.host.debug.hintArmed);  // The bands come from seven such frames.
    EXPECT_EQ(wide.run(4), Path{});
    EXPECT_TRUE(wide.host.debug.hintArmed);

    // The first sample of gravity is a jolt, which voids the bands.
    sMotionDataMeta sample = {};
    sample.timeCode = IspTimeCodeGet();
    sample.gravity = {0, 0, -1};
    sample.kind = sMotionDataMeta::kParsed;
    CMotionService::instance->AddMotionData(&sample);
    EXPECT_EQ(wide.run(6), Path{});
    EXPECT_EQ(wide.host.debug.deviceOrientation, 4);
    EXPECT_NE(wide.run(40), Path{});
    EXPECT_EQ(searchPositions().front(), 0);  // Facing down, the search covers the whole range.

    // A face that appears is one change of the scene: it causes a search within 30 frames, and its
    // staying there causes no other.
    wide.statistics.header.faceAfWindowIndex = 0;
    wide.statistics.header.faceAfWindowSize = sFEStatsSize::Of(16, 16);
    EXPECT_NE(wide.run(30), Path{});
    EXPECT_EQ(wide.run(30), Path{});
  });
}

TEST_F(CAFVorteTest, TheHintsListsAreEvenOnTheLensScaleAndDoNotShrink) {
  withFilter([&](Camera& wide, Camera&) {
    const auto list = [&] {
      sCIspCmdVorteChAFFocusNow lock = {};
      lock.lockWhenDone = 1;
      filter->FocusNow(0, &lock);
      wide.run(1);
      return searchPositions();
    };
    set(AF_PROPERTY_HINT, 1);
    EXPECT_EQ(list(), (Path{13, 31, 48, 66, 86, 107, 128, 149, 171, 192, 213, 234, 255}));
    set(kRestriction, 1);
    // Asks twice because a restriction applied to the already restricted list would cut off more
    // positions each time.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(list(), (Path{86, 107, 128, 149, 171, 192, 213, 234, 255}));
    set(kRestriction, 0);
    set(kNewStats, 1);
    wide.meta.af.afSensitivity = 0.4f;
    EXPECT_EQ(list(), (Path{0, 53, 112, 176, 239, 255}));

    wide.pdaf.status = Status::kNoData;
    wide.pdaf.muteFocusHint = true;
    wide.pdaf.searchPositionCount = 2;
    // The second position stays 0, so phase detection asks for a way down from 60 to 0. The list
    // turns round to match and still begins above 60, at 176.
    wide.pdaf.searchPositions[0] = 60;
    const sCIspCmdVorteChAFFocusNow release = {};
    filter->FocusNow(0, &release);
    wide.run(1);
    EXPECT_EQ(searchPositions(), (Path{176, 112, 53, 0}));
  });
}

TEST_F(CAFVorteTest, PhaseDetectionSteersUntilItAsksForAContrastSearch) {
  withFilter([&](Camera& wide, Camera&) {
    continuous(0);
    wide.pdaf.status = Status::kTracking;
    wide.pdaf.targetPosition = 80;
    wide.pdaf.maxStep = 30;
    wide.pdaf.focusRegion = {.type = 32, .index = 0, .rects = {{100, 200, 300, 400}}};
    std::ranges::fill(wide.pdaf.blendCurve, PDAF::CurvePoint{0, 1});
    // With maxStep 30 the way to 80 takes steps of 30, 30 and 20, and the fourth frame adds none.
    EXPECT_EQ(wide.run(4), (Path{30, 60, 80}));
    EXPECT_EQ(wide.result.focusRoiThousandths, (sCIspRectNormalized{100, 200, 300, 400}));
    EXPECT_EQ(std::pair(wide.host.af.roiTypeReport, wide.host.af.pdafDefocusReport),
              (std::pair<int, std::int16_t>(2, 320)));
    filter->Reset(0, kApplyNow);
    continuous(0);
    wide.pdaf.targetPosition = 100;
    EXPECT_EQ(wide.run(2), Path{100});

    wide.pdaf.status = Status::kNoData;
    wide.pdaf.forcedTrigger = true;
    // The contrast search begins at 0 again. This time that counts as a move, because the lens
    // stood at 100.
    EXPECT_EQ(wide.run(2), (Path{0, 32}));
    wide.pdaf.status = Status::kTracking;
    EXPECT_EQ(wide.frame().activityCode, 4u);
  });
}

TEST_F(CAFVorteTest, AFlashSearchIsReportedOnceAndContinuousFocusResumes) {
  withFilter([&](Camera& wide, Camera&) {
    continuous(2);
    wide.meta.af.flashScanRequest = 1;
    EXPECT_TRUE(wide.frame().flashActive);
    EXPECT_FALSE(wide.result.cafEnabledReport);
    int reports = 0;
    for (int i = 0; i < 15; ++i) {
      wide.meta.af.flashScanRequest = 1;  // Capture repeats it until it has the answer.
      reports += wide.frame().flashFocusDone;
    }
    EXPECT_EQ(std::tuple(reports, wide.lens(), wide.result.flashActive, wide.result.cafEnabledReport),
              std::tuple(1, 96, 0, 1));
  });
}

TEST_F(CAFVorteTest, AFlashDoesNotWaitForALockedLensAndTheOtherCameraIsFree) {
  withFilter([&](Camera& wide, Camera& tele) {
    wide.run(2);
    filter->UpdateSuspend(0, kApplyNow);
    filter->OneShot(1, kApplyNow);
    EXPECT_EQ(tele.run(3), (Path{32, 64}));
    wide.meta.af.flashScanRequest = 1;
    int reports = 0;
    for (int i = 0; i < 15; ++i) reports += wide.frame().flashFocusDone;
    EXPECT_EQ(reports, 1);
    // Covers the fifteen flash frames as well, since their moves would still be in the path: the
    // flash got its answer without moving the locked lens.
    EXPECT_EQ(wide.run(1), Path{});
  });
}

TEST_F(CAFVorteTest, ALockingRequestIsDoneWhenItsSearchIs) {
  withFilter([&](Camera& wide, Camera&) {
    set(AF_PROPERTY_HINT, 1);
    continuous(1);
    sCIspCmdVorteChAFFocusNow request = {};
    request.lockWhenDone = 1;
    request.timeout = 1000;
    request.requestId = 5;
    filter->FocusNow(0, &request);
    wide.run(4);
    EXPECT_NE(wide.host.af.focusNowDoneReport, 5u);
    wide.run(10);
    EXPECT_EQ(wide.host.af.focusNowDoneReport, 5u);
    wide.peak = 200;
    // The new peak would set off the hint in continuous focus, but the finished request has locked
    // the lens.
    EXPECT_EQ(wide.run(40), Path{});
  });
}

TEST_F(CAFVorteTest, ABracketWaitsForBothCamerasAndHoldsThemUntilItsLastFrame) {
  withFilter([&](Camera& wide, Camera& tele) {
    // The bracket call blocks its caller until the cameras are ready, so it needs a task of its
    // own while the test goes on sending frames. The object refers to the filter and ends with the
    // body, before the filter is deleted.
    struct Sender : CIOObject {
      explicit Sender(CAFVorte& to) : CIOObject("Sender", nullptr, 49, 0, 0, 0), focus(to) {
        Spawn(8192, 0, nullptr, true);
      }
      int CmdProcessor(std::int32_t, std::uint64_t, std::uint64_t, void*) override {
        answers += focus.FocusAndSuspendForBracket(0, true) == 0;
        return 0;
      }
      void ask() {
        record.code = 1;
        Cmd(&record, 0);
        rig::settle();
      }
      CAFVorte& focus;
      sCIOObjectCmd record;
      int answers = 0;
    } sender(*filter);

    sender.ask();
    EXPECT_TRUE(wide.frame().bracketHoldReport);
    EXPECT_EQ(sender.answers, 0);
    tele.frame();
    EXPECT_EQ(sender.answers, 1);
    filter->OneShot(0, true);
    EXPECT_EQ(wide.frame().moveKind, 0);  // The search waits for the lens.
    // Just the tele camera reports the end of the bracket. Its frame must come first, since the
    // hold on the wide camera ends with it.
    ++tele.meta.af.endedBrackets;
    tele.frame();
    EXPECT_FALSE(wide.frame().bracketHoldReport);
    EXPECT_EQ(wide.result.moveKind, sAFMetaData::kMoveLens);

    sender.ask();
    // Stopping a channel answers a caller that still waits, with no further frame from either
    // camera.
    filter->ChannelStop(1, -1);
    rig::settle();
    EXPECT_EQ(sender.answers, 2);

    filter->ChannelStart(1);
    // The tele channel streams again but sends nothing, so the wide camera has to bring the answer
    // alone, with its second frame after the request.
    rig::settle(1100);
    wide.frame();
    sender.ask();
    for (int i = 0; i < 2; ++i) {
      rig::settle(150);  // The search has not ended.
      EXPECT_EQ(sender.answers, 2);
      wide.frame();
    }
    EXPECT_EQ(sender.answers, 3) << "for a camera that sends no frames";

    sender.ask();
    rig::settle(500);
    EXPECT_EQ(sender.answers, 4) << "though no camera sends frames";
  });
}

TEST_F(CAFVorteTest, TheSlaveSearchesAroundThePredictedPositionAndGetsItsListBack) {
  withFilter([&](Camera& wide, Camera& tele) {
    const Path own = searchPositions(1);
    set(AF_PROPERTY_MULTI_CAM, 1);
    filter->FocusMultiCamBehaviorSet(0, CAF_MULTICAM_SLAVE_FOLLOWS);
    CLensService::instance->SetApsRunMode(1, LC_APS_MODE_CLOSED_LOOP);
    tele.meta.statMS = 0;
    tele.pdaf.status = Status::kNoData;
    tele.meta.pairFocus = {7680, 2200, 2400, 2100, 0, 1000, 3550};
    tele.peak = 134;
    const auto masterFocuses = [&] {
      filter->OneShot(0, kApplyNow);
      wide.run(12);
    };
    masterFocuses();
    // The slave moves in steps of 16 near the predicted position instead of 32 from 0. At 152 it
    // is past its peak of 134, so it returns to 136.
    EXPECT_EQ(tele.run(10), (Path{104, 120, 136, 152, 136}));
    EXPECT_EQ(searchPositions(1), own);
    int distance = 0;
    filter->FocusSlaveDistGet(1, &distance);
    EXPECT_EQ(distance, 7680);

    masterFocuses();
    tele.run(4);
    // The roles change while the slave is still searching. Its short list must give way to its own
    // full one, where 128 is the position nearest to 134.
    wide.meta.statMS = 0;
    tele.meta.statMS = 1;
    EXPECT_EQ(tele.run(3), (Path{0, 32, 64})) << "it leads now, and searches the whole range";
    EXPECT_EQ(tele.run(12).back(), 128);
    EXPECT_EQ(searchPositions(1), own);
  });
}

}  // namespace
