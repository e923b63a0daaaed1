/*
 * Checks the focus drivers without a position sensor by the bus words they send and the positions
 * they report. discover() offers a recording bus with prepared answers to the probes in turn and
 * returns the first driver that accepts. The test then wakes, moves and parks that driver and
 * takes the recorded words after each stage. Taking the words also discards them, so traffic from
 * an earlier stage must be taken before the one under test.
 */
#include <memory>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/drivers/FOCUS/CAutoFocusAD5816.h"
#include "camfirm/drivers/FOCUS/FocusProbes.h"
#include "camfirm/ffw64_rtxc/ffw/CRoot.h"
#include "tests/camfirm/BootedTest.h"
#include "tests/camfirm/drivers/RecordingBus.h"

namespace {

using Driver = std::unique_ptr<CAutoFocusDevice>;

class SimpleFocusTest : public BootedTest {
 protected:
  void withBus(const std::function<void(RecordingBus&)>& body) {
    boot();
    firmware([&] {
      // The bus belongs to this scope and must outlive the drivers that write to it, so a test
      // keeps its drivers inside the body.
      RecordingBus bus;
      body(bus);
      delete CRoot::Instance();  // with the top-level driver, which the delays have created
    });
  }

  // Every probe sees the same answers.
  static Driver discover(RecordingBus& bus, std::uint16_t code, const std::deque<std::uint8_t>& answers) {
    sCImageSensorInfo info;
    info.module.actuator.id = code;
    for (const FocusProbe probe : FocusProbesGet()) {
      bus.take();
      // A probe may use up answers even when it rejects the chip, so they are filled in again for
      // the next one.
      bus.answers = answers;
      if (CAutoFocusDevice* driver = probe(&bus, "focus", nullptr, &info, 0)) return Driver(driver);
    }
    return nullptr;
  }
};

TEST_F(SimpleFocusTest, EachChipIsFoundMovedAndParkedWithItsOwnWords) {
  // The module code alone does not settle the chip. Code 5 finds 0x5816 when the bus answers 24 06
  // and 0x9717A when it has no answers, and code 99 likewise leads to two drivers.
  static const struct {
    std::uint16_t code;
    std::deque<std::uint8_t> answers;
    std::uint32_t id;
    std::string wake, move, park;
  } cases[] = {
      {5, {0x24, 6}, 0x5816, "", "0e:030231 ", "0e:030000 "},
      {21, {0x24, 5}, 0x5816, "", "0e:030231 ", "0e:030001 "},
      {3, {}, 0x5820, "", "0c:128f ", "0c:8001 "},
      {4, {}, 0x5823, "0c:0101 0c:020274 ", "0c:040528 ", "0c:040000 "},
      {1, {}, 0x9712, "", "0c:128b ", "0c:8000 "},
      {5, {}, 0x9717A, "", "0c:1284 ", "0c:8000 "},
      {0x84, {}, 0x9718, "", "0c:020228 ", "0c:020000 "},
      {0xffff, {}, 0x64241, "0c:cc3b 0c:d401 0c:dc02 0c:e421 ", "0c:c528 ", "0c:4000 "},
      {6, {}, 0x64742, "", "0c:cc0408 0c:c928 ", "0c:4000 "},
      {39, {}, 0x64290, "0c:cc3a 0c:d401 0c:dc02 0c:f401 0c:e421 ", "0c:c528 ", "0c:c400 "},
      {99, {0x01, 0x40}, 0x8750, "", "0c:0001d6 ", "0c:000140 "},
      {99,
       {0x08, 0x00},
       0x57AF1,
       "",
       "70:1131 70:1227 70:1300 70:0a00 70:08?1 70:07?1 70:06?1 70:1197 70:120e 70:1300 70:0a00 70:08?1 70:07?1 "
       "70:06?1 ",
       ""},
  };
  withBus([](RecordingBus& bus) {
    for (const auto& c : cases) {
      SCOPED_TRACE(c.code);
      const Driver driver = discover(bus, c.code, c.answers);
      ASSERT_TRUE(driver);
      EXPECT_EQ(driver->IDGet(), c.id);
      bus.take();
      driver->Standby(false);
      EXPECT_EQ(bus.take(), c.wake);
      driver->MoveToPosition(128);
      EXPECT_EQ(bus.take(), c.move);
      driver->Standby(true);
      // Parking twice must send the parking words once.
      driver->Standby(true);
      EXPECT_EQ(bus.take(), c.park);
    }
  });
}

TEST_F(SimpleFocusTest, ProbingASilentBusCountsNoErrors) {
  withBus([](RecordingBus& bus) {
    bus.silent = true;
    EXPECT_FALSE(discover(bus, 0xffff, {}));
    // Probes are expected to meet absent chips, so their failed transfers must not count as bus
    // errors.
    EXPECT_EQ(bus.ErrorCountGet(), 0u);
    // Built directly instead of by a probe, the driver exists although its chip is silent. It
    // remembers the failed start until a reset succeeds.
    CAutoFocusAD5816 driver("focus", nullptr, &bus, 0x0e);
    EXPECT_EQ(driver.InitFailureGet(), 1);
    bus.silent = false;
    driver.Reset();
    EXPECT_EQ(driver.InitFailureGet(), 0);
  });
}

TEST_F(SimpleFocusTest, MovesIntoTheEndZonesAreSlowed) {
  withBus([](RecordingBus& bus) {
    const Driver driver = discover(bus, 0, {0x24, 6});
    const auto way = [&](std::uint16_t from, std::uint16_t to) {
      std::vector<int> positions;
      // The loop notes the position after each move and ends when the driver reports the target.
      // PositionSet provides the starting point.
      for (driver->PositionSet(from); driver->PositionGet() != to; positions.push_back(driver->PositionGet()))
        driver->MoveToPosition(to);
      return positions;
    };
    // The first move goes straight to the edge of the end zone at 51. From there steps of 20, 20,
    // 10 and 1 lead to the end, and the upper zone from 204 mirrors this.
    EXPECT_EQ(way(60, 0), (std::vector{51, 31, 11, 1, 0}));
    EXPECT_EQ(way(200, 255), (std::vector{204, 224, 244, 254, 255}));
    EXPECT_EQ(way(228, 250), (std::vector{248, 250}));
    // Leaving an end is not slowed, so a single move covers the 40.
    EXPECT_EQ(way(0, 40), (std::vector{40}));
  });
}

TEST_F(SimpleFocusTest, GravityShiftsTheWindowAndOnlyTheRohmReturnsToItsCode) {
  withBus([](RecordingBus& bus) {
    // Full gravity shifts the window of 96 to 1023 by 75 codes, so the lower end moves to 171.
    // When gravity turns round, one driver stays at 171 and the other goes back to 96.
    for (const auto& [code, restored] : {std::pair{21, 171}, {23, 96}}) {
      const Driver driver = discover(bus, code, {0x24, 6});
      driver->FocusLimitsSet(96, 1023);
      driver->MoveToPosition(0);
      driver->UpdateZGravity(1, true);
      EXPECT_EQ(driver->FocusDACPositionGet(), 96) << "it is in standby";
      driver->Standby(false);
      driver->UpdateZGravity(1, true);
      EXPECT_EQ(driver->FocusDACPositionGet(), 171);
      driver->UpdateZGravity(-1, true);
      EXPECT_EQ(driver->FocusDACPositionGet(), restored);
      driver->PositionSet(255);
      driver->MoveToPosition(255);
      // Gravity of -1 shifts the window the other way, which puts the upper end at 1023 - 75 =
      // 948.
      EXPECT_EQ(driver->FocusDACPositionGet(), 948);
    }
  });
}

TEST_F(SimpleFocusTest, LimitsBeyondTheTenBitsOfACodeAreCut) {
  static const struct {
    std::uint16_t code;
    std::deque<std::uint8_t> answers;
    std::string middle;
  } cases[] = {{5, {0x24, 6}, "0e:030201 "}, {3, {}, "0c:200f "}, {2, {}, "0c:c600 "}};
  withBus([](RecordingBus& bus) {
    for (const auto& c : cases) {
      const Driver driver = discover(bus, c.code, c.answers);
      // The upper limit of 2047 is cut to 1023. Position 128 of 255 is then 513.5, and the first
      // chip gets 0x201 = 513; uncut it would be about 1027, which does not fit into ten bits.
      driver->NativeFocusLimitsSet(0, 2047);
      bus.take();
      driver->MoveToPosition(128);
      EXPECT_EQ(bus.take(), c.middle);
    }
  });
}

TEST_F(SimpleFocusTest, ParkingAndUnparkingGoInSteps) {
  // The streams show the step sizes. From 45 the 0x5816 parks over 25 and 5, in steps of 20,
  // before the final 0. For the first chip the code sits above the low four bits, so 0035 and 0055
  // are 3 and 5. An infinity of 0 needs no words at all.
  static const struct {
    std::uint16_t code;
    std::deque<std::uint8_t> answers;
    std::uint16_t infinity;
    std::string unpark, park;
  } cases[] = {
      {1, {}, 5, "0c:0035 0c:0055 ", "0c:0035 0c:0015 0c:8000 "},
      {4, {}, 6, "0c:040406 ", "0c:040003 0c:040000 "},
      {5, {0x24, 6}, 45, "0e:03002d ", "0e:030019 0e:030005 0e:030000 "},
      {5, {0x24, 5}, 0, "", ""},
  };
  withBus([](RecordingBus& bus) {
    for (const auto& c : cases) {
      const Driver driver = discover(bus, c.code, c.answers);
      driver->FocusLimitsSet(c.infinity, 500);
      driver->Standby(false);
      bus.take();
      std::uint32_t delay;
      // A return of true ends the sequence. The limit of 10 calls stops the test if a driver never
      // gets there.
      for (int calls = 0; !driver->StandbyToInfinity(&delay); ++calls) ASSERT_LT(calls, 10);
      EXPECT_EQ(bus.take(), c.unpark);
      for (int calls = 0; !driver->InfinityToStandby(&delay); ++calls) ASSERT_LT(calls, 10);
      EXPECT_EQ(bus.take(), c.park);
    }
  });
}

}  // namespace
