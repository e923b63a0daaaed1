#include "camfirm/filters/DCN/CDcnAttnTq11.h"

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/filters/DCN/CDcnVUKMetaManager.h"
#include "camfirm/filters/DCN/CFDDcnProcTq11.h"
#include "camfirm/filters/PDE/PDERecords.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/CROIService.h"
#include "tests/camfirm/filters/NeuralEngineTest.h"

namespace {

constexpr std::uint32_t kSmallWidth = 216, kSmallHeight = 256, kStride = 448;
constexpr float kScale = 1312 / 256.0f;
using Section = sCIspMetaDataSharedAttention;

// The frames come as the face detector sends them: with the selected face in its section.
class CDcnAttnTq11Test : public WithNeuralEngine<EngineTest> {
 protected:
  struct Graph {
    rig::Pool records{8, sizeof(sMetaData)}, hostMetaData{8, 20000}, images{8, kStride*kSmallHeight, kStride};
    CROIService regions{"Regions", nullptr, 8, 1};
    rig::Feed input[2];
    rig::Tap output;
    rig::Feed detectorInput;
    CPipe faces{"FDDCN", nullptr, 3};
    CFDDcnProcTq11 detector{"FDDcn", nullptr, 125, 96, 4};
    CDcnAttnTq11 filter{"ADDcn", nullptr, 124, 96, 4};
  };
  struct Shot {
    std::uint32_t side = 150;  // Of the face, in pixels of the small image; 0: there is none.
    float distance = 300;
    eCIspFwDetectorFaceOrientation orientation = kFaceUpright;
    bool hidesEyes = false;
  };

  CDcnAttnTq11Test() { createEngine(); }

  void run(const std::function<void()>& test) {
    withClient([&] {
      g = std::make_unique<Graph>();
      for (const int pin : {0, 1}) g->filter.BindInput(kInfraredChannel, 0, pin, &g->input[pin]);
      g->filter.BindOutput(kInfraredChannel, 0, CDCNPROC_OUTPUT_1, &g->output);
      g->filter.Start();
      g->filter.ChannelStart(kInfraredChannel);
      property(0x1908, 1);
      test();
      g->filter.ChannelStop(kInfraredChannel, -1);
      g->filter.Stop();
      g.reset();
    });
  }
  void property(std::uint32_t id, std::uint32_t value) { g->filter.PropertyWrite(kInfraredChannel, id, value); }

  void send(const Shot& shot, int pin = 0) {
    constexpr std::uint32_t kLeft = 30, kTop = 50;
    const CBufferRef record = g->records.take(), hostMeta = g->hostMetaData.take(), image = g->images.take();
    sMetaData& meta = *BufferRecord<sMetaData>(record);
    meta.ae.bktMode = 0xff;
    meta.timestamp = ++frames;
    meta.rawPixelInfo.packing = FE_UNPACKED;
    const HostMetaData view = HostMetaDataOf(hostMeta);
    view.Header()->frameNumber = frames;
    view.Header()->sectionCount = kHostMetaSectionCount;
    view.Header()->offsets[kHostMetaFaces] = 1000;
    view.Header()->offsets[kHostMetaAttention] = 12000;
    view.Header()->offsets[kHostMetaDepthFace] = 14000;
    view.Header()->offsets[kHostMetaAE] = 14500;
    view.Get<sCIspMetaDataSharedAE>()->matchFace = 1;
    auto& report = *view.Get<sCIspMetaDataSharedPDE>();
    report.complete = report.projectorSafe = 1;

    const auto row = [&](std::uint32_t y) { return reinterpret_cast<std::uint16_t*>(image->address[0] + y * kStride); };
    if (greyGround)
      for (std::uint32_t y = 0; y < kSmallHeight; ++y) std::fill_n(row(y), kSmallWidth, 1000);
    if (pin == 1) {
      for (std::uint32_t y = 0; y < kSmallHeight; ++y) std::fill_n(row(y), kSmallWidth, 280 << 3);
    } else if (shot.side != 0) {
      // With the detector in front, it replaces this section.
      for (std::uint32_t y = 0; y < shot.side; ++y) {
        const bool covered = shot.hidesEyes && y > shot.side / 5 && y < shot.side / 2;
        std::fill_n(row(kTop + y) + kLeft, shot.side, covered ? 100 : 9000);
        row(kTop + y)[kLeft] = row(kTop + y)[kLeft + shot.side - 1] = 9000;
      }
      auto& faces = *view.Get<sCIspMetaDataSharedFDDCN>();
      faces.state = faces.kHasResults;
      faces.frameFlags = faces.kDetected;
      faces.faceCount = 1;
      faces.faces[0] = {.selected = 1,
                        .orientation = shot.orientation,
                        .newTrack = 1,
                        .pose = {-10, 0},
                        .angle = 0,
                        .distance = shot.distance,
                        .box = {kLeft * kScale, kTop * kScale, shot.side * kScale, shot.side * kScale},
                        .score = 1,
                        .filteredOrientation = {}};
    }
    (usesDetector ? g->detectorInput : g->input[pin]).send({image, record, hostMeta, image});
  }
  std::optional<Section> result(int milliseconds = 20) {
    rig::settle(milliseconds);
    const auto message = g->output.next();
    if (!message) return std::nullopt;
    return *HostMetaDataOf((*message)[0]).Get<Section>();
  }
  Section judge(const Shot& shot) {
    send(shot);
    return result().value_or(Section{});
  }

