#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/Debug/CDebugUtility.h"
#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/filters/DIDuv/cvsrc/BmMunkres.h"
#include "camfirm/filters/DIDuv/kelbo1/CAICamProcKelbo1State.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"
#include "tests/camfirm/filters/NeuralEngineTest.h"

#include <numeric>
#include <random>
#include <set>

namespace {

using Buffers = camhost::NeuralEngine::Buffers;

TEST(BmMunkresTest, FindsTheCheapestAssignment) {
  std::mt19937 random;
  for (std::uint32_t round = 0; round < 60; ++round) {
    const std::uint32_t n = 1 + round % 6;
    float cost[kBmMunkresMax][kBmMunkresMax];
    for (auto& row : cost) std::ranges::generate(row, [&] { return random() % 16 / 16.0f; });
    std::vector<std::uint32_t> found(n), order(n);
    const auto total = [&](const auto& columns) {
      float sum = 0;
      for (std::uint32_t row = 0; row < n; ++row) sum += cost[row][columns[row]];
      return sum;
    };
    bmMunkres(cost, n, found.data());
    std::iota(order.begin(), order.end(), 0);
    ASSERT_TRUE(std::ranges::is_permutation(found, order));
    do ASSERT_LE(total(found), total(order));
    while (std::ranges::next_permutation(order).found);
  }
}

TEST(DIDuvBatchTest, TakesTheSmallestAllowedBatchThatHoldsAll) {
  for (const auto [count, mask, batch] :
       {std::array{2u, 0b10100u, 3u}, {4, 0b10100, 5}, {3, 1, 1}, {2, 0, 5}, {2, 31, 2}})
    EXPECT_EQ(DIDuv::BatchFor(count, 5, mask), batch);
}

TEST(AcCropTest, ReadsAWindowOfTheFirstLevelThatIsSmallEnough) {
  const AcV1InputPyramidInfo pyramid{
      AcV1InputPyramidInfo::k10Bit, 2, {1200, 600}, {900, 450}, {{2432, 2432}, {1216, 1216}}};
  AcV1CropResizeCfg order;
  ASSERT_TRUE(acCropResizeGenerateConfig(600, 450, pyramid, 128, 128, {100.5f, 51, 200, 200}, true, order));
  EXPECT_EQ(std::tuple(order.level, order.lumaOffset, order.chromaOffset),
            std::tuple(1, 128u + 50 * 1216, 128u + 25 * 1216));
  EXPECT_EQ(std::tuple(order.xPhase[0], order.yPhase[0], order.xStep[0], order.xStep[1]),
            std::tuple(292, 8, 25600, 12800));
  EXPECT_FALSE(acCropResizeGenerateConfig(600, 450, pyramid, 128, 128, {100, 50, 10, 10}, true, order));
}

// The networks are scripted: the detector sees one face, and the correlation finds it two cells to the right.
class CAICamProcKelbo1Test : public WithNeuralEngine<EngineTest> {
 protected:
  static constexpr sRectSize kFrame = {1194, 896};  // Twice the detector's input.
  static constexpr unsigned long kStride = 640;

  struct Graph {
    rig::Pool records{2, sizeof(sMetaData)}, planes{2, kFrame.height / 2 * kStride, kStride, 4}, results;
    CProcWindowService windows{"Windows", nullptr, 4, 8};
    CROIService regions{"Regions", nullptr, 8, 1};
    rig::Feed input, secondInput;
    rig::Tap output;
    CAICamProcKelbo1 filter{"DIDuv", nullptr, 123, 96, 4};

    explicit Graph(unsigned long resultBytes) : results(1, resultBytes) {}
  };

  CAICamProcKelbo1Test() {
    createEngine();
    isp.top.onGo(eDataSource::CvPipe0, [this](const auto& go) { isp.top.finish(go.source); });
    engine.programs[OZUL_PROGRAM_DETECTOR].run = [this](const Buffers& buffers, const sOzulMessage&) {
      // The negative class wins everywhere but at the first anchor of one cell of the third scale.
      std::ranges::fill(buffers[1], 0);
      for (const auto [offset, rows, stride] : {std::array{0x20000, 8 * 55, 128}, {0x84000, 8 * 26, 64}})
        std::fill_n(&buffers[1][offset], rows * stride, 100);
      for (const auto [offset, rows] : {std::array{0xa4000, 13}, {0xb8000, 7}, {0, 5}, {0x10000, 3}})
        for (const int channel : {0, 2}) std::fill_n(&buffers[1][offset + channel * rows * 64], rows * 64, 50);
      if (hasFace) buffers[1][0xa4000 + (13 + 5) * 64 + 6] = 100;
    };
    engine.programs[OZUL_PROGRAM_CORRELATION].run = [](const Buffers& buffers, const sOzulMessage&) {
      std::ranges::fill(buffers[2], 0);
      buffers[2][11 * 64 + 2 * 13 + 1] = 0x3c;
    };
    engine.programs[OZUL_PROGRAM_ATTRIBUTES].run = [](const Buffers& buffers, const sOzulMessage&) {
      std::ranges::fill(buffers[1], 0);
      buffers[1][0x14000 + 64] = buffers[1][0x4000 + 64] = buffers[1][0xc000] = 100;
    };
  }

