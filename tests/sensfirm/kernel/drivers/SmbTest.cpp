/*
 * Runs the SMBus driver against a slave on the simulated I2C bus and compares the bytes that cross
 * it. The tests queue the slave's replies in chip.answer, call the driver, then look at the
 * status, the buffer and chip.written. Replies are consumed in order across transactions, so a
 * transaction that takes too many or too few bytes spoils the next one's result. The power manager
 * is opened before the bus device, whose power domain is read back through it.
 */
#include "sensfirm/kernel/drivers/MVK_smb.h"

#include <vector>

#include "sensfirm/kernel/MVK_timer.h"
#include "sensfirm/kernel/drivers/MVK_pmgr.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// Keeps what it gets and sends what it is told.
struct Chip : machine::I2CSlave {
  Bytes written;
  Bytes answer;
  void write(std::uint8_t byte) override { written.push_back(byte); }
  std::uint8_t read() override {
    // An I2C line that nobody pulls low reads as ones, so a slave with nothing to say gives 0xff.
    if (answer.empty()) return 0xff;
    const std::uint8_t byte = answer.front();
    answer.erase(answer.begin());
    return byte;
  }
} chip;

class SmbTest : public KernelTest {
 protected:
  // The driver takes addresses shifted left by one, with bit 0 left for the direction; the
  // simulated bus takes the plain 7 bits.
  static constexpr MVK_smb_byte kAddress = 0x1c << 1;
  static constexpr MVK_smb_byte kNobody = 0x1d << 1;
  static constexpr std::uint32_t kDomain = 11;
  static inline MVK_smb_device* const smb = &_mvk_smb_0;

  void openDevices() override {
    KernelTest::openDevices();
    host().chip.buses.i2c[0].bus.attach(kAddress >> 1, chip);
    MVK_dev_control(&_mvk_pmgr, MVK_DEV_INIT);
    ASSERT_EQ(MVK_dev_control(smb, MVK_DEV_INIT), MVK_ST_OK);
  }

  static std::uint32_t power() {
    std::uint32_t state = 0;
    MVK_dev_call(&_mvk_pmgr, MVK_PMGR_GET_STATE, kDomain, &state);
    return state;
  }
  static MVK_status read(Bytes* data, MVK_smb_byte address = kAddress) {
    return MVK_dev_call(smb, MVK_SMB_READ, address, data->data(), data->size());
  }
};

TEST_F(SmbTest, TransactionsPutTheirBytesOnTheBus) {
  run([] {
    Bytes in(2);
    const std::uint8_t out[] = {7, 8, 9};
    std::uint32_t length = 2;
    // Shared out in order: 1 2 to the read, 3 4 to the write-then-read, 5 6 to the process call,
    // then two blocks, each led by its length: 2 with 0xaa 0xbb, and 1 with 0xcc.
    chip.answer = {1, 2, 3, 4, 5, 6, 2, 0xaa, 0xbb, 1, 0xcc};

    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_WRITE, kAddress, 0x10, out, 3), MVK_ST_OK);
    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_SEND, kAddress, out, 1), MVK_ST_OK);
    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_BLOCK_WRITE, kAddress, 0x11, out, 2), MVK_ST_OK);
    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_QUICK, kAddress, 1), MVK_ST_OK);
    // A send has no command byte, a block write puts its length after the command, and the quick
    // command adds no byte.
    EXPECT_EQ(chip.written, (Bytes{0x10, 7, 8, 9, 7, 0x11, 2, 7, 8}));
    chip.written.clear();

    EXPECT_EQ(read(&in), MVK_ST_OK);
    EXPECT_EQ(in, (Bytes{1, 2}));
    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_WRITE_THEN_READ, kAddress, 0x12, in.data(), 2), MVK_ST_OK);
    EXPECT_EQ(in, (Bytes{3, 4}));
    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_PROCESS_CALL, kAddress, 0x13, 0x1234, in.data()), MVK_ST_OK);
    EXPECT_EQ(in, (Bytes{5, 6}));
    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_BLOCK_READ, kAddress, 0x14, in.data(), &length), MVK_ST_OK);
    EXPECT_EQ(in, (Bytes{0xaa, 0xbb}));
    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_BLOCK_PROCESS_CALL, kAddress, 0x15, out, 2, in.data(), &length), MVK_ST_OK);
    EXPECT_EQ(length, 1u);
    // The block holds one byte, so the second is still 0xbb from the block before. The length goes
    // in as the room and comes back as the count.
    EXPECT_EQ(in, (Bytes{0xcc, 0xbb}));
    // The process call's word 0x1234 goes out low byte first.
    EXPECT_EQ(chip.written, (Bytes{0x12, 0x13, 0x34, 0x12, 0x14, 0x15, 2, 7, 8}));
  });
}

