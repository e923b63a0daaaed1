#include "standins/senshost/HostCommands.h"

#include <gtest/gtest.h>

#include "tests/standins/RunScript.h"

namespace {

TEST(HostCommandsTest, RefusesWhatAHostCannotDo) {
  machine::Machine machine;
  senshost::Host host(machine);
  std::ostringstream transcript;
  script::Interpreter interpreter(transcript);
  addHostCommands(interpreter, machine, host);
  const struct {
    std::string script;
    std::string error;
  } cases[] = {
      {"pin 256 1", "test:1: 256 (0x100) is too high: there are 256"},
      {"link motion 0x22b44c010 128", "test:1: 128 (0x80) is too high: there are 128"},
      {"send motion 1 4 7", "test:1: there is no link motion"},
      {"suspend nobody", "test:1: the host has no endpoint nobody"},
      {"get accel 0", "test:1: the firmware has announced no service accel"},
      {"request misc 0 1", "test:1: the ring has no room"},
  };
  for (const auto& [script, error] : cases) EXPECT_EQ(runScript(interpreter, transcript, script), error);
}

}  // namespace
