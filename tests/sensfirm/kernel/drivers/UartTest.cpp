/*
 * Drives the UART driver against a simulated port with a real sense of time: at the fixture's baud
 * rate a byte takes 10 microseconds, and the delays in the tests are counted from that. Bytes that
 * leave the port are gathered in sent, while port() plays the far end by sending bytes, errors and
 * breaks. Settings are checked through the driver's own calls and, where those cannot show them,
 * in the registers.
 */
#include "sensfirm/kernel/drivers/MVK_uart.h"

#include "sensfirm/kernel/MVK_timer.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

class UartTest : public KernelTest {
 protected:
  static constexpr std::uint64_t kRegisters = 0x2'4AA0'0000;
  static constexpr std::uint32_t kBaud = 1'000'000;  // 10 microseconds for a byte

  void openDevices() override {
    KernelTest::openDevices();
    ASSERT_EQ(control(MVK_DEV_INIT), MVK_ST_OK);
    ASSERT_EQ(control(MVK_UART_BAUD, kBaud), MVK_ST_OK);
    host().chip.basebandPort.onSent = [](std::uint8_t byte) { sent += static_cast<char>(byte); };
  }

  static MVK_status control(std::uint32_t function, MVK_argument first = {}, MVK_argument second = {}) {
    return MVK_dev_control(&_mvk_uart_0, function, first, second);
  }
  static std::uint32_t registerAt(std::uint64_t offset) { return machine().bus.read(kRegisters + offset, 4); }

  // Gives the number of bytes the driver took, which may be fewer than offered unless the flags
  // ask it to wait.
  static std::size_t send(std::string bytes, std::uint32_t flags = MVK_XFER_MEM_TO_DEV) {
    std::size_t count = bytes.size();
    EXPECT_EQ(MVK_dev_transfer(&_mvk_uart_0, flags, bytes.data(), &count), MVK_ST_OK);
    return count;
  }
  static std::string receive() {
    char bytes[64];
    std::size_t count = sizeof bytes;
    EXPECT_EQ(MVK_dev_transfer(&_mvk_uart_0, MVK_XFER_DEV_TO_MEM, bytes, &count), MVK_ST_OK);
    return {bytes, count};
  }
  static senshost::Uart& port() { return host().chip.basebandPort; }

  static inline std::string sent;
};

