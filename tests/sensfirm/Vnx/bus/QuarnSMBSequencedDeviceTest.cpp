/*
 * Tests a device that runs commands on one sequence and samples a register on another at each
 * trigger. Samples gather until their number reaches a threshold, then a completion is called, and
 * the reader takes them out and rearms the stream. The simulated sensor numbers its samples, so a
 * value shows which readings took place and which were lost. Bus errors, a full buffer, queued
 * commands and a device without a streaming sequence are covered too.
 */
#include "sensfirm/Vnx/bus/QuarnSMBSequencedDevice.h"

#include "sensfirm/Vnx/board/TargetConfig.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "tests/sensfirm/Vnx/BusTest.h"

namespace {

// Counts the calls of the stream's completion, which is a plain function and can capture nothing.
int completions = 0;

class QuarnSMBSequencedDeviceTest : public BusTest {
 protected:
  static constexpr std::uint8_t kAddress = 0x29;
  static constexpr std::uint8_t kSequence = 6;
  static constexpr std::uint8_t kPin = 31;

  // Register 0x20 counts its readings.
  struct Sensor : machine::I2CRegisters {
    std::uint8_t readRegister(std::uint8_t number) override {
      return number == 0x20 ? ++registers_[number] : registers_[number];
    }
  };

  void attachSlaves() override { host().chip.buses.i2c[0].bus.attach(kAddress, sensor); }

  struct Device : QuarnSMBSequencedDevice {
    Device() : QuarnSMBSequencedDevice(&_mvk_scm_i2cm0, kAddress << 1, 2, kSequence, kPin) { start(); }

    // The reads of a sample are appended first, then the stream starts with them.
    void stream(std::uint32_t threshold, std::uint32_t depth) {
      appendStreamRead(0x20, 1);
      startStream({[](MVK_device*, std::uint32_t, void*) { ++completions; }, nullptr, depth, 1, threshold});
    }
    // Returning 0 for an empty stream works because the sensor's first sample is 1.
    std::uint32_t next(std::uint64_t* time = nullptr) {  // 0 when there is nothing
      std::uint8_t bytes[256] = {};
      return readStreamResult(bytes, time) ? bytes[0] : 0;
    }
  };

  static void trigger(int times = 1) {
    for (; times > 0; --times) host().chip.buses.i2cSequencers[0].trigger(kSequence);
    // Leaves time for the triggered transfer to finish before anything is checked.
    MVK_delay_us(10);
  }

