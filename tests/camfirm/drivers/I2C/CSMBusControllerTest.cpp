#include "camfirm/drivers/I2C/CSMBusController.h"

#include <random>

#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"
#include "tests/camfirm/BoardTest.h"

namespace {

constexpr std::uint16_t kChip = 0x10;
constexpr std::uint16_t kAbsent = 0x11;
constexpr std::uint32_t kTimeout = kBusDefaultTimeout;
constexpr unsigned kBus = 1;

class I2CTest : public BoardTest {
 protected:
  I2CTest() {
    board.bus(kBus).attach(kChip, chip);
    powerOn();
    bus = configurator->SMBInstanceGet(kBus);
  }

  ~I2CTest() override { powerOff(); }

  // A batch of that many command words, in writes of up to 40.
  void enqueueWords(std::size_t words) {
    static constexpr std::uint8_t kBytes[40] = {};
    for (std::size_t part; words != 0; words -= part) {
      part = words > 43 ? 40 : words;
      bus->EnqueueWrite(kChip, kBytes, 2, kBytes, part - 3, kTimeout);
    }
  }

  camhw::WideRegisters chip;
  CSMBusController* bus = nullptr;
};

TEST_F(I2CTest, ValuesGoOutHighByteFirstAndComeBack) {
  inTask([&] {
    EXPECT_EQ(bus->Write(kChip, 0x0100, std::uint8_t{0x12}, kTimeout), BUS_OK);
    EXPECT_EQ(bus->Write(kChip, 0x0101, std::uint16_t{0x3456}, kTimeout), BUS_OK);
    EXPECT_EQ(bus->Write(kChip, 0x0103, std::uint32_t{0x789a'bcde}, kTimeout), BUS_OK);
    bus->EnqueueQuickWrite(kChip, 0x0107, 2, 0xff'f0e1d2, 3, kTimeout);  // goes out with the next synchronous transfer
    std::array<std::uint8_t, 128> read = {};
    EXPECT_EQ(bus->ReadRegisters(kChip, 0x0100, read.data(), 128), BUS_FAILED);
    EXPECT_EQ(chip.registers[0x0107], 0);
    EXPECT_EQ(bus->ReadRegisters(kChip, 0x0100, read.data(), 127), BUS_OK);
    EXPECT_EQ(std::vector(read.begin(), read.begin() + 11),
              (std::vector<std::uint8_t>{0x12, 0x34, 0x56, 0x78, 0x9a, 0xbc, 0xde, 0xf0, 0xe1, 0xd2, 0}));
  });
}

TEST_F(I2CTest, ABatchIsSentWholeOrNotAtAll) {
  const struct {
    std::size_t words;
    std::uint32_t marginMicroseconds;
    bool checkTime;
    int result;
  } cases[] = {
      {120, ~0u, true, BUS_OK},      {121, ~0u, true, BUS_NO_ROOM}, {83, 1000, true, BUS_OK},
      {84, 1000, true, BUS_NO_TIME}, {84, 1000, false, BUS_OK},
  };
  std::size_t written = 0;
  chip.onWrite = [&](std::uint16_t, std::uint8_t) { ++written; };
  for (auto c : cases) {
    inTask([&] {
      const auto margin = [](void* limit, eDeviceI2CUpdateType kind) {
        EXPECT_EQ(kind, I2C_UPDATE_ANALOG_GAIN);
        return *static_cast<std::uint32_t*>(limit);
      };
      bus->RegisterVBlankMargin(margin, &c.marginMicroseconds);
      CPooledSemaphore done;
      written = 0;
      enqueueWords(c.words);
      EXPECT_EQ(bus->Trigger(c.checkTime, I2C_UPDATE_ANALOG_GAIN, done), c.result) << c.words;
      EXPECT_EQ(bus->TriggerNow(), BUS_OK);  // nothing is left
      EXPECT_EQ(KS_waitt(done, 5) == RC_GOOD, c.result == BUS_OK);
      EXPECT_EQ(written, c.result == BUS_OK ? c.words - 3 * ((c.words + 36) / 40) : 0) << c.words;
    });
  }
  EXPECT_NE(takeLog().find("timeLimit 1000 < txTimeUs 1008"), std::string::npos);
}

TEST_F(I2CTest, ARefusalDiscardsTheRestOfTheBatch) {
  inTask([&] {
    CPooledSemaphore done;
    bus->EnqueueQuickWrite(kChip, 1, 2, 0xaa, 1, kTimeout);
    bus->EnqueueQuickWrite(kAbsent, 0x1234, 2, 0xbb, 1, kTimeout);
    bus->EnqueueQuickWrite(kChip, 3, 2, 0xcc, 1, kTimeout);
    EXPECT_EQ(bus->Trigger(false, I2C_UPDATE_UNTIMED, done), BUS_OK);
    EXPECT_EQ(KS_waitt(done, 5), RC_TIMEOUT);
    EXPECT_EQ(chip.value(1, 3), 0xaa'0000u);
    EXPECT_EQ(bus->ErrorCountGet(), 1u);

    EXPECT_EQ(bus->Write(kAbsent, 0, std::uint8_t{0}, kTimeout), BUS_FAILED);
    EXPECT_EQ(bus->ErrorCountGet(), 6u);
  });
  const std::string log = takeLog();
  for (const char* text : {"Async transaction failed ((0x11) @ 0x1234) !", "Discard #0 2 - 10", "failed, retry 5."})
    EXPECT_NE(log.find(text), std::string::npos) << text << '\n' << log;
}

TEST_F(I2CTest, AReadThatTimedOutIsNotTakenForTheNext) {
  chip.setValue(0, 2, 0x1122);
  inTask([&] {
    const std::uint8_t first[] = {0, 0};
    std::uint8_t late = 0, next = 0;
    board.i2c[kBus].holdClock(true);
    EXPECT_EQ(bus->Read(kChip, first, 2, &late, 1, 3), BUS_FAILED);
    EXPECT_EQ(bus->Reset(), BUS_FAILED);
    EXPECT_FALSE(bus->SmbHwOK());
    EXPECT_EQ(bus->Read(kChip, first, 2, &late, 1, 3), BUS_FAILED);
    board.i2c[kBus].holdClock(false);
    EXPECT_EQ(bus->ReadRegisters(kChip, 1, &next, 1), BUS_OK);
    EXPECT_EQ(next, 0x22);
    EXPECT_EQ(late, 0);
    EXPECT_EQ(bus->Reset(), BUS_OK);
    EXPECT_TRUE(bus->SmbHwOK());
  });
}

TEST_F(I2CTest, BytesThatNobodyAskedForAreDrained) {
  chip.setValue(0, 3, 0x112233);
  inTask([&] {
    // A read of two bytes that the driver knows nothing of.
    constexpr std::uint64_t kCommand = camhw::I2CController::kFirstBase + kBus * camhw::I2CController::kBytes;
    for (const std::uint32_t word : {0x121, 0x602}) HwWrite32(kCommand, word);
    KS_delay(0, 2);
    std::uint8_t value = 0;
    EXPECT_EQ(bus->ReadRegisters(kChip, 2, &value, 1), BUS_OK);
    EXPECT_EQ(value, 0x33);
  });
  EXPECT_NE(takeLog().find("MRNE (2) w/o read request"), std::string::npos);
}

TEST_F(I2CTest, EveryCallerGetsItsOwnDataOrAnError) {
  for (unsigned number = 0; number < 256; ++number) chip.registers[number] = number ^ 0x5a;
  bus->DbgLevelSet(0);
  std::mt19937 random(7);
  int succeeded = 0, failed = 0;
  std::uint16_t nextFree = 0x2000;
  const auto work = [&] {
    for (int step = 0; step < 400; ++step) {
      const std::uint16_t address = random() % 12 ? kChip : kAbsent;
      const std::uint8_t reg[] = {0, static_cast<std::uint8_t>(random() % 255)};
      std::uint8_t read[2] = {};
      if (random() % 25 == 0) {
        board.i2c[kBus].holdClock(true);
        machine.clock.after(random() % (3 * kMillisecond), [&] { board.i2c[kBus].holdClock(false); });
      }
      if (random() % 2) {
        bus->EnqueueQuickWrite(address, 0x1000 + step, 2, step, 2, kTimeout);
        if (random() % 3 == 0) bus->TriggerNow();
      } else if (random() % 4 == 0) {
        const std::uint16_t own = nextFree += 2, value = ~own;
        if (bus->Write(address, own, value, kTimeout) == BUS_OK) {
          EXPECT_EQ(address, kChip);
          EXPECT_EQ(chip.value(own, 2), value);
        }
      } else if (bus->Read(address, reg, 2, read, 2, 2) == BUS_OK) {
        EXPECT_EQ(address, kChip);
        EXPECT_EQ(read[0] << 8 | read[1], chip.value(reg[1], 2));
        ++succeeded;
      } else {
        ++failed;
      }
    }
  };
  inTask([&] {
    struct Rival {
      const decltype(work)& body;
      CPooledSemaphore done;
    } rival{work, {}};
    const auto entry = [] {
      Rival& self = *static_cast<Rival*>(KS_inqtask_arg(0));
      self.body();
      KS_signal(self.done);
      CTaskPool::instance->Terminate(0);
    };
    CTaskPool::instance->Spawn("Rival", 30, 4096, entry, &rival, true);
    work();
    KS_wait(rival.done);

    // All 32 records have come back, and there is no 33rd.
    bus->TriggerNow();
    KS_delay(0, 10);
    for (int i = 0; i < 32; ++i) EXPECT_EQ(bus->EnqueueQuickWrite(kChip, 0, 0, 0, 1, kTimeout), BUS_OK);
    EXPECT_EQ(bus->EnqueueQuickWrite(kChip, 0, 0, 0, 1, kTimeout), BUS_FAILED);
  });
  EXPECT_GT(succeeded, 200);
  EXPECT_GT(failed, 30);
}

TEST_F(I2CTest, TheDividerFollowsTheSpeed) {
  constexpr std::uint64_t kControl = camhw::I2CController::kFirstBase + kBus * camhw::I2CController::kBytes + 0x1C;
  for (const auto& [hz, divider] : {std::pair{400'000u, 4u}, {1'000'000, 2}, {500'000, 2}, {100'000, 15}, {0, 255}}) {
    inTask([&, speed = hz] { bus->SetOutputClockFrequency(speed); });
    EXPECT_EQ(machine.bus.read(kControl, 4), 0x800 | divider) << hz;
  }
}

}  // namespace
