#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <iterator>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "sensfirm/Motion/Pelko/Vnx/QvmAlarms.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmProviders.h"
#include "tests/sensfirm/Motion/MotionTest.h"

namespace {

using QvmVnxServiceTest = MotionTest;
using namespace std::string_literals;
using Strings = std::vector<std::string>;

TEST_F(QvmVnxServiceTest, QueuesSixCommandsOfTheRightLength) {
  runMotion([this] {
    for (const std::string& bad : {""s, "\1abc"s, "\1abcde"s, "\7"s, "\x41"s, std::string(300, 22)})
      EXPECT_EQ(request(qvma, bad), VNX_ST_UNSUPPORTED);
    EXPECT_EQ(Vnx_service_command(&qvma, 33, "\1abcd", 5), VNX_ST_UNSUPPORTED);
    for (const char last : "12345") EXPECT_EQ(request(qvma, "\1abc"s + last), VNX_ST_OK);
    EXPECT_EQ(request(qvma, "\1lost"), VNX_ST_BUSY);
    pass();
    ASSERT_EQ(messages(QvmMessage::kPing).size(), 6u);
    EXPECT_EQ(messages(QvmMessage::kPing)[1], "\1abc2\0\0\0"s);
    EXPECT_EQ(request(qvma, "\1more"), VNX_ST_OK);
  });
}

TEST_F(QvmVnxServiceTest, SendsItsLogOnlyToAnAwakeHostThatWantsIt) {
  runMotion([this] {
    command(QvmValueCommand{QvmCommand::kPing, 1});
    EXPECT_EQ(messages(QvmMessage::kLog).size(), 0u);
    command(QvmConfigureCommand{.logLevel = 1});
    reports.clear();
    service.setEndpointEnabled(nullptr, false);
    command(QvmValueCommand{QvmCommand::kPing, 7});
    EXPECT_EQ(messages(QvmMessage::kLog).size(), 0u);
    service.setEndpointEnabled(nullptr, true);
    QVM_LOG("later");
    pass();
    const auto packet = last<QvmLogRing::Packet>(QvmMessage::kLog);
    const Strings lines = decodeLog({packet.words.begin(), packet.words.begin() + packet.count});
    EXPECT_EQ(Strings(lines.begin() + 1, lines.end()), (Strings{"Ping %d 7", "later"}));
  });
}

TEST_F(QvmVnxServiceTest, RepeatsOnlyTheStateThatItHasSentSinceItWasEnabled) {
  runMotion([this] {
    QvmConfigureCommand wanted{.enableActivity = 1, .enableStepCounting = 1, .enableOnBodyDetection = 1};
    const auto repeated = [&] {
      reports.clear();
      wanted.sendState = 1;
      command(wanted);
      std::vector<int> types;
      for (const Report& report : reports) types.push_back(report.bytes[0]);
      return types;
    };
    EXPECT_EQ(repeated(), std::vector{27});
    command(QvmActivityParametersCommand{
        .code = QvmCommand::kActivityParameters, .choices = {8, 9}, .height = 1.8f, .others = {5}, .time = 0});
    feel(6 * kQvmSecond, kFaceUp);
    EXPECT_EQ(repeated(), (std::vector{27, 3, 4, 28, 21, 13}));
    EXPECT_EQ(messages(21)[0].substr(0, 9), "\x15\x08\x09\0"s + bytesOf(1.8f) + "\5");

    wanted.enableThreshold = 1;
    EXPECT_EQ(repeated(), std::vector{6});
    wanted.enableThreshold = wanted.enableStepCounting = 0;
    command(wanted);
    wanted.enableStepCounting = 1;
    EXPECT_EQ(repeated(), (std::vector{27, 3, 21, 13}));
  });
}

TEST_F(QvmVnxServiceTest, WakesASleepingHostOnce) {
  runMotion([this] {
    for (const bool awake : {true, false, true, false}) {
      service.setEndpointEnabled(nullptr, awake);
      service.wakeHost(9);
      service.wakeHost(1);
    }
    EXPECT_EQ(messages(QvmMessage::kWake), Strings(2, "\x08\x09\0\0\0\0\0\0"s));
    EXPECT_EQ(reports.back().flags, 0x1a0002u);
  });
}

TEST_F(QvmVnxServiceTest, HandsPropertiesOn) {
  runMotion([this] {
    QvmSubscriber<QvmChargerStatus> charger(qvmEvents.charger);
    QvmSubscriber<std::uint32_t> rate(qvmEvents.gyroRate);
    for (QvmEventSubscriber* each : std::initializer_list<QvmEventSubscriber*>{&charger, &rate})
      each->attach(
          RunLoop::current(), [](void*) { return false; }, nullptr);
    EXPECT_EQ(Vnx_service_set_property(&qvma, 214, "12345678\7", 9), VNX_ST_OK);
    EXPECT_EQ(bytesOf(charger.read()), "12345678\7"s + std::string(8, 0));
    const std::uint32_t hertz[] = {200, 50};
    service.propertyChanged(0, &hertz[0], 4, &gyro.row);
    service.propertyChanged(0, &hertz[1], 4, &accel.row);
    EXPECT_EQ(rate.read(), 200u);
    EXPECT_EQ(Vnx_service_set_property(&qvma, 212, "\1", 1), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(set(qvma, 215, 1), VNX_ST_UNSUPPORTED);
  });
}

TEST_F(QvmVnxServiceTest, TellsTheRadiosHowTheDeviceMoves) {
  runMotion([this] {
    static std::string answer;
    const auto completion = [](void*, std::uintptr_t, const void* data, std::uint32_t length, std::uint32_t key) {
      answer = std::to_string(key) + std::string(static_cast<const char*>(data), length);
    };
    const auto configure = [&](const std::string& data) {
      return Vnx_service_send_data_async(&qvma, 2, data.data(), data.size(), nullptr, completion, nullptr);
    };
    const auto toBaseband = [this] {
      std::string sent;
      for (const Report& report : std::exchange(reports, {}))
        if (report.code == VNX_REPORT_INTERNAL) sent += report.bytes.substr(10, report.bytes[1] - 10);
      return sent;
    };
    EXPECT_EQ(toBaseband(), "B");
    EXPECT_EQ(configure("A\1\0"s), VNX_ST_UNSUPPORTED);
    EXPECT_EQ(configure("@\4\0"s), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(answer, "4\xc2\x02\0\xe0@"s);
    EXPECT_EQ(configure("@\3\0"s), VNX_ST_OK);
    EXPECT_EQ(answer, "0\0\0\0\0@"s);
    EXPECT_EQ(toBaseband(), "A\1C\0"s);

    qvmEvents.activityState.publish({.activity = {.code = QvmActivity::kDriving, .certainty = 1}});
    pass();
    EXPECT_EQ(toBaseband(), "A\3");
    EXPECT_EQ(radio.received.back(), "\3\0\0\0\0"s);
    const struct {
      std::uint8_t enabled, value;
      std::string sent;
    } overrides[] = {{1, 4, "A\4"}, {1, 4, ""}, {1, 6, "C\x81"},  {1, 6, ""},
                     {1, 7, "C\1"}, {1, 8, ""}, {0, 6, "A\3C\0"s}};
    for (const auto& [enabled, value, sent] : overrides) {
      command(QvmOverrideCommand{QvmCommand::kOverrideGpio, enabled, value});
      EXPECT_EQ(toBaseband(), sent) << int{value};
    }
  });
}

TEST_F(QvmVnxServiceTest, ASleepingHostGetsOnlyNews) {
  runMotion([this] {
    command(QvmConfigureCommand{.enableActivity = 1, .enableStepCounting = 1});
    service.setEndpointEnabled(nullptr, false);
    std::uint64_t time = 0;
    const auto onQvma = [this](const std::function<void()>& publish) {
      publish();
      pass();
    };
    for (const std::uint32_t code : {0x10, 0x10, 0x40})
      onQvma([&] { qvmEvents.activity.publish({.activity = {.code = code, .time = ++time}}); });
    EXPECT_EQ(messages(QvmMessage::kActivity).size(), 2u);

    const auto steps = [&](std::uint32_t total) {
      QvmStepRecord record{};
      record.totalSteps = total;
      record.time = ++time;
      record.steps = 256;
      onQvma([&] { qvmEvents.steps.publish(record); });
    };
    for (const std::uint32_t total : {5, 5, 5, 9}) steps(total);
    onQvma([] { qvmEvents.elevation.publish({.floorsAscended = 3}); });
    for (const std::uint32_t total : {9, 9, 9}) steps(total);
    std::vector<std::uint32_t> totals;
    for (const std::string& message : messages(QvmMessage::kSteps)) totals.push_back(as<std::uint32_t>(message, 4));
    EXPECT_EQ(totals, (std::vector<std::uint32_t>{5, 5, 9, 9, 9}));
    EXPECT_EQ(as<std::uint32_t>(messages(QvmMessage::kSteps).back(), 8), 3u);
    EXPECT_EQ(messages(QvmMessage::kSteps).back()[36], 0);
  });
}

TEST_F(QvmVnxServiceTest, AlarmsFollowSequencesOfActivities) {
  runMotion([this] {
    for (std::uint32_t trigger = 0; trigger <= 22; ++trigger)
      command(QvmSetAlarmCommand{QvmCommand::kSetAlarm, 0, trigger, 3 * kQvmSecond});
    command(QvmSetAlarmCommand{QvmCommand::kSetAlarm, 1, QvmAlarms::kAlways, 0});
    std::uint64_t time = 100 * kQvmSecond;
    const auto firedBy = [&](std::uint32_t code, int seconds) {
      reports.clear();
      for (int i = 0; i < seconds; ++i, time += kQvmSecond) {
        qvmEvents.activityState.publish({time, {.code = code, .active = !QvmActivity::isStatic(code), .time = time}});
        pass();
      }
      std::vector<std::uint32_t> triggers;
      for (const std::string& message : messages(QvmMessage::kAlarm)) triggers.push_back(as<std::uint32_t>(message, 4));
      return triggers;
    };
    using Triggers = std::vector<std::uint32_t>;
    EXPECT_EQ(firedBy(1, 5), (Triggers{0, 5}));
    EXPECT_EQ(firedBy(0x1000, 12), (Triggers{6, 1, 4}));
    EXPECT_EQ(firedBy(0x10, 5), (Triggers{2, 10, 13}));  // the rest was too short for 11
    EXPECT_EQ(firedBy(0x40, 5), (Triggers{3, 12}));
    EXPECT_EQ(firedBy(4, 17), Triggers{});
    EXPECT_EQ(firedBy(0x10, 5), Triggers{11});
  });
}

TEST_F(QvmVnxServiceTest, TheBarometerSlowsDownAtRestAndIsCompensated) {
  runMotion([this] {
    EXPECT_EQ(barometer.interval(), 40'000u);
    command(QvmPressureBiasFitCommand{QvmCommand::kPressureBiasFit, 2, 100, 30});
    const std::int32_t sample[] = {0, 100 << 16, 35 << 16};
    Vnx_service_post_data(&barometer.row, VNX_REPORT_SERVICE_DATA, 0, 1, reinterpret_cast<const char*>(sample) + 2, 10);
    EXPECT_EQ(qvmHistories.pressure.samples.newest().pressure, 100'040);

    feel(12 * kQvmSecond, kFaceUp);
    EXPECT_EQ(barometer.interval(), 1'000'000u);
    feel(55 * kQvmSecond, kFaceUp);
    EXPECT_EQ(barometer.interval(), 0u);
    feel(kQvmSecond, {0, -1, 0});
    EXPECT_EQ(barometer.interval(), 40'000u);
  });
}

TEST_F(QvmVnxServiceTest, TheGyroscopesIntervalIsRoundedToANominalOne) {
  const std::uint32_t cases[][4] = {{9'000, 10'000, 7'500, 15'000},
                                    {15'000, 20'000, 15'000, 0xffff},
                                    {0, 1'000, 0, 1'125},
                                    {28'572, 28'572, 28'571, 0xffff}};
  for (const auto& [measured, interval, lower, upper] : cases) {
    const auto nominal = QvmGyroProvider::Nominal::of(measured);
    EXPECT_EQ(std::tuple(nominal.interval, nominal.lowerBound, nominal.upperBound), std::tuple(interval, lower, upper));
  }
}

TEST_F(QvmVnxServiceTest, SamplesReachTheHostInChunks) {
  runMotion([this] {
    command(QvmBufferSamplingCommand{QvmCommand::kBufferSampling, 50, 1, 1});
    // After the first two, a sample at rest takes 22 bits.
    feel(6'900 * kQvmMillisecond, kFaceUp);
    EXPECT_EQ(messages(QvmMessage::kSampleChunk).size(), 0u);
    feel(300 * kQvmMillisecond, kFaceUp);
    const Strings chunks = messages(QvmMessage::kSampleChunk);
    ASSERT_EQ(chunks.size(), 5u);
    for (std::size_t i = 0; i < chunks.size(); ++i) {
      EXPECT_EQ(chunks[i].substr(1, 5), char(i) + "\1\0\0\0"s);
      EXPECT_NEAR(as<std::uint16_t>(chunks[i], 6), i < 4 ? 200 : 183, i < 4 ? 0 : 2);
      EXPECT_EQ(chunks[i].substr(16, 2), i < 4 ? "\1\0"s : "\1\1"s);
    }
  });
}

TEST_F(QvmVnxServiceTest, ASlowReaderGoesOnWithTheOldestSample) {
  run([] {
    QvmPressureSubscriber reader(qvmHistories.pressure);
    for (std::uint64_t time = 0; time < 40; ++time) qvmHistories.pressure.push({0, 0, time});
    EXPECT_EQ(reader.next()->time, 8u);
    std::array<QvmPressureSample, 32> block;
    EXPECT_FALSE(reader.read(block));
    EXPECT_EQ(reader.next()->time, 9u);
  });
}

// Nothing that the host can say stops the library.
TEST_F(QvmVnxServiceTest, SurvivesCommandsWithoutSense) {
  runMotion([this] {
    constexpr std::uint32_t kWords[] = {0,          1,          0x7fc00000, 0x7f800000, 0xff800000,
                                        0x7f7fffff, 0xffffffff, 0x3f800000, 0x80000000, 0x01010101};
    std::mt19937 random;
    set(courseMotion, 0, 5000);
    for (int i = 0; i < 3000; ++i) {
      std::string bytes(1 + random() % 2 * 3, 1);
      while (bytes.size() < sizeof(QvmCommand)) bytes += bytesOf(kWords[random() % std::size(kWords)]);
      bytes[0] = random() % 38;
      bytes.resize(QvmCommand::lengthOf(bytes[0]));
      request(qvma, bytes);
      const float phase = i * 0.25f;
      feel(20 * kQvmMillisecond, {0, std::sin(phase), -1}, {10, 0, 0},
           QvmVector3f{std::cos(phase), std::sin(phase), std::sin(phase / 9)} * 40);
      barometer.post(VNX_REPORT_SERVICE_DATA, {25, 0, 0});
    }
    command(QvmValueCommand{QvmCommand::kPing, 77});
    EXPECT_EQ(as<std::uint32_t>(messages(QvmMessage::kPing).back(), 1), 77u);
  });
}

}  // namespace
