/*
 * Calls the filter's commands, directly or through a proxy, and checks the channel record, the
 * drivers or the jobs that follow. Some settings show at once and others with the next frame, so
 * those tests send a frame before they look. The last test follows a face result from one
 * channel's input to both channels' outputs and on to the region service.
 */
#include "camfirm/IspEngine/driver/CISPGOCDrv.h"
#include "camfirm/IspEngine/driver/CISPNOIProcDrv.h"
#include "camfirm/bases/FaceResult.h"
#include "camfirm/filters/AlgoControl/AlgoControlProperties.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/DPC/CLuxAdaptiveController.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"
#include "tests/camfirm/filters/AlgoControl/AlgoControlTest.h"

using namespace algoctl;

namespace {

using AlgoCommandsTest = AlgoControlTest;

TEST_F(AlgoCommandsTest, TheBlackLevelIsWidenedAndItsRangeStretched) {
  run([&] {
    // From 12 to 16 bits is a shift by four, so 256 becomes 4096 and 3 becomes 48. Taking 256 off
    // 4096 steps leaves 15/16 of the range, and the gain of 16/15 stretches it again: 65536 × 16 /
    // 15 = 69905 in the record and 4096 × 16 / 15 = 4369 in the block.
    ASSERT_EQ(g->algo.BLCConfig(0, COLOR_R, 4096, 256, 3, 0, 4095, 12), 0);
    EXPECT_EQ(ch().raw.blcLevel[COLOR_R], 4096);
    EXPECT_EQ(ch().raw.blcLevel2[COLOR_R], 48);
    EXPECT_EQ(ch().raw.blcGain[COLOR_R], 69905u);
    std::uint16_t gains[4];
    ch().drv.blcDrv[0]->GainGet(gains);
    EXPECT_EQ(gains[COLOR_R], 4369);
  });
}

TEST_F(AlgoCommandsTest, IndicesAndSizesOutsideTheirArraysAreRefused) {
  run([&] {
    CAlgoControl& algo = g->algo;
    static std::uint16_t data[20000];
    const sBTRect rect;
    const sCLRProcHITHThumbnailConfig thumbnail = {6, 1, {}, {}};
    const int results[] = {
        algo.BLCConfig(0, eColorChannel{4}, 1, 1, 1, 1, 1, 12),
        algo.BLCConfig(0, COLOR_R, 1, 1, 1, 1, 1, 17),
        algo.DefectivePixelTableConfig(0, data, 2404, IMAGE_CAPTURE_STILL, 0),
        algo.RNFStrengthSet(0, 1, eCIspNoiseReductionUseCase{3}),
        algo.MBNRConfig(0, 1, 1, 5, {}),
        algo.SHKnobSet(0, 1, eCIspSharpnessUseCase{3}),
        algo.LuxAdaptationSuspend(0, eLATableID{5}),
        algo.GammaMemAccess(0, data, 200, 0, 58, true, true),
        algo.CSCCoefficientsSet(0, nullptr, eAlgoControlFlowType{2}, true),
        algo.ThumbnailConfigSet(0, &thumbnail, true),
        algo.ClrProcCropSet(0, &rect, eAlgoControlFlowType{3}),
        algo.VisionResSizeSet(0, 1, 1, eAlgoControlVisionResID{4}),
        algo.SetMetaDataRequired(0, 64, true, {}),
        algo.SetMetaDataRequired(0, 1, true, eCIspMetaDataUseCase{2}),
        algo.ManualControlEnable(0, eControlType{6}, CONTROL_MANUAL),
        algo.ManualControlConfigLTM(0, false, 3926, data),
        algo.NFKnobSet(kChannels, 1),
    };
    // Taken by reference, because its address gives the index of the call that was not refused.
    for (const int& result : results) EXPECT_EQ(result, kFailed) << &result - results;
  });
}

TEST_F(AlgoCommandsTest, AProxyTellsBothInstancesAndAsksThePrimary) {
  run([&] {
    CAlgoControlNoiClrProc proxy("NoiClr", nullptr, 4, ALGOCONTROL_MAPPING_PER_CHANNEL);
    // The first instance is null. Commands still reach the second, but with no primary to ask, the
    // knob stays at 1 and the property read fails.
    proxy.InitHandle(3, nullptr, &g->algo);
    std::uint8_t knob = 1;
    std::uint32_t value = 7;
    EXPECT_EQ(proxy.NFKnobSet(3, 0x90), 0);
    EXPECT_EQ(ch(0).noise.nfKnob, 0x90);
    EXPECT_EQ(proxy.NFKnobGet(3, &knob), 0);
    EXPECT_EQ(knob, 1);
    EXPECT_EQ(proxy.PropertyRead(3, kPropertyDepth, &value), kFailed);
    proxy.SubBlockLock(3, 8, true, true);
    EXPECT_TRUE(ch(0).noise.tfFlags.locked);
  });
}

TEST_F(AlgoCommandsTest, PropertiesAreReadBackUnlessTheyAreActions) {
  run([&] {
    // The value starts at 77, so a 77 afterwards means that the read left it alone. A switch
    // written as 9 reads back as 1.
    const std::tuple<std::uint32_t, std::uint32_t, std::uint32_t> cases[] = {
        {5120, 9, 1}, {5124, 1, 1}, {5122, 0, 0}, {2050, 3, 3}, {5131, 1, 77}, {5141, 2, 77}, {5150, 1, 77}};
    for (const auto& [id, written, read] : cases) {
      std::uint32_t value = 77;
      EXPECT_EQ(g->algo.PropertyWrite(1, id, written) | g->algo.PropertyRead(1, id, &value), 0);
      EXPECT_EQ(value, read) << id;
    }
    EXPECT_TRUE(ch(1).vision.pdeEnStill && ch(1).colour.sqrtToneCurveEnable && ch(1).colour.staticClutEnable);
    EXPECT_FALSE(ch(0).vision.pdeEnStill);
  });
}

TEST_F(AlgoCommandsTest, ManualStepsWaitForTheirGo) {
  run([&] {
    g->algo.PropertyWrite(0, kPropertyStepGo, 0);
    // The first step needs no go, only the one after it.
    frame(0, [](sMetaData& meta) { meta.hrStepRequest = 1; });
    EXPECT_EQ(jobs.size(), 1u);
    // Three goes are granted and the waiting step uses one, which leaves two.
    g->algo.PropertyWrite(0, kPropertyStepGo, 3);
    collect();
    EXPECT_EQ(jobs.size(), 2u);
    EXPECT_EQ(ch().stepGoCount, 2u);
  });
}

TEST_F(AlgoCommandsTest, AManualMatrixReachesTheBlockAndStaysWhenLocked) {
  run([&] {
    const std::int16_t manual[9] = {4096, -500, 0, 0, 4096, 0, 0, 0, 2048};
    const auto programmed = [&] {
      std::array<std::int16_t, 9> matrix;
      process([](sMetaData& meta) { meta.awb.ccm[0] = 1000; });
      ch().drv.noiProcDrv->CSCCoefficientsGet(NOI_OUTPUT_CSC, matrix.data());
      return matrix;
    };
    constexpr eControlType kMatrix{ManualFields::kColourMatrix};
    g->algo.ManualControlConfigCCM(0, manual);
    // The mode is not manual yet, so the frame's own 1000 is used. Entries are scaled by about
    // 1.148 and cut towards zero: 1000 becomes 1147, and -500 becomes -573 below.
    EXPECT_EQ(programmed()[0], 1147);
    // The lock comes second and has to keep the matrix of the manual round, though each frame
    // brings 1000 again.
    for (const eControlMode mode : {CONTROL_MANUAL, CONTROL_LOCKED}) {
      g->algo.ManualControlEnable(0, kMatrix, mode);
      EXPECT_EQ(programmed(), (std::array<std::int16_t, 9>{4702, -573, 0, 0, 4702, 0, 0, 0, 2351}));
    }
  });
}

TEST_F(AlgoCommandsTest, AWaitForAnOutputChangeThatIsOverReturns) {
  run([&] {
    g->algo.OutputStreamEnable(0, OUTPUT_SCL1, true, 0);
    process();
    // This job stays open: the wait must return because the frame before has taken the change
    // over, not because the channel is idle.
    frame(1);
    EXPECT_EQ(g->algo.WaitOutputStreamChangeReady(0), 0);
    EXPECT_EQ(jobs.size(), 1u);
  });
}

TEST_F(AlgoCommandsTest, ASlaveGetsTheMastersFacesThatItSees) {
  run([&] {
    CProcWindowService windows("Windows", nullptr, kChannels, 4);
    const auto regions = std::make_unique<CROIService>("Regions", nullptr, 8, 2);
    rig::Feed results;
    rig::Tap own, slaves;
    g->algo.BindInput(0, CALGOCONTROL_GROUP_FRAME, CALGOCONTROL_INPUT_FD, &results);
    g->algo.BindOutput(0, 0, CALGOCONTROL_OUTPUT_FD_SINK, &own);
    g->algo.BindOutput(1, 0, CALGOCONTROL_OUTPUT_FD_SINK, &slaves);
    g->algo.BindBufferPool(1, 0, CALGOCONTROL_POOL_FD, &g->results);
    g->algo.MSControlEnable(0b11);
    ch(1).pair.msSyncMaster = false;
    ch(1).faces.faceZoomRatio[kTeleFromWide] = 0.5f;

    const CBufferRef result = g->results.take();
    auto& header = *BufferRecord<sCIspFDProcDescr>(result);
    header.timestamp = 1000;
    // Far more than the three faces filled in below; only the two that the slave sees may come
    // out.
    header.faceCount = 5000;
    auto* faces = reinterpret_cast<sCIspFDProcFaceDescr*>(&header + 1);
    // In thousandths of the picture. A ratio of 0.5 doubles distances from the centre at 500: the
    // first face lands between -500 and -100 and is dropped, and the third moves from y 400 to
    // (400 - 500) × 2 + 500 = 300, with its height doubled to 400.
    const sCIspRectNormalized seen[] = {{0, 0, 200, 200}, {300, 300, 50, 50}, {500, 400, 100, 200}};
    for (std::uint32_t i = 0; i < std::size(seen); ++i) faces[i] = {{}, {}, seen[i], {}, 1, 0, 0, {}, 0, 0, 0, 40 + i};
    results.send({result});

    EXPECT_EQ((*own.next())[0], result.Get());
    const auto message = slaves.next();
    ASSERT_TRUE(message);
    const auto& translated = *BufferRecord<sCIspFDProcDescr>((*message)[0]);
    EXPECT_EQ(translated.faceCount, 2u);
    EXPECT_EQ(message->context<FaceResultContext>().faceCount, 2u);
    EXPECT_EQ(translated.mainFace, 1);
    EXPECT_EQ(reinterpret_cast<const sCIspFDProcFaceDescr*>(&translated + 1)[1].rawRect,
              (sCIspRectNormalized{500, 300, 199, 400}));
    const auto node = std::make_unique<sROIInfoNode>();
    ASSERT_EQ(regions->GetLatest(ROI_FACES, node.get(), 1), 0);
    // Ids were given as 40 + index, so 42 is the third face, the largest.
    EXPECT_EQ(node->regions[node->primary].id, 42u);
    EXPECT_EQ(node->regions[node->primary].rawRect, (sFloatRect{0.5f, 0.3f, 0.199f, 0.4f}));
    // The feed is a local, so the filter must let go of it before it is destroyed. The channels
    // are stopped first.
    stop(0), stop(1);
    g->algo.BindInput(0, CALGOCONTROL_GROUP_FRAME, CALGOCONTROL_INPUT_FD, nullptr);
  });
}

}  // namespace
