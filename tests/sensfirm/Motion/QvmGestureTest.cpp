#include <algorithm>
#include <cmath>
#include <cstdint>
#include <string>
#include <vector>

#include "sensfirm/Motion/Shared/Math/QvmQuaternion.h"
#include "sensfirm/Motion/Shared/Motion/LiftToWake/QvmLiftToWakeDetector.h"
#include "sensfirm/Motion/Shared/Motion/Orientation/QvmOrientationDetector.h"
#include "tests/sensfirm/Motion/MotionTest.h"

namespace {

using namespace std::string_literals;
using Kinds = std::vector<int>;

class QvmLiftToWakeTest : public KernelTest {
 protected:
  void start(QvmVector3f degrees) {
    detector = {};
    detector.setCallback([](void* list, const QvmGestureNotification& n,
                            std::uint64_t) { static_cast<Kinds*>(list)->push_back(n.kind); },
                         &kinds);
    attitude = QvmQuaternion::fromRotationVector(degrees * kQvmRadiansPerDegree);
    move(3);
  }

  // Turns evenly by these degrees, with a swing along gravity, and returns what the detector has said meanwhile.
  Kinds move(float seconds, QvmVector3f degrees = {}, float swing = 0) {
    kinds.clear();
    const QvmVector3f rate = degrees * (kQvmRadiansPerDegree / seconds);
    for (int i = 0; i < std::lround(seconds * 100); ++i) {
      attitude = QvmQuaternion::advance(attitude, rate * 0.01f);
      time += 10 * kQvmMillisecond;
      detector.feedGyro(rate, time);
      detector.feedAccel(QvmQuaternion::downInBody(attitude) * (1 + swing * std::sin(i * kQvmPi / 25)), time);
    }
    return kinds;
  }
  Kinds gesture(QvmVector3f degrees, float seconds = 0.5f) {
    Kinds all = move(seconds, degrees);
    for (const int kind : move(1.5f)) all.push_back(kind);
    return all;
  }

