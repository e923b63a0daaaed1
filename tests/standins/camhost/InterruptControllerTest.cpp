#include "standins/camhost/InterruptController.h"

#include <gtest/gtest.h>

#include "hardware/GenericTimer.h"
#include "standins/camhost/Chip.h"

namespace {

constexpr std::uint64_t kBase = 0x2'2B40'0000;
constexpr std::uint64_t kDoorbells = 0x2'2BAA'4A04;
constexpr std::uint64_t kFirstTimerStatus = 0x2'2BAA'4014;

class InterruptControllerTest : public testing::Test {
 protected:
  std::uint64_t event() { return machine_.bus.read(kBase + 0x81c, 4); }
  void write(std::uint64_t offset, std::uint32_t value) { machine_.bus.write(kBase + offset, 4, value); }
  void unmaskAll() {
    for (const std::uint64_t word : {0xa80, 0xa84, 0xa88, 0xa8c}) write(word, ~0u);
    write(0x4104, 0x1111);
    write(0x4104, 0x0110);
  }

  machine::Machine machine_;
  camhost::Chip chip_{machine_};
};

TEST_F(InterruptControllerTest, DeliversEachSourceOnceAndMasksIt) {
  unmaskAll();
  const struct {
    unsigned interrupt;
    std::uint32_t event;
    std::uint64_t unmask;
    std::uint32_t bit;
  } cases[] = {
      {0, 0x10000, 0xa80, 1},        {33, 0x10021, 0xa84, 2},      {103, 0x10067, 0xa8c, 0x80},
      {107, 0x40000, 0x4104, 0x10},  {108, 0x40001, 0x4104, 0x01}, {109, 0x40002, 0x4104, 0x1000},
      {110, 0x40003, 0x4104, 0x100},
  };
  for (const auto& row : cases) {
    chip_.interrupt(row.interrupt);
    EXPECT_TRUE(machine_.interruptLine());
    EXPECT_EQ(event(), row.event);
    EXPECT_EQ(event(), 0u);
    chip_.interrupt(row.interrupt);
    EXPECT_FALSE(machine_.interruptLine()) << "masked by its delivery";
    write(row.unmask, row.bit);
    EXPECT_EQ(event(), row.event);
    write(row.unmask, row.bit);
    EXPECT_EQ(event(), 0u);
  }
}

TEST_F(InterruptControllerTest, ShowsItsMask) {
  unmaskAll();
  write(0xa04, 0x30);
  EXPECT_EQ(machine_.bus.read(kBase + 0xa04, 4), 0x30u);
  chip_.interrupt(36);
  EXPECT_EQ(event(), 0u);
  write(0xa84, 0x10);
  EXPECT_EQ(event(), 0x10024u);
}

TEST_F(InterruptControllerTest, KeepsDoorbellsRaisedUntilTheyAreCleared) {
  unmaskAll();
  chip_.interrupt(5);
  chip_.interrupt(7);
  EXPECT_EQ(event(), 0x10005u);
  EXPECT_EQ(machine_.bus.read(kDoorbells, 4), 0b1010u);
  write(0xa80, 1 << 5);
  EXPECT_EQ(event(), 0x10005u);
  machine_.bus.write(kDoorbells, 4, 0b1010);
  write(0xa80, 1 << 5);
  EXPECT_EQ(event(), 0u);
}

TEST_F(InterruptControllerTest, KeepsAnIspTimersLineRaisedUntilItsStatusIsCleared) {
  unmaskAll();
  chip_.interrupt(10);
  EXPECT_EQ(event(), 0x1000au);
  write(0xa80, 1 << 10);
  EXPECT_EQ(machine_.bus.read(kFirstTimerStatus + 2 * 0x20, 4), 0x10u);
  EXPECT_TRUE(machine_.interruptLine());
  machine_.bus.write(kFirstTimerStatus + 2 * 0x20, 4, 0x1111);
  EXPECT_EQ(machine_.bus.read(kFirstTimerStatus + 2 * 0x20, 4), 0u);
  EXPECT_EQ(event(), 0u);
}

TEST_F(InterruptControllerTest, DeliversATimerOnceForEachStart) {
  const std::uint32_t events[] = {0x70001, 0x70009};
  for (const unsigned timer : {0, 1}) {
    const auto start = [&] {
      machine_.bus.write(GenericTimer::Value(timer), 4, 100);
      write(0xc18 + 4 * timer, 2);
    };
    start();
    machine_.bus.write(GenericTimer::Control(timer), 4, GenericTimer::kEnable);
    machine_.clock.advance(99);
    EXPECT_EQ(event(), 0u);
    machine_.clock.advance(1);
    EXPECT_EQ(event(), events[timer]);
    EXPECT_EQ(event(), 0u);
    start();
    EXPECT_EQ(event(), 0u);
    write(0xc10 + 4 * timer, 2);
    machine_.clock.advance(100);
    EXPECT_FALSE(machine_.interruptLine());
    write(0xc18 + 4 * timer, 2);
    EXPECT_EQ(event(), events[timer]) << "it had run out while it was masked";
  }
}

}  // namespace
