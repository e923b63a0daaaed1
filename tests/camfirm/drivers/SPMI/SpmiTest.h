/*
 * Boots the board with an SPMI master on its bus, has the configurator build the controller inside
 * a task and keeps the instance for the cases, which may use it until the power goes off.
 */
#pragma once

#include "camfirm/drivers/SPMI/CSpmiController.h"
#include "standins/camhw/isp/SpmiMaster.h"
#include "tests/camfirm/BoardTest.h"

// The stand-in board with an SPMI master, which the host describes in a boot argument.
class SpmiTest : public BoardTest {
 protected:
  static constexpr std::uint64_t kConfigBase = 0xF200'0000;
  static constexpr std::uint64_t kBusBase = 0xF200'1000;

  SpmiTest() {
    // Has to run before powerOn, since the firmware finds both base addresses through the boot
    // arguments.
    EXPECT_EQ(script("let block alloc(16)\nwrite block " + std::to_string(kConfigBase) + " 0 " +
                     std::to_string(kBusBase) + "\nbootargs 0 0 0 0 0 0 0 0 0 0 0 0 0 2 0 block\n"),
              "");
    powerOn();
    inTask([this] { EXPECT_EQ(configurator->SpmiControllerInit(), 0); });
    spmi = configurator->SpmiInstanceGet(0);
  }
  ~SpmiTest() override { powerOff(); }

  camhw::SpmiMaster master{machine, kBusBase, [this](unsigned line, bool raised) {
                             raised ? host.chip.interrupts.raise(line) : host.chip.interrupts.lower(line);
                           }};
  CSpmiController* spmi = nullptr;
};
