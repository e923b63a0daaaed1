/*
 * Checks step counting, activity classes and floor counting. Most tests build a motion from walk,
 * drive and rest, which move feeds to the whole library in steps of 10 ms, and then read the
 * newest activity or step message. They run inside runReporting, which switches both reports on
 * and rests for six seconds first. The later tests call single parts directly with hand-made
 * numbers: the state machine, the peak finder, the step filters, the count correction and the
 * altitude and floor tracking.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <functional>
#include <optional>
#include <random>
#include <string>
#include <utility>

#include "sensfirm/Motion/Pelko/Pedometer/QvmPedometer.h"
#include "sensfirm/Motion/Pelko/QvmActivityFsm.h"
#include "sensfirm/Motion/Shared/Motion/Elevation/QvmAltitudeFilter.h"
#include "sensfirm/Motion/Shared/Motion/Elevation/QvmFloorTracker.h"
#include "tests/sensfirm/Motion/MotionTest.h"

namespace {

class QvmActivityTest : public MotionTest {
 protected:
  // The acceleration is a function of the seconds since the call.
  void move(float seconds, const std::function<QvmVector3f(float)>& acceleration) {
    // Each value is held for two ticks of feel, so the motion is sampled at 100 Hz; rounding keeps
    // a duration such as 0.4f from losing its last sample.
    for (int i = 0; i < std::lround(seconds * 100); ++i) feel(10 * kQvmMillisecond, acceleration(i * 0.01f));
  }
  // The feet's impacts are in g, and ring on for a moment.
  void walk(int steps, float cadence, float bounce, float impact = 0) {
    move(steps / cadence, [=](float t) {
      const float step = 2 * kQvmPi * cadence * t;
      // Starts again from zero with each step, so every step brings a fresh impact.
      const float since = std::fmod(t, 1 / cadence);
      // The impact rings at 50 radians per second, about 8 Hz, and fades to a third within 50 ms.
      const float strike = impact * std::exp(-since / 0.05f) * std::sin(50 * since);
      // Gravity lies along -y. The sideways sway has half the frequency of the steps, as left and
      // right alternate, while the bounce has the step's frequency and its double.
      return QvmVector3f{0.5f * strike, strike - 1, 0} +
             QvmVector3f{0.3f * std::sin(step / 2), std::sin(step) + 0.2f * std::sin(2 * step), 0.4f * std::cos(step)} *
                 bounce;
    });
  }
  void drive(float seconds) {
    move(seconds, [this](float t) {
      // The remainder of 0 to 999 becomes a value from -0.05 to just under 0.05 g.
      const auto rattle = [this] { return (random_() % 1000 / 500.0f - 1) * 0.05f; };
      // The mean of -0.87 and -0.5 is gravity of about 1 g on a device tilted by 30 degrees; the
      // fast sine is a hum of about 24 Hz.
      return QvmVector3f{rattle() + 0.02f * std::sin(t), rattle() - 0.87f + 0.025f * std::sin(150 * t),
                         rattle() - 0.5f};
    });
  }
  void rest(float seconds) {
    move(seconds, [](float) { return QvmVector3f{0, -1, 0}; });
  }
  QvmMessage::Activity activity() { return last<QvmMessage::Activity>(QvmMessage::kActivity); }
  std::uint32_t code() { return activity().code; }
  std::uint32_t steps() { return last<QvmMessage::Steps>(QvmMessage::kSteps).totalSteps; }

  void runReporting(const std::function<void()>& body) {
    runMotion([&] {
      command(QvmConfigureCommand{.enableActivity = 1, .enableStepCounting = 1});
      // The bodies read steps() before they move, so a first message has to be there by then.
      rest(6);
      body();
    });
  }

 private:
  // Default-seeded and new for each test, so a ride shakes the same way in every run.
  std::mt19937 random_;
};

TEST_F(QvmActivityTest, CountsStepsOfEveryPaceButNotAFewJolts) {
  runReporting([this] {
    // Two cases expect nothing: six steps are too few to be a walk, and a bounce of 0.04 is too
    // weak.
    const struct {
      int steps;
      float cadence, bounce, impact;
      int counted;
    } cases[] = {{6, 1.8f, 0.3f, 0, 0},   {60, 1.4f, 0.25f, 0, 60}, {60, 1.4f, 0.15f, 1, 60},
                 {60, 2.1f, 0.5f, 0, 60}, {90, 3.1f, 1.2f, 0, 90},  {60, 2, 0.04f, 0, 0}};
    for (const auto& [made, cadence, bounce, impact, counted] : cases) {
      const std::uint32_t before = steps();
      walk(made, cadence, bounce, impact);
      // Steps may be credited late, so the count is read after a long rest.
      rest(11);
      // The tolerance is an integer division: 4 steps of 60, 6 of 90, and none where nothing may
      // be counted.
      EXPECT_NEAR(steps() - before, counted, counted / 15) << cadence;
    }
  });
}

TEST_F(QvmActivityTest, ASwingingArmShowsStridesButItsStepsCountFromTheFirst) {
  runReporting([this] {
    move(60 / 1.9f, [](float t) {
      const float step = 2 * kQvmPi * 1.9f * t;
      // The swing at half the step frequency is more than three times as strong as the step
      // itself. Counting its periods would give 30, not 60.
      return QvmVector3f{0.35f * std::sin(step / 2) + 0.1f * std::sin(step), 0.1f * std::sin(step) - 1, 0};
    });
    rest(11);
    EXPECT_NEAR(steps(), 60, 4);
  });
}

TEST_F(QvmActivityTest, APromptSessionHearsOfStartAndStop) {
  runReporting([this] {
    command(QvmValueCommand{QvmCommand::kActivitySessionOverride, QvmPedometer::kPromptSession});
    rest(2);
    walk(30, 1.8f, 0.3f);
    rest(5);
    std::string changes;
    // Joining two bytes of each message into one string checks the number of messages and their
    // order as well as their values.
    for (const std::string& message : messages(QvmMessage::kStillness))
      changes += std::to_string(message[1]) + ":" + std::to_string(message[2]) + " ";
    EXPECT_EQ(changes, "1:0 3:6 1:5 ");
    EXPECT_NEAR(steps(), 30, 3);
  });
}

TEST_F(QvmActivityTest, APromptSessionLosesNoStepAfterAStop) {
  runReporting([this] {
    command(QvmValueCommand{QvmCommand::kActivitySessionOverride, QvmPedometer::kPromptSession});
    rest(2);
    // Pauses 0.3 s apart let the next walk begin at different moments after the stop.
    for (const float pause : {3.0f, 3.3f, 3.6f, 3.9f, 4.2f, 4.5f, 4.8f, 5.1f}) {
      const std::uint32_t before = steps();
      walk(8, 1.8f, 0.3f);
      rest(pause);
      EXPECT_GE(steps() - before, 7u) << pause;  // the last one fades into the rest
    }
  });
}

TEST_F(QvmActivityTest, HardStepsMakeNoRun) {
  runReporting([this] {
    // The impact is three times the bounce here and still means a walk; the run below also has a
    // faster cadence and a larger bounce.
    walk(60, 1.9f, 0.4f, 1.2f);
    EXPECT_EQ(code(), QvmActivity::kWalking);
    walk(60, 2.7f, 1.1f, 2);
    EXPECT_EQ(code(), QvmActivity::kRunning);
  });
}

TEST_F(QvmActivityTest, ARideLastsThroughAStopAndEndsWithAWalk) {
  runReporting([this] {
    drive(40);
    EXPECT_EQ(code(), QvmActivity::kDriving);
    EXPECT_EQ(activity().stable, 1);
    EXPECT_EQ(activity().stabilityGrade, 2);
    // The same rest that would otherwise be plain stillness counts as standing in a vehicle after
    // a ride.
    rest(20);
    EXPECT_EQ(code(), QvmActivity::kStaticInVehicle);
    walk(25, 1.8f, 0.3f);
    EXPECT_EQ(code(), QvmActivity::kWalking);
  });
}

TEST_F(QvmActivityTest, TheHostsHintsDecide) {
  runReporting([this] {
    command(QvmBluetoothCommand{QvmCommand::kBluetooth, 1, 0});
    rest(3);
    EXPECT_EQ(code(), QvmActivity::kStaticInVehicle);
    // Adding 0 promotes small integer fields to int, so a failure prints them as numbers.
    EXPECT_EQ(std::tuple(activity().certainty + 0, activity().vehicleGrade + 0, activity().motionFlags + 0),
              std::tuple(3, 4, 16));
    // The simulated state has to win over the vehicle that the Bluetooth hint has just
    // established.
    command(QvmSimulateMotionStateCommand{QvmCommand::kSimulateMotionState, 1, 0x20});
    command(QvmOverrideCommand{QvmCommand::kStepOverride, 1, 9});
    rest(0.4f);
    EXPECT_EQ(code(), 0x20u);
    EXPECT_EQ(activity().stepOverride, 9);
  });
}

TEST_F(QvmActivityTest, SpeedWithoutStepsIsAVehicle) {
  runReporting([this] {
    // The device lies still meanwhile, so speed is the only evidence.
    for (int i = 0; i < 8; ++i) {
      command(QvmGpsSpeedCommand{QvmCommand::kGpsSpeed, QvmGpsSpeedCommand::kCurrent, 20 << 24, 0, -1, 0, 0});
      rest(1);
    }
    EXPECT_EQ(activity().vehicleGrade, 2);
    EXPECT_EQ(radio.received.back()[0], QvmRadioMotion::kInVehicle);
  });
}

TEST_F(QvmActivityTest, ClassesLeadThroughMoving) {
  using Fsm = QvmActivityFsm;
  // One continuous story, in which the outcome of a row depends on those before it. The first 0x10
  // leads to kMoving and the second to kWalking, while 0x40 goes from there to kRunning at once.
  // From kMoving, 0x30000 gives kCycling at speed 5 but kWalking at speed 8.
  const struct {
    std::uint32_t code;
    float speed;
    Fsm::State state;
  } story[] = {{0x10, 0, Fsm::kMoving},    {0x10, 0, Fsm::kWalking},   {2, 0, Fsm::kWalking},
               {0x40, 0, Fsm::kRunning},   {0x30000, 5, Fsm::kMoving}, {0x30000, 5, Fsm::kCycling},
               {0x81000, 0, Fsm::kMoving}, {0x81000, 0, Fsm::kMoving}, {0x30000, 8, Fsm::kWalking}};
  Fsm fsm;
  fsm.reset();
  for (const auto& each : story) {
    fsm.takeActivity(each.code, each.speed);
    EXPECT_EQ(fsm.state(), each.state) << "step " << &each - story;
  }
  EXPECT_EQ(fsm.classRecord().certainty, QvmActivity::kUnsure);

  // The shares add up to 1. Taking 0.05 each from the fourth and the last and giving them to the
  // second turns a walk into an unknown motion.
  EXPECT_EQ(QvmMotionClassifierPelko2::decide({0.2f, 0, 0, 0.35f, 0, 0, 0.45f}), QvmActivity::kWalking);
  EXPECT_EQ(QvmMotionClassifierPelko2::decide({0.2f, 0.1f, 0, 0.3f, 0, 0, 0.4f}), QvmActivity::kUnknown);
  EXPECT_EQ(QvmMotionClassifierPelko2::decide({0.3f, 0.25f, 0.25f, 0.2f}), QvmActivity::kCyclingOnLeg);
}

TEST_F(QvmActivityTest, PeaksStandOutFromTheirFeet) {
  QvmSpectrum spectrum{};
  // The 4 lands at index 10 and the 3 at index 12.
  std::ranges::copy(std::array{0.5f, 1.0f, 2.0f, 4.0f, 1.0f, 3.0f}, &spectrum[7]);  // the second maximum is too close
  spectrum[40] = 5;
  spectrum[60] = 0.11f;
  const QvmPeakList peaks = QvmPeakLists::findPeaks(spectrum, 50, {0.4f, 12, 0.1f, 0.42f});
  // Index 40 of a spectrum with steps of 50 / 256 Hz is 7.8125 Hz, and index 10 is 1.953125 Hz.
  // The higher peak comes first.
  EXPECT_FLOAT_EQ(peaks[0].frequency, 7.8125f);
  // This equals (5 - 0.1) / 5; the 0.8125 below equals (4 - 0.75) / 4, where 0.75 is the mean of
  // 0.5 and 1 beside the peak.
  EXPECT_FLOAT_EQ(peaks[0].prominence, 0.98f);
  EXPECT_FLOAT_EQ(peaks[1].frequency, 1.953125f);
  EXPECT_FLOAT_EQ(peaks[1].prominence, 0.8125f);
  // A frequency of 0 marks an unused place: the 0.11 at index 60 hardly rises above the floor and
  // is no peak.
  EXPECT_EQ(peaks[2].frequency, 0);
}

TEST_F(QvmActivityTest, StepFiltersHaveTheirCorners) {
  for (const auto& [frequency, corner] :
       {std::pair{1.0f, 2.75f}, {2.6f, 3.25f}, {3.2f, 3.73f}, {3.9f, 4.24f}, {6.0f, 4.75f}}) {
    // The filter is symmetric about 31.5, so its 32 stored coefficients stand for 64 and each
    // counts twice. The sum is the gain at the corner for 50 samples a second, where 0.707 is the
    // half-power point.
    float gain = 0;
    for (int i = 0; i < 32; ++i)
      gain += 2 * QvmStepFilter::select(frequency).half[i] * std::cos(2 * kQvmPi * corner / 50 * (31.5f - i));
    EXPECT_NEAR(gain, 0.707, 0.03) << frequency;
  }
}

TEST_F(QvmActivityTest, ImpossibleCountsAreCutAndStridesFollowTheHeight) {
  // The correction remembers earlier calls, so the order of the pairs matters: 9 is credited with
  // 4 first and with 5 the next time.
  QvmStepCountCorrection correction;
  for (const auto& [detected, credited] :
       {std::pair{6, 6}, {12, 6}, {13, 6}, {9, 4}, {9, 5}, {7, 4}, {7, 5}, {7, 5}, {8, 5}})
    EXPECT_EQ(correction.apply(detected, 2.56f, QvmStepFrequencyTracker::kStroll), credited) << detected;

  QvmGaitClassifier gait;
  gait.gaitClass = 0;
  EXPECT_NEAR(gait.stride(180, {0.6f, 1, 1.1f}), 77.6, 0.1);
  // An absurd height ends at the upper limit of the stride.
  EXPECT_EQ(gait.stride(1e9f, {0.6f, 1, 1.1f}), 244);
}

TEST_F(QvmActivityTest, TheAltitudeFilterLagsByHalfItsWindowAndStartsOverAfterAGap) {
  QvmAltitudeFilter filter;
  std::optional<QvmAltitudeFilter::Output> output;
  std::uint64_t time = 0;
  // Pressure falls by one per sample, which makes the lag readable: the output is 63.5 samples
  // behind in pressure and 64 samples of 40 ms, or 2.56 s, behind in time.
  for (int i = 0; i < 200; ++i) output = filter.feed(100'000 - i, time += 40 * kQvmMillisecond);
  EXPECT_NEAR(time - output->time, 2'560'000, 2);
  EXPECT_NEAR(output->pressure, 100'000 - 199 + 63.5, 0.01);
  EXPECT_NEAR(output->range, 21 / 11.87, 0.02);
  // The samples have come every 40 ms, so 80 ms is a gap; the window is empty again and there is
  // no output.
  EXPECT_FALSE(filter.feed(100'000, time + 80 * kQvmMillisecond));
  EXPECT_NEAR(QvmAltitudeFilter::altitudeOf(89'874.6f), 1000, 0.1);
}

TEST_F(QvmActivityTest, WhatIsLeftOfAClimbIsCarriedOverOrRoundedUp) {
  run([] {
    QvmFloorTracker tracker;
    QvmStepRecord record{};
    float altitude = 0;
    // Spreads the metres evenly over the records, each of them 64 altitudes at 40 ms followed by
    // five steps.
    const auto go = [&](int records, float metres) {
      for (int i = 0; i < records; ++i) {
        for (int sample = 0; sample < 64; ++sample)
          tracker.addAltitude(altitude += metres / records / 64, record.time += 40 * kQvmMillisecond);
        record.totalSteps += 5;
        // Puts the step record just behind the last altitude that belongs to it.
        ++record.time;
        tracker.addSteps(record);
      }
    };
    go(6, 0);
    go(8, 7.5f);
    go(6, 0);
    EXPECT_EQ(tracker.floorsAscended(), 2u);
    // A dip of 1.5 m that is climbed again adds no floor in either direction.
    go(2, -1.5f);
    go(6, 0);
    go(2, 1.5f);
    go(6, 0);
    EXPECT_EQ(tracker.floorsAscended(), 2u);
    // A real descent counts as one floor down and also closes the climb, whose remainder is
    // rounded up to the third floor.
    go(3, -2.5f);
    go(6, 0);
    EXPECT_EQ(tracker.floorsAscended(), 3u);
    EXPECT_EQ(tracker.floorsDescended(), 1u);
  });
}

}  // namespace
