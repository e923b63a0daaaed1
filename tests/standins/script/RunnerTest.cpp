#include "standins/script/Runner.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

namespace {

int run(std::vector<std::string> words) {
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  std::ostringstream transcript;
  script::Interpreter interpreter(transcript);
  interpreter.add({"fail", "", "", [](script::Arguments&) { throw script::Error("as told"); }});
  return runOptions(script::Options(arguments.size(), arguments.data()), interpreter);
}

std::string scriptOf(const std::string& text) {
  static int count = 0;
  const std::string path = testing::TempDir() + "runner" + std::to_string(count++) + ".txt";
  std::ofstream(path) << text;
  return path;
}

TEST(RunnerTest, TellsByItsStatusHowTheScriptEnded) {
  EXPECT_EQ(run({"run", scriptOf("repeat 1\nend\n")}), 0);
  EXPECT_EQ(run({"run", "--emulator", "image.elf", scriptOf("")}), 0);
  EXPECT_EQ(run({"run", "--help"}), 0);
  EXPECT_EQ(run({"run", scriptOf("fail\n")}), 1);
  EXPECT_EQ(run({"run", testing::TempDir()}), 1);
  EXPECT_EQ(run({"run", "/no/such/file"}), 2);
  EXPECT_EQ(run({"run"}), 2);
  EXPECT_EQ(run({"run", "--emulator", "image.elf"}), 2);
  EXPECT_EQ(run({"run", "one", "two"}), 2);
}

}  // namespace