TEST_F(SmbTest, RefusesLengthsBeforeItTouchesTheBus) {
  run([] {
    std::uint8_t data[256] = {};
    std::uint32_t length = 13;
    chip.answer.assign(128, 1);
    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_READ, kAddress, data, 128), MVK_ST_OK);
    // 129 is one over the limit, and ~0u would wrap to a small number if the driver added to it
    // before comparing.
    for (const std::uint32_t wrong : {129u, ~0u}) {
      EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_READ, kAddress, data, wrong), MVK_ST_BAD_ARGUMENT);
      EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_WRITE, kAddress, 1, data, wrong), MVK_ST_BAD_ARGUMENT);
      EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_BLOCK_WRITE, kAddress, 1, data, wrong), MVK_ST_BAD_ARGUMENT);
    }
    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_SEND, kAddress, data, 0), MVK_ST_BAD_ARGUMENT);
    // 20 bytes out and 13 back make 33, one more than the 32 SMBus allows a block process call in
    // both directions together.
    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_BLOCK_PROCESS_CALL, kAddress, 1, data, 20, data, &length), MVK_ST_BAD_ARGUMENT);
    EXPECT_TRUE(chip.written.empty());
  });
}

TEST_F(SmbTest, AnAddressWithoutAChipFailsAlone) {
  run([] {
    Bytes in(1);
    std::uint32_t length = 1;
    chip.answer = {5};
    EXPECT_EQ(read(&in, kNobody), MVK_ST_NOT_FOUND);
    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_BLOCK_READ, kNobody, 1, in.data(), &length), MVK_ST_NOT_FOUND);
    // The failed calls took nothing from the chip: its 5 is still there.
    EXPECT_EQ(read(&in), MVK_ST_OK);
    EXPECT_EQ(in, (Bytes{5}));
  });
}

TEST_F(SmbTest, ATransactionThatNeverEndsTimesOutAndLeavesNothingBehind) {
  run([] {
    Bytes in(1);
    std::uint32_t length = 1;
    host().chip.buses.i2c[0].stuck = true;
    const std::uint64_t start = microseconds();
    EXPECT_EQ(read(&in), MVK_ST_TIMED_OUT);
    // The driver gives up after 50 milliseconds, give or take half a millisecond.
    EXPECT_NEAR(microseconds() - start, 50000, 500);
    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_BLOCK_READ, kAddress, 1, in.data(), &length), MVK_ST_TIMED_OUT);

    host().chip.buses.i2c[0].stuck = false;
    chip.answer = {6};
    // Getting the 6 at the first try shows that no command or byte of the abandoned transactions
    // is left in the controller.
    EXPECT_EQ(read(&in), MVK_ST_OK);
    EXPECT_EQ(in, (Bytes{6}));
  });
}

TEST_F(SmbTest, ABlockThatIsTooLongIsTakenAndDropped) {
  run([] {
    Bytes in(8);
    std::uint32_t length = 8;
    // The block announces 10 bytes, but there is room for 8. They must still be read off the bus,
    // or the next read would get 1 in place of 77.
    chip.answer = {10, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 77};
    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_BLOCK_READ, kAddress, 1, in.data(), &length), MVK_ST_TOO_SMALL);
    EXPECT_EQ(in, Bytes(8));
    in.resize(1);
    EXPECT_EQ(read(&in), MVK_ST_OK);
    EXPECT_EQ(in, (Bytes{77}));
  });
}

