/*
 * Runs short scripts against a simulated machine and host, then compares the returned text or the
 * state left in the host. An accepted recording gives an empty string, while a refused command
 * gives its error, prefixed with the script's name and line.
 */
#include "standins/senshost/HostCommands.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>

#include "tests/standins/RunScript.h"

namespace {

class HostCommandsTest : public testing::Test {
 protected:
  HostCommandsTest() { addHostCommands(interpreter_, machine_, host_); }

  std::string run(const std::string& script) { return runScript(interpreter_, transcript_, script); }

  // Runs a command with a file of that content, whose name is shown as FILE.
  std::string runWithFile(const std::string& command, const std::string& content) {
    const std::string path = testing::TempDir() + "host-commands-" + std::to_string(getpid());
    std::ofstream(path, std::ios::binary) << content;
    std::string result = run(command + " \"" + path + "\"");
    std::remove(path.c_str());
    // The path holds the process id and so differs between runs; replacing it lets a test compare
    // the whole message.
    if (const std::size_t at = result.find(path); at != std::string::npos) result.replace(at, path.size(), "FILE");
    return result;
  }

  // The order matters: host_ is built on machine_ and interpreter_ on transcript_, so each follows
  // what it is given.
  machine::Machine machine_;
  senshost::Host host_{machine_};
  std::ostringstream transcript_;
  script::Interpreter interpreter_{transcript_};
};

TEST_F(HostCommandsTest, RefusesWhatAHostCannotDo) {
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
  for (const auto& [script, error] : cases) EXPECT_EQ(run(script), error);
}

TEST_F(HostCommandsTest, TakesRecordingsAsOtherProgramsWriteThem) {
  // The rows start with their times, 5.0 and 5.5, which leaves half a second to play.
  EXPECT_EQ(runWithFile("trace", "\"time\",\"x\"\n\"5.0\",\"0\",0,-1,0,0,0,1,2,3\n\"5.5\",0,0,-1,0,0,0,1,2,3\n"), "");
  EXPECT_EQ(host_.sensors.body.secondsLeft(), 0.5);
  EXPECT_EQ(runWithFile("trace", "time,x\n5,0,0,-1,0,0,0,1,2,3\n"), "test:1: FILE has no two rows of ten numbers");

  using namespace std::string_literals;
  const std::string format =
      "\1\0\x80\x3e\0\0\0\x7d\0\0\2\0\x10\0"s;  // one channel, 16000 samples a second, of 16 bits
  // These 24 bytes, the 14 of format and the two-byte tag fill the 40 (0x28) that the fmt chunk
  // declares.
  const std::string pcm = "\x16\0\x10\0\4\0\0\0\1\0\0\0\0\0\x10\0\x80\0\0\xaa\0\x38\x9b\x71"s;
  const std::string riff = "RIFF\x40\0\0\0WAVE"s, data = "data\4\0\0\0\5\0\7\0"s;
  EXPECT_EQ(runWithFile("hear file", riff + "fmt \x28\0\0\0\xfe\xff"s + format + pcm + data), "");
  EXPECT_EQ(host_.audio.sound, (std::deque<std::int16_t>{5, 7}));
}

}  // namespace