  QvmLiftToWakeDetector detector;
  QvmQuaternionf attitude;
  Kinds kinds;
  std::uint64_t time = 0;
};

TEST_F(QvmLiftToWakeTest, NamesPoses) {
  using namespace QvmLift;
  const struct {
    QvmVector3f gravity;
    Pose pose;
    StartType start;
  } cases[] = {
      {{0, 0, -1}, kFlat, kFaceUp},
      {{0, -1, 0}, kViewing, kUpright},
      {{1, 0, 0}, kNoPose, kSideways},
      {{0, 0, 1}, kNoPose, kFaceDown},
      {{0, 1, 0}, kNoPose, kUpsideDown},
      {{0, -0.35f, -0.94f}, kLow, kFaceUp},
      {{0, -0.6f, 0.8f}, kOverhead, kFaceDown},
      {{0.52f, -0.78f, -0.34f}, kViewingAskew, kOblique},
      {{0, -0.7f, -0.7f}, kViewing, kInclined},
  };
  for (const auto& [gravity, pose, start] : cases) {
    EXPECT_EQ(viewPose(gravity), pose) << &gravity - &cases[0].gravity;
    EXPECT_EQ(startTypeOf(gravity), start);
  }
}

TEST_F(QvmLiftToWakeTest, SeesLiftsFromEveryStart) {
  run([this] {
    const struct {
      QvmVector3f start;
      QvmVector3f turn;
      bool isLift;
    } cases[] = {
        {{}, {50, 0, 0}, true},           {{90, 0, 0}, {-55, 0, 0}, true}, {{180, 0, 0}, {-130, 0, 0}, true},
        {{-90, 0, 0}, {140, 0, 0}, true}, {{0, 90, 0}, {0, 0, 90}, true},  {{-45, 0, 0}, {90, 0, 0}, true},
        {{}, {-50, 0, 0}, false},         {{}, {0, 0, 180}, false},        {{}, {0, 35, 0}, true},
        {{}, {10, 0, 0}, false},
    };
    for (const auto& each : cases) {
      start(each.start);
      EXPECT_EQ(std::ranges::count(gesture(each.turn), 1), each.isLift) << "case " << &each - cases;
    }
  });
}

TEST_F(QvmLiftToWakeTest, ADetectionEndsWithThePutDownOrAfterAMinute) {
  run([this] {
    start({});
    EXPECT_EQ(gesture({50, 0, 0}), (Kinds{4, 1}));
    EXPECT_EQ(gesture({-50, 0, 0}), Kinds{2});
    move(3);
    EXPECT_EQ(gesture({50, 0, 0}), (Kinds{4, 1}));
    EXPECT_EQ(move(60), Kinds{});
    EXPECT_EQ(detector.state(), detector.kIdle);
  });
}

TEST_F(QvmLiftToWakeTest, LoweringAfterTheControlMarkIsNoLift) {
  run([this] {
    start({90, 0, 0});
    detector.markControl();
    move(2);
    EXPECT_EQ(gesture({-55, 0, 0}), (Kinds{4, 7}));
  });
}

TEST_F(QvmLiftToWakeTest, ARunnersLiftIsSeenByTheGyroscope) {
  run([this] {
    start({0, 90, 0});
    move(3, {}, 1.8f);
    for (int i = 0; i < 2; ++i) detector.feedActivity({.code = QvmActivity::kRunning, .certainty = 2, .time = time});
    EXPECT_EQ(kinds, Kinds{5});
    EXPECT_EQ(move(2, {}, 1.8f), Kinds{});
    EXPECT_EQ(gesture({0, -90, 0}, 0.3f), (Kinds{4, 1}));
    move(2);
    for (int i = 0; i < 2; ++i) detector.feedActivity({.code = QvmActivity::kWalking, .certainty = 2, .time = time});
    EXPECT_EQ(kinds, Kinds{6});
  });
}

using QvmGestureServiceTest = MotionTest;

TEST_F(QvmGestureServiceTest, QueuedNotificationsPassAsTheDetectorsDo) {
  runMotion([this] {
    const auto kindsAfter = [this](const Kinds& queued) {
      reports.clear();
      for (const int kind : queued) request(gesture, "\3"s + char(kind) + bytesOf(50 * kQvmMillisecond));
      feel(300 * kQvmMillisecond, kFaceUp);
      Kinds kinds;
      for (const std::string& message : messages(6, &gesture)) kinds.push_back(message[1]);
      return kinds;
    };
    EXPECT_EQ(kindsAfter({4, 4, 1, 5}), (Kinds{4, 1, 5}));
    EXPECT_EQ(reports.back().flags, 0x70002u);
    EXPECT_EQ(gyro.interval(), 10'000u);
    gesture.service->setEndpointEnabled(nullptr, false);
    EXPECT_EQ(kindsAfter({6, 1, 2}), Kinds{1});
    EXPECT_EQ(gyro.interval(), 0u);
    cover.closed = 1;
    EXPECT_EQ(kindsAfter({1}), Kinds{});

    for (std::uint32_t i = 0; i < 17; ++i) {
      const std::string bytes = "\3"s + char(i < 16) + bytesOf(kQvmSecond);
      std::uint32_t done = 9, length = sizeof done;
      Vnx_service_command(&gesture, kQvmHostCommand, bytes.data(), bytes.size(), &done, &length);
      EXPECT_EQ(done, i != 15);
    }
    for (const std::string& bad : {""s, "\1abcd"s, "\5ab"s}) EXPECT_EQ(request(gesture, bad), VNX_ST_UNSUPPORTED);
  });
}

TEST_F(QvmGestureServiceTest, OrientationsNeedAClearAxis) {
  run([] {
    const struct {
      std::uint8_t formFactor;
      QvmVector3f gravity;
      int code;
    } cases[] = {
        {1, {0.1f, -0.7f, -0.7f}, 1}, {1, {0.65f, -0.76f, 0}, 0},  {1, {-0.6f, 0, -0.8f}, 0},
        {2, {-0.6f, 0, -0.79f}, 3},   {2, {0, -0.55f, -0.83f}, 1}, {2, {0, 0.55f, -0.83f}, 0},
        {1, {0.3f, 0.3f, 0.9f}, 6},   {1, {1, 0, 0}, 4},
    };
    for (const auto& each : cases) {
      QvmOrientationDetector detector;
      detector.formFactor = each.formFactor;
      for (std::uint64_t i = 1; i <= 50; ++i) detector.feedAccel({each.gravity, i * 10 * kQvmMillisecond});
      EXPECT_EQ(detector.code(), each.code) << "case " << &each - cases;
    }
  });
}

TEST_F(QvmGestureServiceTest, OnlyAnEvenTurnAboutZIsSustained) {
  run([] {
    constexpr QvmVector3f kUpright{0, -1, 0};
    const struct {
      std::vector<float> rates;  // about z
      float offAxis;
      QvmVector3f gravity;
      bool sustained;
    } cases[] = {
        {{150, 150, 150, 150, 150}, 20, kUpright, true},
        {{150, 150, 150, 150}, 20, kUpright, false},
        {{150, 150, 150, 150, 150}, 80, kUpright, false},
        {{150, 150, 150, 150, 150}, 20, kFaceUp, false},
        {{150, 150, 150, 150, 150, 120}, 20, kUpright, false},
        {{150, 150, 150, 150, 150, -10, 150}, 20, kUpright, false},
    };
    for (const auto& each : cases) {
      QvmRotationTracker tracker;
      for (const float rate : each.rates) tracker.feed({each.offAxis, 0, rate}, true, each.gravity);
      EXPECT_EQ(tracker.isRotatingAboutZ(), each.sustained) << "case " << &each - cases;
    }
  });
}

TEST_F(QvmGestureServiceTest, TheOrientationReachesItsThreeListeners) {
  runMotion([this] {
    command(QvmConfigureCommand{.enableActivity = 1});
    feel(4 * kQvmSecond, {0, 0, 1});
    EXPECT_EQ(touch.received, (std::vector{"\0\0\0"s, "\6\0\0"s, "\6\0\2"s}));
    feel(kQvmSecond, {0, -1, 0});
    EXPECT_EQ(messages(QvmMessage::kStaticInterval).size(), 1u);
    EXPECT_EQ(touch.received.back(), "\0\1\0"s);
    const std::string report = messages(2, &orientation).back();
    reports.clear();
    orientation.service->setEndpointEnabled(nullptr, true);
    EXPECT_EQ(messages(2, &orientation), std::vector{report});
    EXPECT_EQ(request(orientation, "\4\1"), VNX_ST_BAD_ARGUMENT);
  });
}

}  // namespace
