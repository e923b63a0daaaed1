#pragma once

#include <string>
#include <utility>
#include <vector>

#include "camfirm/common/misc/CSystemConfiguratorTq11.h"
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CRoot.h"
#include "tests/camfirm/BootedTest.h"

// A booted framework with the configuration driver and a configurator that has brought up nothing else, against the
// models of the ISP.
class IspTest : public BootedTest {
 protected:
  struct Board : CSystemConfiguratorTq11 {
    Board() : CSystemConfiguratorTq11("Board", nullptr) {}
    static sConnectivity& Wiring(std::uint64_t channel) {
      return const_cast<sConnectivity&>(*ConnectivitiesGet(channel));
    }
  };

  // Registers that keep their values and list what is written to them.
  struct Recorder : machine::Cells {
    using Writes = std::vector<std::pair<std::uint64_t, std::uint64_t>>;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override {
      writes.emplace_back(offset, value);
      Cells::write(offset, bytes, value);
    }
    Writes take() { return std::exchange(writes, {}); }
    Writes writes;
  };

  IspTest() {
    boot();
    firmware([this] {
      board = new Board;
      top = CConfigDrv::Instance(board);
    });
  }
  ~IspTest() override {
    firmware([this] {
      delete top;
      delete board;
      delete CRoot::Instance();
    });
  }

  std::uint32_t read(std::uint64_t address) { return static_cast<std::uint32_t>(machine.bus.read(address, 4)); }
  void write(std::uint64_t address, std::uint32_t value) { machine.bus.write(address, 4, value); }
  bool logged(const std::string& text) {
    constexpr std::uint64_t kLogLatency = machine::Clock::kHz / 50;
    return machine.run(kLogLatency, [&] { return host.log.text().find(text) != std::string::npos; });
  }

  camhw::Isp& isp = host.chip.isp;
  Board* board = nullptr;
  CConfigDrv* top = nullptr;
  Recorder recorder;  // a test attaches it where it wants to watch
};

// The same with the engine, which has kJobSlots job slots and room for five more images.
class EngineTest : public IspTest {
 protected:
  static constexpr std::uint32_t kJobSlots = 12;

  void createEngine() {
    firmware([this] { board->CreateISPEngine(kJobSlots + 8); });
  }
  ~EngineTest() override {
    firmware([this] { board->DeleteISPEngine(); });
  }
};
