/*
 * Tests the scripted camera host by running short scripts against a small firmware on a simulated
 * processor. Scripts boot it, post records on named channels and read the answers, and run() gives
 * back either the transcript or, if a command or an expect fails, the error alone. A result that
 * names a late line therefore also proves that the lines before it passed. Host, files and
 * channels live as long as the fixture, so a second run() in one test goes on from the first, with
 * an empty transcript.
 */
#include "standins/camhost/Host.h"

#include <gtest/gtest.h>

#include <sstream>

#include "standins/camhost/HostCommands.h"
#include "standins/machine/NativeProcessor.h"
#include "standins/script/CoreCommands.h"
#include "tests/standins/RunScript.h"
#include "tests/standins/camhost/StandInFirmware.h"

namespace {

class HostTest : public testing::Test {
 protected:
  HostTest() {
    machine_.attach(processor_);
    addCoreCommands(interpreter_, machine_);
    addHostCommands(interpreter_, machine_, host_);
  }

  std::string run(const std::string& script) { return runScript(interpreter_, transcript_, script); }

  // Members are built in this order: the host needs the machine and the transcript, and the
  // interpreter needs the transcript.
  machine::Machine machine_;
  std::ostringstream transcript_;
  camhost::Host host_{machine_, transcript_};
  machine::NativeProcessor processor_{StandInFirmware::run};
  script::Interpreter interpreter_{transcript_};
};

TEST_F(HostTest, ShakesHands) {
  // The boot is done in steps here, waiting for the ready mark in gpr(7) between them. In the
  // second line of output, 2 is the number of boot arguments, followed by 7 and 8 themselves.
  EXPECT_EQ(run("bootinfo platform 161\n"
                "bootargs 7 8\n"
                "wait 1ms gpr(7) == ready\n"
                "print gpr(0) gpr(1) gpr(2) hex(gpr(3)) gpr(4)\n"
                "boot information\n"
                "let information gpr(0)\n"
                "print u32(information+24) u32(information+60) u32(information+64) u32(information+68)\n"
                "wait 1ms gpr(7) == ready\n"
                "let table gpr(0)\n"
                "print text(table+256, 64) u32(table+256+72)\n"
                "boot\n"
                "run 1ms\n"),
            "7 44864 256 0x3b00000 0\n161 2 7 8\nIO 8\nlog: 7 channels\n");
}

TEST_F(HostTest, GetsAnswersInTheOrderOfPosting) {
  // Posting alone wakes nobody: nothing is waiting until IO is rung. The payloads 0, 10 and 20
  // come back one higher, in entries 0 to 2. The last command uses entry 3, and the doorbell count
  // has risen by 4, one for each answer.
  EXPECT_EQ(run("boot\n"
                "run 1ms\n"
                "let before doorbells(1)\n"
                "repeat 3 i\n"
                "record 1 12 10*i\n"
                "post IO record 12 12\n"
                "end\n"
                "run 1ms\n"
                "print waiting(\"IO\")\n"
                "ring IO\n"
                "repeat 3\n"
                "receive IO\n"
                "print entry u32(address+8)\n"
                "end\n"
                "command 1 12 5\n"
                "print entry doorbells(1)-before\n"),
            "log: 7 channels\n0\n"
            "IO: 0x1 status 0\n0 1\nIO: 0x1 status 0\n1 11\nIO: 0x1 status 0\n2 21\nIO: 0x1 status 0\n3 4\n");
}

TEST_F(HostTest, GrantsMemory) {
  // Granted memory is aligned to 0x4000 and cleared. A request that is too large still gets status
  // 0, so the address 0 is the only sign of refusal.
  EXPECT_EQ(run("boot\n"
                "command 3 12 100\n"
                "expect u32(address+8)%0x4000 == 0\n"
                "expect u32(u32(address+8)) == 0\n"
                "command 3 12 0xafffffff\n"
                "expect u32(address+8) == 0\n"),
            "log: 7 channels\nIO: 0x3 status 0\nIO: 0x3 status 0\n");
}

TEST_F(HostTest, RepliesAtOnceLateOrWhenTold) {
  EXPECT_EQ(run("boot\n"
                "command 4 12\n"
                "expect u32(address+8) < 100\n"
                "reply IO_T2H 5ms\n"
                "command 4 12\n"
                "expect u32(address+8) >= 5000\n"
                "receive IO_T2H\n"
                "receive IO_T2H\n"
                "expect u16(message+4) == 0xe00\n"
                "reply IO_T2H never\n"
                "record 4 12\n"
                "post IO record 12 12\n"
                "ring IO\n"
                "run 100ms\n"
                "expect waiting(\"IO\") == 0\n"
                "return IO_T2H\n"
                "receive IO 1ms\n"
                "return IO_T2H\n"),
            "test:18: every message on IO_T2H has its reply");
}

TEST_F(HostTest, LendsBuffersAndTakesDeliveries) {
  // The second number printed counts deliveries over 33 and 34 together, and the third is the
  // number of buffers, 2 for the pair lent to 34. Posting the last message back makes a delivery
  // come that still bears the number 3.
  EXPECT_EQ(run("boot\n"
                "run 1ms\n"
                "lend 33 2 1000\n"
                "lend 34 1 2000 3000\n"
                "repeat 3\n"
                "receive BUF_T2H\n"
                "print u32(message+8+36) u32(message+8+40) u32(message+8+32)\n"
                "end\n"
                "post BUF_H2T message 0 1<<28\n"
                "ring BUF_H2T\n"
                "receive BUF_T2H\n"
                "print u32(message+8+40)\n"),
            "log: 7 channels\n"
            "BUF_T2H: 1 buffers delivered on pin 5\n33 1 1\n"
            "BUF_T2H: 1 buffers delivered on pin 5\n33 2 1\n"
            "BUF_T2H: 1 buffers delivered on pin 5\n34 3 2\n"
            "BUF_T2H: 1 buffers delivered on pin 5\n3\n");
}

TEST_F(HostTest, ReadsTheLogAndFreesItsEntries) {
  // Only the first 24 characters are compared, as the log runs to hundreds of lines. Had the
  // expect failed, the result would be its error and differ from the start.
  EXPECT_EQ(run("boot\ncommand 2 12 600\nexpect log() contains \"line 599\"\n").substr(0, 24),
            "log: 7 channels\nlog: lin");
}

TEST_F(HostTest, ReadsALentLogBuffer) {
  run("let buffer alloc(64)\nbootinfo log buffer\nbootinfo logsize 64\nbootinfo logslot 16\nboot\nrun 1ms\n");
  // Slots of 16 bytes follow a header whose first word is the writer's position and whose second
  // is the reader's. Moving the writer from 32 to 16 releases the slots at 32 and 48 and wraps
  // past the header; moving it to 32 releases the one at 16. The reader ends at 32 too.
  EXPECT_EQ(run("write buffer+32 \"one\\n\"\n"
                "write buffer+48 \"two\\n\"\n"
                "write buffer+16 \"three\\n\"\n"
                "write buffer 32 32\n"
                "run 2ms\n"
                "write buffer 16\n"
                "run 2ms\n"
                "write buffer 32\n"
                "run 2ms\n"
                "print u32(buffer+4)\n"),
            "log: one\nlog: two\nlog: three\n32\n");
}

TEST_F(HostTest, StopsWhenTheFirmwareBreaksARule) {
  EXPECT_EQ(run("boot\ncommand 5 12\nprint 1\n"), "test:2: a message on IO_T2H lies outside the shared memory");
}

TEST_F(HostTest, RefusesWhatAHostCannotDo) {
  const struct {
    std::string script;
    // The rows share one host, so their order matters: the first needs closed channels, and the
    // second opens them. IO has 8 entries, so the ninth post fails. A record of 12 bytes has room
    // for one word after its 8-byte head, not two.
    std::string error;
  } cases[] = {
      {"post IO 0 0 0", "test:1: the channels are not open yet"},
      {"boot\npost NONE 0 0 0", "test:2: there is no channel NONE"},
      {"record 1 12\nrepeat 9\npost IO record 12 12\nend", "test:3: the host holds no entry of IO"},
      {"post IO_T2H 0 0 0", "test:1: the host holds no entry of IO_T2H"},
      {"record 0x10000 12", "test:1: a command code has 16 bits"},
      {"record 1 12 1 2", "test:1: the record needs more than its length"},
      {"print alloc(0xa0000000)", "test:1: no shared memory is left for 2684354560 bytes"},
      {"gpr 8 0", "test:1: 8 is too high: there are 8"},
      {"interrupt 104", "test:1: there is no such interrupt"},
      {"bootinfo colour 1", "test:1: the boot information has no colour"},
      {"receive DEBUG 1ms", "test:1: nothing came on DEBUG"},
  };
  for (const auto& [script, error] : cases) EXPECT_EQ(run(script), error);
}

TEST_F(HostTest, KeepsFiles) {
  EXPECT_EQ(run("file \"a\" \"text\" u16 1\n"
                "print filesize(\"a\") bytes(file(\"a\"), 6)\n"
                "print filesize(\"b\")\n"),
            "test:3: the host has no such file");
  // The first run ended in an error and lost its output, so the print is repeated; the file is
  // still there. Its 6 bytes are the four letters and the number 1, low byte first.
  EXPECT_EQ(run("print filesize(\"a\") bytes(file(\"a\"), 6)\n"), "6 74 65 78 74 01 00\n");
}

}  // namespace
