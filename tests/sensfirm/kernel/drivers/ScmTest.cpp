/*
 * Checks the driver of the sequencers that run small programs on an I2C or SPI bus and leave the
 * results in a ring in memory. Most tests call prepare, which configures a sequence, loads its
 * program, gives it a ring and enables it, in this order. A run call, a period or a trigger then
 * starts it, available counts the samples and MVK_SCM_CONSUME frees them. Callbacks note what the
 * driver tells in thresholds, flushes and error. Nothing here resets these or the sensor's
 * readings, so tests that compare them need a fresh start.
 */
#include "sensfirm/kernel/drivers/MVK_scm.h"

#include <algorithm>
#include <vector>

#include "sensfirm/kernel/MVK_crashlog.h"
#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_timer.h"
#include "sensfirm/kernel/drivers/MVK_pmgr.h"
#include "sensfirm/kernel/drivers/MVK_smb.h"
#include "sensfirm/kernel/drivers/MVK_spi.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

// Counts its readings in register 0x0f and adds a constant.
struct Sensor : machine::I2CRegisters {
  std::uint8_t readings = 0;
  std::uint8_t readRegister(std::uint8_t number) override { return number == 0x0f ? ++readings : 0xab; }
} sensor;

int thresholds, flushes;
std::vector<std::uint64_t> error;  // the last one that was reported

class ScmTest : public KernelTest {
 protected:
  // The 7-bit address sits above the read bit, so a program uses 0x38 to write and 0x39 to read.
  // kStart, kStop and kRead are bits above that byte.
  static constexpr std::uint32_t kAddress = 0x1c << 1;
  static constexpr std::uint32_t kSampleWords = 4;  // a time stamp and two bytes
  static constexpr std::uint32_t kStart = 0x100, kStop = 0x200, kRead = 0x400;
  static inline MVK_device* const scm = &_mvk_scm_i2cm0;

  void openDevices() override {
    KernelTest::openDevices();
    host().chip.buses.i2c[0].bus.attach(kAddress >> 1, sensor);
    for (MVK_device* device : {&_mvk_pmgr, static_cast<MVK_device*>(&_mvk_smb_0), scm})
      ASSERT_EQ(MVK_dev_control(device, MVK_DEV_INIT), MVK_ST_OK);
  }

  static std::uint64_t address(const void* memory) { return reinterpret_cast<std::uintptr_t>(memory); }

  static MVK_status configure(std::uint32_t sequence) {
    MVK_scm_channel channel{};
    channel.timestamped = 1;
    return MVK_scm_configure_channel(scm, sequence, channel);
  }

  // Reads two registers of the chip; the ring has room for so many samples. Returns the program.
  static std::uint32_t* prepare(std::uint32_t sequence, std::uint32_t samples) {
    // Each sequence up to 7 has its own program and ring, so several can be prepared at once. They
    // are static because runs go on using them after prepare returns; tests even change a
    // program's words between runs. The 64 words of a ring limit samples to 16.
    static std::uint32_t programs[8][4];
    static std::uint32_t rings[8][64];
    std::uint32_t* program = programs[sequence];
    // The words are 0x138 (start, address for writing), 0x0f (register number), 0x139 (start
    // again, address for reading) and 0x602 (read two bytes, then stop).
    std::ranges::copy(
        std::initializer_list<std::uint32_t>{kAddress | kStart, 0x0f, kAddress | 1 | kStart, 2 | kRead | kStop},
        program);
    EXPECT_EQ(configure(sequence), MVK_ST_OK);
    MVK_dev_call(scm, MVK_SCM_LOAD_PROGRAM, sequence, address(program), 4, 0, 0);
    EXPECT_EQ(MVK_dev_call(scm, MVK_SCM_SET_RING, sequence, rings[sequence], samples * kSampleWords, 2, samples),
              MVK_ST_OK);
    MVK_dev_call(scm, MVK_SCM_ENABLE, sequence, 1);
    return program;
  }

  static std::uint32_t available(std::uint32_t sequence) {
    std::uint32_t count;
    EXPECT_EQ(MVK_dev_call(scm, MVK_SCM_AVAILABLE, sequence, &count), MVK_ST_OK);
    return count;
  }

