#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "camfirm/common/misc/CSystemConfiguratorTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CRoot.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "tests/camfirm/BootedTest.h"

// The booted framework on the stand-in board, with the real configurator, buses, power supply and timers.
//
//   TEST_F(BoardTest, FindsTheChip) {
//     board.bus(1).attach(0x10, chip);
//     powerOn();
//     inTask([&] { driver = CDriver::IsAttached(configurator->SMBInstanceGet(1), "Driver", configurator); });
//   }
class BoardTest : public BootedTest {
 protected:
  ~BoardTest() override { powerOff(); }

  void powerOn(std::uint32_t platform = 194) {
    script("bootinfo platform " + std::to_string(platform) + "\n");
    boot();
    inTask([this] { configurator = new CSystemConfiguratorTq11("Board", nullptr, true); });
    machine.run(100 * kMillisecond);  // the supply switches all cameras on
    startLog = takeLog();
  }

  // A fixture whose own models are still needed for this calls it from its destructor.
  void powerOff() {
    if (!configurator) return;
    inTask([this] {
      delete std::exchange(configurator, nullptr);
      delete CRoot::Instance();
    });
  }

  // What the firmware has logged since the last call.
  std::string takeLog() {
    machine.run(kMillisecond);
    const std::string& all = host.log.text();
    return all.substr(std::exchange(logged_, all.size()));
  }

  static constexpr std::uint64_t kMillisecond = machine::Clock::kHz / 1000;

  camhw::Board& board = host.chip.board;
  CSystemConfiguratorTq11* configurator = nullptr;
  std::string startLog;

 private:
  std::size_t logged_ = 0;
};
