/*
 * Drives the SPMI controller driver against a modelled master and checks three things: the command
 * words it sends, the results its callers get and the interrupt registers it leaves. The fixture
 * hangs one slave on the master, and a case then calls the driver from inside a firmware task. The
 * master records request words until a case takes them out, so each comparison covers just the
 * call before it.
 */
#include <gmock/gmock.h>

#include <numeric>

#include "tests/camfirm/drivers/SPMI/SpmiTest.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Words = std::vector<std::uint32_t>;
using testing::HasSubstr;

constexpr std::uint16_t kSlave = 5;
constexpr std::uint32_t kTimeout = 10;

class SpmiControllerTest : public SpmiTest {
 protected:
  // The master gets a pointer to the member, so a case can clear the map and later put back the
  // same slave with its registers intact.
  SpmiControllerTest() { master.slaves[kSlave] = &slave; }

  int Read(std::uint16_t from, std::uint8_t reg, std::uint8_t& value) {
    // The high address byte is fixed, so reg 1 means register 0x1201 of the slave.
    const std::uint8_t address[] = {0x12, reg};
    return spmi->Read(from, address, 2, &value, 1, kTimeout);
  }
  std::uint32_t Register(std::uint64_t offset) { return machine.bus.read(kBusBase + offset, 4); }

  camhw::SpmiSlave slave;
};

