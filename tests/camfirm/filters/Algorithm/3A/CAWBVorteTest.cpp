#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"

#include <gmock/gmock.h>

#include "camfirm/bases/BracketingParams.h"
#include "camfirm/filters/Algorithm/3A/AWBChannel.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"
#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/drivers/Algorithm/3A/AWB/WhiteBalanceTest.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace {

using namespace awbtest;
using testing::ElementsAre;

struct Bench {
  Bench() {
    filter.BindInput(0, 0, CAWBBase::INPUT_STATISTICS, &input);
    filter.BindOutput(0, 0, CAWB_OUTPUT_CAPTURE, &capture);
    filter.BindOutput(0, 0, CAWB_OUTPUT_ALGOCONTROL, &algoControl);
    filter.BindBufferPool(0, 0, CAWBBase::POOL_RESULT, &results);
    for (const int channel : {0, 1}) {
      filter.CSCConfigUpdate(channel, &kConversion);
      filter.ColorHistConfigUpdate(channel, &kScales);
    }
    filter.SchemeSet(0, AWB_SCHEME_2D_HISTOGRAM);
    filter.Start();
    filter.ChannelStart(0);
    frameDefaults(*meta);
  }
  ~Bench() { filter.Stop(); }

  // Sends a frame, and returns what capture gets for it.
  std::optional<sAWBMetaData> frame(awb::Point light, std::uint32_t phase = 1, CBuffer* host = nullptr) {
    const CBufferRef statistics = inputs.take(), record = inputs.take();
    Statistics(BufferRecord<std::uint8_t>(statistics)).paint(light);
    ++meta->frameNumber;
    meta->flash.awbPhase = phase;
    *BufferRecord<sMetaData>(record) = *meta;
    input.send({statistics, record, host});
    return received(capture);
  }
  static std::optional<sAWBMetaData> received(rig::Tap& tap) {
    const auto message = tap.next();
    return message ? std::optional(*BufferRecord<sAWBMetaData>((*message)[0])) : std::nullopt;
  }
  void settle() {
    for (int i = 0; i < 18; ++i) frame(k3192K);
  }
  CBufferRef hostRecord(std::initializer_list<std::pair<eCISPMetaDataField, std::uint32_t>> sections) {
    CBufferRef buffer = inputs.take();
    sCIspMetaDataShared& header = *HostMetaDataOf(buffer).Header();
    header.sectionCount = kHostMetaSectionCount;
    for (const auto& [index, offset] : sections) header.offsets[index] = offset;
    return buffer;
  }

  std::unique_ptr<sMetaData> meta = std::make_unique<sMetaData>();
  rig::Pool inputs{6, Statistics::kBytes}, results{4, sizeof(sAWBMetaData)};
  rig::Feed input, second;
  rig::Tap capture, algoControl;
  CAWBVorte filter{"AWB", nullptr, 57, AWB_USECASE_REAR_PAIR};
};

class CAWBVorteTest : public IspTest {
 protected:
  void onBench(const std::function<void(Bench&)>& test) {
    inTask([&] { test(*std::make_unique<Bench>()); });
  }
};

TEST_F(CAWBVorteTest, AFlashSequenceEndsWithTheResultFromBeforeIt) {
  onBench([](Bench& b) {
    b.filter.PreflashRunCntSet(0, 3, 0, kApplyNow);
    b.settle();
    const CBufferRef record = b.hostRecord({{kHostMetaAWB, 1024}});
    const auto& section = *HostMetaDataOf(record).Get<sCIspMetaDataSharedAWB>();
    const sAWBMetaData before = *b.frame(k3192K, 1, record);
    EXPECT_FALSE(before.flashSequenceDone);

    for (const bool done : {false, false, true}) EXPECT_EQ(b.frame(k4997K, 2)->flashSequenceDone, done);
    EXPECT_FALSE(b.frame(k4997K, 2) || b.frame(k4997K, 3));
    EXPECT_TRUE(b.frame(k4997K, 4)->flashSequenceDone);
    EXPECT_FALSE(b.frame(k4997K, 5) || b.algoControl.next());

    EXPECT_NEAR(b.frame(k4997K, 6, record)->cct, 4997, 150);
    EXPECT_NEAR(section.cct, 4997, 150);
    EXPECT_EQ(b.received(b.algoControl)->frameNumber, b.meta->frameNumber);
    EXPECT_FALSE(b.frame(k4997K, 6));

    EXPECT_EQ(b.frame(k3192K, 1, record)->frameNumber, before.frameNumber);
    EXPECT_EQ(section.cct, before.cct);
    EXPECT_EQ(b.frame(k3192K)->frameNumber, b.meta->frameNumber);
  });
}