  static void listen(std::uint32_t sequence, MVK_scm_callback_kind kind, std::uint32_t threshold, int* calls) {
    // The counter travels as the context, because a lambda that becomes a plain function pointer
    // can't capture it.
    const MVK_scm_callback count = [](MVK_device*, std::uint32_t, void* context) { ++*static_cast<int*>(context); };
    EXPECT_EQ(MVK_dev_call(scm, MVK_SCM_SET_CALLBACK, sequence, kind, threshold, count, calls), MVK_ST_OK);
  }

  static std::uint32_t keepError(MVK_device*, std::uint32_t sequence, void*, std::uint32_t kind, MVK_status status,
                                 std::uint64_t) {
    error = {sequence, kind, status};
    return 0;
  }
};

TEST_F(ScmTest, ARunLeavesAStampedSampleInTheRing) {
  run([] {
    prepare(2, 4);
    const std::uint64_t before = machine().clock.now();
    EXPECT_EQ(MVK_dev_call(scm, MVK_SCM_RUN, 2), MVK_ST_OK);
    EXPECT_EQ(available(2), 1u);
    const std::uint32_t* sample = _mvk_scm_i2cm0.channel_state[2]->results;
    // The stamp's high word comes first. It is widened before the shift, as a 32-bit value can't
    // be shifted by 32.
    EXPECT_NEAR(std::uint64_t{sample[0]} << 32 | sample[1], before, 24);
    EXPECT_EQ(sample[2], 1u);
    EXPECT_EQ(sample[3], 0xabu);
    EXPECT_EQ(MVK_dev_call(scm, MVK_SCM_CONSUME, 2, 1), MVK_ST_OK);
    EXPECT_EQ(available(2), 0u);
  });
}

TEST_F(ScmTest, PeriodsAndTriggersRunASequenceUntilItIsDisabled) {
  run([] {
    prepare(0, 16);
    EXPECT_EQ(MVK_scm_set_period(scm, 0, 1, 19999), MVK_ST_OK);  // 10 ms
    prepare(1, 16);
    // The sequence isn't armed yet, so this trigger runs nothing. The one after MVK_SCM_ARM leaves
    // the single sample.
    host().chip.buses.i2cSequencers[0].trigger(1);
    EXPECT_EQ(available(1), 0u);
    MVK_dev_call(scm, MVK_SCM_ARM, 1, 1, 0);
    host().chip.buses.i2cSequencers[0].trigger(1);
    MVK_delay_us(35000);
    EXPECT_EQ(available(0), 3u);
    EXPECT_EQ(available(1), 1u);

    MVK_scm_set_enabled(scm, 0, 0);
    MVK_delay_us(35000);
    EXPECT_EQ(available(0), 3u);
  });
}

TEST_F(ScmTest, ThresholdsReportOnceUntilTheyAreRearmed) {
  run([] {
    prepare(3, 8);
    listen(3, MVK_SCM_ON_THRESHOLD, 2, &thresholds);
    // The second of three runs reaches the threshold of 2 and reports; the third stays silent.
    // Rearming with three samples in the ring then reports at once.
    for (const int expected : {0, 1, 1}) {
      MVK_dev_call(scm, MVK_SCM_RUN, 3);
      MVK_delay_us(5);
      EXPECT_EQ(thresholds, expected);
    }
    MVK_dev_call(scm, MVK_SCM_REARM, 3, MVK_SCM_ON_THRESHOLD);
    MVK_delay_us(5);
    EXPECT_EQ(thresholds, 2);
  });
}