  void run(const std::function<void()>& test, unsigned long resultBytes = sizeof(sCIspKelboMeta)) {
    withClient([&] {
      g = std::make_unique<Graph>(resultBytes);
      sProcWindowRect crops;
      sProcWindowSize sizes;
      std::ranges::fill(crops.crop, sBTRect{0, 0, kFrame.width, kFrame.height});
      std::ranges::fill(sizes.size, kFrame);
      g->windows.ProcWindowSet(0, 0, &crops, &sizes, false, ~0u, ~0u, {}, {}, {});
      g->filter.BindInput(0, 0, 0, &g->input);
      g->filter.BindOutput(0, 0, 0, &g->output);
      g->filter.BindBufferPool(0, 0, 0, &g->results);
      g->filter.Start();
      g->filter.ChannelStart(0);
      g->filter.PropertyWrite(0, 0x1b0c, 1);
      test();
      g->filter.ChannelStop(0, -1);
      g->filter.Stop();
      g.reset();
    });
  }

  std::optional<sCIspKelboMeta> frame(int milliseconds = 30) {
    {
      const CBufferRef record = g->records.take(), planes = g->planes.take();
      BufferRecord<sMetaData>(record)->timestamp = BufferRecord<sMetaData>(record)->frameNumber = ++frames;
      g->input.send({record, nullptr, planes, planes},
                    {.frameNumber = frames, .width = kFrame.width, .height = kFrame.height});
    }
    rig::settle(milliseconds);
    const auto message = g->output.next();
    if (!message) return std::nullopt;
    const auto* bytes = BufferRecord<std::uint8_t>((*message)[0]);
    recorded.assign(bytes, bytes + (*message)[0]->size[0]);
    return *BufferRecord<sCIspKelboMeta>((*message)[0]);
  }

