/*
 * Checks how one stream of samples is shared among clients with different wishes. Requests go in
 * through properties or straight into the controller's client table; samples then pass
 * shouldReport() and publish() and end up in FakeClient objects, whose times and counts are
 * compared. Sample times are made up but start from the real clock, because a client's first due
 * time depends on when it made its request. The last tests look at the combined intervals alone
 * and at the limit of the table.
 */
#include "sensfirm/Vnx/sensor/SensorController.h"

#include "tests/sensfirm/Vnx/sensor/SensorTest.h"

namespace {

using Times = std::vector<std::uint64_t>;

class SensorControllerTest : public HubTest {
 protected:
  // Samples from `first` on, one every 5 ms; returns the time after the last.
  static std::uint64_t feed(FakeSensor& sensor, std::uint64_t first, int count) {
    // The time advances for unwanted samples too, so a caller can go on from the result without a
    // gap.
    for (int i = 0; i < count; ++i, first += 5'000)
      if (sensor.shouldReport(first)) sensor.publish(VNX_REPORT_GYRO, first, 0, {1, 2, 3});
    return first;
  }
  static std::uint64_t now() { return Vnx_get_current_timestamp(); }
};

TEST_F(SensorControllerTest, EveryClientGetsItsOwnRate) {
  run([] {
    FakeSensor sensor("gyro");
    SensorController controller(&sensor);
    // Constructing a client registers its callback, but `silent` asks for no interval and must
    // therefore receive nothing.
    FakeClient fast(&sensor.row), slow(&sensor.row), late(&sensor.row), silent(&sensor.row);
    sensor.set(SensorProperty::kSampleInterval, 5'000, &fast);
    sensor.set(SensorProperty::kSampleInterval, 20'000, &slow);
    const std::uint64_t start = now() + 5'000;
    // The samples lie 0, 5, 10, 15, 20 and 25 ms after the start. The slow client is due at 0 and
    // 20 ms, the fast one at all six.
    std::uint64_t next = feed(sensor, start, 6);
    EXPECT_EQ(fast.samples.size(), 6u);
    EXPECT_EQ(slow.times(VNX_REPORT_GYRO), (Times{start, start + 20'000}));

    // Lets the clock catch up with the made-up sample times; otherwise `late` would join while the
    // samples are ahead of the clock, and its first due time would not match them.
    MVK_thread_sleep(next - now());
    sensor.set(SensorProperty::kSampleInterval, 20'000, &late);
    feed(sensor, next, 3);
    EXPECT_EQ(late.times(VNX_REPORT_GYRO), (Times{next}));
    EXPECT_TRUE(silent.samples.empty());
  });
}

TEST_F(SensorControllerTest, WithoutDecimationAllFollowTheFirstThatIsDue) {
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    FakeClient fast(&sensor.row), slow(&sensor.row);
    sensor.set(SensorProperty::kSampleInterval, 10'000, &fast);
    sensor.set(SensorProperty::kSampleInterval, 20'000, &slow);
    sensor.set(SensorProperty::kDecimation, 0);
    // The chip was configured for 10 ms. Now samples come twice as often as the fastest client
    // wants, so half of them have to be dropped for everyone.
    sensor.setDriverInterval(5'000);
    const std::uint64_t start = now() + 5'000;
    feed(sensor, start, 5);
    // Whenever the 10 ms client is due, the 20 ms client is served as well and gets three samples
    // instead of two.
    EXPECT_EQ(fast.times(VNX_REPORT_GYRO), (Times{start, start + 10'000, start + 20'000}));
    EXPECT_EQ(slow.times(VNX_REPORT_GYRO), fast.times(VNX_REPORT_GYRO));
  });
}

TEST_F(SensorControllerTest, SecondarySamplesGoToEveryClient) {
  run([] {
    FakeSensor sensor("gyro");
    SensorController controller(&sensor);
    FakeClient fast(&sensor.row), slow(&sensor.row);
    sensor.set(SensorProperty::kSampleInterval, 5'000, &fast);
    sensor.set(SensorProperty::kSampleInterval, 2'000'000, &slow);
    // The first sample reaches both clients and puts the slow one's next due time 2 s ahead.
    const std::uint64_t next = feed(sensor, now() + 5'000, 1);
    // Published without shouldReport(), so it is not counted and carries the number 1 of the
    // sample before it. It reaches the slow client long before that one is due.
    sensor.publish(VNX_REPORT_GYRO, next, 0, {}, PelkoSensor::kSecondary);
    ASSERT_EQ(slow.samples.size(), 2u);
    EXPECT_EQ(slow.samples[1].number, 1u);
    EXPECT_EQ(slow.samples[1].axes.stream, 1u);
  });
}

TEST_F(SensorControllerTest, AFasterSensorMovesWhatIsDueByHalfTheDifference) {
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    int client = 0;
    sensor.set(SensorProperty::kSampleInterval, 10'000, &client);
    // A reference into the controller's table, so the change of the due time below can be seen
    // through it.
    SensorClient& entry = *controller.clients().find(&client);
    const std::int64_t due = entry.nextDue;
    // From 10 ms to 5 ms is a difference of 5 ms; half of it, 2.5 ms, is added to the due time.
    sensor.setDriverInterval(5'000);
    EXPECT_EQ(entry.nextDue, due + 2'500);
  });
}

// Its clients are served by the samples that come: 5 ms apart here, though the chip counts in 1.25 ms.
TEST_F(SensorControllerTest, ASensorMayLeaveOutSamples) {
  run([] {
    FakeSensor sensor("gyro");
    SensorController controller(&sensor);
    FakeClient client(&sensor.row);
    sensor.set(SensorProperty::kSampleInterval, 6'000, &client);
    sensor.setDriverInterval(1'250);
    // The interval stays the same and just the factor is new, which must still take effect: 4 *
    // 1.25 ms = 5 ms between samples. That is the nearest to the 6 ms asked for, so none of the
    // four is dropped.
    sensor.setDriverInterval(1'250, 4);
    feed(sensor, now() + 5'000, 4);
    EXPECT_EQ(client.samples.size(), 4u);
  });
}

TEST_F(SensorControllerTest, DithersAllPacketsOfASampleAlike) {
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    sensor.noise = 3;
    FakeClient client(&sensor.row);
    sensor.set(SensorProperty::kSampleInterval, 5'000, &client);
    std::uint64_t time = now();
    std::map<std::int32_t, int> seen;
    // The third axis is at the top of the 32-bit range, so the noise is also applied where a sum
    // could overflow.
    for (int i = 0; i < 200; ++i) sensor.publish(VNX_REPORT_ACCEL, time += 5'000, 77, {1000, 2000, 0x7fffffff});
    // An acceleration goes out as two packets, filtered and unfiltered. Both must carry the same
    // noise, while the auxiliary value stays as it was.
    ASSERT_EQ(client.samples.size(), 400u);
    for (std::size_t i = 0; i < client.samples.size(); i += 2) {
      const auto& filtered = client.samples[i];
      const auto& unfiltered = client.samples[i + 1];
      EXPECT_EQ(unfiltered.code, VNX_REPORT_UNFILTERED_ACCEL);
      EXPECT_EQ(filtered.axes.values(), unfiltered.axes.values());
      EXPECT_EQ(filtered.axes.auxiliary, 77u);
      ++seen[filtered.axes.x];
    }
    // An amplitude of 3 gives offsets from -2 to 2, so 1000 turns into one of the five values from
    // 998 to 1002.
    EXPECT_EQ(seen.size(), 5u);
    EXPECT_EQ(seen.begin()->first, 998);
    EXPECT_EQ(seen.rbegin()->first, 1002);
  });
}

TEST_F(SensorControllerTest, OnlyTheHostsRequestMayCount) {
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    RecordingEndpoint host;
    Vnx_service_internal_command(&sensor.row, VNX_COMMAND_ATTACH_ENDPOINT, static_cast<HostEndpoint*>(&host));
    int other = 0;
    sensor.set(SensorProperty::kSampleInterval, 5'000, &other);
    sensor.set(SensorProperty::kSampleInterval, 20'000, static_cast<HostEndpoint*>(&host));
    // Normally the shortest interval wins, whoever asked for it.
    EXPECT_EQ(controller.currentSampleInterval(), 5'000u);
    sensor.set(SensorProperty::kTestMode, SensorController::kHostRate);
    EXPECT_EQ(sensor.get(SensorProperty::kSampleInterval), 20'000u);
    // One mode has to end before the next can begin. In the kOff mode no request counts, though
    // both clients still have theirs.
    sensor.set(SensorProperty::kTestMode, SensorController::kNoTest);
    sensor.set(SensorProperty::kTestMode, SensorController::kOff);
    EXPECT_EQ(sensor.get(SensorProperty::kSampleInterval), 0u);
  });
}

TEST_F(SensorControllerTest, BatchesAsTheMostUrgentClientNeeds) {
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    int a = 0, b = 0, idle = 0;
    // A batch interval without a sample interval does not count, or this 1 ms would win below.
    controller.clients().setRequest(SensorClient::kBatchInterval, 1'000, &idle);
    controller.setClientSampleInterval(10'000, &a);
    controller.setClientSampleInterval(20'000, &b);
    EXPECT_EQ(controller.effectiveBatchInterval(), 10'000u);
    // Only a has named a batch interval, so b, which has none, does not limit it.
    controller.clients().setRequest(SensorClient::kBatchInterval, 100'000, &a);
    EXPECT_EQ(controller.effectiveBatchInterval(), 100'000u);
    // b asks for 1 ms but gets samples 20 ms apart, so its wish is raised to 20 ms. That is still
    // less than the 100 ms of a and therefore wins.
    controller.clients().setRequest(SensorClient::kBatchInterval, 1'000, &b);
    EXPECT_EQ(controller.effectiveBatchInterval(), 20'000u);
  });
}

TEST_F(SensorControllerTest, ANinthClientStopsTheSystem) {
  runToPanic("mux table full", [] {
    ClientMux clients;
    // Clients are told apart by address alone, so nine array elements are nine clients. Eight fit,
    // and the ninth must stop the system rather than be dropped.
    char identities[9];
    for (char& identity : identities) clients.findOrAdd(&identity);
  });
}

}  // namespace
