#include <memory>

#include "camfirm/bases/MasterSlaveAFEstimatorConfigParams.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/service/CTuningParamService.h"
#include "camfirm/service/SensorTuning/CSensorTuningParamModel.h"
#include "tests/camfirm/service/ServiceTest.h"

namespace {

using SensorTuningTest = ServiceTest;

class Board162Test : public ServiceTest {
 protected:
  Board162Test() : ServiceTest("bootinfo platform 162\n") {}
};

// Returns a query's answers for the use cases 0 to 9 and 40, a digit each.
template <typename Query>
std::string byUseCase(Query query) {
  std::string answers;
  for (const std::uint16_t useCase : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 40}) answers += std::to_string(query(useCase));
  return answers;
}

std::pair<int, int> ask(CSensorTuningParam& tuning, decltype(&CSensorTuningParam::SensorCropLimitGet) query, float zoom,
                        std::uint16_t useCase = 1) {
  std::uint16_t x = 1, y = 1;
  (tuning.*query)(useCase, 4032, 3024, static_cast<std::uint16_t>(zoom * 1024), &x, &y);
  return {x, y};
}

TEST_F(SensorTuningTest, ServiceFindsARegisteredModelOrTheDefault) {
  firmware([this] {
    CTuningParamService& service = *CTuningParamService::instance;
    CSensorTuningParam* fallback = CSensorTuningParam::Create("default", services);
    service.DefaultTuningParamRegister(fallback);
    service.TuningParamRegister(3, CSensorTuningParamVD56G0::Create("ir", services));
    std::uint32_t cap = 0;
    service.TuningParamsByID(0xD56)->MaxGainCap(2, &cap);
    EXPECT_EQ(cap, 256u);
    service.TuningParamUnregister(3);
    EXPECT_EQ(service.TuningParamsByID(0xD56), fallback);
  });
}

TEST_F(SensorTuningTest, RulesByUseCase) {
  firmware([] {
    const struct {
      const tuning::Model& model;
      std::string gainCapIn16s, preScale, flowType, decimation;
    } cases[] = {
        {tuning::kIMX343, "55111115111", "11101100000", "11131133133", "00030033333"},
        {tuning::kIMX303, "11111111111", "11100001000", "11331131111", "00033330333"},
        {tuning::kIMX314, "66666666666", "11110000000", "11111333333", "00001000000"},
        {tuning::kIMX405, "55551111511", "11111100111", "11111133111", "00000033000"},
        {tuning::kIMX590, "11111111111", "00000000000", "33333333333", "00000000000"},
    };
    for (const auto& c : cases) {
      CSensorTuningParamModel sensor("tuning", nullptr, c.model);
      EXPECT_EQ(byUseCase([&](auto useCase) {
                  std::uint32_t cap = 0;
                  sensor.MaxGainCap(useCase, &cap);
                  return cap / 4096;
                }),
                c.gainCapIn16s);
      EXPECT_EQ(byUseCase([&](auto useCase) { return sensor.IspConfigurationParamGet(useCase).preScaleY; }),
                c.preScale);
      EXPECT_EQ(byUseCase([&](auto useCase) { return sensor.IspConfigurationParamGet(useCase).flowType; }), c.flowType);
      EXPECT_EQ(byUseCase([&](auto useCase) {
                  std::uint8_t across = 9, down = 9;
                  sensor.StatDecimationGet(useCase, 0, &across, &down, false);
                  return across + 2 * down;
                }),
                c.decimation);
    }
  });
}

TEST_F(SensorTuningTest, CropLimitAndPaddingFollowTheZoom) {
  firmware([] {
    CSensorTuningParamIMX343 sensor("tuning", nullptr);
    const struct {
      float zoom;
      std::pair<int, int> limit, padding;
    } cases[] = {{0, {0, 0}, {760, 570}},          {1, {0, 0}, {4032, 3024}},         {1.25f, {0, 0}, {3985, 2989}},
                 {1.5f, {672, 462}, {2688, 2100}}, {1.75f, {773, 471}, {2486, 2082}}, {3, {1142, 756}, {1747, 1512}}};
    for (const auto& c : cases) {
      EXPECT_EQ(ask(sensor, &CSensorTuningParam::SensorCropLimitGet, c.zoom), c.limit) << c.zoom;
      EXPECT_EQ(ask(sensor, &CSensorTuningParam::FusionPaddingRequirementGet, c.zoom), c.padding) << c.zoom;
    }
    EXPECT_EQ(ask(sensor, &CSensorTuningParam::SensorCropLimitGet, 3, 2), std::pair(65535, 65535));
  });
}

TEST_F(Board162Test, PaddingEstimatorAndFocusStatisticsDependOnThePlatform) {
  firmware([] {
    CSensorTuningParamIMX343 wide("wide", nullptr);
    EXPECT_EQ(ask(wide, &CSensorTuningParam::FusionPaddingRequirementGet, 3), std::pair(1921, 1663));
    MasterSlaveAFEstimatorConfigParams estimator;
    EXPECT_TRUE(wide.MSEstimatorConfigGet(&estimator));
    EXPECT_EQ(estimator.slaveMin, 5.95f);

    CSensorTuningParamIMX353 tele("tele", nullptr), other("other", nullptr);
    const std::int16_t weight = 77;
    tele.SetAfStatsConfigBayer2YCoeff(&weight, &weight, &weight);
    EXPECT_EQ(other.GetAfStatsConfig()->bayerToLuma[1], 77);
    EXPECT_NE(tuning::kIMX353.tables.afStats->bayerToLuma[1], 77);
    EXPECT_NE(wide.GetAfStatsConfig()->bayerToLuma[1], 77);
  });
}

TEST_F(SensorTuningTest, NoiseKnobs) {
  firmware([] {
    const auto knobs = [](const tuning::Model& model, bool still, std::uint32_t binning, float gain) {
      sIspNrSharpeningTuning record;
      CSensorTuningParamModel("tuning", nullptr, model).IspNrSharpeningGet(&record, still, false, binning, 1, gain);
      std::string text;
      for (const auto& knob : record.knobs)
        if (knob.valid) text += std::to_string(2 * (&knob - record.knobs)) + ":" + std::to_string(knob.value) + " ";
      return text;
    };
    EXPECT_EQ(knobs(tuning::kIMX414, false, 0, 1), "16:112 18:76 20:96 22:112 30:92 ");
    EXPECT_EQ(knobs(tuning::kIMX405, false, 1, 1), "16:112 18:96 20:96 28:176 30:192 ");
    EXPECT_EQ(knobs(tuning::kIMX353, false, 1, 0.7f), "16:112 18:86 20:96 30:92 ");
    EXPECT_EQ(knobs(tuning::kIMX405, true, 1, 1), "");

    CSensorTuningParamIMX313 sensor("tuning", nullptr);
    const auto frame = std::make_unique<sMetaData>();
    frame->ae.analogGain = 2560, frame->ae.sensorDigitalGain = 512, frame->ae.ispGain = 512;
    std::uint8_t knob = 1;
    sensor.SNFKnobAdjust(frame.get(), false, knob);
    EXPECT_EQ(knob, 1);
    sensor.SNFKnobAdjust(frame.get(), true, knob);
    EXPECT_EQ(knob, 150);
  });
}

}  // namespace