// The short forms have limits that the rows straddle. The value 0x7F travels under command 0x80,
// but 0x80 needs command 0x00. Register 31 keeps its byte in the top of the command word, while
// register 40 needs a second word. Longer data is packed low byte first, and the low command bits
// hold the length less one: five bytes give 0x34. Seventeen bytes split into 16 at 0x28 and one at
// 0x38, with bit 15 set on the last command only.
TEST_F(SpmiControllerTest, EachTransferTakesTheShortestCommandsAndReadsBack) {
  Bytes many(17);
  std::iota(many.begin(), many.end(), 1);
  const struct {
    Bytes address, data;
    Words write, read;
  } cases[] = {
      {{0}, {0x7F}, {0x7F00'C580}, {0x0000'C560}},
      {{0}, {0x80}, {0x8000'C500}, {0x0000'C560}},
      {{31}, {0x12}, {0x121F'C500}, {0x001F'C560}},
      {{40}, {0x34}, {0x0028'C500, 0x34}, {0x0028'C520}},
      {{0x12, 0x34}, {1, 2, 3, 4, 5}, {0x1234'C534, 0x0403'0201, 5}, {0x1234'C53C}},
      {{40},
       many,
       {0x0028'450F, 0x0403'0201, 0x0807'0605, 0x0C0B'0A09, 0x100F'0E0D, 0x0038'C500, 17},
       {0x0028'452F, 0x0038'C520}},
  };
  inTask([&] {
    for (const auto& c : cases) {
      Bytes read(c.data.size());
      EXPECT_EQ(spmi->Write(kSlave, c.address.data(), c.address.size(), c.data.data(), c.data.size(), kTimeout),
                BUS_OK);
      EXPECT_EQ(std::exchange(master.requestWords, {}), c.write);
      EXPECT_EQ(spmi->Read(kSlave, c.address.data(), c.address.size(), read.data(), read.size(), kTimeout), BUS_OK);
      EXPECT_EQ(std::exchange(master.requestWords, {}), c.read);
      EXPECT_EQ(read, c.data);
    }

    // One byte above the limit: 513 is refused here, while 512 passes at the end.
    Bytes big(64 * 8 + 1);
    EXPECT_EQ(spmi->Read(kSlave, big.data(), 2, big.data(), big.size(), kTimeout), BUS_FAILED);
    EXPECT_EQ(spmi->Read(kSlave, big.data(), 3, big.data(), 1, kTimeout), BUS_FAILED);
    // The slave number sits in bits 8 to 11 of a command word, so 16 does not fit.
    EXPECT_EQ(spmi->Read(16, big.data(), 2, big.data(), 1, kTimeout), BUS_FAILED);
    EXPECT_EQ(spmi->ReadInternal(true, 0, kTimeout, kSlave, big.data(), 2, big.data(), 1, true), BUS_FAILED);
    EXPECT_TRUE(master.requestWords.empty());
    EXPECT_EQ(spmi->Write(kSlave, big.data(), 2, big.data(), big.size() - 1, kTimeout), BUS_OK);  // No cell was lost.
  });
}

// The first read gives up while the master holds its answer. Neither variable may then receive
// 0x11: first stays 0 and second gets the 0x22 of its own register.
TEST_F(SpmiControllerTest, ALateResponseReachesNobody) {
  slave.registers[0x1201] = 0x11;
  slave.registers[0x1202] = 0x22;
  std::uint8_t first = 0, second = 0;
  inTask([&] {
    master.hold(true);
    EXPECT_EQ(Read(kSlave, 1, first), BUS_RETRIES_EXHAUSTED);
    master.hold(false);
    EXPECT_EQ(Read(kSlave, 2, second), BUS_OK);
  });
  EXPECT_EQ(std::pair(first, second), (std::pair<std::uint8_t, std::uint8_t>(0, 0x22)));
}

TEST_F(SpmiControllerTest, AFaultFailsOnlyItsOwnTransfer) {
  slave.registers[0x1201] = 0x11;
  inTask([&] {
    std::uint8_t value = 0;
    master.slaves.clear();
    EXPECT_EQ(Read(kSlave, 1, value), BUS_RETRIES_EXHAUSTED);
    master.slaves[kSlave] = &slave;
    EXPECT_EQ(Read(kSlave, 1, value), BUS_OK);

    // Slave 6 is absent, yet this write reports BUS_OK. The read behind it must still succeed and
    // fetch its own 0x11.
    EXPECT_EQ(spmi->WriteInternal(false, 0, kTimeout, 6, &value, 1, &value, 1, true), BUS_OK);
    EXPECT_EQ(Read(kSlave, 1, value), BUS_OK);
    EXPECT_EQ(value, 0x11);
  });
  // Command 0x38 is the one-byte read with a two-byte address, as Read sends it.
  EXPECT_THAT(takeLog(), HasSubstr("FAULT! Type 0x1 cmdId 0x38 slaveId 0x5"));
}

TEST_F(SpmiControllerTest, SlavesInterruptsReachTheirSemaphoresUntilAReset) {
  inTask([&] {
    const CPooledSemaphore semaphores[5];
    // Four semaphores fit under one number; the fifth is refused with 1, and so is a second
    // removal below.
    for (int i = 0; i < 5; ++i) EXPECT_EQ(spmi->ExternalInterruptSemaRegister(9, 200, semaphores[i]), i == 4);
    EXPECT_EQ(spmi->ExternalInterruptSemaUnregister(200, semaphores[1]), 0);
    EXPECT_EQ(spmi->ExternalInterruptSemaUnregister(200, semaphores[1]), 1);
    spmi->ExternalInterruptSemaRegister(9, 5, semaphores[4]);
    master.raise(232);
    master.raise(5);
    KS_delay(0, 1);
    for (int i = 0; i < 5; ++i) EXPECT_EQ(KS_inqsema(semaphores[i]) == 0, i != 1) << i;

    // Enables are counted: number 0 was enabled twice, so its bits 16 to 19 outlive the first
    // disable and go with the second. Bit 3 belongs to number 3 and stays.
    spmi->ExternalInterruptEnable(0, false);
    spmi->ExternalInterruptEnable(0, false);
    spmi->ExternalInterruptEnable(3, true);
    spmi->ExternalInterruptDisable(0, false);
    EXPECT_EQ(Register(0x40), 0xF'0008u);
    spmi->ExternalInterruptDisable(0, false);
    EXPECT_EQ(Register(0x40), 8u);
    spmi->Suspend();
  });
  for (std::uint64_t word = 0; word < 9; ++word) EXPECT_EQ(Register(0x420 + 4 * word), word == 6 ? 0xFFFF'FFF0 : 0);
  EXPECT_EQ(machine.bus.read(kConfigBase + 0x34, 4), 1u);
}

}  // namespace
