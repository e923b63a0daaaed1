/*
 * Exchanges words with a simulated SPI slave and checks both what the controller sends and what it
 * stores. A read sends the register with 0x80 set, then filler words whose answers become the
 * data; a write clears that bit with the mask 0x7f and then sends its data. The slave keeps the
 * words it gets, so one list at the end of a test shows the read followed by the write.
 */
#include "sensfirm/Vnx/bus/SPISCMController.h"

#include <vector>

#include "sensfirm/Vnx/bus/QuarnSMBDevice.h"
#include "tests/sensfirm/Vnx/BusTest.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

class SPISCMControllerTest : public BusTest {
 protected:
  static constexpr std::uint16_t kChipSelect = 4;

  // Answers each word with its successor's number.
  struct Sensor : senshost::SpiSlave {
    std::vector<std::uint32_t> words;
    std::uint32_t exchange(std::uint32_t word) override {
      words.push_back(word);
      // The count already includes this word, so the register word gets number 1 and the first
      // data word number 2.
      return 0x0102'0304 * static_cast<std::uint32_t>(words.size());
    }
  };

  struct Device {
    explicit Device(std::uint32_t wordWidth, bool sendZeros = false)
        : device(&controller, {&sequence, 1}, {.writeMask = 0x7f, .readBits = 0x80, .sendZeros = sendZeros}) {
      sequence.init(kChipSelect, 9, nullptr, 0, &device);
      MVK_scm_channel channel = SPISCMController::kDefaultChannel;
      channel.spi_word_width = wordWidth;
      device.configureSequence(0, &channel);
    }
    SPISCMController controller{&_mvk_scm_spi0};
    QuarnSMBSequence sequence;
    QuarnSMBDevice device;
  };

  void attachSlaves() override { host().chip.buses.spi.attach(kChipSelect, sensor()); }
  static Sensor& sensor() {
    static Sensor slave;
    return slave;
  }
};

TEST_F(SPISCMControllerTest, ExchangesWords) {
  run([] {
    Device slave(8);
    Bytes read(2);
    const std::uint8_t data[] = {0xaa, 0xbb};
    EXPECT_EQ(slave.device.busKind(), BusDevice::kSpiSequencer);
    EXPECT_EQ(slave.device.read(0x15, read.data(), 2), VNX_ST_OK);
    // The low bytes of answers 2 and 3: 4 * 2 = 8 and 4 * 3 = 12.
    EXPECT_EQ(read, (Bytes{8, 12}));
    EXPECT_EQ(slave.device.write(0x95, data, 2), VNX_ST_OK);
    EXPECT_EQ(sensor().words, (std::vector<std::uint32_t>{0x95, ~0u, ~0u, 0x15, 0xaa, 0xbb}));
  });
}

TEST_F(SPISCMControllerTest, WideWordsHoldSeveralBytes) {
  run([] {
    Device slave(16, true);
    Bytes read(4, 0xee);
    const std::uint8_t data[] = {1, 2, 3};
    EXPECT_EQ(slave.device.read(1, read.data(), 3), VNX_ST_OK);  // an odd byte isn't an element
    // Answer 2 is 0x0608 in 16 bits and is stored low byte first. Answer 3 was exchanged for the
    // third byte but isn't stored.
    EXPECT_EQ(read, (Bytes{8, 6, 0xee, 0xee}));
    EXPECT_EQ(slave.device.write(1, data, 3), VNX_ST_OK);
    // The written bytes 1 and 2 share the word 0x201, and the odd 3 goes alone.
    EXPECT_EQ(sensor().words, (std::vector<std::uint32_t>{0x81, 0, 0, 0x01, 0x201, 0x03}));
  });
}

}  // namespace