TEST_F(ScmTest, AFullRingKeepsItsSamplesAndTellsOfTheLostOnes) {
  run([] {
    prepare(0, 2);
    for (int i = 0; i < 3; ++i) MVK_dev_call(scm, MVK_SCM_RUN, 0);
    EXPECT_EQ(available(0), 2u);
    EXPECT_EQ(_mvk_scm_i2cm0.channel_state[0]->results[2], 1u);
    MVK_dev_call(scm, MVK_SCM_SET_THRESHOLD, 0, 1);  // which is in the register that has the overrun
    // The overrun is told once, by a call that still frees its sample: two calls empty the ring of
    // two.
    EXPECT_EQ(MVK_dev_call(scm, MVK_SCM_CONSUME, 0, 1), MVK_ST_OVERRUN);
    EXPECT_EQ(MVK_dev_call(scm, MVK_SCM_CONSUME, 0, 1), MVK_ST_OK);
    EXPECT_EQ(available(0), 0u);

    MVK_dev_call(scm, MVK_SCM_RUN, 0);
    std::uint32_t lost = 0;
    EXPECT_EQ(MVK_dev_call(scm, MVK_SCM_RESET_RING, 0, &lost), MVK_ST_OK);
    EXPECT_EQ(lost, 1u);
    MVK_dev_call(scm, MVK_SCM_RUN, 0);
    EXPECT_EQ(available(0), 1u);
  });
}

TEST_F(ScmTest, ARingOfTheDriversOwnKeepsOnlyTimes) {
  run([] {
    prepare(0, 4);
    const std::size_t before = MVK_heap_free_bytes();
    EXPECT_EQ(MVK_scm_alloc_results(scm, 0, 2), MVK_ST_OK);
    for (int i = 0; i < 2; ++i) MVK_dev_call(scm, MVK_SCM_RUN, 0);
    EXPECT_EQ(available(0), 2u);
    // Disabled first, so that no run can write to the ring once the size of 0 has given it back to
    // the heap.
    MVK_scm_set_enabled(scm, 0, 0);
    EXPECT_EQ(MVK_scm_alloc_results(scm, 0, 0), MVK_ST_OK);
    EXPECT_EQ(MVK_heap_free_bytes(), before);
  });
}

TEST_F(ScmTest, RefusesWhatTheRegistersCannotHold) {
  run([] {
    std::uint32_t ring[12];
    configure(0);
    // Three samples need 3 * (2 + 2) = 12 words, two of them for each time stamp. With 0xfffffffe
    // values the sum would wrap to 0 in 32 bits, and the call has to notice that.
    EXPECT_EQ(MVK_dev_call(scm, MVK_SCM_SET_RING, 0, ring, 12, 2, 3), MVK_ST_OK);
    EXPECT_EQ(MVK_dev_call(scm, MVK_SCM_SET_RING, 0, ring, 11, 2, 3), MVK_ST_TOO_SMALL);
    EXPECT_EQ(MVK_dev_call(scm, MVK_SCM_SET_RING, 0, ring, 12, 0xfffffffe, 3), MVK_ST_TOO_SMALL);
    // The limits are tried from both sides: 30 bits for the period, 8 bits for the threshold.
    EXPECT_EQ(MVK_scm_set_period(scm, 0, 1, 0x3fffffff), MVK_ST_OK);
    EXPECT_EQ(MVK_scm_set_period(scm, 0, 1, 0x40000000), MVK_ST_BAD_ARGUMENT);
    EXPECT_EQ(MVK_dev_call(scm, MVK_SCM_SET_THRESHOLD, 0, 255), MVK_ST_OK);
    EXPECT_EQ(MVK_dev_call(scm, MVK_SCM_SET_THRESHOLD, 0, 256), MVK_ST_BAD_ARGUMENT);

    MVK_scm_channel channel{};
    EXPECT_EQ(MVK_scm_configure_channel(scm, 8, channel), MVK_ST_BAD_ARGUMENT);
    channel.value = 0x10000;
    EXPECT_EQ(MVK_scm_configure_channel(scm, 0, channel), MVK_ST_BAD_ARGUMENT);
    channel = {};
    channel.trigger_count = 3;
    EXPECT_EQ(MVK_scm_configure_channel(scm, 0, channel), MVK_ST_BAD_ARGUMENT);
  });
}

