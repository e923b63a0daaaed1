#include "camfirm/ffw64_rtxc/ffw/CDebugAgent.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "camfirm/ffw64_rtxc/board/PerformanceMonitor.h"
#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/ffw64_rtxc/ffw/CRoot.h"
#include "tests/camfirm/BootedTest.h"

namespace {

constexpr std::uint32_t kVerbose = 1;

// An object that remembers how it was called.
class CProbe : public CObject {
 public:
  using CObject::CObject;
  std::uint64_t SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c, std::uint64_t d) override {
    arguments = {a, b, c, d};
    return 0xabcdef;
  }
  std::vector<std::uint64_t> arguments;
};

class CDebugAgentTest : public BootedTest {
 protected:
  CDebugAgentTest() {
    boot();
    firmware([this] { probe = new CProbe("probe", CRoot::Instance()); });
  }
  ~CDebugAgentTest() override {
    firmware([] { delete CRoot::Instance(); });
  }

  static std::uint32_t handle(const void* object) {
    return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(object));
  }

  // Has the host send a command whose parameters are the words from byte 12 on; answers its status.
  int command(std::uint16_t code, std::uint32_t verbose, const std::vector<std::uint32_t>& words,
              std::uint32_t length = 2048) {
    const std::uint32_t address = host.window.allocate(length);
    record = host.window.at(address, length);
    std::memcpy(record + 4, &code, sizeof code);
    std::memcpy(record + 8, &verbose, sizeof verbose);
    std::copy(words.begin(), words.end(), reinterpret_cast<std::uint32_t*>(record + 12));
    camhost::HostChannel& channel = *host.channels.find("DEBUG");
    EXPECT_TRUE(channel.ring.give(camhost::RingMessage{address, length, 0}));
    host.chip.port.ring(channel.group);
    script("receive DEBUG\nrun 1ms\n");
    std::uint16_t status;
    std::memcpy(&status, record + 6, sizeof status);
    return status;
  }
  std::uint32_t word(unsigned offset) const {
    std::uint32_t value;
    std::memcpy(&value, record + offset, sizeof value);
    return value;
  }
  std::string text(unsigned offset) const { return reinterpret_cast<const char*>(record + offset); }
  bool logged(const std::string& line) const { return host.log.text().find(line) != std::string::npos; }

  static std::vector<std::uint32_t> name(const std::string& text) {
    std::vector<std::uint32_t> words(8);
    std::memcpy(words.data(), text.data(), text.size());
    return words;
  }

  CProbe* probe = nullptr;
  std::uint8_t* record = nullptr;
};

TEST_F(CDebugAgentTest, FindsObjectsByName) {
  const std::string longest(31, 'x');
  const CObject* object = nullptr;
  firmware([&] { object = new CObject(longest.c_str(), probe); });
  EXPECT_EQ(command(5, 0, name(longest)), 0);
  EXPECT_EQ(word(44), handle(object));
  EXPECT_EQ(command(5, kVerbose, name(longest + "x")), 1);
  EXPECT_TRUE(logged("DEBUG AGENT: CMD = 5 - String name too long [> 31]\n"));
  EXPECT_EQ(command(5, kVerbose, name("nobody")), 1);
  EXPECT_TRUE(logged("DEBUG AGENT: CMD = 5 - No object with such name : nobody\n"));

  EXPECT_EQ(command(4, 0, {}), 0);
  EXPECT_EQ(word(12), handle(CRoot::Instance()));
  EXPECT_EQ(text(16), "ROOT");
  EXPECT_EQ(word(52), 1u);
}

TEST_F(CDebugAgentTest, SetsDebugLevels) {
  EXPECT_EQ(command(12, kVerbose, {handle(probe), 300}), 0);
  EXPECT_EQ(word(16), 20u);
  EXPECT_EQ(probe->DbgLevel(), 255);
  EXPECT_TRUE(logged(" - level = 255 [before = 20]\n"));
  EXPECT_EQ(command(13, 0, {0, 7}), 0);
  EXPECT_EQ(probe->DbgLevel(), 7);
  EXPECT_EQ(CRoot::Instance()->DbgLevel(), 7);
  EXPECT_EQ(command(11, 0, {handle(probe), 0}), 0);
  EXPECT_EQ(word(16), 7u);
}

TEST_F(CDebugAgentTest, ListsTheTree) {
  firmware([&] {
    CObject* parent = probe;
    for (int depth = 2; depth <= 12; ++depth) parent = new CObject("below", parent);
  });
  EXPECT_EQ(command(8, 0, {0, 4096}), 0);
  const std::string list = text(20);
  EXPECT_EQ(list.find("\n- VARSK ---"), 0u);
  EXPECT_NE(list.find("  [000] + "), std::string::npos);
  EXPECT_NE(list.find("  [001] |+ "), std::string::npos);
  EXPECT_NE(list.find("  [012] |||||||||+ "), std::string::npos) << list;
}

