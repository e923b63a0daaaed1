/*
 * Plays the host that sends I2C requests to I2CService and checks which it may make. The board has
 * a sequencer on bus 0, where the sensors are closed to the host apart from one address, and a
 * controller on bus 2, which is open. A record in the patchbay, set before the service starts,
 * opens the sensors as well. Requests go through ask(), which packs them as the service expects
 * and returns status and data together.
 */
#include "sensfirm/Vnx/bus/I2CService.h"

#include <algorithm>
#include <string>

#include "sensfirm/Vnx/board/TargetConfig.h"
#include "sensfirm/Vnx/bus/I2CController.h"
#include "sensfirm/kernel/MVK_patchbay.h"
#include "sensfirm/kernel/drivers/MVK_pmgr.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

// Bus 0 has a sequencer, bus 2 a controller.
class Board : public TargetConfig {
 public:
  // A bus is found by its place in this list, so the empty entry keeps the controller at number 2.
  explicit Board(I2CController* controller)
      : TargetConfig({}, {Bus{kSequencerBus, &_mvk_scm_i2cm0}, Bus{}, Bus{kControllerBus, nullptr, controller}}) {}
  VnxStatus routing(std::uint32_t item, Route* route) const override { return shared()->routing(item, route); }
};

class I2CServiceTest : public HubTest {
 protected:
  static constexpr std::uint8_t kPukko = 0x33;
  static constexpr std::uint8_t kChip = 0x29;

  struct Slave : machine::I2CRegisters {
    Slave(std::uint8_t first, std::uint8_t second) {
      registers_[0] = first;
      registers_[1] = second;
    }
  };

  void openDevices() override {
    HubTest::openDevices();
    if (hasPukko) host().chip.buses.i2c[0].bus.attach(kPukko, pukko);
    // The same chip sits on both buses, so a different answer comes from the rules for the bus and
    // not from the chip.
    host().chip.buses.i2c[0].bus.attach(kChip, chip);
    host().chip.buses.i2c[1].bus.attach(kChip, chip);
    MVK_device* const kDevices[] = {&_mvk_pmgr, &_mvk_smb_0, &_mvk_smb_1, &_mvk_scm_i2cm0};
    for (MVK_device* device : kDevices) ASSERT_EQ(MVK_dev_control(device, MVK_DEV_INIT), MVK_ST_OK);
  }

  static void openSensors() {  // as the loader does
    const std::uint32_t record[] = {MVK_tag("ri2c"), sizeof(std::uint32_t)};
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(record);
    // Finds the record by its tag and length, which stand right before the value, and sets the
    // value's first byte to 1.
    const auto found = std::search(_mvk_patchbay.begin(), _mvk_patchbay.end(), bytes, bytes + sizeof record);
    found[sizeof record] = 1;
  }

  // The service as it is after start-up.
  static I2CService& service() {
    static I2CController controller(&_mvk_smb_1);
    static Board board(&controller);
    static I2CService service(&board);
    // The buses have to run before the service is probed and started on them.
    board.startBuses(0);
    EXPECT_EQ(service.probe(nullptr, nullptr), VNX_ST_OK);
    EXPECT_EQ(service.start(nullptr), VNX_ST_OK);
    return service;
  }

  struct Answer {
    VnxStatus status;
    std::string data;
    bool operator==(const Answer&) const = default;
  };
  // Puts the data right behind the request. room goes in as the space for the answer and comes
  // back as its length, which cuts off the unused 'x' filling.
  static Answer ask(I2CService& service, I2CService::Command command, std::uint8_t bus, std::uint8_t address,
                    std::uint8_t length, const std::string& data = {}, std::uint32_t room = 200) {
    const I2CService::Request request{0, bus, address, 0, length};
    const std::string input = std::string(reinterpret_cast<const char*>(&request), sizeof request) + data;
    std::string out(room, 'x');
    const VnxStatus status = service.processCommand(command, input.data(), input.size(), out.data(), &room);
    return {status, out.substr(0, room)};
  }

  bool hasPukko = true;
  Slave pukko{0x0e, 0x74};
  Slave chip{'a', 'b'};
};