TEST_F(SmbTest, APacketErrorCodeCoversTheWholeTransaction) {
  run([] {
    smb->config.pec = true;
    Bytes in(2);
    std::uint32_t length = 3;
    const std::uint8_t out[] = {0x34, 0x12};

    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_WRITE, kAddress, 0x10, out, 2), MVK_ST_OK);
    // The last byte is a CRC-8 over the address byte too: 0x38, 0x10, 0x34, 0x12 give 0x68.
    EXPECT_EQ(chip.written, (Bytes{0x10, 0x34, 0x12, 0x68}));

    // A read's code also covers the repeated address 0x39, giving 0x20; 0x21 is wrong on purpose.
    // In the block read the length 2 is covered as well, giving 0xd2.
    chip.answer = {0x34, 0x12, 0x20, 0x34, 0x12, 0x21, 2, 0x34, 0x12, 0xd2};
    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_WRITE_THEN_READ, kAddress, 0x10, in.data(), 2), MVK_ST_OK);
    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_WRITE_THEN_READ, kAddress, 0x10, in.data(), 2), MVK_ST_BAD_CHECKSUM);
    EXPECT_EQ(MVK_dev_call(smb, MVK_SMB_BLOCK_READ, kAddress, 0x10, in.data(), &length), MVK_ST_OK);
    EXPECT_EQ(in, (Bytes{0x34, 0x12}));
  });
}

TEST_F(SmbTest, HasPowerDuringTransactionsAndWhileItIsHeld) {
  run([] {
    Bytes in(1);
    chip.answer = {1, 2};
    EXPECT_EQ(power(), 0u);
    read(&in);
    EXPECT_EQ(power(), 0u);
    // A resume holds the power, so the read that follows must not switch it off at its end.
    EXPECT_EQ(MVK_dev_control(smb, MVK_DEV_RESUME), MVK_ST_OK);
    read(&in);
    EXPECT_EQ(power(), 2u);
    EXPECT_EQ(MVK_dev_control(smb, MVK_DEV_SUSPEND), MVK_ST_OK);
    EXPECT_EQ(power(), 0u);
    EXPECT_EQ(MVK_dev_control(smb, MVK_DEV_SUSPEND), MVK_ST_NOT_READY);

    // With neither automatic power nor a resume the domain is off, and the read is refused.
    smb->config.auto_power = false;
    EXPECT_EQ(read(&in), MVK_ST_NOT_READY);
  });
}

TEST_F(SmbTest, TellsItsSequencerOfErrorsBetweenTransactions) {
  run([] {
    static std::vector<MVK_status> errors;
    const MVK_smb_error_callback callback = [](void*, MVK_status error) { errors.push_back(error); };
    MVK_dev_control(smb, MVK_DEV_RESUME);
    MVK_dev_control(smb, MVK_SMB_ERROR_CALLBACK, callback);

    std::deque<std::uint8_t> received;
    // Run on the controller directly, so no driver call is waiting for the error and it goes to
    // the callback.
    EXPECT_FALSE(host().chip.buses.i2c[0].run(kNobody | 0x100, received));
    MVK_delay_us(5);
    EXPECT_EQ(errors, (std::vector<MVK_status>{MVK_ST_NOT_FOUND}));

    Bytes in(1);
    // Here the caller gets the error as its status, and the callback must stay quiet. The next
    // direct run shows that it is called again afterwards.
    EXPECT_EQ(read(&in, kNobody), MVK_ST_NOT_FOUND);
    EXPECT_EQ(errors.size(), 1u);
    EXPECT_FALSE(host().chip.buses.i2c[0].run(kNobody | 0x100, received));
    MVK_delay_us(5);
    EXPECT_EQ(errors.size(), 2u);
  });
}

}  // namespace
