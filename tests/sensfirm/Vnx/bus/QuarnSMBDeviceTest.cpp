/*
 * Tests QuarnSMBDevice in two stages. First, lists of operations are encoded into command words
 * and compared with tables, without any transfer. Then a device with one sequence runs on a
 * simulated bus, where register values, statuses and error counts show how transfers end. Programs
 * can also be handed over ready-made, which skips the encoding but not the check of their words.
 */
#include "sensfirm/Vnx/bus/QuarnSMBDevice.h"

#include <vector>

#include "sensfirm/Vnx/bus/I2CProgram.h"
#include "sensfirm/Vnx/bus/I2CSCMController.h"
#include "tests/sensfirm/Vnx/BusTest.h"

namespace {

using Words = std::vector<std::uint32_t>;
using Operation = QuarnSMBOperation;

constexpr std::uint8_t kData[] = {1, 2, 3, 4, 5};

// A device configuration and a list of operations, with the exact words they must become.
struct EncodingCase {
  const char* name;
  QuarnSMBDeviceConfig config;
  std::vector<Operation> operations;
  Words program;
};

// Address 0x0e gives 0x1c for writing and 0x1d for reading. Reading a byte of register 0x0f is
// thus a start (0x11c), the register (0x00f), a second start (0x11d) and a read of 1 with the stop
// (0x601). Units of two bytes swap in pairs, so 1 to 5 go out as 2, 1, 4, 3, 5. Marked addresses
// are masked first: 0x81 & 0x7f | 0x40 is 0x41, sent as 0x241 with its stop.
const EncodingCase kEncodings[] = {
    {"read", {}, {Operation::readRegister(0x0f), Operation::read(1)}, {0x11c, 0x00f, 0x11d, 0x601}},
    {"write", {}, {Operation::writeRegister(0x0f), Operation::write(kData, 2)}, {0x11c, 0x00f, 0x001, 0x202}},
    {"write nothing", {}, {Operation::writeRegister(0x0f)}, {0x11c, 0x20f}},
    {"write, then read",
     {},
     {Operation::writeRegister(5), Operation::write(kData, 1), Operation::readRegister(6), Operation::read(2)},
     {0x11c, 0x005, 0x201, 0x11c, 0x006, 0x11d, 0x602}},
    {"reads go on",
     {},
     {Operation::readRegister(6), Operation::read(2), Operation::read(3)},
     {0x11c, 0x006, 0x11d, 0x402, 0x603}},
    {"wide register", {.registerWidth = 2}, {Operation::writeRegister(0x1234)}, {0x11c, 0x034, 0x212}},
    {"wide register, high byte first",
     {.registerWidth = 2, .bigEndian = true},
     {Operation::writeRegister(0x1234)},
     {0x11c, 0x012, 0x234}},
    {"widest register",
     {.registerWidth = 4, .bigEndian = true},
     {Operation::writeRegister(0x1234)},
     {0x11c, 0x000, 0x000, 0x012, 0x234}},
    {"units of two bytes with an odd one",
     {.bigEndian = true, .unitWidth = 2},
     {Operation::writeRegister(7), Operation::write(kData, 5)},
     {0x11c, 0x007, 0x002, 0x001, 0x004, 0x003, 0x205}},
    {"marked addresses",
     {.writeBits = 0x40, .writeMask = 0x7f, .readBits = 0x80},
     {Operation::writeRegister(0x81), Operation::readRegister(0x01), Operation::read(1)},
     {0x11c, 0x241, 0x11c, 0x081, 0x11d, 0x601}},
};

TEST(QuarnSMBDeviceEncodingTest, MakesProgramsOfLists) {
  for (const EncodingCase& each : kEncodings) {
    QuarnSMBSequence sequence;
    I2CSCMController controller(&_mvk_scm_i2cm0);
    const QuarnSMBDevice device(&controller, {&sequence, 1}, each.config);
    // The sequence refers back to its device, so this can only happen once the device exists.
    sequence.init(0x0e, 0, nullptr, 0, const_cast<QuarnSMBDevice*>(&device));

    Words program(16);
    // encodeProgram returns the number of words it used, and the spare ones are cut off before the
    // comparison.
    program.resize(device.encodeProgram(sequence, each.operations, program));
    EXPECT_EQ(program, each.program) << each.name;
    // programWords gets no buffer and only counts, so it has to follow each rule of the encoder.
    EXPECT_EQ(controller.programWords(sequence, each.operations), program.size()) << each.name;
  }
}

class QuarnSMBDeviceTest : public BusTest {
 protected:
  static constexpr std::uint8_t kAddress = 0x29;

  struct Sensor : machine::I2CRegisters {
    Sensor() {
      // Each register holds its number plus one, so a value tells where it was read; register 255
      // wraps to 0.
      for (int i = 0; i < 256; ++i) registers_[i] = static_cast<std::uint8_t>(i + 1);
    }
  };