TEST_F(CAWBVorteTest, BracketFramesAndFramesOfASlaveGetNoResult) {
  onBench([](Bench& b) {
    const sAWBBracketingParams three = {.count = 3};
    b.filter.BracketingParamsSet(0, &three, kApplyNow);
    for (const bool answered : {false, false, false, true}) EXPECT_EQ(b.frame(k3192K).has_value(), answered);

    b.meta->awbReflowRequest = 1;
    b.meta->syncTag = 0x82000123;
    b.frame(k3192K);
    const sAWBMetaData reflow = *b.received(b.algoControl);
    EXPECT_TRUE(reflow.frameTag == 0x123 && reflow.tagFlag);
    b.meta->statMS = 0;
    EXPECT_FALSE(b.frame(k3192K));
  });
}

TEST_F(CAWBVorteTest, AStableResultIsNotComputedAgainWhileExposureIsStable) {
  onBench([](Bench& b) {
    b.settle();
    b.filter.SuspendUponAEStableSet(0, true);
    b.meta->ae.isStable = 1;
    EXPECT_EQ(b.frame(k4997K)->version, 0);
    b.meta->ae.isStable = 0;
    EXPECT_EQ(b.frame(k4997K)->version, 5);
  });
}

TEST_F(CAWBVorteTest, ARestartDuringAFlashStillWaitsForBothInputs) {
  onBench([](Bench& b) {
    b.frame(k3192K, 2);
    b.filter.ChannelStop(0, -1);
    b.filter.BindInput(0, 0, CAWBBase::INPUT_SECOND_STATISTICS, &b.second);
    b.filter.ChannelStart(0);
    EXPECT_FALSE(b.frame(k3192K) || b.frame(k3192K));
    EXPECT_EQ(b.inputs.inUse(), 2u);
    b.second.send({b.inputs.take().Get()});
    EXPECT_EQ(b.received(b.capture)->frameNumber, b.meta->frameNumber);
  });
}

TEST_F(CAWBVorteTest, AFrameFromTheHostBringsItsOwnStatistics) {
  onBench([](Bench& b) {
    const CBufferRef buffer =
        b.hostRecord({{kHostMetaAWB, 1024}, {kHostMetaRawProc, 2048}, {kHostMetaStatistics, 4096}});
    Statistics(BufferRecord<std::uint8_t>(buffer) + 4096).paint(k4997K);
    b.meta->rawPixelInfo.frameOrigin = sRawPixelInfo::kOriginReprocess;
    const sAWBMetaData result = *b.frame(k3192K, 1, buffer);
    EXPECT_NEAR(result.cct, 4997, 150);
    EXPECT_THAT(HostMetaDataOf(buffer).Get<sCIspMetaDataSharedRawProc>()->gains,
                ElementsAre(result.gains[0], 4096, result.gains[3]));
  });
}

