/*
 * Checks the shim driver's channels against the simulated chip: how they share FIFO memory, which
 * access widths a transfer uses, when callbacks come and which faults stop the system. The fixture
 * opens the controller before the two serial channels, since a channel is opened with its
 * controller as parent. Tests act from both ends, through MVK_dev_control and MVK_dev_transfer as
 * the firmware and through host().chip.dma as the hardware. A short MVK_delay_us lets a pending
 * interrupt reach its callback before the result is checked.
 */
#include "sensfirm/kernel/drivers/MVK_shim.h"

#include "sensfirm/kernel/MVK_timer.h"
#include "sensfirm/kernel/drivers/MVK_uart.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

class ShimTest : public KernelTest {
 protected:
  void openDevices() override {
    KernelTest::openDevices();
    ASSERT_EQ(MVK_dev_control(&_mvk_shim, MVK_DEV_INIT), MVK_ST_OK);
    for (MVK_shim_channel* channel : {&_mvk_shim_serial_tx, &_mvk_shim_serial_rx})
      ASSERT_EQ(MVK_dev_control(channel, MVK_DEV_INIT, &_mvk_shim), MVK_ST_OK);
  }

  static MVK_status open(MVK_shim_channel& channel) { return MVK_dev_control(&channel, MVK_DEV_INIT, &_mvk_shim); }
  // For a transmitter this is the room left, not the bytes queued: after 250 bytes it gives 6, out
  // of 256.
  static std::uint32_t level(MVK_shim_channel& channel) {
    std::uint32_t bytes = 0;
    EXPECT_EQ(MVK_dev_control(&channel, MVK_SHIM_GET_FIFO_LEVEL, &bytes), MVK_ST_OK);
    return bytes;
  }
  static std::vector<unsigned> takeWidths() { return std::exchange(host().chip.dma.serial.widths, {}); }
  static std::string takeSent() {
    std::string sent;
    for (std::uint8_t byte; host().chip.dma.serial.take(byte);) sent += static_cast<char>(byte);
    return sent;
  }
};