  Sensor sensor;
};

TEST_F(QuarnSMBSequencedDeviceTest, StreamsWhileCommandsRun) {
  run([] {
    Device device;
    device.stream(2, 4);
    trigger();
    EXPECT_EQ(completions, 0);
    MVK_delay_us(1'000);
    const std::uint64_t now = microseconds();
    trigger();
    EXPECT_EQ(completions, 1);

    std::uint8_t value = 5;
    // A command runs while two samples are still unread, and must neither lose nor change them.
    EXPECT_EQ(device.write(0x21, &value, 1), VNX_ST_OK);
    std::uint64_t first, second;
    EXPECT_EQ(device.next(&first), 1u);
    EXPECT_EQ(device.next(&second), 2u);
    EXPECT_EQ(device.next(), 0u);
    EXPECT_NEAR(Vnx_ticks_to_us(second), now, 5);
    EXPECT_NEAR(Vnx_ticks_to_us(second - first), 1'000, 30);

    trigger(2);
    // The threshold is met again, but no completion comes until the stream is rearmed; the samples
    // already waiting then count.
    EXPECT_EQ(completions, 1);
    device.rearmStream();
    MVK_delay_us(10);
    EXPECT_EQ(completions, 2);

    device.disableStream();
    trigger();
    // Samples taken before the stop can still be read, and the trigger after it added none. The
    // language does not fix which next() runs first, so the sum is compared.
    EXPECT_EQ(device.next() + device.next(), 3u + 4u);
    EXPECT_EQ(device.next(), 0u);
  });
}

TEST_F(QuarnSMBSequencedDeviceTest, ALateReaderOnlyLosesSamples) {
  run([] {
    Device device;
    device.stream(1, 2);
    trigger(5);
    // With a depth of 2 the first two samples are kept and the three later ones dropped. Reading
    // makes room again.
    EXPECT_EQ(device.next(), 1u);
    EXPECT_EQ(device.next(), 2u);
    trigger();
    EXPECT_NE(device.next(), 0u);
  });
}

TEST_F(QuarnSMBSequencedDeviceTest, ABusErrorIsOverWithTheNextRearm) {
  run([] {
    Device device;
    device.stream(4, 4);
    trigger();
    QuarnSMBSequencedDevice nobody(&_mvk_scm_i2cm0, (kAddress + 1) << 1, 4, QuarnSMBSequencedDevice::kNoSequence, 255);
    nobody.start();
    // The failure of another device on the same sequencer calls the completion, although one
    // sample is far below the threshold of 4.
    EXPECT_NE(nobody.write(0, nullptr, 0), VNX_ST_OK);

    EXPECT_EQ(completions, 1);
    device.enableStream();
    trigger();
    EXPECT_EQ(device.next(), 1u);
    EXPECT_EQ(device.next(), 0u);
    device.rearmStream();
    trigger();
    // It is 2 and not 3, so the trigger before the rearm never reached the sensor: enableStream
    // alone does not end the error.
    EXPECT_EQ(device.next(), 2u);

    EXPECT_NE(nobody.write(0, nullptr, 0), VNX_ST_OK);
    // Once the sequence is stopped, a late rearm must not bring it back to life.
    device.stopSequence(QuarnSMBDevice::kStreaming);
    device.rearmStream();  // by a completion that came before
    trigger();
    EXPECT_EQ(device.next(), 0u);
  });
}

TEST_F(QuarnSMBSequencedDeviceTest, QueuedCommandsRunTogether) {
  run([] {
    Device device;
    const std::uint8_t data[] = {7, 8};
    std::uint8_t read[3] = {0, 0, 0xee};
    device.queue(QuarnSMBOperation::writeRegister(0x30));
    device.queue(QuarnSMBOperation::write(data, 2));
    device.queue(QuarnSMBOperation::readRegister(0x31));
    device.queue(QuarnSMBOperation::read(2));
    EXPECT_EQ(device.runQueued(read), VNX_ST_OK);
    // The write put 7 and 8 into registers 0x30 and 0x31, so a read from 0x31 begins with the 8.
    EXPECT_EQ(read[0], 8);

    host().chip.buses.i2cSequencers[0].stuck = true;
    device.queue(QuarnSMBOperation::readRegister(0x30));
    device.queue(QuarnSMBOperation::read(2));
    EXPECT_EQ(device.runQueued(read), VNX_ST_TIMED_OUT);
    // A timeout clears the two bytes asked for and leaves the third, which lies outside the
    // request.
    EXPECT_EQ(read[0] | read[1], 0);
    EXPECT_EQ(read[2], 0xee);
  });
}

TEST_F(QuarnSMBSequencedDeviceTest, WithoutStreamingSequenceOnlyCommandsWork) {
  run([] {
    QuarnSMBSequencedDevice device(&_mvk_scm_i2cm0, kAddress << 1, 2, QuarnSMBSequencedDevice::kNoSequence, kPin);
    device.start();
    device.appendStreamRead(0x20, 1);
    device.startStream({nullptr, nullptr, 2, 1, 1});
    device.enableStream();
    std::uint8_t value;
    EXPECT_FALSE(device.readStreamResult(&value, nullptr));
    device.rearmStream();
    EXPECT_EQ(device.read(0x20, &value, 1), VNX_ST_OK);
    // This is the sensor's first reading, so none of the streaming calls above touched the
    // register.
    EXPECT_EQ(value, 1);
  });
}

}  // namespace
