#pragma once

#include <gtest/gtest.h>

#include <algorithm>

#include "standins/hostrt/Log.h"
#include "standins/hostrt/RunLoop.h"
#include "standins/hostrt/WorldText.h"
#include "standins/hostrt/mokrusel/MkzExperiment.h"

// Each test begins with hardware that is all well, an empty log and a run loop.
class DiagnosticsTest : public testing::Test {
 protected:
  DiagnosticsTest() {
    hostrt::World::reset();
    hostrt::Log::clear();
    hostrt::RunLoop::setCurrent(std::make_shared<hostrt::RunLoop>());
  }

  static hostrt::World& world() { return hostrt::World::current(); }
  static void describe(const char* lines) {
    hostrt::Error error;
    ASSERT_TRUE(hostrt::describeWorld(world(), lines, &error)) << error.text;
  }

  // The experiment's error is empty unless it fails.
  std::optional<MkzExperimentResult> run(MkzExperiment& experiment, hostrt::Value::Dict parameters) {
    error = {};
    if (!experiment.setupWithParameters(hostrt::Value::dict(std::move(parameters)), {}, &error)) return {};
    return experiment.run(&error);
  }

  static bool logged(const std::string& text) {
    const auto lines = hostrt::Log::lines();
    return std::any_of(lines.begin(), lines.end(), [&](const hostrt::LogLine& line) { return line.text == text; });
  }
  static bool called(const std::string& call) {
    const auto calls = world().calls();
    return std::count(calls.begin(), calls.end(), call) > 0;
  }

  hostrt::Error error;
};
