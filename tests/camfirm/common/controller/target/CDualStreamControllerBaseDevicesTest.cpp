/*
 * Drives the controller with the text commands a host script would send and checks what comes
 * back. The first test puts a recording bus behind the SPMI commands and compares both the answer
 * and the bytes sent. The second suspends the controller, restarts it and checks that the register
 * defaults hold the tunables. Objects of the firmware are created and deleted inside firmware(),
 * while commands go through status() and script().
 */
#include <map>
#include <string>
#include <vector>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/TunableManager.h"
#include "camfirm/drivers/SPMI/CSpmiControllerTq11.h"
#include "tests/camfirm/common/controller/target/ControllerTest.h"

namespace {

// Keeps the slave, the address bytes and any data written, in the order they were passed. Reads
// return 0x11, 0x22 and so on, which shows the byte order, and writes return 7, which cannot be
// mistaken for the controller's own results.
struct TestBus : CSpmiControllerTq11 {
  TestBus() : CSpmiControllerTq11("Bus", nullptr, 0, 0, 0, 0) {}
  int Read(std::uint16_t slave, const std::uint8_t* address, std::uint64_t addressLength, std::uint8_t* buffer,
           std::uint64_t length, std::uint32_t) override {
    note(slave, address, addressLength);
    for (std::uint64_t i = 0; i < length; ++i) buffer[i] = static_cast<std::uint8_t>(0x11 * (i + 1));
    return 0;
  }
  int Write(std::uint16_t slave, const std::uint8_t* address, std::uint64_t addressLength, const std::uint8_t* data,
            std::uint64_t length, std::uint32_t) override {
    note(slave, address, addressLength);
    sent.insert(sent.end(), data, data + length);
    return 7;
  }
  void note(std::uint16_t slave, const std::uint8_t* address, std::uint64_t addressLength) {
    // Starts afresh, so sent holds only the latest transfer.
    sent = {static_cast<std::uint8_t>(slave)};
    sent.insert(sent.end(), address, address + addressLength);
  }
  std::vector<std::uint8_t> sent;
};

struct TestBoard : CSystemConfigurator {
  TestBoard() : CSystemConfigurator("Board", nullptr) {}
  // Only number 2 has a bus; the others get null.
  CSpmiController* SpmiInstanceGet(std::uint64_t number) override { return number == 2 ? &bus : nullptr; }
  TestBus bus;
};

TEST_F(ControllerTest, SpmiTransfers) {
  constexpr char kResult[] = "print u32(address+16) u32(address+24)\n";
  TestBoard* board;
  firmware([&] { board = new TestBoard; });

  EXPECT_EQ(status("SPMI_READ 28 u16 2 5 0x1234 2 u32 0xffff_ffff 3 1"), kDone);
  // The first byte read becomes the highest of the three: 0x112233. The top byte is 0 although the
  // command was sent with all bits set, so nothing of the old value remains.
  EXPECT_EQ(script(kResult), std::to_string(0x112233) + " 0\n");
  EXPECT_EQ(board->bus.sent, (std::vector<std::uint8_t>{5, 0x12, 0x34}));
  EXPECT_EQ(status("SPMI_WRITE 28 u16 2 5 0x1234 1 u32 0xaabb_ccdd 2 0"), kDone);
  // The bus's own result, 7, is part of the answer, while the command still counts as done.
  EXPECT_EQ(script(kResult), std::to_string(0xaabbccdd) + " 7\n");
  // A one-byte address is the low byte of 0x1234. Two bytes of data are the low half of the word,
  // higher byte first.
  EXPECT_EQ(board->bus.sent, (std::vector<std::uint8_t>{5, 0x34, 0xcc, 0xdd}));

  EXPECT_EQ(status("SPMI_READ 28 u16 1 5 0x1234 2 u32 9 3 0"), kDone);  // there is no such bus
  EXPECT_EQ(script(kResult), "0 1\n");
  // An address has at most two bytes and the data at most the four of its word, so lengths of 3
  // and 5 are refused.
  EXPECT_EQ(status("SPMI_READ 28 u16 2 5 0x1234 3 u32 0 1 0"), kFailed);
  EXPECT_EQ(status("SPMI_WRITE 28 u16 2 5 0x1234 2 u32 0 5 0"), kFailed);
  firmware([&] { delete board; });
}

TEST_F(ControllerTest, ResumesWithTheTunablesInPlace) {
  const auto defaults = [] { return static_cast<CIspHWRegConfigTq11*>(CIspHWRegConfig::pDefaultHWRegValue); };
  TunableManager* tunables;
  firmware([&] {
    CIspHWRegConfigTq11::Init(1, 1);
    // The repeating patterns show which bits the tunables change: 0xbbbb'bbbb comes back as
    // 0xbbbb'bbb9, with only bit 1 cleared.
    defaults()->RegisterStore(0x78004, 0xaaaa'aaaa);
    defaults()->RegisterStore(0x7908c, 0xbbbb'bbbb);
    tunables = TunableManager::Create(12, 2, nullptr);
  });
  EXPECT_EQ(status("SUSPEND 12"), kDone);
  // Register 7 is set to 1 before the restart, so finding it ready afterwards proves that the
  // firmware came up again. The first wait makes sure that the suspend has finished.
  script("wait 5ms gpr(0) == ready\ngpr 7 1\nrestart\nwait 5ms gpr(7) == ready\n");
  EXPECT_EQ(defaults()->Register(0x78004), 0xa800'a817u);
  EXPECT_EQ(defaults()->Register(0x7908c), 0xbbbb'bbb9u);
  // Shows that the restarted controller answers commands again.
  EXPECT_EQ(status("CONFIG_GET 28"), kDone);
  firmware([&] {
    // Released in the reverse order of creation, the tunables before the register defaults.
    delete tunables;
    CIspHWRegConfigTq11::Destroy();
  });
}

}  // namespace