TEST_F(I2CServiceTest, SensorsAreClosedToTheHost) {
  // A refused read still answers with as many bytes as were asked for, all zero, so nothing of the
  // chip shows through. A refused write answers with none.
  const std::string nothing(2, 0);
  run([&] {
    I2CService& i2c = service();
    EXPECT_EQ(ask(i2c, I2CService::kRead, 0, kChip, 2), (Answer{VNX_ST_NO_DEVICE, nothing}));
    EXPECT_EQ(ask(i2c, I2CService::kWrite, 0, kChip, 1, "z"), (Answer{VNX_ST_NO_DEVICE, ""}));
    EXPECT_EQ(ask(i2c, I2CService::kRead, 0, kPukko, 2), (Answer{VNX_ST_OK, "\x0e\x74"}));
    EXPECT_EQ(ask(i2c, I2CService::kRead, 2, kChip, 2), (Answer{VNX_ST_OK, "ab"}));
    EXPECT_EQ(ask(i2c, I2CService::kRead, 9, kChip, 2), (Answer{VNX_ST_ERROR, nothing}));
  });
  // Takes effect when the next run opens its devices. With the slave gone, even the permitted
  // address answers like a closed one.
  hasPukko = false;
  run([&] { EXPECT_EQ(ask(service(), I2CService::kRead, 0, kPukko, 2), (Answer{VNX_ST_NO_DEVICE, nothing})); });
}

TEST_F(I2CServiceTest, TheLoaderCanOpenThem) {
  run([] {
    openSensors();
    I2CService& i2c = service();
    // Replaces the 'a' in the first register, so the read that follows shows both that the write
    // arrived and that the second register was left alone.
    EXPECT_EQ(ask(i2c, I2CService::kWrite, 0, kChip, 1, "z"), (Answer{VNX_ST_OK, ""}));
    EXPECT_EQ(ask(i2c, I2CService::kRead, 0, kChip, 2), (Answer{VNX_ST_OK, "zb"}));
  });
}

TEST_F(I2CServiceTest, ThreadsTakeTurns) {
  run([] {
    openSensors();
    I2CService& i2c = service();
    MVK_dev_control(&_mvk_scm_i2cm0, MVK_SCM_HOLD_OFF, false);
    // The requests are for different chips, so an answer that reached the wrong thread would show.
    Answer answers[2];
    spawn(kMainPriority + 1, [&] { answers[0] = ask(i2c, I2CService::kRead, 0, kPukko, 2); });
    spawn(kMainPriority + 2, [&] { answers[1] = ask(i2c, I2CService::kRead, 0, kChip, 2); });
    MVK_dev_control(&_mvk_scm_i2cm0, MVK_SCM_HOLD_OFF, true);
    MVK_thread_sleep(1'000);
    EXPECT_EQ(answers[0], (Answer{VNX_ST_OK, "\x0e\x74"}));
    EXPECT_EQ(answers[1], (Answer{VNX_ST_OK, "ab"}));
  });
}

TEST_F(I2CServiceTest, RefusesWrongLengths) {
  run([] {
    I2CService& i2c = service();
    // 129 bytes are refused although the room of 200 would hold them.
    EXPECT_EQ(ask(i2c, I2CService::kRead, 2, kChip, 129), (Answer{VNX_ST_BAD_ARGUMENT, std::string(129, 0)}));
    // Two bytes do not fit into a room of 1, and then nothing is returned, not even zeros.
    EXPECT_EQ(ask(i2c, I2CService::kRead, 2, kChip, 2, "", 1), (Answer{VNX_ST_NO_ROOM, ""}));
    // The request claims 3 bytes but brings 2.
    EXPECT_EQ(ask(i2c, I2CService::kWrite, 2, kChip, 3, "zz"), (Answer{VNX_ST_BAD_ARGUMENT, ""}));
    std::uint32_t length = 0;
    EXPECT_EQ(i2c.processCommand(I2CService::kRead, "short", 5, nullptr, &length), VNX_ST_BAD_ARGUMENT);
  });
}

}  // namespace
