#include "camfirm/filters/IC/Tof/CTofSequencer.h"

#include <vector>

#include "camfirm/filters/IC/Tof/CTofVbdCtrlLoop.h"
#include "tests/camfirm/FrameworkTest.h"
#include "tests/camfirm/LogCapture.h"
#include "tests/camfirm/filters/IC/Tof/TofSensor.h"

namespace {

class CTofSequencerTest : public FrameworkTest {
 protected:
  void Add(std::uint32_t id, std::uint32_t totalCount = 100'000, bool running = false) {
    config.global.modulation.entries[0] = {0, 48, 1};
    config.bank.totalCount = totalCount;
    ASSERT_EQ(sequencer.store.AddFrame({std::uint8_t(id % 4), 0, 0, 0, 0}, config, id, false, running), 0);
  }
  void Start(const sCIspTofFrameSequences& sequences) {
    bool paused = false;
    ASSERT_EQ(sequencer.CreateSequence(sequences), 0);
    ASSERT_EQ(sequencer.ConfigureHW(&paused), 0);
    sensor.ids.clear();
  }
  void Frames(int count) {
    while (count-- > 0) sequencer.OnFrameDone({}, 0, false, 0);
  }

  LogCapture log;
  TofSensor sensor;
  CTofSequencer sequencer{sensor, sensor, nullptr, 1};
  sCIspTofFrameConfig config = {};
};

TEST_F(CTofSequencerTest, SequencesRepeatAndCycleAndTakeUpdatesInTheirTurn) {
  for (const std::uint32_t id : {301, 300, 304, 300}) Add(id);
  Start({2, 4, {{300, 301, 2}, {304, 304, 0}}});
  Frames(6);
  EXPECT_EQ(sensor.ids, (std::vector<std::uint32_t>{301, 300, 301, 304, 300}));
  Add(300, 123'456, true);
  Frames(1);
  EXPECT_EQ(sensor.totalCount, 100'000u);
  Frames(1);
  EXPECT_EQ(sensor.totalCount, 123'456u);
}

TEST_F(CTofSequencerTest, BadSequencesAreRefused) {
  const sCIspTofFrameSequences cases[] = {
      {2, 4, {{100, 101, 1}, {101, 103, 1}}}, {1, 4, {{100, 103, 1}}}, {1, 0, {{100, 101, 1}}}, {17, 4, {}}};
  for (const std::uint32_t id : {100, 101, 103}) Add(id);
  for (const sCIspTofFrameSequences& sequences : cases) EXPECT_EQ(sequencer.CreateSequence(sequences), 1);
  EXPECT_FALSE(sequencer.IsActive());
  EXPECT_EQ(sequencer.Preload({4, 0, 0, 0, 0}, config, false), 1);
}

TEST_F(CTofSequencerTest, ARasterReturnsToItsStart) {
  constexpr std::uint32_t kKeep = CTofSequencer::kKeep;
  for (const std::uint32_t id : {100, 103, 200, 205, 305}) EXPECT_FALSE(sequencer.BuiltinFramesAdd(id, 0, 0, 0, 0));
  Start(*sequencer.BuiltinFramesAdd(201, kKeep, kKeep, kKeep, 2));
  Frames(45);
  EXPECT_EQ(std::pair(sensor.x, sensor.y), std::pair(16, 8));
  Frames(1);
  EXPECT_EQ(sensor.ids.back(), 44u);
  EXPECT_EQ(std::pair(sensor.x, sensor.y), std::pair(0, 0));
  EXPECT_EQ(sequencer.BuiltinFramesAdd(202, kKeep, kKeep, kKeep, 9)->sequences[0].lastId, 11983);
}

TEST_F(CTofSequencerTest, TimingFollowsThePatternAndKeepsTheBlanking) {
  const sCIspTofPriModulation table = {1, {{0, 47, 2}, {0, 94, 1}}};
  EXPECT_EQ(tof::TofGetFrameDuration(7, table, 0, 0, 1.0), 2 * 188 + 47);
  EXPECT_EQ(tof::TofGetFrameDuration(7, table, 2, 1, 1.0), 7 * 94);
  config.global.modulation.entries[0] = {0, 48, 1};
  config.bank.totalCount = 100'000;
  config.bank.exposureCount = 92'500;
  tof::ValidateFrameConfig(config, 0, false);
  EXPECT_NEAR(+config.bank.exposureCount, 91'750, 1);

  const auto train = sequencer.ComplianceFramesAdd(14);
  EXPECT_EQ(std::pair(train.firstPeriodMs, train.periodMs), std::pair(560u, 400u));
}

TEST_F(CTofSequencerTest, TheSupplyFollowsTheMeanTemperatureUnlessItIsManual) {
  CTofVbdCtrlLoop loop;
  EXPECT_EQ(loop.ProcessNewFrameTemp(0, 0, 12, 0), 1);
  loop.Load({.p0 = 19, .p1 = 0.025f, .flag = 0xff});
  for (const std::uint8_t code : {12, 255}) loop.ProcessNewFrameTemp(0, 0, code, 0);
  EXPECT_FLOAT_EQ(loop.VSPAD(), -20);
  loop.SetVSPAD(-30);
  loop.ProcessNewFrameTemp(0, 0, 12, CTofVbdCtrlLoop::kManual);
  EXPECT_FLOAT_EQ(loop.VSPAD(), -24.574f);
}

}  // namespace
