#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/service/CClassifierService.h"
#include "camfirm/service/CHostMetaDataService.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/CPipelineDecimationService.h"
#include "tests/camfirm/service/ServiceTest.h"

namespace {

class OlderPlatformTest : public ServiceTest {
 protected:
  OlderPlatformTest() : ServiceTest("bootinfo platform 37\n") {}
};

std::string orientations() {
  std::string text;
  for (int channel = 0; channel < 6; ++channel)
    text += std::to_string(CServices::GetCameraOrientationByChannelId(channel));
  return text;
}

TEST_F(ServiceTest, TwoCamerasFaceAway) { EXPECT_EQ(orientations(), "001101"); }
TEST_F(OlderPlatformTest, OneCameraFacesAway) { EXPECT_EQ(orientations(), "011111"); }

TEST_F(OlderPlatformTest, BuiltInLensListMatchesByVendor) {
  firmware([] {
    CLensService& lens = *CLensService::instance;
    float position = 0;
    lens.SetSensorModuleInfo(0, 0x229, 0x33, 0x21, 0x12);
    EXPECT_EQ(lens.GetLenPosition(&position, 0, 100, 0), kFailed);
    EXPECT_EQ(lens.GetLenCharacterizationData(0)->sensorID, 4u);

    lens.SetSensorModuleInfo(0, 0x229, 0x13, 0x21, 0x12);
    const struct {
      std::uint32_t dac;
      float gravity, position;
    } cases[] = {{51, 0, 2940.8f + 51 * 0.2074f},
                 {52, 0, 2903.8f + 52 * 0.9461f},
                 {300, 0, 2903.8f + 255 * 0.9461f},
                 {80, 1, 2940.8f + 43 * 0.2074f},
                 {10, 1, 2940.8f}};
    for (const auto& c : cases) {
      ASSERT_EQ(lens.GetLenPosition(&position, 0, c.dac, c.gravity), 0);
      EXPECT_FLOAT_EQ(position, c.position) << c.dac;
    }
  });
}

TEST_F(ServiceTest, HostLensEntriesWaitForTheirModule) {
  firmware([] {
    CLensService& lens = *CLensService::instance;
    sCIspCmdChSensorLensCalibrationDataSet set{
        {}, {0x10, 0, 0, 0x20, {48 << 16, 1 << 16, -32768, 2 << 16, 3 << 16}, 5 << 15}};
    const auto read = [&](std::uint32_t channel) {
      sCIspCmdChSensorLensCalibrationDataGet get{};
      lens.GetLensCalibrationInfo(channel, &get);
      return get;
    };
    for (set.data.sensorId = 1; set.data.sensorId <= 11; ++set.data.sensorId) lens.SetLensCalibrationInfo(0, &set);
    lens.SetSensorModuleInfo(1, 11, 0x13, 0x77, 0x21);
    EXPECT_FALSE(read(1).valid);  // the list holds ten
    lens.SetSensorModuleInfo(1, 10, 0x13, 0x77, 0x21);
    ASSERT_TRUE(read(1).valid);
    set.data.sensorId = 10;
    const auto get = read(1);
    EXPECT_EQ(std::memcmp(&get.data, &set.data, sizeof set.data), 0);
  });
}

TEST_F(ServiceTest, HostLensEntryForAKnownModuleMustMatchExactly) {
  firmware([] {
    CLensService& lens = *CLensService::instance;
    lens.SetSensorModuleInfo(2, 0x405, 0x13, 0x77, 0x21);
    for (const std::uint32_t lensId : {0x10, 0x13, 0}) {
      const sCIspCmdChSensorLensCalibrationDataSet set{{}, {lensId, 0, 0x405, 0, {}, lensId << 16}};
      lens.SetLensCalibrationInfo(2, &set);
    }
    EXPECT_EQ(lens.GetLenCharacterizationData(2)->gravityFactor, 0x13);
  });
}

TEST_F(ServiceTest, DmaEntriesRunOut) {
  firmware([] {
    struct {
      sCIspMetaDataShared header;
      sCIspMetaDataSharedDmaConfig section;
    } record{};
    record.header.sectionCount = kHostMetaSectionCount;
    const auto next = [&] {
      return CHostMetaDataService::instance->DMAConfigOneSectionGet(3, {&record, sizeof record});
    };
    EXPECT_EQ(next(), nullptr);
    record.header.offsets[kHostMetaDmaConfig] = sizeof record.header;
    for (auto& entry : record.section.entries) EXPECT_EQ(next(), &entry);
    EXPECT_EQ(next(), nullptr);
    EXPECT_EQ(record.section.count, 16u);
  });
}

TEST_F(ServiceTest, EachAlgorithmHearsOfAClassificationOnce) {
  firmware([] {
    CClassifierService& classifier = *CClassifierService::instance;
    sCIspCmdSceneClassifierSet command{};
    for (int i = 0; i < 13; ++i) command.classifiers.confidence[i] = static_cast<float>(3 + i);  // its word's number
    classifier.CClassifiersSet(2, &command);
    for (const bool first : {true, false}) {
      float smallest = -1, largest = -1, value = -1, a = -1, b = -1;
      bool isNew = !first;
      EXPECT_TRUE(classifier.GetSceneClassConfidenceforAE(2, &smallest, &largest, &value, &isNew));
      EXPECT_EQ(std::tuple(smallest, largest, value, isNew), std::tuple(1, 15, 4, first));
      EXPECT_TRUE(classifier.GetSceneClassConfidenceforAWB(2, &smallest, &largest, &a, &b, &isNew));
      EXPECT_EQ(std::tuple(a, b, isNew), first ? std::tuple(12, 7, true) : std::tuple(-1, -1, false));
    }
  });
}

class DecimationTest : public ServiceTest {
 protected:
  static int configure(std::uint32_t slot, std::uint32_t mask, std::uint32_t length, int group = -1) {
    int index = -1;
    return CPipelineDecimationService::instance->AddOrModifyOneConfig(slot, 0, mask, length, index, group);
  }
  // Returns R for each frame on which the slot runs.
  static std::string runs(std::uint32_t slot, std::uint32_t first, std::uint32_t last, float step = 1) {
    std::string pattern;
    int index = -1, group = -1;
    float ratio = 0;
    for (std::uint32_t frame = first; frame <= last; ++frame)
      pattern +=
          CPipelineDecimationService::instance->IsSlotReadyToRun(slot, 0, frame, ratio, index, step, group) ? 'R' : '-';
    return pattern;
  }
};

TEST_F(DecimationTest, FollowsThePatternAndRepeatsItsAnswers) {
  firmware([] {
    const struct {
      std::uint32_t mask, length;
      float step;
      const char* pattern;
    } cases[] = {{1, 1, 1, "RRRRRRRR"}, {1, 2, 1, "RR-R-R-R"}, {0b101, 3, 1, "RRR-RR-R"}, {1, 2, 2, "RRRRRRRR"},
                 {1, 8, 2, "R--R---R"}, {0, 4, 1, "--------"}, {1, 64, 16, "R--R---R"}};
    std::uint32_t slot = 11;
    for (const auto& c : cases) {
      ASSERT_EQ(configure(++slot, c.mask, c.length), 0);
      EXPECT_EQ(runs(slot, 1, 8, c.step), c.pattern);
      EXPECT_EQ(runs(slot, 1, 8, c.step), c.pattern);
    }
    EXPECT_EQ(runs(1, 1, 3), "RRR");  // no pattern

    configure(CPipelineDecimationService::kFocusPixels, 1, 2);
    std::string sameFrame;
    for (int i = 0; i < 4; ++i) sameFrame += runs(CPipelineDecimationService::kFocusPixels, 1, 1);
    EXPECT_EQ(sameFrame, "RR-R");
  });
}

TEST_F(DecimationTest, CamerasDoNotTakeEachOthersTurns) {
  firmware([] {
    configure(5, 1, 2);
    std::string patterns[2];
    for (std::uint32_t frame = 1; frame <= 6; ++frame) {
      for (std::uint64_t channel : {0, 1}) {
        int index = -1, group = -1;
        float ratio = 0;
        patterns[channel] += CPipelineDecimationService::instance->IsSlotReadyToRun(5, 0, frame + 100 * channel, ratio,
                                                                                    index, 1, group, channel)
                                 ? 'R'
                                 : '-';
      }
    }
    for (const std::string& pattern : patterns) EXPECT_EQ(pattern, "RR-R-R");
  });
}

TEST_F(DecimationTest, SelectingAGroupRestartsIt) {
  firmware([] {
    CPipelineDecimationService& service = *CPipelineDecimationService::instance;
    configure(5, 1, 3, 2);
    EXPECT_EQ(runs(5, 0, 3), "RRRR");
    for (int round = 0; round < 2; ++round) {
      EXPECT_TRUE(service.GroupSelect(2, 60));
      EXPECT_EQ(runs(5, 0, 5), "R-R--R");
    }
    EXPECT_FALSE(service.GroupSelect(7, 30));
    EXPECT_EQ(service.FrameRateGet(), 60);
  });
}

TEST_F(DecimationTest, RefusesWhatItCannotKeep) {
  firmware([] {
    EXPECT_EQ(configure(5, 1, 0), kFailed);
    EXPECT_EQ(configure(5, 1, 1, 7), kFailed);
    for (std::uint32_t slot = 0; slot < 26; ++slot) EXPECT_EQ(configure(slot, 1, 1), 0);
    EXPECT_EQ(configure(26, 1, 1), kFailed);
    EXPECT_EQ(configure(25, 3, 4), 0);
    int index = 3, group = -1;  // a stale hint
    std::uint32_t mask = 0, length = 0;
    EXPECT_EQ(CPipelineDecimationService::instance->GetConfigSetting(25, index, group, &mask, &length), 0);
    EXPECT_EQ(std::tuple(index, group, mask, length), std::tuple(25, 0, 3u, 4u));
  });
}

}  // namespace