  // Keeps the controller and the sequence ahead of the device, which is constructed from them. The
  // sequence is then tied to its address and configured, which has to be done before a transfer.
  struct Device {
    explicit Device(std::uint8_t address = kAddress, const QuarnSMBDeviceConfig& config = {})
        : device(&controller, {&sequence, 1}, config) {
      sequence.init(address, 3, nullptr, 0, &device);
      device.configureSequence(0, nullptr);
    }
    I2CSCMController controller{&_mvk_scm_i2cm0};
    QuarnSMBSequence sequence;
    QuarnSMBDevice device;
  };

  void attachSlaves() override { host().chip.buses.i2c[0].bus.attach(kAddress, sensor); }

  Sensor sensor;
};

TEST_F(QuarnSMBDeviceTest, ReadsAndWritesRegisters) {
  run([] {
    Device slave;
    const std::uint8_t written[] = {0xaa, 0xbb};
    EXPECT_EQ(slave.device.write(0x10, written, 2), VNX_ST_OK);
    std::uint8_t read[4] = {};
    EXPECT_EQ(slave.device.read(0x0f, read, 4), VNX_ST_OK);
    // Registers 0x10 and 0x11 hold the new bytes, while 0x0f and 0x12 still show their number plus
    // one: the write neither began too early nor ran on.
    EXPECT_EQ(Words(read, read + 4), (Words{0x10, 0xaa, 0xbb, 0x13}));
    EXPECT_EQ(slave.device.busKind(), BusDevice::kI2CSequencer);
  });
}

TEST_F(QuarnSMBDeviceTest, AssemblesUnitsOfData) {
  run([] {
    Device slave(kAddress, {.bigEndian = true, .unitWidth = 2});
    std::uint8_t read[4] = {0, 0, 9, 9};
    EXPECT_EQ(slave.device.read(0x0f, read, 3), VNX_ST_OK);
    // The slave sends 0x10, 0x11, 0x12. The first two swap places; the third makes no whole unit
    // and is not stored, so the 9 stays.
    EXPECT_EQ(Words(read, read + 4), (Words{0x11, 0x10, 9, 9}));
  });
}

TEST_F(QuarnSMBDeviceTest, ReportsHowATransferFailed) {
  run([] {
    const auto read = [](QuarnSMBDevice& device, VnxStatus expected) {
      std::uint8_t value = 7;
      EXPECT_EQ(device.read(0x0f, &value, 1), expected);
      // A failed read clears the caller's byte, so the 7 must not survive it.
      EXPECT_EQ(value, expected == VNX_ST_OK ? 0x10 : 0);
    };
    constexpr VnxStatus kBusError{0xe00002eb};
    Device nobody(kAddress + 1);
    Device slave;
    read(nobody.device, kBusError);
    read(slave.device, VNX_ST_OK);

    host().chip.buses.i2cSequencers[0].stuck = true;
    const std::uint64_t start = microseconds();
    read(slave.device, VNX_ST_TIMED_OUT);
    EXPECT_NEAR(microseconds() - start, 50'000, 500);
    host().chip.buses.i2cSequencers[0].stuck = false;
    read(slave.device, VNX_ST_OK);
    // Errors belong to the sequence: the failure of nobody is not counted here, and the good reads
    // add nothing.
    EXPECT_EQ(slave.sequence.errors.total(), 1);
    EXPECT_EQ(slave.sequence.errors.count(MVK_ST_TIMED_OUT), 1);
  });
}

TEST_F(QuarnSMBDeviceTest, RefusesCommandWordsThatNoControllerKnows) {
  run([] {
    Device slave;
    std::uint32_t words[2];
    I2CProgram program(words);
    // Start and stop in a single word: the slave is addressed and no data follows.
    program.append(0x352);
    EXPECT_EQ(slave.device.transferCommands(program, nullptr, 0), VNX_ST_OK);
    program.append(0x1000200);
    EXPECT_EQ(slave.device.transferCommands(program, nullptr, 0), VNX_ST_UNSUPPORTED);

    host().chip.buses.i2cSequencers[0].stuck = true;
    // Takes the unknown word out again, so the failure now comes from the stuck bus. A raw program
    // reports it as a plain error, where read() said that it timed out.
    program.count = 1;
    EXPECT_EQ(slave.device.transferCommands(program, nullptr, 0), VNX_ST_ERROR);
  });
}

TEST_F(QuarnSMBDeviceTest, ABrokenListStopsTheSystem) {
  runToPanic("I2CSCMController:222", [] {
    Device slave;
    Operation broken;
    // No operation has this kind, and encoding such a list panics instead of sending part of it.
    broken.kind = Operation::kKinds;
    slave.device.transfer({&broken, 1}, nullptr, 0);
  });
}

}  // namespace
