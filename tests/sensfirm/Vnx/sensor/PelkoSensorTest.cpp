/*
 * Drives a sensor through its service properties and commands, and checks what reaches the chip
 * and what comes back. Test bodies attach a SensorController to a FakeSensor, then make requests
 * under the address of some local object, which stands for the client. The sensor combines the
 * requests and calls the fake chip, whose record takeCalls() returns and empties, so a check sees
 * just the calls since the previous take. Replies are read back as plain arrays or packed records,
 * so their sizes and field order are part of what is tested.
 */
#include "sensfirm/Vnx/sensor/PelkoSensor.h"

#include "sensfirm/Vnx/systick/Systick.h"
#include "tests/sensfirm/Vnx/sensor/SensorTest.h"

namespace {

class PelkoSensorTest : public HubTest {};

TEST_F(PelkoSensorTest, HasPowerWhileAnyClientWantsSamples) {
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    int a = 0, b = 0;
    // The first request takes all three steps in this order. With no batch interval asked for, the
    // batch follows the sample interval, hence 20000 twice.
    sensor.set(SensorProperty::kSampleInterval, 20'000, &a);
    EXPECT_EQ(sensor.takeCalls(), "enable;activate;configure 20000 20000;");
    // The faster of the two requests wins. The chip is enabled already, so that step is not
    // repeated, but activate is.
    sensor.set(SensorProperty::kSampleInterval, 10'000, &b);
    EXPECT_EQ(sensor.takeCalls(), "activate;configure 10000 10000;");
    // Client a has named no batch interval and does not hold the batch down to its own 20 ms.
    sensor.set(SensorProperty::kBatchInterval, 100'000, &b);
    EXPECT_EQ(sensor.takeCalls(), "configure 10000 100000;");
    // An interval of 0 withdraws the request. The 100 ms batch of b goes with it, although it was
    // not cleared separately, and a's 20 ms counts again.
    sensor.set(SensorProperty::kSampleInterval, 0, &b);
    EXPECT_EQ(sensor.takeCalls(), "activate;configure 20000 20000;");
    // With the last request gone the chip is shut down in reverse: deactivate, then disable.
    sensor.set(SensorProperty::kSampleInterval, 0, &a);
    EXPECT_EQ(sensor.takeCalls(), "deactivate;disable;");
    EXPECT_EQ(sensor.get(SensorProperty::kSampleInterval), 0u);
    EXPECT_FALSE(sensor.shouldReport(Vnx_get_current_timestamp()));
  });
}

TEST_F(PelkoSensorTest, TriesAgainAfterTheChipFailed) {
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    int client = 0;
    // The fake records a call before it fails it, so "enable" still shows up; the later steps must
    // not follow it.
    sensor.failing = "enable";
    sensor.set(SensorProperty::kSampleInterval, 20'000, &client);
    EXPECT_EQ(sensor.takeCalls(), "enable;");
    EXPECT_EQ(logged.size(), 1u);
    sensor.failing.clear();
    // The same value from the same client must not be dismissed as unchanged: after a failure it
    // has to run the whole power-up again.
    sensor.set(SensorProperty::kSampleInterval, 20'000, &client);
    EXPECT_EQ(sensor.takeCalls(), "enable;activate;configure 20000 20000;");
  });
}

TEST_F(PelkoSensorTest, SamplesBeforeItHasSettledAreNotReported) {
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    int client = 0;
    sensor.setSettleDelay(40'000);
    // Taken before the request that powers the sensor up, so the settle time ends at or a little
    // after start + 40 ms. The check at 41 ms leaves 1 ms for that delay.
    const std::uint64_t start = Vnx_get_current_timestamp();
    sensor.set(SensorProperty::kSampleInterval, 20'000, &client);
    EXPECT_FALSE(sensor.shouldReport(start + 40'000));
    EXPECT_TRUE(sensor.shouldReport(start + 41'000));
    // The withheld sample was counted too: two calls of shouldReport() give 2.
    EXPECT_EQ(sensor.sampleCount(), 2u);

    // A static switch, not a member of this sensor. Setting the property below turns it back on,
    // and the sample time just refused is then accepted, so the refusal did not use it up.
    PelkoSensor::reportsSamples = false;
    EXPECT_FALSE(sensor.shouldReport(start + 60'000));
    sensor.set(SensorProperty::kReportEnable, 1);
    EXPECT_TRUE(sensor.shouldReport(start + 60'000));
  });
}

TEST_F(PelkoSensorTest, ClientsChooseItsMode) {
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    int a = 0, b = 0;
    sensor.set(SensorProperty::kSampleInterval, 20'000, &a);
    sensor.set(SensorProperty::kSampleInterval, 20'000, &b);
    sensor.takeCalls();
    // Neither sample interval changes here, yet each of the three mode changes must configure the
    // chip again, as the last check shows.
    sensor.set(SensorProperty::kClientMode, 3, &a);
    sensor.set(SensorProperty::kClientMode, 2, &b);
    EXPECT_EQ(sensor.clientMode(), 2u);
    // Set without a client, the forced mode overrides the 3 and 2 that the clients asked for.
    sensor.set(SensorProperty::kForcedClientMode, 5);
    EXPECT_EQ(sensor.clientMode(), 5u);
    EXPECT_EQ(sensor.takeCalls(), "configure 20000 20000;configure 20000 20000;configure 20000 20000;");
  });
}

TEST_F(PelkoSensorTest, TellsTheHostAfterHowManySamplesABatchIsFull) {
  struct Endpoint : RecordingEndpoint {
    // Starts at -1, so a threshold that was not reported can be told from a real one.
    void setNotifyThreshold(std::int16_t samples) override { threshold = samples; }
    std::int16_t threshold = -1;
  };
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    Endpoint host;
    // The endpoint is passed on as an untyped pointer, so it is converted to its HostEndpoint base
    // first. The same pointer then serves as the client's identity, which lets the sensor
    // recognise the host's requests.
    auto* const client = static_cast<HostEndpoint*>(&host);
    Vnx_service_internal_command(&sensor.row, VNX_COMMAND_ATTACH_ENDPOINT, client);
    sensor.set(SensorProperty::kSampleInterval, 10'000, client);
    sensor.set(SensorProperty::kBatchInterval, 100'000, client);
    // Two whole periods of 40 ms fit into the 100 ms batch; at 10 ms a sample, those 80 ms hold 8
    // samples, not 10.
    sensor.applyBatchPeriod(40'000);
    EXPECT_EQ(host.threshold, 8);
    EXPECT_EQ((sensor.get<std::array<std::uint32_t, 5>>(SensorProperty::kBatching)),
              (std::array<std::uint32_t, 5>{40'000, 100'000, 100'000, 10'000, 8}));
  });
}

TEST_F(PelkoSensorTest, ALockedSensorOnlyListensToItsTest) {
  run([] {
    Systick systick;
    FakeSensor sensor;
    SensorController controller(&sensor);
    int client = 0;
    sensor.set(SensorProperty::kSampleInterval, 20'000, &client);
    // A lock can be set by its own property or as a test mode. Both rounds expect the same
    // behaviour, and the second relies on the first having unlocked the sensor.
    for (const auto& [key, on, off] : {std::array<std::uint32_t, 3>{SensorProperty::kTestLock, 1, 0},
                                       {SensorProperty::kTestMode, SensorController::kTestLock, 0}}) {
      // Drops the calls of the power-up or of the previous round.
      sensor.takeCalls();
      EXPECT_EQ(sensor.set(key, on), VNX_ST_OK);
      EXPECT_EQ(sensor.takeCalls(), "disable;");
      // While locked, client requests and other properties are refused with "not ready". The
      // refused 10 ms leaves no trace: after unlocking, the chip is configured with the old 20 ms.
      EXPECT_EQ(sensor.set(SensorProperty::kSampleInterval, 10'000, &client), VNX_ST_NOT_READY);
      EXPECT_EQ(sensor.set(11, 0), VNX_ST_NOT_READY);
      EXPECT_EQ(sensor.set(key, off), VNX_ST_OK);
      EXPECT_EQ(sensor.takeCalls(), "enable;activate;configure 20000 20000;");
    }
  });
}

TEST_F(PelkoSensorTest, TestModesExcludeEachOther) {
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    // This mode takes its interval as a second word. It powers the chip although no client has
    // asked for samples.
    const std::uint32_t stream[] = {SensorController::kTestStream, 5'000};
    EXPECT_EQ(Vnx_service_set_property(&sensor.row, SensorProperty::kTestMode, stream, sizeof stream), VNX_ST_OK);
    EXPECT_EQ(sensor.takeCalls(), "enable;activate;configure 5000 5000;");
    EXPECT_NE(logged.back().find("Maker Part: activating active test mode [interval: 5000]"), std::string::npos);

    // A running mode must be ended with kNoTest before another can start, and it keeps the lock
    // out as well. The refused calls leave the stream mode in place, as the record's first byte
    // shows.
    EXPECT_EQ(sensor.set(SensorProperty::kTestMode, SensorController::kOff), VNX_ST_CONFLICT);
    EXPECT_EQ(sensor.set(SensorProperty::kTestLock, 1), VNX_ST_NOT_READY);
    std::array<std::uint8_t, 73> record{};
    record = sensor.get<std::array<std::uint8_t, 73>>(SensorProperty::kTestMode);
    EXPECT_EQ(record[0], SensorController::kTestStream);

    EXPECT_EQ(sensor.set(SensorProperty::kTestMode, SensorController::kNoTest), VNX_ST_OK);
    // No client has a request, so ending the mode switches the chip off.
    EXPECT_EQ(sensor.takeCalls(), "deactivate;disable;");
    // A known mode that this sensor lacks is told apart from a number that is no mode at all.
    EXPECT_EQ(sensor.set(SensorProperty::kTestMode, SensorController::kEverySample), VNX_ST_UNSUPPORTED);
    EXPECT_EQ(sensor.set(SensorProperty::kTestMode, 10), VNX_ST_BAD_ARGUMENT);
  });
}

TEST_F(PelkoSensorTest, DescribesItself) {
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    EXPECT_EQ(sensor.get(SensorProperty::kChip), 0x2au);
    EXPECT_STREQ((sensor.get<std::array<char, 6>>(SensorProperty::kVendor).data()), "Maker");
    EXPECT_STREQ((sensor.get<std::array<char, 2>>(SensorProperty::kRevision).data()), "7");
    EXPECT_EQ((sensor.get<std::array<std::uint32_t, 4>>(SensorProperty::kIntervals)),
              (std::array<std::uint32_t, 4>{2'000'000, 20'000, 10'000, 5'000}));
    // Rates are whole samples per second: 1,000,000 / 20,000 = 50. The 2 s interval would be half
    // a sample per second and is left out.
    EXPECT_EQ((sensor.get<std::array<std::uint32_t, 3>>(SensorProperty::kRates)),
              (std::array<std::uint32_t, 3>{50, 100, 200}));
    // The count comes first, then pairs of address and value. The fake chip returns a register's
    // own address as its content, so both halves of a pair are equal.
    EXPECT_EQ((sensor.get<std::array<std::uint16_t, 6>>(SensorProperty::kRegisters)),
              (std::array<std::uint16_t, 6>{2, 0, 0x10, 0x10, 0x20, 0x20}));

    // One byte less than the 12 of the register record, the shortest of the three; the intervals
    // take 16 and the batching record 20.
    std::uint8_t small[11];
    for (const std::uint32_t key :
         {SensorProperty::kIntervals, SensorProperty::kRegisters, SensorProperty::kBatching}) {
      // The length is both input and output, so it is set anew for each key.
      std::uint32_t length = sizeof small;
      EXPECT_EQ(Vnx_service_get_property(&sensor.row, key, small, &length), VNX_ST_BAD_ARGUMENT) << key;
    }
    // A single register makes a record of 8 bytes, which fits, so the error comes from the failed
    // read and not from the size.
    sensor.registers = {FakeSensor::kBrokenRegister};
    std::uint32_t length = sizeof small;
    EXPECT_EQ(Vnx_service_get_property(&sensor.row, SensorProperty::kRegisters, small, &length), VNX_ST_ERROR);
  });
}

TEST_F(PelkoSensorTest, RegistersAreReachedWithinTheirBuffers) {
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    // Returns the status and just the bytes that the command reports as written, or nothing after
    // a failure. `room` is what the command is told it may fill; it must not exceed the 200 bytes
    // really there.
    const auto command = [&](std::uint32_t code, std::string input, std::uint32_t room) {
      std::string out(200, '\0');
      const VnxStatus status = Vnx_service_command(&sensor.row, code, input.data(), input.size(), out.data(), &room);
      return std::pair(status, out.substr(0, status == VNX_ST_OK ? room : 0));
    };
    constexpr std::uint32_t kRead = 2, kWrite = 3;
    // The input starts with the register address, and its third byte is the length. The fake fills
    // the buffer with the address, so three bytes of 0x11 come back.
    EXPECT_EQ(command(kRead, {'\x11', 0, 3}, 200), std::pair(VNX_ST_OK, std::string("\x11\x11\x11")));
    EXPECT_EQ(command(kRead, {'\x11', 0, 3}, 2).first, VNX_ST_NO_MEMORY);
    // A length of 0x81 is refused even though 200 bytes of room would hold it.
    EXPECT_EQ(command(kRead, {'\x11', 0, '\x81'}, 200).first, VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(command(kRead, {'\x11', 0}, 200).first, VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(command(kWrite, {'\x12', 0, 2, 'a', 'b'}, 0).first, VNX_ST_OK);
    EXPECT_EQ(sensor.written[0x12], "ab");
    // The length says 3 but two bytes follow; the write must not read past its input.
    EXPECT_EQ(command(kWrite, {'\x12', 0, 3, 'a', 'b'}, 0).first, VNX_ST_BAD_ARGUMENT);
  });
}

TEST_F(PelkoSensorTest, ListsItsClients) {
  // Packed, a record takes 31 bytes. With padding it would take 32, and the records after the
  // first would be read at the wrong place.
  struct [[gnu::packed]] Record {
    char name[12];
    std::uint32_t sampleInterval, batchInterval, motion[2];
    std::uint8_t flags[3];
  };
  run([] {
    FakeSensor sensor, other("other");
    SensorController controller(&sensor);
    VnxServiceRow* const rows[] = {&sensor.row, &other.row};
    registerServices(rows);
    // The client's name is found through the registered rows, so the identity must be the service
    // pointer that its row holds.
    sensor.set(SensorProperty::kSampleInterval, 20'000, static_cast<VnxService*>(&other));

    constexpr std::uint32_t kListClients = 57;
    // Room for the aggregate and the eight clients that the table can hold. Unused places are
    // listed too, with "(null)" as their name.
    Record records[9];
    std::uint32_t length = sizeof records;
    EXPECT_EQ(Vnx_service_command(&sensor.row, kListClients, nullptr, 0, records, &length), VNX_ST_OK);
    ASSERT_EQ(length, sizeof records);
    EXPECT_STREQ(records[0].name, "<aggregate>");
    EXPECT_STREQ(records[1].name, "other");
    EXPECT_EQ(records[1].sampleInterval, 20'000u);
    EXPECT_STREQ(records[2].name, "(null)");

    // Clients are numbered from 0, so 8 is just past the end. The length still has its full value
    // from the call above, so the index alone causes the refusal.
    std::uint32_t index = 8;
    EXPECT_EQ(Vnx_service_command(&sensor.row, kListClients, &index, sizeof index, records, &length),
              VNX_ST_BAD_ARGUMENT);
    length = sizeof(Record) - 1;
    EXPECT_EQ(Vnx_service_command(&sensor.row, kListClients, nullptr, 0, records, &length), VNX_ST_NO_MEMORY);
  });
}

TEST_F(PelkoSensorTest, NoticesThatItsStreamStalls) {
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    sensor.ready(nullptr);
    int client = 0;
    MVK_thread_sleep(1'000'000);
    sensor.set(SensorProperty::kSampleInterval, 10'000, &client);
    const auto dump = [&](std::uint32_t kind) {
      char text[200] = {};
      std::uint32_t length = sizeof text;
      EXPECT_EQ(Vnx_service_get_property(&sensor.row, SensorProperty::kState + kind, text, &length), VNX_ST_OK);
      return std::string(text, length);
    };
    const std::uint64_t start = Vnx_get_current_timestamp();
    // Goes the way of a driver: shouldReport() first, then publish() if the sample is wanted.
    const auto sample = [&](std::uint64_t time) {
      if (sensor.shouldReport(time)) sensor.publish(VNX_REPORT_ACCEL, time, 0, {});
    };
    constexpr std::uint32_t kStalls = 2;
    sample(start + 10'000);
    // At a 10 ms interval, a gap of exactly 270 ms is not yet a stall, but the next one, a
    // microsecond longer, is. A time of 0 means that nothing has been noted.
    sample(start + 280'000);
    EXPECT_NE(dump(kStalls).find("stall : ts=0 "), std::string::npos);
    sample(start + 550'001);
    EXPECT_NE(dump(kStalls).find("stall : ts=" + std::to_string(start + 550'001) +
                                 " samples=3/0 last=" + std::to_string(start + 280'000)),
              std::string::npos);
    EXPECT_NE(dump(kStalls).find("resume: ts=0 "), std::string::npos);
    // The resumption is noted with the first sample that is on time again, not with the late one
    // that revealed the stall.
    sample(start + 560'000);
    EXPECT_NE(dump(kStalls).find("resume: ts=" + std::to_string(start + 560'000)), std::string::npos);

    constexpr std::uint32_t kNow = 3;
    EXPECT_NE(dump(kNow).find("power=["), std::string::npos);
    // The default name is "accel", and a sensor of that name leaves the registers out of its dump;
    // the next test shows them under "gyro".
    EXPECT_EQ(dump(kNow).find("regs"), std::string::npos);
  });
}

TEST_F(PelkoSensorTest, OneOfTheInertialSensorsShowsTheRegistersOfTheChip) {
  run([] {
    FakeSensor sensor("gyro"), unknown("unwatched");
    SensorController controller(&sensor), other(&unknown);
    VnxServiceRow* const rows[] = {&sensor.row, &unknown.row};
    registerServices(rows);
    for (FakeSensor* each : {&sensor, &unknown}) each->ready(nullptr);
    // The rows are registered and both sensors made ready before the snapshot is broadcast.
    Vnx_service_broadcast(VNX_EVENT_SNAPSHOT);
    const auto dump = [](FakeSensor& from) {
      char text[200] = {};
      std::uint32_t length = sizeof text;
      EXPECT_EQ(Vnx_service_get_property(&from.row, SensorProperty::kState + 3, text, &length), VNX_ST_OK);
      return std::string(text, length);
    };
    // The two listed registers read as their own addresses, 10 and 20. A sensor with an unknown
    // name still answers the request, but without a "now" part.
    EXPECT_NE(dump(sensor).find("regs  : 10 20 00"), std::string::npos);
    EXPECT_EQ(dump(unknown).find("now"), std::string::npos);
  });
}

}  // namespace
