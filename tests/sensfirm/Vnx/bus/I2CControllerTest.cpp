/*
 * Exercises I2CController through i2cdevice on a simulated bus with one slave, which records what
 * is written and answers reads with 1, 2, 3 and so on. Register reads and writes, raw command
 * programs, failures, a stuck bus and competing threads are all judged by those bytes. Several
 * tests also check that the bus's power domain is off again when the transfers are over.
 */
#include "sensfirm/Vnx/bus/I2CController.h"

#include <string>
#include <vector>

#include "sensfirm/Vnx/bus/i2cdevice.h"
#include "sensfirm/kernel/drivers/MVK_pmgr.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// Keeps what it gets and counts what it sends.
struct Slave : machine::I2CSlave {
  Bytes written;
  std::uint8_t sent = 0;
  void write(std::uint8_t byte) override { written.push_back(byte); }
  std::uint8_t read() override { return ++sent; }
} slave;

class I2CControllerTest : public HubTest {
 protected:
  static constexpr std::uint8_t kAddress = 0x52;
  static constexpr std::uint8_t kNobody = 0x54;
  static constexpr std::uint32_t kPowerDomain = 11;

  void openDevices() override {
    HubTest::openDevices();
    // Addresses here include the read/write bit, while the simulated bus wants them without it:
    // 0x52 becomes 0x29.
    host().chip.buses.i2c[0].bus.attach(kAddress >> 1, slave);
    for (MVK_device* device : {&_mvk_pmgr, static_cast<MVK_device*>(&_mvk_smb_0)})
      ASSERT_EQ(MVK_dev_control(device, MVK_DEV_INIT), MVK_ST_OK);
  }

  // The controller is static, so repeated calls within a run initialise the same one again, with
  // the flags given.
  static I2CController* start(std::uint32_t flags = 0) {
    static I2CController controller(&_mvk_smb_0);
    controller.init(flags);
    return &controller;
  }

  static std::uint32_t power() {
    std::uint32_t state = 0;
    MVK_dev_call(&_mvk_pmgr, MVK_PMGR_GET_STATE, kPowerDomain, &state);
    return state;
  }
};

TEST_F(I2CControllerTest, AddressesOfRegistersComeFirst) {
  struct Case {
    std::uint32_t options;
    Bytes written;
  };
  // Each list holds the register and data of the write, then the register once more for the read.
  // Of 0x1234 a narrow register keeps just 0x34; a wide one goes out high byte first unless
  // kLowByteFirst turns it round.
  const Case kCases[] = {
      {0, {0x34, 7, 8, 0x34}},
      {i2cdevice::kWideRegisters, {0x12, 0x34, 7, 8, 0x12, 0x34}},
      {i2cdevice::kWideRegisters | i2cdevice::kLowByteFirst, {0x34, 0x12, 7, 8, 0x34, 0x12}},
  };
  for (const Case& each : kCases)
    run([&] {
      i2cdevice device(start(), kAddress, each.options);
      EXPECT_EQ(device.start(), VNX_ST_OK);
      const std::uint8_t data[] = {7, 8};
      Bytes read(3);
      EXPECT_EQ(device.write(0x1234, data, 2), VNX_ST_OK);
      EXPECT_EQ(device.read(0x1234, read.data(), 3), VNX_ST_OK);
      EXPECT_EQ(slave.written, each.written);
      EXPECT_EQ(read, (Bytes{1, 2, 3}));
      EXPECT_EQ(power(), 0u);
    });
}

TEST_F(I2CControllerTest, FindsTheControllerOfABus) {
  run([] {
    // Made from the bus device instead of a controller, so the controller has to be looked up.
    // That fails until start() has initialised one, and the same device object works afterwards.
    i2cdevice device(&_mvk_smb_0, kAddress, 0);
    std::uint8_t value;
    EXPECT_EQ(device.start(), VNX_ST_NO_DEVICE);
    EXPECT_EQ(device.read(0, &value, 1), VNX_ST_NO_DEVICE);
    start();
    EXPECT_EQ(device.start(), VNX_ST_OK);
    EXPECT_EQ(device.read(0, &value, 1), VNX_ST_OK);
  });
}

TEST_F(I2CControllerTest, CountsFailuresOnceWhateverTheRetries) {
  run([] {
    // Nobody answers at this address, so each retry fails as well. The caller's byte stays as it
    // was, and the statistics show one read and one failure however often it was tried.
    i2cdevice device(start(), kNobody, i2cdevice::kRetry);
    std::uint8_t value = 5;
    EXPECT_EQ(device.read(0, &value, 1), VNX_ST_NO_DEVICE);
    EXPECT_EQ(value, 5);
    BusStatistics statistics;
    device.getStatistics(&statistics);
    EXPECT_EQ(statistics.reads, 1u);
    EXPECT_EQ(statistics.failedReads, 1u);

    i2cdevice other(device.controller, kAddress, 0);
    EXPECT_EQ(other.read(0, &value, 1), VNX_ST_OK);
  });
  runToPanic("I2C slave error", [] {
    i2cdevice device(start(), kNobody, i2cdevice::kFatalErrors);
    device.write(0, nullptr, 0);
  });
}

