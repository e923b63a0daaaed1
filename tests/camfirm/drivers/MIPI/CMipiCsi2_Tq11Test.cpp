/*
 * Drives the receiver against recorded host registers and a simulated controller, then checks what
 * it left in both. withReceiver builds the receiver inside the firmware environment and lends it
 * to a test body, while phyRegisters turns the recorded signal changes back into PHY register
 * writes. Checks placed after withReceiver see what remains once the receiver has been destroyed.
 */
#include "camfirm/drivers/MIPI/CMipiCsi2_Tq11.h"

#include <map>

#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "tests/camfirm/IspTest.h"

namespace {

using Receiver = CMipiCsi2_Tq11;

class CMipiCsi2_Tq11Test : public IspTest {
 protected:
  void withReceiver(const std::function<void(Receiver&)>& body) {
    machine.bus.attach(Receiver::HostBlock(1), 0x40, recorder);
    firmware([&] {
      Receiver receiver("Mipi", nullptr, Receiver::HostBlock(1), Receiver::ControllerBlock(1), 19);
      body(receiver);
    });
  }

  // What a D-PHY makes of the signals on its test interface.
  std::map<unsigned, unsigned> phyRegisters() {
    std::map<unsigned, unsigned> registers;
    unsigned lines = 0, clock = 0, code = 0, upper = 0;
    for (const auto& [offset, value] : recorder.take()) {
      if (offset == 0x34) lines = value;
      // Just a change of bit 1 at offset 0x30 is a clock edge; a write that repeats the level is
      // skipped.
      if (offset != 0x30 || (value & 2) == clock) continue;
      clock = value & 2;
      if (lines >> 16 && !clock) code = lines & 0xFF;
      // Codes are latched on a falling edge with the flag above bit 15 set, values on a rising
      // edge with it clear. A value for code 0 becomes the upper address byte: 3 to code 0, then 1
      // to code 7, gives registers[0x307] = 1. The conditional evaluates just its chosen side, so
      // code 0 leaves no entry in the map.
      if (!(lines >> 16) && clock) (code == 0 ? upper : registers[upper << 8 | code]) = lines;
    }
    return registers;
  }
};

TEST_F(CMipiCsi2_Tq11Test, ThePhyIsSetUpForItsRateAndPolarity) {
  withReceiver([this](Receiver& receiver) {
    // Both ends of the 32-bit range are tried, and 999,999,999 against 1,000,000,000 pins the
    // exact step from 0x3A to 0x0A.
    const std::pair<std::uint32_t, unsigned> ranges[] = {
        {0, 0x00}, {90'000'000, 0x10}, {204'999'999, 0x32}, {999'999'999, 0x3A}, {1'000'000'000, 0x0A}, {~0u, 0x0F}};
    for (const auto& [rate, code] : ranges) {
      receiver.DphyControl(true, CSI2_LANES_4, 0, rate);
      EXPECT_EQ(phyRegisters(),
                (std::map<unsigned, unsigned>{
                    {1, 0x20}, {2, code}, {0xE0, 0x80}, {0xE1, 1}, {0xE2, 0xE1}, {0xE3, 1}, {0xE4, 1}}));
    }
    receiver.DphyPolarityControlData(2);
    receiver.DphyPolarityControlClock(true);
    EXPECT_EQ(phyRegisters(), (std::map<unsigned, unsigned>{{0x307, 1}, {0x707, 1}}));

    receiver.Reset();
    receiver.DataFormatSet(FE_RAW12);
    receiver.ResolSet(1280, 720);
    receiver.OnOff(true);
  });
  for (const std::uint32_t released : {0x08, 0x0C, 0x10}) EXPECT_EQ(recorder.read(released, 4), 1u);
  EXPECT_EQ(recorder.read(0x04, 4), 3u);
  EXPECT_EQ(read(Receiver::ControllerBlock(1)), 1u);
  EXPECT_EQ(read(Receiver::ControllerBlock(1) + 0x28), 0x1'0002u);
  EXPECT_EQ(read(Receiver::ControllerBlock(1) + 0x30), 720u << 16 | 1280);
}

TEST_F(CMipiCsi2_Tq11Test, ErrorsAreCountedAndEveryInterruptIsPassedOn) {
  withReceiver([this](Receiver& receiver) {
    std::vector<std::uint32_t> statuses;
    receiver.InstallCallback([](void* list, std::uint32_t,
                                std::uint32_t status) { static_cast<decltype(statuses)*>(list)->push_back(status); },
                             &statuses);
    receiver.InterruptEnable(CSI2_INT_ALL);
    // ErrorCheck must return "checked", whereas the error count is the sum of both columns: status
    // 0x400 counts one error with either detail, but ErrorCheck reports just that of detail 0x10.
    const struct {
      std::uint32_t status, detail, counted, checked;
    } cases[] = {{0x2000, 0, 0, 0}, {1, 0x08, 1, 0}, {0x400, 0x10, 0, 1}, {0x400, 0x40, 1, 0}};
    for (const auto& c : cases) {
      receiver.ErrorCountReset();
      isp.csi[1].report(c.status, c.detail);
      KS_delay(0, 1);
      // Emptying the list here makes a second callback for the same report, or a late one, fail
      // the comparison.
      EXPECT_EQ(std::exchange(statuses, {}), std::vector{c.status});
      EXPECT_EQ(receiver.ErrorCheck(), c.checked);
      EXPECT_EQ(receiver.ErrorCountGet(), c.counted + c.checked);
    }
  });
}

}  // namespace