TEST_F(ScmTest, SuspendsOnlyWithoutSequences) {
  run([] {
    configure(0);
    EXPECT_EQ(MVK_dev_control(scm, MVK_DEV_SUSPEND), MVK_ST_NOT_READY);
    // The refused suspend already closes the driver to new sequences. It succeeds once the last
    // sequence is released, and the resume opens the driver again.
    EXPECT_EQ(configure(1), MVK_ST_NOT_READY);
    EXPECT_EQ(_mvk_scm_i2cm0._wake_count, 1);
    EXPECT_EQ(MVK_dev_call(scm, MVK_SCM_RELEASE, 0), MVK_ST_OK);
    EXPECT_EQ(MVK_dev_control(scm, MVK_DEV_SUSPEND), MVK_ST_OK);
    EXPECT_EQ(MVK_dev_control(scm, MVK_DEV_RESUME), MVK_ST_OK);
    EXPECT_EQ(configure(1), MVK_ST_OK);
  });
}

TEST_F(ScmTest, ABusErrorCostsNoSamplesAndEndsWhenTheRingIsReset) {
  run([] {
    constexpr std::uint32_t kNobody = 0x1d << 1;
    MVK_scm_set_error_callback(scm, keepError, nullptr);
    std::uint32_t* program = prepare(3, 4);
    prepare(5, 4);
    listen(5, MVK_SCM_ON_FLUSH, 0, &flushes);

    // In each round both sequences store a sample, then sequence 3 addresses a chip that isn't
    // there. Its error is reported, sequence 5 is flushed too, and both samples stay available.
    // The second round shows that resetting and enabling ended the error.
    for (std::uint32_t errors = 1; errors <= 2; ++errors) {
      for (const std::uint32_t sequence : {3, 5}) MVK_dev_call(scm, MVK_SCM_RUN, sequence);
      program[0] = kNobody | kStart;
      MVK_dev_call(scm, MVK_SCM_RUN, 3);
      MVK_delay_us(5);
      EXPECT_EQ(error, (std::vector<std::uint64_t>{3, 4, MVK_ST_FAILED}));
      EXPECT_EQ(_mvk_scm_i2cm0.channel_state[3]->error_count, errors);
      EXPECT_EQ(static_cast<std::uint32_t>(flushes), errors);

      program[0] = kAddress | kStart;
      for (const std::uint32_t sequence : {3, 5}) {
        EXPECT_EQ(available(sequence), 1u);
        EXPECT_EQ(MVK_dev_call(scm, MVK_SCM_CONSUME, sequence, 1), MVK_ST_OK);
        EXPECT_EQ(available(sequence), 0u);
        MVK_dev_call(scm, MVK_SCM_RESET_RING, sequence, nullptr);
        MVK_scm_set_enabled(scm, sequence, 1);
      }
    }
  });
}

TEST_F(ScmTest, ABusErrorChangesNothingForWhoCountsSamplesMeanwhile) {
  run([] {
    constexpr std::uint32_t kNobody = 0x1d << 1;
    std::uint32_t* program = prepare(3, 4);
    for (std::uint32_t errors = 1; errors <= 20; ++errors) {
      program[0] = kAddress | kStart;
      MVK_dev_call(scm, MVK_SCM_RUN, 3);
      program[0] = kNobody | kStart;
      // The period is one step longer in each round, which moves the error to another point of the
      // loop below. There the count has to be 1 at every look, also while the driver handles the
      // error.
      MVK_scm_set_period(scm, 3, 1, 100 + errors);
      while (_mvk_scm_i2cm0.channel_state[3]->error_count < errors) ASSERT_EQ(available(3), 1u);
      MVK_scm_set_period(scm, 3, 0, 0);
      MVK_dev_call(scm, MVK_SCM_RESET_RING, 3, nullptr);
      MVK_scm_set_enabled(scm, 3, 1);
    }
  });
}

TEST_F(ScmTest, PanicsWhenASequenceDoesNotStop) {
  runToPanic("SCMto:2", [] {
    static machine::Cells registers;  // which never say that it stopped
    prepare(2, 4);
    // Comes after prepare, which still works with the chip's own register. From here on the wait
    // for the stop can't succeed, and the panic names sequence 2.
    machine().bus.attach(0x2'4A84'4200, 4, registers);
    MVK_scm_set_enabled(scm, 2, 1);
    MVK_scm_set_enabled(scm, 2, 0);
  });
}