TEST_F(UartTest, BaudRatesGetTheNearestDivisor) {
  run([] {
    constexpr struct {
      std::uint32_t baud, divisor, adjustment;
    } kCases[] = {
        {115'200, 0x3000f, 0}, {1'250'000, 0x60001, 209100}, {1'000'000, 0xc0005, 0}, {1'500'000, 0xc0003, 0}};
    for (const auto& [baud, divisor, adjustment] : kCases) {
      EXPECT_EQ(MVK_dev_call(&_mvk_uart_0, MVK_UART_SET_BAUD, baud), MVK_ST_OK);
      EXPECT_EQ(registerAt(0x28), divisor) << baud;
      EXPECT_EQ(registerAt(0x34), adjustment) << baud;
      EXPECT_EQ(registerAt(0x38), adjustment) << baud;
    }
    for (const std::uint32_t baud : {0, 1}) EXPECT_EQ(control(MVK_UART_BAUD, baud), MVK_ST_BAD_ARGUMENT);
    // A refused rate leaves the last good divisor, that of 1'500'000, in place.
    EXPECT_EQ(registerAt(0x28), 0xc0003u);
  });
}

TEST_F(UartTest, BytesAreMovedAsFarAsTheQueuesAllow) {
  run([] {
    const std::string text(100, 'x');
    EXPECT_EQ(receive(), "");
    const std::size_t taken = send(text);
    // The queue takes at least 16 bytes, and a few more fit because some leave while it is being
    // filled.
    EXPECT_GE(taken, 16u);
    EXPECT_LT(taken, 30u);
    EXPECT_EQ(send(text, MVK_XFER_MEM_TO_DEV | MVK_UART_XFER_WAIT), 100u);
    // Sixteen queued bytes need 160 microseconds.
    MVK_delay_us(200);
    EXPECT_EQ(sent.size(), taken + 100);

    sent.clear();
    // A fill sends the first byte three times and ignores the others.
    EXPECT_EQ(send("abc", MVK_XFER_FILL), 3u);
    MVK_delay_us(50);
    EXPECT_EQ(sent, "aaa");

    control(MVK_UART_RECEIVE_MODE, 1);
    port().send("0123456789abcdef");
    MVK_delay_us(200);
    std::uint32_t waiting = 0;
    EXPECT_EQ(control(MVK_UART_RECEIVED, {}, &waiting), MVK_ST_OK);
    EXPECT_EQ(waiting, 16u);
    EXPECT_EQ(receive(), "0123456789abcdef");

    std::size_t count = 1;
    EXPECT_EQ(MVK_dev_transfer(&_mvk_uart_0, 8, &count, &count), MVK_ST_BAD_ARGUMENT);
  });
}

TEST_F(UartTest, CallbacksTellOfBytesRoomErrorsAndBreaks) {
  run([] {
    static std::string heard;
    const auto say = [](void* what) { heard += static_cast<const char*>(what); };
    const auto set = [&](std::uint32_t function, const char* what) {
      EXPECT_EQ(control(function, +say, what), MVK_ST_OK);
    };
    set(MVK_UART_SOURCE_4_CALLBACK, "filled ");
    set(MVK_UART_SOURCE_3_CALLBACK, "idle ");
    set(MVK_UART_BREAK_CALLBACK, "break ");
    const auto error = [](void*, std::uint32_t kind) { heard += std::to_string(kind) + " "; };
    EXPECT_EQ(control(MVK_UART_ERROR_CALLBACK, +error), MVK_ST_OK);
    control(MVK_UART_RECEIVE_MODE, 1);
    control(MVK_UART_RECEIVE_LEVEL, 8);

    port().send("12345678");
    MVK_delay_us(200);
    // Eight bytes reach the receive level first; the line falls silent only after them, so idle
    // comes second.
    EXPECT_EQ(std::exchange(heard, {}), "filled idle ");
    port().fail(1 | 4);
    port().sendBreak();
    MVK_delay_us(1);
    // Both errors and the break wait for one interrupt. The break is told first, then the error
    // bits one by one, the lowest first.
    EXPECT_EQ(std::exchange(heard, {}), "break 1 4 ");

    set(MVK_UART_TRANSMIT_CALLBACK, "room ");
    send("a");
    MVK_delay_us(1);
    EXPECT_EQ(std::exchange(heard, {}), "room ");
    // Leaving out the function removes a callback.
    control(MVK_UART_TRANSMIT_CALLBACK);
    control(MVK_UART_ERROR_CALLBACK);
    send("a");
    port().sendBreak();  // whose callback keeps the errors' interrupt on
    // The interrupt still comes, and the error has to be dropped without calling the removed
    // callback.
    port().fail(2);
    MVK_delay_us(100);
    EXPECT_EQ(heard, "break ");
  });
}

TEST_F(UartTest, LevelsAreMultiplesOfFour) {
  run([] {
    std::uint32_t previous = 99;
    EXPECT_EQ(control(MVK_UART_TRANSMIT_LEVEL, 12, &previous), MVK_ST_OK);
    EXPECT_EQ(previous, 0u);
    EXPECT_EQ(control(MVK_UART_RECEIVE_LEVEL, 16, &previous), MVK_ST_OK);
    EXPECT_EQ(previous, 4u);
    // Both two-bit fields hold 3: transmit levels run from 0 to 12 and are stored as 12 / 4,
    // receive levels from 4 to 16 as 16 / 4 - 1.
    EXPECT_EQ(registerAt(0x08) & 0xf0, 0xf0u);
    for (const std::uint32_t level : {6, 16}) EXPECT_EQ(control(MVK_UART_TRANSMIT_LEVEL, level), MVK_ST_BAD_ARGUMENT);
    for (const std::uint32_t level : {0, 20}) EXPECT_EQ(control(MVK_UART_RECEIVE_LEVEL, level), MVK_ST_BAD_ARGUMENT);
  });
}

TEST_F(UartTest, DrainingWaitsForTheLastBitAndGivesTheCallbackBack) {
  run([] {
    static int calls;
    control(
        MVK_UART_TRANSMIT_CALLBACK, +[](void*) { ++calls; });
    control(MVK_UART_TRANSMIT_LEVEL, 8);
    // A timeout of zero waits without limit.
    const std::int64_t forever = 0;
    send("0123456789");
    EXPECT_EQ(control(MVK_UART_DRAIN, &forever), MVK_ST_OK);
    EXPECT_EQ(sent, "0123456789");
    std::uint32_t level = 0;
    control(MVK_UART_TRANSMIT_LEVEL, 0, &level);
    // Draining borrows the transmit interrupt. Afterwards the level is 8 again, and the callback
    // was not called although the queue fell past its level.
    EXPECT_EQ(level, 8u);
    EXPECT_EQ(calls, 0);

    // Ten bytes need about 100 microseconds, so 30 run out first. The callback must be back even
    // then, and hears once of the remaining bytes.
    const std::int64_t shortly = 30;
    send("0123456789");
    EXPECT_EQ(control(MVK_UART_DRAIN, &shortly), MVK_ST_TIMED_OUT);
    const int before = calls;
    MVK_delay_us(200);
    EXPECT_EQ(calls, before + 1);
  });
}

TEST_F(UartTest, APortComesBackAsItWasSuspended) {
  run([] {
    // Only a suspended port can be resumed.
    EXPECT_EQ(control(MVK_DEV_RESUME), MVK_ST_NOT_READY);
    control(MVK_UART_RECEIVE_MODE, 1);
    control(
        MVK_UART_BREAK_CALLBACK, +[](void*) {});
    const std::uint32_t before = registerAt(0x04);
    send("last words");
    EXPECT_EQ(control(MVK_DEV_SUSPEND), MVK_ST_OK);
    // Suspending waits for the queued bytes before it stops the port.
    EXPECT_EQ(sent, "last words");
    EXPECT_EQ(registerAt(0x04), 0x400u);

    // Stands for the loss of registers in sleep; the resume has to write the divisor for 1'000'000
    // again.
    machine().bus.write(kRegisters + 0x28, 4, 0);
    EXPECT_EQ(control(MVK_DEV_RESUME), MVK_ST_OK);
    EXPECT_EQ(registerAt(0x04), before);
    EXPECT_EQ(registerAt(0x28), 0xc0005u);
    EXPECT_EQ(control(99), MVK_ST_BAD_FUNCTION);

    // With the transmitter off the queue can never empty, so the suspend must not wait for it.
    control(MVK_UART_TRANSMIT_MODE, 0);
    send("never sent");
    EXPECT_EQ(control(MVK_DEV_SUSPEND), MVK_ST_OK);
  });
}

}  // namespace
