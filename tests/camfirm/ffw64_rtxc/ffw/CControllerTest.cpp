/*
 * Checks the command loop of a controller with a small one that numbers the records it gets.
 * Records posted by the host reach CmdProcessor, which answers at once, leaves the answer to
 * SignalProcessor, or first asks the host something over a second channel. Internal commands come
 * in beside them and can be made a condition for starting. Scripts act as the host, and the
 * fixture creates and deletes the controller inside the firmware.
 */
#include "camfirm/ffw64_rtxc/ffw/CController.h"

#include <utility>
#include <vector>

#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "tests/camfirm/BootedTest.h"

namespace {

struct Record {
  std::uint32_t unused;
  std::uint16_t code;
  std::uint16_t status;
};

enum : std::uint16_t { kAnswer = 1, kLater = 2, kAskHost = 3 };

// Answers with the number of the record, at once or when it is signalled.
class CNumbering : public CController {
 public:
  CNumbering(bool startWithInternal, const char* second)
      : CController("Numbering", nullptr, 56, startWithInternal, manager("IO"), index("IO"),
                    second ? manager(second) : nullptr, second ? index(second) : 0),
        trigger(CSemaphorePool::instance->ObjectAcquire()) {
    CSignalPool::instance->Acquire();
    // Spawned in the body, when the members have their values and virtual calls reach this class;
    // the base's constructor would be too early for both.
    Spawn(2048, 1, &trigger, false);
  }

  int CmdProcessor(void* memory, std::uint32_t length, std::uint32_t* replyLength) override {
    auto& record = *static_cast<Record*>(memory);
    record.status = ++records;
    *replyLength = record.code == kLater ? 0 : length;
    if (record.code == kLater) later = memory;
    if (record.code == kAskHost) {
      // Goes in as the room for the reply and comes back as the length of the host's answer.
      reply = length;
      result = PostCmdSynchronous(memory, length, &reply);
    }
    return 0;
  }
  void CmdInternalProcessor(std::uint32_t code) override { internal.push_back(code); }
  int SignalProcessor(long) override { return Post(later, sizeof(Record)); }

  long trigger;
  std::vector<std::uint32_t> internal;
  std::uint16_t records = 0;
  void* later = nullptr;
  std::uint32_t reply = 0;
  int result = 0;

 private:
  static CChannelManager* manager(const char* name) { return CEnvironment::instance->ChannelManagerGet(name); }
  static std::uint64_t index(const char* name) { return CEnvironment::instance->ChannelIndexGet(name); }
};

class CControllerTest : public BootedTest {
 protected:
  void create(bool startWithInternal = false, const char* second = nullptr) {
    boot();
    firmware([=, this] { controller = new CNumbering(startWithInternal, second); });
  }
  ~CControllerTest() override {
    firmware([this] { delete controller; });
  }
  CNumbering* controller = nullptr;
};

// An answer uses the entry of its request, so the entries come back as 0, 1 and 2.
TEST_F(CControllerTest, AnswersRecordsInTheirEntries) {
  create();
  EXPECT_EQ(script("repeat 3\n"
                   "record 1 8\n"
                   "post IO record 8 8\n"
                   "end\n"
                   "ring IO\n"
                   "repeat 3\n"
                   "receive IO\n"
                   "print entry first\n"
                   "end\n"),
            "IO: 0x1 status 1\n0 8\nIO: 0x1 status 2\n1 8\nIO: 0x1 status 3\n2 8\n");
}

TEST_F(CControllerTest, AnswersLater) {
  create();
  EXPECT_EQ(script("record 2 8\npost IO record 8 8\nring IO\nrun 2ms\nprint waiting(\"IO\")\n"), "0\n");
  // Leads to SignalProcessor, which posts the record that was kept.
  firmware([this] { KS_signal(controller->trigger); });
  EXPECT_EQ(script("receive IO\n"), "IO: 0x2 status 1\n");
}

// Records that reach past the window, lie above it, and where the firmware is.
TEST_F(CControllerTest, GivesBackWhatIsNotShared) {
  create();
  // The first record ends at 0xa0000001, one byte too far, and the second runs past 32 bits. These
  // addresses come back in the order posted, while the proper record between them and the end is
  // still answered.
  const std::string answers = script(
      "post IO 0x9fffff00 0x101 8\n"
      "post IO 0xfffffffc 8 8\n"
      "post IO 0x200000 8 8\n"
      "record 1 8\n"
      "post IO record 8 0xffffffff\n"
      "ring IO\n"
      "receive IO 1ms\n"
      "expect address == 0x9fffff00\n"
      "receive IO 1ms\n"
      "expect address == 0xfffffffc\n"
      "receive IO 1ms\n"
      "expect address == 0x200000\n"
      "receive IO 1ms\n");
  EXPECT_NE(answers.find("IO: 0x1 status 1\n"), std::string::npos) << answers;
  // What was given back never got to CmdProcessor, or the count would be higher.
  EXPECT_EQ(controller->records, 1);
}

TEST_F(CControllerTest, AsksTheHost) {
  create(false, "IO_T2H");
  EXPECT_EQ(script("reply IO_T2H 5ms\ncommand CONFIG_GET 8\n"), "IO: 0x3 status 1\n");
  EXPECT_EQ(controller->result, 0);
  EXPECT_EQ(controller->reply, 8u);

  // Here the host's answer is sent by hand with length zero. That is a success, and reply has to
  // drop from the 8 put in to 0.
  script("reply IO_T2H never\nrecord 3 8\npost IO record 8 8\nring IO\nrun 1ms\nreturn IO_T2H 0 0 0\nreceive IO 1ms\n");
  EXPECT_EQ(controller->result, 0) << "an answer may be empty";
  EXPECT_EQ(controller->reply, 0u);
}

TEST_F(CControllerTest, CannotAskTheHostWithoutAChannel) {
  create();
  script("command CONFIG_GET 8\n");
  EXPECT_EQ(controller->result, ~0);
}

// Until the first internal command, the host waits.
TEST_F(CControllerTest, StartsWithAnInternalCommand) {
  create(true);
  script("record 1 8\npost IO record 8 8\nring IO\nrun 1ms\n");
  EXPECT_EQ(controller->records, 0);
  firmware([this] { controller->CmdInternal(5); });
  EXPECT_EQ(controller->internal, std::vector<std::uint32_t>{5});
  // The record was rung for before the internal command and is answered without a second ring.
  EXPECT_EQ(script("receive IO 1ms\n"), "IO: 0x1 status 1\n");
}

TEST_F(CControllerTest, EndsBeforeItsFirstCommand) {
  create(true);
  bool ended = false;
  firmware([&] {
    // Deleting must not wait for the internal command that never comes. The exchange leaves a null
    // pointer behind, so the fixture's destructor has nothing to delete again.
    delete std::exchange(controller, nullptr);
    ended = true;
  });
  EXPECT_TRUE(ended);
}

}  // namespace