TEST_F(ShimTest, ChannelsShareTheControllersMemory) {
  run([] {
    EXPECT_EQ(open(_mvk_shim_audio_rx), MVK_ST_OK);
    EXPECT_EQ(open(_mvk_shim_audio_tx), MVK_ST_OK);
    EXPECT_EQ(*_mvk_shim.pools[MVK_SHIM_TX], 0x300u);
    EXPECT_EQ(*_mvk_shim.pools[MVK_SHIM_RX], 0x1f00u);
    // 0x0700 words are 0x1c00 bytes and 0xc0 words are 0x300 bytes: the channel starts at 0x300
    // and ends at 0x1f00, where the receive pool now stands.
    EXPECT_EQ(machine().bus.read(0x2'4AA1'5008, 4), 0x0700'00c0u);  // size and place in words

    MVK_shim_channel another = _mvk_shim_serial_tx;
    another.index = 1;
    another.fifo_bytes = 0x400;
    EXPECT_EQ(open(another), MVK_ST_NO_MEMORY);
    // The size still does not fit, yet the answer changes: a threshold above fifo_bytes is refused
    // before memory is asked for.
    another.threshold = 0x401;
    EXPECT_EQ(open(another), MVK_ST_BAD_ARGUMENT);
  });
}

TEST_F(ShimTest, TimeoutsAreKeptWithFourBits) {
  run([] {
    MVK_shim_channel channel = _mvk_shim_serial_tx;
    channel.fifo_bytes = channel.threshold = 16;
    // 960 is 15 * 64, and 1023 is rounded down to the same 15, the low digit of 0x30f. 1024 would
    // need 16, which four bits cannot hold.
    for (const std::uint32_t timeout : {960, 1023}) {
      channel.timeout_raw = timeout;
      EXPECT_EQ(open(channel), MVK_ST_OK);
      EXPECT_EQ(machine().bus.read(0x2'4AA0'1004, 4), 0x30fu);
    }
    channel.timeout_raw = 1024;
    EXPECT_EQ(open(channel), MVK_ST_BAD_ARGUMENT);
  });
}

TEST_F(ShimTest, TransfersUseTheWidestAccessesThatFit) {
  run([] {
    alignas(4) char text[] = "-0123456789";
    const std::string filler(250, 'f');
    // Only the filler's size is used. A fill repeats the first byte of text, so 250 dashes go out
    // and leave room for 6 bytes.
    std::size_t count = filler.size();
    MVK_dev_transfer(&_mvk_shim_serial_tx, MVK_XFER_FILL, text, &count);
    EXPECT_EQ(level(_mvk_shim_serial_tx), 6u);
    takeWidths();

    count = 10;
    EXPECT_EQ(MVK_dev_transfer(&_mvk_shim_serial_tx, MVK_XFER_MEM_TO_DEV, text + 1, &count), MVK_ST_OK);
    EXPECT_EQ(count, 6u);
    // text + 1 is odd, so a single byte goes first, then halfwords from offsets 2 and 4, then the
    // last of the 6 bytes that fit.
    EXPECT_EQ(takeWidths(), (std::vector<unsigned>{1, 2, 2, 1}));
    EXPECT_EQ(takeSent(), std::string(250, '-') + "012345");

    count = 7;
    EXPECT_EQ(MVK_dev_transfer(&_mvk_shim_serial_tx, MVK_XFER_FILL, text + 1, &count), MVK_ST_OK);
    // A fill has no source address to align: 7 is 4 + 2 + 1.
    EXPECT_EQ(takeWidths(), (std::vector<unsigned>{4, 2, 1}));
    EXPECT_EQ(takeSent(), "0000000");

    for (const char byte : std::string("received")) host().chip.dma.serial.give(byte);
    count = sizeof text;
    EXPECT_EQ(MVK_dev_transfer(&_mvk_shim_serial_rx, MVK_XFER_DEV_TO_MEM, text, &count), MVK_ST_OK);
    EXPECT_EQ(std::string(text, count), "received");

    EXPECT_EQ(MVK_dev_transfer(&_mvk_shim_serial_rx, MVK_XFER_FILL, text, &count), MVK_ST_BAD_ARGUMENT);
    EXPECT_EQ(MVK_dev_transfer(&_mvk_shim_serial_tx, MVK_XFER_DEV_TO_MEM, text, &count), MVK_ST_BAD_ARGUMENT);
  });
}

TEST_F(ShimTest, AChannelReportsOnceForEachTransfer) {
  run([] {
    // Static, because a lambda turned into a plain function pointer cannot capture.
    static int ready;
    const auto transfer = [](std::size_t count) {
      char bytes[256];
      MVK_dev_transfer(&_mvk_shim_serial_rx, MVK_XFER_DEV_TO_MEM, bytes, &count);
      MVK_delay_us(1);
    };
    const auto arrive = [](int count) {
      while (count--) host().chip.dma.serial.give('x');
      MVK_delay_us(1);
    };
    EXPECT_EQ(MVK_dev_control(&_mvk_shim_serial_rx, MVK_SHIM_SET_READY_CALLBACK), MVK_ST_BAD_ARGUMENT);
    MVK_dev_control(
        &_mvk_shim_serial_rx, MVK_SHIM_SET_READY_CALLBACK, +[](void*) { ++ready; });
    EXPECT_EQ(MVK_dev_control(&_mvk_shim_serial_rx, MVK_SHIM_SET_THRESHOLD, 257), MVK_ST_BAD_ARGUMENT);
    EXPECT_EQ(MVK_dev_control(&_mvk_shim_serial_rx, MVK_SHIM_SET_THRESHOLD, 8), MVK_ST_OK);

    arrive(7);
    EXPECT_EQ(ready, 0);
    // Sixteen bytes now wait, well over the threshold of 8, but they bring one report.
    arrive(9);
    EXPECT_EQ(ready, 1);
    // Twelve bytes stay, still at least 8, so the end of the transfer brings a new report. The
    // next transfer leaves 4 and brings none.
    transfer(4);
    EXPECT_EQ(ready, 2);
    transfer(8);
    EXPECT_EQ(ready, 2);

    // A ready channel without a callback stops the system, so clearing has to silence the channel
    // as well.
    MVK_dev_control(&_mvk_shim_serial_rx, MVK_SHIM_CLEAR_READY_CALLBACK);
    arrive(16);
    EXPECT_EQ(ready, 2);
    // Without an event function there is no owner to tell, and the reset is refused.
    EXPECT_EQ(MVK_dev_control(&_mvk_shim_serial_rx, MVK_DEV_RESET), MVK_ST_NOT_SUPPORTED);
  });
}

TEST_F(ShimTest, AResetTellsTheChannelsOwnerWhileItIsStopped) {
  run([] {
    static int events;
    _mvk_shim_serial_rx.event.function = [](void*) {
      ++events;
      EXPECT_FALSE(host().chip.dma.serial.give('x'));
    };
    EXPECT_EQ(MVK_dev_control(&_mvk_shim_serial_rx, MVK_DEV_RESET), MVK_ST_OK);
    EXPECT_EQ(events, 1);
    EXPECT_TRUE(host().chip.dma.serial.give('x'));
  });
}

TEST_F(ShimTest, ATimeoutIsReportedOnce) {
  run([] {
    static int timeouts;
    MVK_dev_control(
        &_mvk_shim_serial_rx, MVK_SHIM_SET_TIMEOUT_CALLBACK, +[](void*) { ++timeouts; });
    host().chip.dma.expire(senshost::ShimChannel::kReceive, 0);
    MVK_delay_us(1);
    EXPECT_EQ(timeouts, 1);
  });
}

TEST_F(ShimTest, ASuspendStopsTheChannels) {
  run([] {
    MVK_dev_control(&_mvk_shim, MVK_DEV_SUSPEND);
    EXPECT_FALSE(host().chip.dma.serial.give('x'));
    MVK_dev_control(&_mvk_shim, MVK_DEV_RESUME);
    EXPECT_TRUE(host().chip.dma.serial.give('x'));
  });
}

TEST_F(ShimTest, AChannelNeedsAnOpenController) {
  runToPanic("((instance->parent))->rdi_mapped", [] {
    MVK_shim_controller closed = _mvk_shim;
    closed.flags = 0;
    MVK_dev_control(&_mvk_shim_audio_rx, MVK_DEV_INIT, &closed);
  });
}

TEST_F(ShimTest, LostDataStopsTheSystem) {
  runToPanic("ShimUnavl:0,rx,3", [] {
    host().chip.dma.lose(senshost::ShimChannel::kReceive, 3);
    MVK_delay_us(1);
  });
}

TEST_F(ShimTest, AReadyChannelWithoutAListenerStopsTheSystem) {
  runToPanic("channel->callback != NULL", [] {
    machine().bus.write(0x2'4AA0'1014, 4, 1);
    machine().bus.write(0x2'4AAF'D110, 4, 1);
    MVK_delay_us(1);
  });
}

}  // namespace