TEST_F(ScmTest, PanicsAtAnErrorThatNobodyHandles) {
  runToPanic("SCMErr:0x13,4", [] {
    host().chip.buses.i2cSequencers[0].fail(4, 0x13);
    MVK_delay_us(5);
  });
}

TEST_F(ScmTest, WritesWhatFitsIntoACrashRecord) {
  run([] {
    configure(0);
    struct {
      char name[16];
      std::uint32_t sequences, globalBytes, sequenceBytes, failing, status;
      std::uint8_t registers[1000];
    } record;
    // The name and five words take 16 + 5 * 4 = 36 bytes, one more than there is.
    EXPECT_EQ(MVK_scm_crashlog_dump(scm, &record, 35), MVK_CRASHLOG_NO_ROOM);
    EXPECT_EQ(MVK_scm_crashlog_dump(scm, &record, sizeof record), 36u + 48 + 8 * 112);
    EXPECT_STREQ(record.name, "i2cm0");
    EXPECT_EQ(record.sequences, 8u);
    EXPECT_EQ(record.status, 0u);
    // After the fixed parts 200 bytes are left, enough for one sequence of 112 but not for two.
    // The record then counts 1 sequence and has a status of 1.
    EXPECT_EQ(MVK_scm_crashlog_dump(scm, &record, 36 + 48 + 200), 36u + 48 + 112);
    EXPECT_EQ(record.sequences, 1u);
    EXPECT_EQ(record.status, 1u);
  });
}

// Answers each word with its complement.
struct Inverter : senshost::SpiSlave {
  std::uint32_t exchange(std::uint32_t word) override { return ~word & 0xffff; }
} inverter;

TEST_F(ScmTest, TheSpiBusIsSetUpByADescriptor) {
  run([] {
    MVK_device* spi = &_mvk_scm_spi0;
    MVK_spi_clocks clocks{24'000'000, 48'000'000, 5'000};
    MVK_dev_control(&_mvk_spi, MVK_DEV_INIT, &clocks);
    ASSERT_EQ(MVK_dev_control(spi, MVK_DEV_INIT), MVK_ST_OK);
    host().chip.buses.spi.attach(9, inverter);

    MVK_scm_channel channel{};
    channel.triggers[0] = {.tag = 0, .line = 9, .kind = 1, .lead_us = 2, .trail_us = 3};
    EXPECT_EQ(MVK_scm_configure_channel(spi, 15, channel), MVK_ST_BAD_ARGUMENT);  // no clock
    channel.spi_mode = 1;
    channel.spi_mode_parameter = 4;
    channel.spi_clock_source = 1;
    channel.spi_clock_divisor = 8'000'000;
    channel.spi_word_width = 16;
    channel.spi_lead_us = 10;
    ASSERT_EQ(MVK_scm_configure_channel(spi, 15, channel), MVK_ST_OK);
    const MVK_scm_spi_descriptor& descriptor = _mvk_scm_spi0.channel_state[15]->descriptor;
    EXPECT_EQ(descriptor.flags, 0x8bfb8u);
    // The divider is 48 MHz / 8 MHz = 6, and the lead of 10 microseconds is 480 ticks at 48 MHz.
    EXPECT_EQ(descriptor.divider, 6u);
    EXPECT_EQ(descriptor.lead, 480u);
    // The trigger's times count at 24 MHz: the trail of 3 microseconds is 72 in the upper half,
    // the lead of 2 is 48 in the lower.
    EXPECT_EQ(machine().bus.read(0x2'4A84'0888, 4), 72u << 16 | 48);

    static std::uint32_t program[] = {0x8001, 0x1234};
    // This channel has no time stamps, so a sample is just its two words and the ring holds one.
    static std::uint32_t ring[2];
    MVK_dev_call(spi, MVK_SCM_LOAD_PROGRAM, 15, address(program), 2, 0, 0);
    MVK_dev_call(spi, MVK_SCM_SET_RING, 15, ring, 2, 2, 1);
    MVK_scm_set_enabled(spi, 15, 1);
    MVK_dev_call(spi, MVK_SCM_RUN, 15);
    EXPECT_EQ(ring[0], 0x7ffeu);
    EXPECT_EQ(ring[1], 0xedcbu);
  });
}

}  // namespace