TEST_F(I2CControllerTest, RefusesProgramsThatWouldUpsetTheBus) {
  // In the command words 0x100 marks a start with its address byte, 0x200 a stop, and 0x400 a read
  // whose low byte is the length. "too much to read" asks for 2 + 2 bytes with room for 3. The
  // last program reads a single byte and is refused for its room of 65 alone.
  const struct {
    const char* name;
    Bytes::size_type room;
    std::vector<std::uint32_t> words;
  } kPrograms[] = {
      {"nothing", 0, {}},
      {"no start", 0, {0x201}},
      {"no stop", 0, {0x152, 0x001}},
      {"no start after a stop", 0, {0x152, 0x201, 0x201}},
      {"unknown bits", 0, {0x152, 0x1000201}},
      {"too much to read", 3, {0x153, 0x402, 0x602}},
      {"no room for so much", 65, {0x153, 0x601}},
  };
  run([&] {
    i2cdevice device(start(), kAddress, 0);
    for (auto [name, room, words] : kPrograms) {
      Bytes result(room);
      I2CProgram program(words);
      // The program does not count the words it is built on, so the number in use is set by hand.
      program.count = words.size();
      EXPECT_EQ(device.transferCommands(program, result.data(), room), VNX_ST_BAD_ARGUMENT) << name;
    }
    EXPECT_EQ(device.writeRead(nullptr, 0, nullptr, 0), VNX_ST_BAD_ARGUMENT);
    // Programs are checked before anything is sent, so the slave must have seen no traffic at all.
    EXPECT_EQ(slave.written.size() + slave.sent, 0u);
  });
}

TEST_F(I2CControllerTest, SeveralTransfersMakeAProgram) {
  run([] {
    i2cdevice device(start(), kAddress, 0);
    // Writes 1 and stops, starts again to write 2, then starts with the read bit set (0x153) and
    // reads two bytes. The two spare bytes of the result keep their 0xee.
    std::uint32_t words[] = {0x152, 0x201, 0x152, 0x002, 0x153, 0x602};
    I2CProgram program(words);
    program.count = std::size(words);
    Bytes result(4, 0xee);
    const std::uint64_t before = microseconds();
    EXPECT_EQ(device.transferCommands(program, result.data(), 4), VNX_ST_OK);
    EXPECT_EQ(slave.written, (Bytes{1, 2}));
    EXPECT_EQ(result, (Bytes{1, 2, 0xee, 0xee}));
    EXPECT_LT(microseconds() - before, 1'000u);
  });
}

TEST_F(I2CControllerTest, AStuckTransferEnds) {
  const auto readStuck = [](std::uint32_t flags) {
    i2cdevice device(start(flags), kAddress, 0);
    host().chip.buses.i2c[0].stuck = true;
    std::uint8_t value = 0;
    const std::uint64_t before = microseconds();
    EXPECT_NE(device.read(0, &value, 1), VNX_ST_OK);
    // A stuck transfer is given up after about 10 ms, and the controller has to work again as soon
    // as the bus does.
    EXPECT_NEAR(microseconds() - before, 10'000, 500);
    host().chip.buses.i2c[0].stuck = false;
    EXPECT_EQ(device.read(0, &value, 1), VNX_ST_OK);
    host().chip.buses.i2c[0].stuck = true;
    device.write(0, nullptr, 0);  // looks finished, but nobody said so
  };
  run([&] { readStuck(0); });
  runToPanic("unexpected i2c timeout", [&] { readStuck(I2CController::kPanicOnTimeout); });
}

TEST_F(I2CControllerTest, ThreadsShareTheBus) {
  run([] {
    I2CController* controller = start();
    int finished = 0;
    for (std::uint32_t i = 0; i < 8; ++i)
      spawn(10 + i, [&, i] {
        // Threads 0 and 4 talk to the empty address, so failures are mixed in with the good reads
        // of the other six.
        i2cdevice device(controller, i % 4 ? kAddress : kNobody, 0);
        for (int turn = 0; turn < 20; ++turn) {
          Bytes read(3);
          const bool isThere = device.read(i, read.data(), 3) == VNX_ST_OK;
          EXPECT_EQ(isThere, i % 4 != 0);
          // The slave counts up over all threads, so three bytes in a row differ by 2 only if no
          // other read cut in. The cast keeps this true when the count wraps: 255, 0, 1 gives 2. A
          // failed read leaves the zeros, hence 0.
          EXPECT_EQ(static_cast<std::uint8_t>(read[2] - read[0]), isThere ? 2 : 0);
        }
        ++finished;
      });
    while (finished < 8) MVK_thread_sleep(100);
    // Six threads reach the slave, each with 20 one-byte register addresses; the reads to the
    // empty address add nothing.
    EXPECT_EQ(slave.written.size(), 6u * 20);
    EXPECT_EQ(power(), 0u);
  });
}

}  // namespace