TEST_F(CAWBVorteTest, ASlaveOfTheSameSessionOrPairIsMatchedToTheMaster) {
  onBench([this](Bench& b) {
    EXPECT_FALSE(b.frame(k3192K)->slaves[1].valid);
    board->MasterSlaveMaskSet(1);
    const CBufferRef record = b.hostRecord({{kHostMetaAWB, 1024}});
    const sAWBMetaData master = *b.frame(k3192K, 1, record);
    const auto& section = *HostMetaDataOf(record).Get<sCIspMetaDataSharedAWB>();
    EXPECT_TRUE(section.slaveMatchCount == 1 && section.partnerMatch.gains[0] == master.slaves[1].gains[0]);

    const auto slave = std::make_unique<sMetaData>();
    EXPECT_FALSE(CAWBVorte::SetStatsSlaveCameraAWBSetting(slave.get(), &master));
    slave->chIndex = 1;
    EXPECT_TRUE(CAWBVorte::SetStatsSlaveCameraAWBSetting(slave.get(), &master));
    EXPECT_NEAR(slave->awb.cct, master.cct, 400);
    EXPECT_EQ(slave->wbGains[3], master.slaves[1].calibratedGains[2]);
    EXPECT_EQ(slave->awb.normalizedGains[3], 4096);
    EXPECT_EQ(slave->awbSeedX, master.slaves[1].whitePointX);

    const std::uint8_t apart[] = {1, 2};
    b.filter.MultiCamSessionSet(1, 2, apart);
    EXPECT_FALSE(b.frame(k3192K)->slaves[1].valid);
  });
}

TEST_F(CAWBVorteTest, TheLargestOfTheLargeFacesIsTheMainOne) {
  onBench([](Bench& b) {
    CProcWindowService windows("Windows", nullptr, 4, 4);
    CROIService regions("Regions", nullptr, 8, 2);
    sProcWindowRect crops;
    sProcWindowSize sizes;
    sizes.size[PROC_SIZE_SENSOR] = {2000, 1000};
    crops.crop[PROC_CROP_SENSOR] = {100, 50, 1800, 900};
    crops.crop[PROC_CROP_FES_ALIGN] = {8, 300, 1700, 600};
    windows.ProcWindowSet(0, 0, &crops, &sizes, false, 3, 1, {}, {}, {});
    const auto node = std::make_unique<sROIInfoNode>();
    node->timeCode = 1;
    for (const sFloatRect rect : {sFloatRect{0, 0, 0.1f, 0.2f}, {0, 0, 0.2f, 0.2f}, {0.5f, 0.25f, 0.25f, 0.5f}}) {
      node->regions[node->count].rawRect = rect;
      node->regions[node->count++].kind = sROIInfo::kFace;
    }
    regions.AddROI(ROI_FACES, node.get());
    EXPECT_EQ(b.frame(k3192K)->mainFace, (sBTRect{892, 0, 500, 500}));
  });
}

TEST_F(CAWBVorteTest, CommandsGoToTheLastSlotAtMostAndSomeToAll) {
  onBench([](Bench& b) {
    b.filter.SchemeSet(7, AWB_SCHEME_TAP_TO_WB);
    eAWBScheme scheme;
    b.filter.SchemeGet(1, &scheme);
    EXPECT_EQ(scheme, AWB_SCHEME_TAP_TO_WB);
    const std::vector<sCIspCmdVorteChAWBProjectionPointEntry> points(40, {1, 2});
    b.filter.ProjectionPointSet(1, points.size(), points.data());
    EXPECT_EQ(b.filter.ChannelAt(1)->sensor.colour.projectionPoints.back().y, 2);

    // The master's driver learns the slave's identifier.
    b.filter.SetFileVersionUpdate(1, 77, 0);
    const awb::MatchingModel model = {
        {0x10000, 0, 0}, {0x10000, 0, 0}, 2, {{1, 0x10000, 0x10000}, {77, 0x20000, 0x30000}}};
    b.filter.SlaveCameraColorMatchingModelSet(0, &model);
    CSystemConfigurator::instance->MasterSlaveMaskSet(1);
    const CBufferRef record = b.hostRecord({{kHostMetaAWB, 1024}});
    b.frame(k3192K, 1, record);
    EXPECT_THAT(HostMetaDataOf(record).Get<sCIspMetaDataSharedAWB>()->partnerMatch.gains,
                ElementsAre(8192, 4096, 12288));

    CAWBVorte front("Front", nullptr, 57, AWB_USECASE_FRONT_RGB);
    front.SchemeSet(1, AWB_SCHEME_MANUAL);
    EXPECT_TRUE(front.ChannelInMF(2) && !front.ChannelInMF(1));
  });
  EXPECT_TRUE(logged("Front: command (31) send to wrong channel 1, original 1"));
}

}  // namespace
