/*
 * Runs the controller on the booted framework above a generation that records its calls. status()
 * sends a command through the script, the controller answers it and calls the Recorder's virtual
 * methods on the way, and the test reads those with take(). The Recorder's fields choose which
 * calls fail and which channels a command is for, so tests set them before sending.
 */
#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "camfirm/common/controller/target/CDualStreamControllerBase.h"
#include "tests/camfirm/common/controller/target/GenerationTest.h"

using Strings = std::vector<std::string>;

// Writes down what the controller has it do.
struct Recorder : TestGeneration {
  using TestGeneration::TestGeneration;

  int Setup(std::uint32_t mask) override {
    add("Setup", mask);
    return setupResult;
  }
  int Start() override { return add("Start"); }
  int Stop() override { return add("Stop"); }
  int TearDown(std::uint32_t mask) override { return add("TearDown", mask); }
  bool ChannelSensorAvailableGet(std::uint64_t channel) override { return channel != missing; }
  // Notes the call before failing, so a test sees the attempt too.
  int ChannelSetup(std::uint64_t channel) override {
    add("ChannelSetup", channel);
    return channel == broken ? -1 : 0;
  }
  int ChannelTearDown(std::uint64_t channel) override { return add("ChannelTearDown", channel); }
  int ChannelStart(std::uint64_t channel) override { return add("ChannelStart", channel); }
  int ChannelStop(std::uint64_t channel, bool standby) override {
    return add(standby ? "ChannelStandby" : "ChannelStop", channel);
  }
  int ChannelCommand(const CHostCommand& command, bool) override {
    add("ChannelCommand", command.Channel());
    return result;
  }
  // Without targets the base decides. Otherwise they are copied unchecked into the caller's array,
  // so a test may give at most kChannelsPerCommand of them.
  std::uint32_t MultiChannelCommandCheck(const CHostCommand& command,
                                         std::uint16_t (&channels)[kChannelsPerCommand]) override {
    if (!targets) return CDSControllerBase::MultiChannelCommandCheck(command, channels);
    std::ranges::copy(*targets, channels);
    return static_cast<std::uint32_t>(targets->size());
  }

  int add(const char* call) {
    calls.emplace_back(call);
    return 0;
  }
  int add(const char* call, std::uint64_t argument) {
    calls.push_back(std::string(call) + ' ' + std::to_string(argument));
    return 0;
  }
  Strings take() { return std::exchange(calls, {}); }

  Strings calls;
  std::uint64_t missing = 3;  // a channel without a sensor
  // 4 is past the last channel, so none is broken until a test names one.
  std::uint64_t broken = 4;   // one that can't be set up
  int setupResult = 0;
  int result = 0;
  // No list and an empty list differ: the first leaves the choice to the base, the second is a
  // command for no channel.
  std::optional<std::vector<std::uint16_t>> targets;
};

struct TestController : CDualStreamControllerBase {
  explicit TestController(const HostChannels& host)
      : CDualStreamControllerBase("ISP", nullptr, 56, 14336, host, false, false, 4, false) {
    // Setup runs here because in the base's constructor the overrides below wouldn't be reached
    // yet. TearDown stands in this class's destructor for the same reason.
    Setup();
  }
  ~TestController() override { TearDown(); }
  const char* CmdStringGet(std::uint32_t) override { return "NAME"; }
  CDSControllerBase* ControllerCreate(const char*, int, CBufferPoolDynamicManager* pools, bool,
                                      std::uint64_t) override {
    return generation = new Recorder(this, pools);
  }
  void ControllerDelete(CDSControllerBase* controller) override { delete controller; }

  Recorder* generation = nullptr;
};

// The controller on the booted framework, above a generation that only takes notes.
class ControllerTest : public BootedTest {
 protected:
  static constexpr int kDone = 0;
  static constexpr int kFailed = 1;
  static constexpr int kNotAllowedNow = 2;

  explicit ControllerTest(const char* preparation = "") {
    // The preparation runs first, so that what it sets is in place when the framework boots.
    script(preparation);
    boot();
    firmware([this] {
      const auto channel = [this](const char* name) -> CDualStreamControllerBase::HostChannel {
        return {environment->ChannelManagerGet(name), environment->ChannelIndexGet(name)};
      };
      controller = new TestController({channel("IO"), channel("IO_T2H"), channel("BUF_H2T"), channel("BUF_T2H")});
    });
    generation = controller->generation;
  }
  ~ControllerTest() override {
    firmware([this] {
      // The controller goes before the root of the framework it lives on.
      delete controller;
      delete CRoot::Instance();
    });
  }

  // The status of its one answer.
  int status(const std::string& command) {
    const std::string transcript = script("command " + command + "\nrun 1ms\nexpect waiting(\"IO\") == 0\n");
    const std::size_t found = transcript.rfind("status ");
    // Reads the one digit after the last "status ", seven characters on, which is enough for the
    // three codes above; -1 equals none of them.
    if (found != std::string::npos) return transcript[found + 7] - '0';
    ADD_FAILURE() << command << ": " << transcript;
    return -1;
  }

  TestController* controller = nullptr;
  Recorder* generation = nullptr;
};
