#include "camfirm/ffw64_rtxc/ffw/CIOObject.h"

#include <cstdio>
#include <functional>
#include <string>

#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CFilter.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "tests/camfirm/FrameworkTest.h"
#include "tests/camfirm/Printed.h"

namespace {

constexpr int kPriorityOfObject = 50;

// Writes down what its task is asked to do.
class Recorder : public CFilter {
 public:
  Recorder() : CFilter("recorder", nullptr, kPriorityOfObject, 2, 1, 1) {}

  std::string take() { return std::exchange(log, {}); }

  void Started() override { log += "started "; }
  void Stopped() override {
    log += "stopped ";
    if (onStop) onStop();
  }
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override {
    log += "cmd" + std::to_string(code) + '/' + std::to_string(length) + '/' + std::to_string(replyCapacity) + ' ';
    if (onCommand) onCommand(static_cast<char*>(data));
    return 0;
  }
  void DataProcessor(std::uint64_t pin, std::uint64_t length, void* data) override {
    log += "data" + std::to_string(pin) + std::string(static_cast<char*>(data), length) + ' ';
  }
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override {
    log += "buffers" + std::to_string(pin) + std::string(static_cast<char*>(context), contextLength) + ' ';
    CFilter::BufferProcessor(pin, count, buffers, contextLength, context);
  }
  int SignalProcessor(long) override {
    log += "signal ";
    return 0;
  }

  std::function<void()> onStop;
  std::function<void(char* data)> onCommand;

 private:
  std::string log;
};

sCIOObjectCmd command(std::int32_t code, const std::string& data = {}) {
  sCIOObjectCmd command;
  command.word = MsgWord(4 + data.size(), 0, eMsgClass::Command);
  command.code = code;
  std::memcpy(command.payload, data.data(), data.size());
  return command;
}

ffwMsg dataMessage(const std::string& data) {
  ffwMsg message{};
  message.WordSet(MsgWord(data.size(), 0, eMsgClass::Data));
  std::memcpy(message.data, data.data(), data.size());
  return message;
}

class CIOObjectTest : public FrameworkTest {
 protected:
  CIOObjectTest() {
    signals.Acquire();
    object->Spawn(1024, 1, &trigger, false);
  }
  ~CIOObjectTest() override {
    delete object;
    EXPECT_EQ(signals.Available(), signals.Total());
  }

  // Sends a command from a task of its own, and tells when it has been answered.
  void sendFrom(int priority, int code, int timeout, const std::function<void(int result, const char* reply)>& done) {
    spawn(priority, [=, this] {
      sCIOObjectCmd record = command(code, "question");
      const int result = object->Cmd(&record, timeout);
      done(result, reinterpret_cast<const char*>(record.payload));
    });
  }

