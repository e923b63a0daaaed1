#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "sensfirm/Motion/Shared/Math/QvmJacobi.h"
#include "sensfirm/Motion/Shared/Motion/Attitude/QvmAttitudeFilter.h"
#include "sensfirm/Motion/Shared/QvmDeltaEncoder.h"
#include "sensfirm/Motion/Shared/QvmFsm.h"
#include "tests/sensfirm/Motion/MotionTest.h"

namespace {

using namespace QvmQuaternion;
using QvmMathTest = KernelTest;

constexpr QvmMatrix3f kCovariance{{4, 1, -0.5f, 1, 3, 0.25f, -0.5f, 0.25f, 2}};

void expectCovariance(const QvmUDFactor3f& found, const QvmMatrix3f& expected) {
  for (std::size_t i = 0; i < 3; ++i)
    for (std::size_t j = 0; j < 3; ++j) EXPECT_NEAR(QvmUDFactor3::element(found, i, j), expected(i, j), 1e-4);
}

TEST_F(QvmMathTest, QuaternionsAndMatricesAgreeOnRotations) {
  for (const QvmVector3f turn : {QvmVector3f{0.3f, -0.2f, 0.5f}, QvmVector3f{3, 0.2f, 0.1f},
                                 QvmVector3f{0.1f, -3, 0.2f}, QvmVector3f{0.2f, 0.1f, 3}, QvmVector3f{}}) {
    constexpr QvmVector3f kVector{1, 2, 3};
    const QvmMatrix3f matrix = QvmMatrix3::fromRotationVector(turn);
    expectNear(rotate(fromRotationVector(turn), kVector), matrix * kVector, 1e-5f);
    expectNear(rotate(fromMatrix(matrix), kVector), matrix * kVector, 1e-5f);
    constexpr QvmVector3f kSecond{0, 0.7f, 0};
    expectNear(rotate(advance(fromRotationVector(turn), kSecond), kVector),
               matrix * QvmMatrix3::fromRotationVector(kSecond) * kVector, 1e-5f);
  }
}

TEST_F(QvmMathTest, TheHeadingStaysWhenTheDeviceIsRaised) {
  const QvmQuaternionf flat = fromRotationVector({0, 0, -120 * kQvmRadiansPerDegree});
  for (const float pitch : {0.0f, 0.5f, 1.5f, 2.0f})
    EXPECT_NEAR(headingDeg(advance(flat, {pitch, 0, 0})), 30, 0.01) << pitch;
}

TEST_F(QvmMathTest, FactoredCovariancesFollowTheKalmanEquations) {
  run([] {
    QvmUDFactor3f p;
    ASSERT_TRUE(QvmUDFactor3::factor(kCovariance, p));
    const QvmMatrix3f phi = QvmMatrix3::fromRotationVector({0.3f, -0.4f, 0.2f});
    QvmUDFactor3::timeUpdate(p, phi, {0.1f, 0.2f, 0.3f});
    const QvmMatrix3f before =
        phi * kCovariance * QvmMatrix3::transposed(phi) + QvmMatrix3::diagonal({0.1f, 0.2f, 0.3f});
    expectCovariance(p, before);

    constexpr QvmVector3f kRow{1, -2, 0.5f};
    const QvmVector3f spread = before * kRow;
    const QvmVector3f gain = spread / (QvmVector3::dot(kRow, spread) + 0.7f);
    expectNear(QvmUDFactor3::measurementUpdate(p, QvmMatrix3::outer({0, 1, 0}, kRow), {1, 0.7f, 1}, {9, 2, 9}),
               gain * 2, 1e-5f);
    expectCovariance(p, before - QvmMatrix3::outer(gain, spread));

    EXPECT_FALSE(QvmUDFactor3::factor(QvmMatrix3::diagonal({1, -1, 1}), p));
    EXPECT_FALSE(QvmUDFactor3::factor({{1, 2e-16f, 0, 0, 1, 0, 0, 0, 1}}, p));
  });
}

TEST_F(QvmMathTest, JacobiFindsEigenvectors) {
  const QvmSquareMatrix<3> matrix{{{4, 1, -0.5f}, {1, 3, 0.25f}, {-0.5f, 0.25f, 2}}};
  const QvmJacobi<3> eigen(matrix);
  for (std::size_t i = 0; i < 3; ++i) {
    const auto v = std::bit_cast<QvmVector3f>(eigen.vector(i));
    EXPECT_NEAR(QvmVector3::norm(v), 1, 1e-5);
    expectNear(kCovariance * v, v * eigen.value(i), 1e-5f);
  }
  EXPECT_EQ(eigen.smallest(), eigen.descending()[2]);
}

TEST_F(QvmMathTest, TriadIgnoresTheFieldsInclination) {
  run([] {
    const QvmQuaternionf truth = fromRotationVector({0.9f, -1.7f, 0.4f});
    const QvmVector3f field = rotate(conjugate(truth), {20, 0, -44});
    const auto solution = QvmAttitudeFilter::triad(field, {1, 0, 0}, 10, downInBody(truth), 90);
    ASSERT_TRUE(solution);
    expectNear(rotate(solution->attitude, {1, 2, 3}), rotate(truth, {1, 2, 3}), 1e-4f);
    expectNear(solution->covariance * downInBody(truth), downInBody(truth) * 0.1f,
               1e-5f);  // only north tells the heading
    EXPECT_FALSE(QvmAttitudeFilter::triad({0.1f, 0, -1}, {1, 0, 0}, 10, kDown, 90));
  });
}

TEST_F(QvmMathTest, StatisticsCoverTheNewestValues) {
  QvmRunningStats<3> running;
  QvmWindowStats<3> window;
  for (const float value : {100, 1, 2, 6}) {
    EXPECT_EQ(running.variance() == 0, running.count() < 3);
    running.push(value);
    window.push(value);
  }
  EXPECT_FLOAT_EQ(running.mean(), 3);
  EXPECT_FLOAT_EQ(window.mean(), 3);
  EXPECT_FLOAT_EQ(running.variance(), 14.0f / 3);
  EXPECT_FLOAT_EQ(window.variance(), 14.0f / 3);

  QvmTimedRing<4> ring;
  for (const QvmTimedValue value : {QvmTimedValue{1, 0}, {3, 1}, {3, 2}, {2, 3}}) ring.push(value);
  EXPECT_EQ(ring.maxFrom(0).time, 1u);
  EXPECT_EQ(ring.minFrom(1).time, 3u);
}

TEST_F(QvmMathTest, ALowPassFilterStartsFromAnAverage) {
  QvmDecimatedLowPassFilter3 filter(0.01f, 0.04f, 0.1f);
  for (const float value : {3, 6, 12}) EXPECT_FALSE(filter.feed({value, 0, 0}));
  EXPECT_FLOAT_EQ(filter.state().x, 7);
  EXPECT_TRUE(filter.feed({17, 0, 0}));
  EXPECT_NEAR(filter.state().x, 7.9516, 1e-4);
}

struct Door {
  enum State : std::uint8_t { kShut, kOpen, kJammed };
  enum Event : std::uint8_t { kPush = 5, kPull };
  using Fsm = QvmFsm<Door, State, Event>;

