#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_patchbay.h"
#include "sensfirm/kernel/MVK_start.h"
#include "standins/machine/NativeProcessor.h"
#include "standins/senshost/Host.h"
#include "standins/senshost/Loader.h"
#include "standins/senshost/ServiceClient.h"

namespace {

constexpr std::uint64_t kMillisecond = machine::Clock::kHz / 1000;
constexpr std::uint16_t kEcho = 0;  // of the application
constexpr std::uint16_t kSetProperty = 4;
constexpr std::uint16_t kGetProperty = 10;
constexpr const char* kApplication = "VnxApp";

// A host whose requests make little sense. What it says depends on the seed only. The whole firmware comes with it, so
// that tests of single classes must not share its program.
class RandomHost {
 public:
  explicit RandomHost(unsigned seed) : random_(seed) {
    machine_.attach(processor_);
    senshost::Loader loader(_mvk_patchbay);
  }

  bool boot() {
    constexpr std::uint64_t kLongest = 10'000 * kMillisecond;
    return machine_.run(kLongest, [this] { return client_.find("ttw") && client_.find(kApplication); });
  }

  // The application gets no commands, since some of them stop the firmware on purpose.
  void askAnything() {
    constexpr const char* kServices[] = {
        kApplication,   "accel",           "gyro",        "compass", "pressure",    "als",
        "prox",         "profile",         "ttw",         "qvma",    "i2c",         "baseband",
        "wexolcontrol", "xwq-smart-cover", "smc-control", "gesture", "orientation", "devmotion"};
    const std::string name = kServices[below(std::size(kServices))];
    const std::uint32_t key = below(256);
    const std::string keyBytes(reinterpret_cast<const char*>(&key), sizeof key);
    switch (below(name == kApplication ? 2 : 3)) {
      case 0:
        ask(name, kGetProperty, keyBytes);
        break;
      case 1:
        ask(name, kSetProperty, keyBytes + bytes(below(64)));
        break;
      default:
        ask(name, static_cast<std::uint16_t>(below(64)), bytes(below(64)));
    }
  }

  bool isAnswered() {
    const std::string text = "still there";
    const auto index = ask(kApplication, kEcho, text);
    return std::ranges::any_of(client_.packets(), [&](const senshost::ServiceClient::Packet& packet) {
      return packet.endpoint == "misc" && packet.index == index && packet.payload.ends_with(text);
    });
  }

 private:
  static void start() {
    MVK_arch_start();
    MVK_start();
  }

  std::uint32_t below(std::uint32_t limit) { return static_cast<std::uint32_t>(random_() % limit); }

  // Words of a few values reach further than random bytes.
  std::string bytes(std::uint32_t count) {
    constexpr std::uint32_t kWords[] = {0, 1, 2, 5, 100, 10'000, 1'000'000, 0x4000'0000, 0x8000'0000, ~0u};
    std::string text;
    while (text.size() < count) {
      const std::uint32_t word = below(4) ? kWords[below(std::size(kWords))] : static_cast<std::uint32_t>(random_());
      text.append(reinterpret_cast<const char*>(&word), sizeof word);
    }
    return text.substr(0, count);
  }

  std::optional<std::uint16_t> ask(const std::string& name, std::uint16_t code, const std::string& input) {
    const auto* service = client_.find(name);
    const auto index = service ? client_.request(*service, code, input) : std::nullopt;
    machine_.run(kMillisecond);
    return index;
  }

  std::mt19937 random_;
  machine::Machine machine_;
  senshost::Host host_{machine_};
  senshost::ServiceClient client_{host_.endpoints};
  machine::NativeProcessor processor_{start};
};

// The firmware starts only once in a process.
[[noreturn]] void play(unsigned seed) {
  RandomHost host(seed);
  bool lives = host.boot();
  for (int i = 0; i < 500 && !_mvk_halt.reason; ++i) host.askAnything();
  lives = lives && host.isAnswered();
  if (!lives) std::fprintf(stderr, "the firmware doesn't answer: %s\n", _mvk_halt.text);
  _exit(!lives);
}

TEST(RandomRequestsTest, TheFirmwareLivesOn) {
  for (unsigned seed = 1; seed <= 8; ++seed) {
    SCOPED_TRACE(seed);
    EXPECT_EXIT(play(seed), testing::ExitedWithCode(0), "");
  }
}

}  // namespace