  std::unique_ptr<Graph> g;
  std::uint32_t frames = 0;
  bool greyGround = false;
  bool usesDetector = false;
};

TEST_F(CDcnAttnTq11Test, JudgesTheSelectedFace) {
  run([&] {
    const Section section = judge({});
    EXPECT_EQ(std::tuple(section.version, section.written, section.engaged, section.faceCount),
              std::tuple(20, 1, 1, 1));
    EXPECT_EQ(section.attentionStatus, 0u);
    EXPECT_GT(section.attentionScore, 0.99f);
    EXPECT_EQ(section.frameFlags, 9u);
    const sFwDetectorLandmark nose = section.landmarks[4];
    EXPECT_NEAR(nose.x, (30 + 75) * kScale, 6);
    EXPECT_NEAR(nose.y, (50 + 0.58 * 150) * kScale, 6);

    _sROIInfoNode node;
    ASSERT_EQ(g->regions.GetLatest(ROI_IR_FACES, &node, kInfraredChannel, true), 0);
    EXPECT_EQ(std::tuple(node.count, node.regions[0].attentive), std::tuple(1u, true));
    EXPECT_NEAR(node.regions[0].rect.x, 30 * kScale / 1104, 0.01);

    property(0x1909, 1);
    property(0x190c, 0);
    const Section covered = judge({.hidesEyes = true});
    EXPECT_EQ(std::tuple(covered.engaged, covered.attended, covered.occluded), std::tuple(0, 0, 1));
    EXPECT_EQ(covered.attentionStatus, kVukNotAttentive | kVukFaceOccluded);
    EXPECT_EQ(covered.occlusionBits & 3, 3u);
    EXPECT_EQ(judge({.distance = 190}).attentionStatus, kVukTooClose);
  });
}

TEST_F(CDcnAttnTq11Test, AFrameWithoutAFaceGoesOn) {
  run([&] {
    const Section section = judge({.side = 0});
    EXPECT_EQ(std::tuple(section.faceCount, section.attentionStatus), std::tuple(0u, kVukNoFace));
    EXPECT_EQ(section.frameFlags, 0x1408u);
    EXPECT_EQ(requests(OZUL_CALL_PROCEDURE), 0u);
  });
}

TEST_F(CDcnAttnTq11Test, TheDepthMapGivesTheDistance) {
  run([&] {
    send({}, 1);
    EXPECT_EQ(judge({}).uxMetaData.distance, -1);
    property(0x1911, 1);
    send({}, 1);
    EXPECT_FALSE(result());
    const Section section = judge({});
    EXPECT_EQ(section.uxMetaData.distance, 280);
    EXPECT_EQ(section.depthFrameNumber, frames - 1);
  });
}

TEST_F(CDcnAttnTq11Test, JudgesTheFaceThatTheDetectorHasFound) {
  run([&] {
    CFDDcnProcTq11& detector = g->detector;
    detector.BindInput(kInfraredChannel, 0, CFDDCNPROC_INPUT_FRAME, &g->detectorInput);
    detector.BindOutput(kInfraredChannel, 0, CFDDCNPROC_OUTPUT_FRAME, &g->faces);
    g->filter.BindInput(kInfraredChannel, 0, CDCNPROC_INPUT_0, &g->faces);
    detector.Start();
    detector.ChannelStart(kInfraredChannel);
    detector.PropertyWrite(kInfraredChannel, 0x1808, 1);
    usesDetector = true;
    const Section section = judge({.side = 80});
    EXPECT_EQ(std::tuple(section.engaged, section.attentionStatus, section.frameFlags), std::tuple(1, 0u, 9u));
    EXPECT_NEAR(section.landmarks[4].x, (30 + 40) * kScale, 6);
    detector.ChannelStop(kInfraredChannel, -1);
    detector.Stop();
  });
}

// The board of this test has no object detection, so it is asked for.
TEST_F(CDcnAttnTq11Test, AnObjectBeforeTheCameraIsNoFace) {
  run([&] {
    property(0x1912, 1);
    EXPECT_EQ(judge({.side = 0}).objectFound, 0u);
    greyGround = true;
    rig::settle(200);  // The score starts anew.
    const Section section = judge({.side = 0});
    EXPECT_EQ(std::tuple(section.objectFound, section.frameFlags), std::tuple(1, 0x11008u));
    EXPECT_EQ(section.attentionStatus, kVukNoFace | kVukCameraObstructed);
    EXPECT_EQ(section.uxStatus, 64u);
  });
}

// The coprocessor is silent, then goes away in mid-frame, and is late.
TEST_F(CDcnAttnTq11Test, EveryFrameLeavesOnceWhateverTheCoprocessorDoes) {
  run([&] {
    const auto leave = [&](int milliseconds) {
      std::vector<std::uint64_t> flags;
      while (const auto section = result(std::exchange(milliseconds, 0))) flags.push_back(section->frameFlags);
      return flags;
    };
    engine.silent = true;
    for (int i = 0; i < 5; ++i) send({});
    EXPECT_EQ(leave(20), std::vector<std::uint64_t>{4});  // The fifth finds no context.
    EXPECT_EQ(leave(1300).size(), 4u);
    send({});
    EXPECT_EQ(leave(20), std::vector<std::uint64_t>{4});  // The contexts stay taken, since answers may still come.
    EXPECT_EQ(g->images.inUse(), 0u);
    leave(2000);
    for (int i = 0; i < 2; ++i) send({});
    // One frame tries whether the coprocessor answers again, but doesn't wait for it.
    EXPECT_EQ(leave(20), (std::vector<std::uint64_t>{0x808, 4}));

    client->IpcEndpointUnset(0);
    linkUp();
    engine.silent = false;
    property(0x1908, 1);
    engine.latency = 50'000 * machine::Clock::kTicksPerMicrosecond;
    send({});
    client->IpcEndpointUnset(0);  // In mid-frame.
    EXPECT_EQ(leave(100), std::vector<std::uint64_t>{0x808});
    EXPECT_EQ(g->images.inUse(), 0u);

    linkUp();
    send({});
    EXPECT_EQ(leave(400), std::vector<std::uint64_t>{9});
    send({});
    g->filter.ChannelStop(kInfraredChannel, -1);
    EXPECT_EQ(g->images.inUse(), 0u);
  });
}

}  // namespace