  bool isRusty() const { return rusty; }
  void swingBack() { fsm.dispatch(*this, kPull); }

  static constexpr Fsm::Row kRows[] = {
      {kShut, kPush, kJammed, &Door::isRusty},
      {kShut, kPush, kOpen, Fsm::alwaysTrue, &Door::swingBack},
      {kOpen, kPull, kShut},
      {kShut, kPush, kJammed},
  };
  Fsm fsm{kRows, 3};
  bool rusty = false;
};

std::vector<QvmLogRing::Packet> flushLog() {
  std::vector<QvmLogRing::Packet> packets;
  QvmLogRing::shared().flush(
      [](void* list, QvmLogRing::Packet& packet) { static_cast<decltype(packets)*>(list)->push_back(packet); },
      &packets);
  return packets;
}

std::vector<std::string> takeLog() {
  std::vector<std::uint32_t> words;
  for (const QvmLogRing::Packet& packet : flushLog())
    words.insert(words.end(), packet.words.begin(), packet.words.begin() + packet.count);
  return decodeLog(words);
}

TEST_F(QvmMathTest, AnActionDispatchesInTheNewStateAndOnlyOneRowFires) {
  run([] {
    Door door;
    EXPECT_FALSE(door.fsm.dispatch(door, Door::kPull));
    EXPECT_TRUE(door.fsm.dispatch(door, Door::kPush));
    EXPECT_EQ(door.fsm.state(), Door::kShut);
    const std::string format = "[FSM] %u,event,%u,transition,from,%u,to,%u";
    EXPECT_EQ(takeLog(), (std::vector{format + " 3 5 0 1", format + " 3 6 1 0"}));
    door.rusty = true;
    door.fsm.dispatch(door, Door::kPush);
    EXPECT_EQ(door.fsm.state(), Door::kJammed);
  });
}

TEST_F(QvmMathTest, TheLogKeepsWordsAndSaysWhenItLostSome) {
  run([] {
    using Packet = QvmLogRing::Packet;
    QVM_LOG_DETAIL("dropped");
    QvmLogRing::shared().setLevel(QvmLogRing::kDetail);
    QVM_LOG_DETAIL("%llu %.1f", std::uint64_t{2} << 32 | 1, 1.0);
    EXPECT_EQ(takeLog(), std::vector<std::string>{"%llu %.1f 1 2 1065353216"});

    for (int i = 0; i < 8; ++i) QVM_LOG("%d", i);
    std::vector<Packet> packets = flushLog();
    ASSERT_EQ(packets.size(), 2u);
    EXPECT_EQ(std::tuple(packets[0].count, packets[0].flags, packets[0].sequence), std::tuple(16, 0, 1));
    EXPECT_EQ(std::tuple(packets[1].count, packets[1].flags, packets[1].sequence), std::tuple(0, Packet::kLast, 2));

    for (int i = 0; i < 166; ++i) QVM_LOG("%d %d", i, 0);  // across the end
    const std::vector<std::string> lines = takeLog();
    ASSERT_EQ(lines.size(), 166u);
    EXPECT_EQ(lines.back(), "%d %d 165 0");

    for (int i = 0; i < 170; ++i) QVM_LOG("%d %d", i, 0);  // and over what is unread
    for (int i = 0; i < 170; ++i) QVM_LOG("%d %d", i, 0);
    flushLog();
    for (int i = 0; i < 600; ++i) QVM_LOG("full");
    packets = flushLog();
    ASSERT_FALSE(packets.empty());
    EXPECT_TRUE(packets[0].flags & Packet::kRecordsLost);
  });
}

TEST_F(QvmMathTest, DeltasAreCodedInTheLeastWidthAndCatchUpWhenTooLarge) {
  constexpr QvmDeltaEncoder::Format kFormat{{2, 3, 4, 5, 6, 7, 8, 9}, 988};
  QvmDeltaEncoder encoder(kFormat);
  for (const auto& [time, value] : {std::pair<std::uint64_t, std::int32_t>{3, -1}, {6, 300}, {8, 300}})
    EXPECT_FALSE(encoder.add(time, std::array{value}));
  std::string bits;
  for (const std::uint8_t byte : encoder.finish())
    for (int bit = 8; bit--;) bits += '0' + (byte >> bit & 1);
  EXPECT_EQ(bits,
            "1100"
            "000"
            "11" /* -1 */
            "0000"
            "111"
            "111111110" /* 255 */
            "1111"
            "101"
            "0111010" /* 46 */ "0");

  // A packet ends with the sample that fills it, also when every time is escaped, and every delta is as wide as can be.
  std::int32_t value = 1000;
  for (std::uint64_t i = 2; !encoder.add(i * i * i * 100, std::array{value, value}); ++i) value = -value;
  EXPECT_NEAR(encoder.finish().size(), 994, 6);
}

}  // namespace