  std::unique_ptr<Graph> g;
  std::vector<std::uint8_t> recorded;  // The whole of the last result.
  std::uint32_t frames = 0;
  bool hasFace = true;
};

TEST_F(CAICamProcKelbo1Test, AFaceKeepsItsIdentityWhileItMovesAndIsDroppedAfterTwoMisses) {
  run([&] {
    const sCIspKelboMeta first = frame().value();
    ASSERT_EQ(first.header.faceCount, 1u);
    EXPECT_EQ(first.faces[0].rect, (sBTRect{349, 317, 179, 179}));
    EXPECT_EQ(first.faces[0].rawRect.x, 292);
    const auto node = std::make_unique<_sROIInfoNode>();
    ASSERT_EQ(g->regions.GetLatest(ROI_FACES, node.get(), 0), 0);
    EXPECT_NEAR(node->regions[node->primary].rawRect.y, 317 / 896.0, 0.002);

    // Two cells are 8 of the instance's 128 pixels, and the instance has four times the face's width.
    const sCIspKelboMeta second = frame().value();
    EXPECT_NEAR(second.faces[0].rect.x, 349 + 179 / 4, 1);
    EXPECT_NEAR(second.faces[0].rect.y, 317, 1);
    EXPECT_EQ(second.faces[0].id, first.faces[0].id);

    hasFace = false;
    while (frames < 9) frame();
    EXPECT_EQ(frame().value().header.faceCount, 1u);
    EXPECT_EQ(frame().value().header.faceCount, 0u);
  });
}

TEST_F(CAICamProcKelbo1Test, TwoCamerasDoNotShareTheExemplarsOfTheirFaces) {
  std::set<const std::uint8_t*> exemplars;
  engine.programs[OZUL_PROGRAM_EXEMPLAR].run = [&](const Buffers& buffers, const sOzulMessage&) {
    exemplars.insert(buffers[0].data());
  };
  run([&] {
    for (const std::uint64_t channel : {0, 1}) {
      rig::Feed& input = channel == 0 ? g->input : g->secondInput;
      g->filter.BindInput(channel, 0, 0, &input);
      if (channel != 0) g->filter.ChannelStart(channel);
      const CBufferRef record = g->records.take(), planes = g->planes.take();
      BufferRecord<sMetaData>(record)->timestamp = BufferRecord<sMetaData>(record)->frameNumber = 1;
      input.send({record, nullptr, planes, planes}, {.frameNumber = 1, .width = kFrame.width, .height = kFrame.height});
      rig::settle();
    }
    g->filter.ChannelStop(1, -1);
  });
  EXPECT_EQ(exemplars.size(), 2u);
}

TEST_F(CAICamProcKelbo1Test, JudgesSmileAndEyes) {
  run([&] {
    g->filter.PropertyWrite(0, 0x1b14, 1);
    const sCIspKelboMeta result = frame().value();
    const sCIspFDProcFaceDescr& face = result.faces[0];
    EXPECT_EQ(std::tuple(result.header.hasSmile, face.smile, face.eyeClosure[0], face.eyeClosure[1]),
              std::tuple(1u, 100, 100, -1));
    EXPECT_STREQ(result.modelInfo.names[2], "attr");
  });
}

TEST_F(CAICamProcKelbo1Test, AssociationAloneReportsEveryFrame) {
  run([&] {
    g->filter.PropertyWrite(0, 0x1b02, 1 << 5 | 1 << 3);  // The buffers are too small for the debug area.
    for (int i = 0; i < 7; ++i) {
      const sCIspKelboMeta result = frame().value();
      EXPECT_EQ(std::tuple(result.header.faceCount, result.faces[0].id, result.header.debugOffset),
                std::tuple(1u, 1u, 0u));
    }
  });
  EXPECT_EQ(requests(OZUL_CALL_PROCEDURE), 2u);
}

TEST_F(CAICamProcKelbo1Test, SurvivesASilentCoprocessorAndALinkThatGoesDownInMidFrame) {
  run([&] {
    engine.silent = true;
    EXPECT_EQ(frame(1100).value().header.faceCount, 0u);
    EXPECT_FALSE(frame());
    engine.silent = false;
    rig::settle(2000);
    std::uint32_t faces = 0;
    for (int i = 0; i < 7; ++i) faces = frame(100).value().header.faceCount;
    EXPECT_EQ(faces, 1u);

    engine.silent = true;
    frame(1100);
    client->IpcEndpointUnset(0);
    engine.silent = false;
    linkUp();
    EXPECT_EQ(frame(100).value().header.faceCount, 1u);

    engine.silent = true;
    EXPECT_FALSE(frame());
    client->IpcEndpointUnset(0);
    rig::settle();
    EXPECT_EQ(g->planes.inUse(), 0u);
  });
}

TEST_F(CAICamProcKelbo1Test, ARecordedFrameRunsAgainFromTheTrackersStateOfThen) {
  constexpr unsigned long kBytes = sizeof(sCIspKelboMeta) + CAICamMetaKelbo1::KelboDebugDataSize();
  run(
      [&] {
        const CEnvironment& channels = *CEnvironment::instance;
        CRPCClient backChannel("RPCDaemon", nullptr, 56, channels.ChannelManagerGet("IO_T2H"),
                               channels.ChannelIndexGet("IO_T2H"));
        backChannel.EnabledSet(1);
        CDebugUtility files("Debug", nullptr);
        g->filter.PropertyWrite(0, 0x1b02, 1 << 3);
        frame();
        const sCIspKelboMeta original = frame().value();
        host.debugFiles.files["/Replay/ac-0.kelbm"] = recorded;
        while (frames < 4) frame();
        EXPECT_GT(frame().value().faces[0].rect.x, original.faces[0].rect.x);

        g->filter.PropertyWrite(0, 0x1b10, 1);
        for (int i = 0; i < 2; ++i) {
          const sCIspKelboMeta replayed = frame(300).value();
          EXPECT_EQ(replayed.header.faceCount, 1u);
          EXPECT_EQ(replayed.faces[0].rect, original.faces[0].rect);
        }
      },
      kBytes);
}

TEST(AcV1ReplayTest, RefusesRecordsWhoseSectionsDoNotFit) {
  std::vector<std::uint8_t> file(20000);
  auto& record = *reinterpret_cast<sCIspKelboMeta*>(file.data());
  record.header.version = record.kVersion;
  AcV1FrameInput input;
  const sCIspKelboDebugTrkExtState* tracker;
  reinterpret_cast<sCIspKelboDebugHeader*>(&record + 1)->sections[0] = {16, 256};
  for (const std::uint32_t offset : {0u, 12672u, 19900u, ~3u}) {
    record.header.debugOffset = offset;
    EXPECT_NE(AcV1ReplayLoadInput(file, input, tracker), 0);
  }
}

}  // namespace
