#include <gtest/gtest.h>
#include <unistd.h>

#include <sstream>

#include "hardware/Hw.h"
#include "standins/machine/NativeProcessor.h"
#include "standins/script/CoreCommands.h"
#include "tests/standins/RunScript.h"

namespace {

constexpr std::uint64_t kMemory = 0x1000'0000;
constexpr std::uint64_t kCounter = 0x2'0000'0000;

void countForEver() {
  for (std::uint32_t i = 1;; ++i) HwWrite32(kCounter, i);
}

class ScriptTest : public testing::Test {
 protected:
  ScriptTest() {
    machine_.memory.map(kMemory, 0x1000);
    machine_.attach(processor_);
    addCoreCommands(interpreter_, machine_);
    interpreter_.scope.set("memory", kMemory);
    interpreter_.scope.set("counter", kCounter);
  }

  std::string run(const std::string& script) { return runScript(interpreter_, transcript_, script); }

  machine::Machine machine_;
  machine::NativeProcessor processor_{countForEver};
  std::ostringstream transcript_;
  script::Interpreter interpreter_{transcript_};
};

TEST_F(ScriptTest, ComputesValues) {
  const struct {
    std::string expression;
    std::string value;
  } cases[] = {
      {"0x1f", "31"},
      {"0b101", "5"},
      {"1_000", "1000"},
      {"3ms", "3000"},
      {"2s", "2000000"},
      {"'MISC'", "1296651075"},
      {"1+2*3-4/2", "5"},
      {"10-3-2", "5"},
      {"(1 + 2)*3", "9"},
      {"1<<4|1", "17"},
      {"~0&0xff", "255"},
      {"-1", "18446744073709551615"},
      {"\"a # b\\x21\"", "a # b!"},
      {"hex(255)", "0xff"},
      {"after(\"used: \", \"free: 1 used: 0x20 blocks\")", "32"},
      {"-1.5*3+1/2.0", "-4"},
      {"round(abs(2-4.6))", "3"},
  };
  for (const auto& [expression, value] : cases) EXPECT_EQ(run("print " + expression), value + "\n") << expression;
}

TEST_F(ScriptTest, WritesAndReadsMemoryAndRegisters) {
  EXPECT_EQ(run("write memory 1 u16 2 -1 u8 3 \"ab\" zeros 1 hex \"fe 01\" u64 5\n"
                "print bytes(memory, 22)\n"
                "print text(memory+9, 10) u16(memory+4)\n"
                "register 0x300000000 7 9\n"
                "expect register(0x300000004) == 9\n"
                "print register(0x300000000, 8)\n"),
            "01 00 00 00 02 00 ff ff 03 61 62 00 fe 01 05 00 00 00 00 00 00 00\nab 2\n38654705671\n");
}

TEST_F(ScriptTest, LetsTheFirmwareRunUntilAConditionHolds) {
  EXPECT_EQ(run("wait 1ms register(counter) >= 7\n"
                "print register(counter)\n"
                "run 1ms\n"
                "expect now() < 1100\n"
                "expect register(counter) > 1000\n"),
            "7\n");
}

TEST_F(ScriptTest, RepeatsLines) {
  EXPECT_EQ(run("repeat 2 i\nrepeat 2 k\nprint i k\nend\nrepeat 0\nprint 9\nend\nend\n"), "0 0\n0 1\n1 0\n1 1\n");
}

TEST_F(ScriptTest, ChoosesLinesByConditions) {
  const struct {
    std::string condition;
    bool holds;
  } cases[] = {
      {"s16(memory) < -2", true},
      {"u16(memory) < 3", false},
      {"f32(memory+2) == 0.3 within 0.06", true},
      {"f32(memory+2) == 0.3 within 0.04", false},
      {"98 == 100 within 2", true},
      {"1 == 1 or 1 == 2 and 1 == 3", true},
      {"1 == 2 and u8(0) == 0 or 2 == 3", false},
  };
  run("write memory u16 -3 f32 0.25");
  for (const auto& [condition, holds] : cases) {
    EXPECT_EQ(run("repeat 2\nif " + condition + "\nprint 1\nelse\nprint 0\nend\nend"), holds ? "1\n1\n" : "0\n0\n")
        << condition;
  }
}

TEST_F(ScriptTest, IncludesScriptsAndMovesMemoryThroughFiles) {
  const std::string file = testing::TempDir() + "script-" + std::to_string(getpid());
  EXPECT_EQ(run("write memory \"print 5\\nprint 1/0\"\nsave \"" + file + "\" memory 17"), "");
  EXPECT_EQ(run("load memory+100 \"" + file + "\"\nprint length text(memory+100, 7)"), "17 print 5\n");
  EXPECT_EQ(run("print 4\ninclude \"" + file + "\""), file + ":2: division by zero");
  std::remove(file.c_str());
}

TEST_F(ScriptTest, WaitsForNewLinesOfTheLogOnly) {
  std::string log = "ready\n";
  script::addLog(interpreter_, [&]() -> const std::string& { return log; });
  machine_.clock.after(script::ticks(300), [&] { log += "ready again\n"; });
  EXPECT_EQ(run("mark\nwait 1ms log() contains \"ready\"\nprint now()"), "300\n");
}

TEST_F(ScriptTest, TellsWhatIsWrongAndWhere) {
  const std::string deep(100'000, '(');
  const struct {
    std::string script;
    std::string error;
  } cases[] = {
      {"\n# fine\nexpect 1+1 == 12", "test:3: expected 1+1 == 12: found 2 to compare with 12 (0xc)"},
      {"expect \"log\" contains \"error\"",
       "test:1: expected \"log\" contains \"error\": found \"log\" to compare with \"error\""},
      {"wait 5us register(counter) == 0xffffffff", "test:1: waited 5 us for register(counter) == 0xffffffff: found "},
      {"print 1\nprnt 2", "test:2: there is no command prnt"},
      {"print", "\n"},
      {"run", "test:1: a word is missing"},
      {"run 1 2", "test:1: '2' is more than run takes"},
      {"run 2000000s", "test:1: no time here is longer than an hour"},
      {"print nobody", "test:1: nothing is named nobody, and a text needs quotes"},
      {"print u8()", "test:1: the function is u8(ADDRESS)"},
      {"print u8(memory+0x1000)", "test:1: there is no memory for 1 bytes at 0x10001000"},
      {"wait 1ms u8(0) == 1", "test:1: there is no memory for 1 bytes at 0x0"},
      {"write memory+0xfff 1", "test:1: there is no memory for 4 bytes at 0x10000fff"},
      {"write memory u8 256", "test:1: 256 (0x100) needs more than 1 bytes"},
      {"write memory hex \"abc\"", "test:1: \"abc\" is not made of pairs of hexadecimal digits"},
      {"register 3 1", "test:1: 0x3 is not a multiple of the register's width"},
      {"expect 1 == \"1\"", "test:1: cannot compare 1 with \"1\""},
      {"print 1/0", "test:1: division by zero"},
      {"print 12x", "test:1: 12x is neither a number nor a text in quotes"},
      {"load memory walk.csv", "test:1: walk.csv is neither a number nor a text in quotes"},
      {"print 0x10000000000000000", "test:1: 0x10000000000000000 needs more than 64 bits"},
      {"print 1+", "test:1: '1+' is not an expression"},
      {"print \"open", "test:1: a quote is not closed"},
      {"print (1", "test:1: the parentheses do not match"},
      {"print " + deep + std::string(deep.size(), ')'), "test:1: the expression is too long"},
      {"let 1a 2", "test:1: '1a' cannot be a name"},
      {"repeat 2", "test:1: this repeat has no end"},
      {"repeat 2\nelse", "test:2: this else has no if"},
      {"end", "test:1: this end has no repeat"},
  };
  for (const auto& [script, error] : cases)
    EXPECT_EQ(run(script).substr(0, error.size()), error) << script.substr(0, 80);
}

TEST_F(ScriptTest, StopsAtAFaultFoundWhileTheFirmwareRan) {
  interpreter_.add({"break", "", "", [&](script::Arguments&) { interpreter_.fail("it broke"); }});
  EXPECT_EQ(run("print 1\nbreak\nprint 2"), "test:2: it broke");
}

}  // namespace