  const long trigger = semaphores.ObjectAcquire();
  const long gate = semaphores.ObjectAcquire();
  Recorder* object = new Recorder;
  CPipe pipe{"pipe", nullptr, 4};
};

TEST_F(CIOObjectTest, RunsCommands) {
  object->onCommand = [](char* data) { std::strcpy(data, "reply"); };
  sCIOObjectCmd record = command(5, "abc");
  EXPECT_EQ(object->Cmd(&record, 0), 0);
  EXPECT_EQ(object->take(), "cmd5/3/0 ");
  EXPECT_STREQ(reinterpret_cast<char*>(record.payload), "abc");
  for (int timeout : {10, -1}) {
    record = command(-4);
    EXPECT_EQ(object->Cmd(&record, timeout), 0);
    EXPECT_EQ(object->take(), "cmd-4/0/156 ");
    EXPECT_STREQ(reinterpret_cast<char*>(record.payload), "reply");
  }
  record = command(-12);
  EXPECT_EQ(object->Cmd(&record, gate), 0);
  EXPECT_EQ(object->take(), "cmd-12/0/156 ");
  Recorder asleep;
  EXPECT_EQ(asleep.Start(), ~0) << "it has no task";
}

TEST_F(CIOObjectTest, LeavesAPipeToTheObjectThatBoundItLater) {
  Recorder successor;
  successor.Spawn(1024, 0, nullptr, false);
  successor.Start();
  object->BindInput(0, &pipe);
  successor.BindInput(1, &pipe);
  object->BindInput(0, nullptr);
  const ffwMsg data = dataMessage("xy");
  pipe.Post(&data, 0);
  EXPECT_EQ(successor.take(), "started data1xy ");
}

TEST_F(CIOObjectTest, ServesItsInputsWhileStarted) {
  EXPECT_EQ(object->BindInput(2, &pipe), ~0);
  EXPECT_EQ(object->BindInput(1, &pipe), 0);
  const ffwMsg data = dataMessage("xy");
  pipe.Post(&data, 0);
  KS_signal(trigger);
  EXPECT_EQ(object->take(), "");

  object->Start();
  object->Start();
  pipe.Post(&data, 0);
  ffwMsg other{};
  other.WordSet(MsgWord(4 + 3, 0, eMsgClass::Command));
  other.command.code = 9;
  pipe.Post(&other, 0);
  other.WordSet(MsgWord(ffwMsg::kBufferListLength + 2, 0, eMsgClass::BufferList));
  other.list.count = 0;
  std::memcpy(other.list.context, "cd", 2);
  pipe.Post(&other, 0);
  interrupt([this] { KS_ISRsignal(trigger); });
  EXPECT_EQ(object->take(), "started data1xy cmd9/3/0 buffers1cd signal ");

  object->Stop();
  object->Stop();
  pipe.Post(&data, 0);
  EXPECT_EQ(object->take(), "stopped ");
}

// The object is busy, so that all of it waits in the pipe.
TEST_F(CIOObjectTest, DropsWhatAReboundPipeHolds) {
  constexpr unsigned long kSize = 64;
  CBufferPoolStatic pool("pool", nullptr, 1, 1, &kSize, &kSize, nullptr);
  CPipe next("next", nullptr, 4);
  object->BindInput(0, &pipe);
  object->Start();
  object->onCommand = [&](char*) { KS_wait(gate); };
  sCIOObjectCmd busy = command(1);
  object->Cmd(&busy, 0);
  spawn(40, [&] { object->BindInput(0, &next); });
  ffwMsg message{};
  message.WordSet(MsgWord(ffwMsg::kBufferListLength, 0, eMsgClass::BufferList));
  message.list.count = 1;
  message.list.buffers[0] = pool.Get(0);
  for (int i = 0; i < 4; ++i) pipe.Post(&message, 0);
  message.list.buffers[0]->Release();
  EXPECT_EQ(pool.BufferInPoolGet(), 0u);
  KS_signal(gate);
  EXPECT_EQ(pool.BufferInPoolGet(), 1u);

  const ffwMsg data = dataMessage("z");
  next.Post(&data, 0);
  EXPECT_EQ(object->take(), "started cmd1/0/0 data0z ");
  object->Info(Printed::print);
  const std::string info = Printed::take();
  EXPECT_NE(info.find("  Dropped messages = 4\n  Dropped buffers = 4\n"), std::string::npos) << info;
  object->BindInput(0, nullptr);
}

TEST_F(CIOObjectTest, AStopMayTakeItsTime) {
  object->Start();
  bool stopped = false;
  bool answered = false;
  object->onCommand = [this](char*) { object->CmdDefer(1); };
  sendFrom(40, 1, -1, [&](int, const char*) { answered = true; });
  object->onStop = [this] { object->CmdDeferringRequest(); };
  spawn(40, [&] {
    object->Stop();
    stopped = true;
  });
  KS_signal(trigger);
  EXPECT_EQ(object->take(), "started cmd1/8/156 stopped signal ");
  EXPECT_FALSE(stopped || answered);

  object->onCommand = [this](char*) { object->CmdAcknowledge(); };
  sCIOObjectCmd end = command(2);
  object->Cmd(&end, -1);
  EXPECT_TRUE(stopped && answered);
  KS_signal(trigger);
  EXPECT_EQ(object->take(), "cmd2/0/156 ");
}

// Three senders wait for answers of their own while a fourth is served as usual.
TEST_F(CIOObjectTest, DefersSeveralAnswers) {
  object->Start();
  std::string answers;
  std::uint32_t token = 1;
  object->onCommand = [&](char*) { object->CmdDefer(token++); };
  for (int i = 1; i <= 3; ++i)
    sendFrom(40, i, -1, [&answers, i](int, const char* reply) { answers += std::to_string(i) + reply + ' '; });
  object->onCommand = [this](char*) {
    EXPECT_EQ(object->CmdDeferredReply(7), nullptr);
    std::strcpy(static_cast<char*>(object->CmdDeferredReply(2)), "late");
    object->CmdAcknowledgeDeferred(2);
    object->CmdAcknowledgeDeferred(2);
  };
  sendFrom(40, 4, -1, [&answers](int, const char* reply) { answers += std::string("4") + reply + ' '; });
  EXPECT_EQ(answers, "2late 4question ");
  object->Stop();
  EXPECT_EQ(answers, "2late 4question 3question 1question ");
}

TEST_F(CIOObjectTest, AStopAnswersWhatWasDeferredWhileStopped) {
  bool answered = false;
  object->onCommand = [this](char*) { object->CmdDefer(1); };
  sendFrom(40, 1, -1, [&](int, const char*) { answered = true; });
  EXPECT_FALSE(answered);
  object->Stop();
  EXPECT_TRUE(answered);
}

// Some have been deferred, and one comes when the object is as good as gone.
TEST_F(CIOObjectTest, AnswersEverybodyWhenItEnds) {
  int answers = 0;
  const auto count = [&](int, const char*) { ++answers; };
  object->onCommand = [this](char*) { object->CmdDeferringRequest(); };
  for (int timeout : {-1, 1000, -1}) sendFrom(40, 1, timeout, count);
  object->onCommand = [this](char*) { KS_wait(gate); };
  sCIOObjectCmd busy = command(2);
  object->Cmd(&busy, 0);
  spawn(40, [this] { delete object; });
  sendFrom(40, 3, -1, count);
  KS_signal(gate);
  KS_delay(0, 5);
  object = nullptr;
  EXPECT_EQ(answers, 4);
  EXPECT_EQ(mailboxes.Available(), mailboxes.Total());
}

// Whatever the object does with a command whose sender has given up, the sender's record stays as it was.
TEST_F(CIOObjectTest, ForgetsSendersWhoGiveUp) {
  int given = 0;
  const auto gaveUp = [&](int result, const char* data) {
    EXPECT_EQ(result, ~0);
    EXPECT_STREQ(data, "question");
    ++given;
  };
  object->onCommand = [&](char* data) {
    std::strcpy(data, "scribble");
    KS_wait(gate);
    std::strcpy(data, "too late");
  };
  sendFrom(40, 1, 5, gaveUp);
  sendFrom(40, 2, 3, gaveUp);
  KS_delay(0, 10);
  EXPECT_EQ(given, 2);
  KS_signal(gate);
  EXPECT_EQ(object->take(), "cmd1/8/156 ") << "the second was still unread";

  object->onCommand = [this](char*) { object->CmdDefer(3); };
  sendFrom(40, 3, 5, gaveUp);
  KS_delay(0, 10);
  EXPECT_EQ(given, 3);
  object->onCommand = [this](char*) {
    EXPECT_EQ(object->CmdDeferredReply(3), nullptr);
    object->CmdAcknowledgeDeferred(3);
  };
  sCIOObjectCmd end = command(4);
  EXPECT_EQ(object->Cmd(&end, 5), 0);
}

TEST_F(CIOObjectTest, TakesARecordThatIsPostedAgain) {
  sCIOObjectCmd record = command(0);
  object->onCommand = [&](char*) { KS_wait(gate); };
  for (int code = 1; code <= 4; ++code) object->CmdRepost(&record, command(code));  // while the first runs
  object->Cmd(&record, 0);
  for (int i = 0; i < 3; ++i) KS_signal(gate);
  EXPECT_EQ(object->take(), "cmd1/0/0 cmd4/0/0 ");
  KS_pend(gate);
}

TEST_F(CIOObjectTest, WarnsOnceOfASecondSender) {
  CLogger logger(Printed::vprint, std::vsnprintf);
  object->Start();
  EXPECT_EQ(Printed::take(), "");
  for (int i = 0; i < 2; ++i) sendFrom(40, 1, -1, [](int, const char*) {});
  EXPECT_EQ(Printed::take(),
            "\x1b[31m\">>>>>>> Tasks sending cmd to CIOObject recorder task1 name  task2 name \"\x1b[39m\n");
}

TEST_F(CIOObjectTest, KnowsTheTrigger) {
  std::uint32_t words[4] = {0xfffffffc, 1, 2, 3};
  EXPECT_FALSE(CIOObject::IsTrigger(12, words));
  EXPECT_EQ(words[2], 2u);
  EXPECT_TRUE(CIOObject::IsTrigger(16, words));
  EXPECT_EQ(words[2], 0x08042006u);
  words[0] = 4;
  EXPECT_FALSE(CIOObject::IsTrigger(16, words));
}

TEST_F(CIOObjectTest, PrintsItsLastCommands) {
  for (int code = 1; code <= 10; ++code) {
    sCIOObjectCmd record = command(code);
    object->Cmd(&record, -1);
  }
  object->Info(Printed::print);
  const std::string info = Printed::take();
  EXPECT_NE(info.find("  Started = NO\n  Commands issued = 0, processed = 10 \n"
                      "  Command log [Last issued first]:\n    [00000009] -> 0x00000a\n"),
            std::string::npos)
      << info;
  EXPECT_NE(info.find("    [00000002] -> 0x000003\n  Processed signals"), std::string::npos) << info;
}

}  // namespace