// The text ends where it is full, with a zero, and so it does where the record ends.
TEST_F(CDebugAgentTest, TextsStayInTheirArea) {
  EXPECT_EQ(command(3, 0, {50}), 0);
  EXPECT_EQ(text(16).size(), 49u);
  EXPECT_EQ(record[16 + 50], 0);
  EXPECT_EQ(command(3, 0, {0xffff'ffff}, 128), 0);
  EXPECT_EQ(text(16).size(), 128u - 16 - 1);
}

TEST_F(CDebugAgentTest, ShortRecordsAreRejected) {
  const std::uint32_t lengths[] = {16, 16, 16, 16, 56, 56, 20, 64, 20, 20, 20, 20, 20, 20, 16,
                                   52, 48, 20, 20, 20, 16, 16, 16, 44, 56, 16, 28, 56, 48};
  for (std::uint16_t code = 0; code < std::size(lengths); ++code)
    EXPECT_EQ(command(code, 0, {}, lengths[code] - 1), 1) << code;
}

TEST_F(CDebugAgentTest, SomeDumpsReachTheLogOnlyOnRequest) {
  const std::size_t before = host.log.text().size();
  for (const std::uint16_t code : {20, 21, 22, 25}) EXPECT_EQ(command(code, 0, {0}), 0);
  EXPECT_EQ(host.log.text().size(), before);
  for (const std::uint16_t code : {20, 21, 22, 25}) {
    const std::size_t silent = host.log.text().size();
    EXPECT_EQ(command(code, kVerbose, {0}), 0);
    EXPECT_GT(host.log.text().size(), silent) << code;
  }
  EXPECT_TRUE(logged("  Queues: Total: 1151, Available = "));
}

TEST_F(CDebugAgentTest, CallsSpecialFunctions) {
  EXPECT_EQ(command(28, kVerbose, {handle(probe), 1, 2, 3, 0, 5, 0, 7, 8}), 0);
  EXPECT_EQ(probe->arguments, (std::vector<std::uint64_t>{0x2'0000'0001, 3, 5, 0x8'0000'0007}));
  EXPECT_TRUE(logged(" - return = ABCDEF \n"));
}

TEST_F(CDebugAgentTest, FindsStateMachines) {
  static constexpr sCFSMElem kTable[] = {sCFSMElem::Header("lamp"), sCFSMElem::State(1), sCFSMElem::End()};
  CFSM::Machine* fsm = nullptr;
  firmware([&] { fsm = CFSM::instance->Create(kTable, "lamp 3", nullptr, 1, 4, 0, 20); });
  EXPECT_EQ(command(14, 0, {}), 0);
  EXPECT_EQ(word(12), 1u);
  EXPECT_EQ(command(15, 0, {0}), 0);
  EXPECT_EQ(word(16), handle(fsm));
  EXPECT_EQ(text(20), "lamp 3");
  EXPECT_EQ(command(15, kVerbose, {1}), 1);
  EXPECT_TRUE(logged("DEBUG AGENT:  CMD = f - Wrong FSM index: 1 > 1\n"));
  EXPECT_EQ(command(16, 0, name("lamp")), 0);
  EXPECT_EQ(word(44), handle(fsm));

  EXPECT_EQ(command(18, 0, {handle(fsm), 256}), 0);
  EXPECT_EQ(word(16), 20u);
  EXPECT_EQ(command(17, 0, {handle(fsm), 0}), 0);
  EXPECT_EQ(word(16), 255u);
  for (const std::uint16_t code : {17, 18, 19}) EXPECT_EQ(command(code, 0, {handle(probe), 0}), 1) << code;
  firmware([&] { CFSM::instance->Delete(fsm); });
  EXPECT_EQ(command(17, 0, {handle(fsm), 0}), 1);
}

TEST_F(CDebugAgentTest, MeasuresPerformance) {
  constexpr std::uint64_t kMonitor = 0x2'1003'0000;
  EXPECT_EQ(command(23, 0, {0, 0, 6, 7}), 0);
  EXPECT_EQ(machine.bus.read(kMonitor + 0x08, 8), 0xffu);
  EXPECT_EQ(machine.bus.read(kMonitor + 0x50, 4), 0x0706u);
  machine.bus.write(kMonitor + 0x100, 4, 1234);
  machine.bus.write(kMonitor + 0x110, 4, 56);
  machine.bus.write(kMonitor + 0xd0, 4, 1u << 31);
  EXPECT_EQ(command(24, kVerbose, {}), 0);
  EXPECT_EQ(word(12), 8u);
  EXPECT_EQ(word(16), 1234u);
  EXPECT_EQ(word(20), 1u << 31);
  EXPECT_EQ(word(24 + 4 * 2), 56u);
  EXPECT_TRUE(logged("    Cycles        =         1234 [* 64] OVERFLOWED\n"));
  EXPECT_TRUE(logged("    Counter 02 =           56 [Load] \n"));
  EXPECT_EQ(machine.bus.read(kMonitor + 0x08, 8), 0u);
}

}  // namespace
