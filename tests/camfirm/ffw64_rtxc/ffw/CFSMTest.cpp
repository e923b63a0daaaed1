#include "camfirm/ffw64_rtxc/ffw/CFSM.h"

#include <string>
#include <utility>
#include <vector>

#include "tests/camfirm/FrameworkTest.h"
#include "tests/camfirm/LogCapture.h"
#include "tests/camfirm/Printed.h"

namespace {

using Row = sCFSMElem;

class CFSMTest : public FrameworkTest {
 protected:
  CFSMTest() { done.clear(); }

  CFSM::Machine* make(const Row* table, std::uint32_t ringSize = 8, int state = 1) {
    machine_ = engine.Create(table, "FSMCh00", this, state, ringSize, 0, 10);
    return machine_;
  }
  // What ran, in order: functions with their counts and call-backs with their results.
  std::string post(CFSM::Machine* fsm, int event) {
    EXPECT_EQ(engine.PostCallback(fsm, event, callback), 0);
    return std::exchange(done, {});
  }

  static int note(char what, int count) {
    done += what + std::to_string(count) + ' ';
    return what == failing ? 5 : 0;
  }
  static int exit(void*, int count) { return note('x', count); }
  static int entry(void*, int count) { return note('e', count); }
  static int action(void*) { return note('a', 0); }
  static void callback(void* context, int result) {
    EXPECT_NE(static_cast<CFSMTest*>(context)->machine_, nullptr);
    note('=', result);
  }
  static int postMore(void* context) {
    auto* self = static_cast<CFSMTest*>(context);
    done += "post ";
    for (int i = 0; i < self->more; ++i) self->refused += CFSM::instance->PostCallback(self->machine_, 2, callback);
    return 0;
  }

  inline static std::string done;
  inline static char failing;
  int more = 1;
  int refused = 0;
  CFSM::Machine* machine_ = nullptr;
  CFSM engine{"FSMMan", nullptr};
};

TEST_F(CFSMTest, RefusesWrongTables) {
  const struct {
    const char* message;
    std::vector<Row> table;
  } kCases[] = {
      {"", {Row::State(1), Row::End()}},
      {"The  [2, two] is duplicated.",
       {Row::Header(), Row::State(1), Row::State(2, nullptr, nullptr, "two"), Row::State(2), Row::End()}},
      {"The  [1, (null)] -> [2, (null)] transition is duplicated.",
       {Row::Header(), Row::State(1), Row::Transition(4, 2), Row::Transition(4, 2), Row::State(2), Row::End()}},
      {"The transition's destination [1, (null)] -> [7, seven] is invalid.",
       {Row::Header(), Row::State(1), Row::Transition(4, 7, nullptr, nullptr, "seven"), Row::End()}},
      {"Invalid entry type [2].", {Row::Header(), Row::Transition(4, 1), Row::End()}},
      {"Invalid entry type [0].", {Row::Header(), Row::State(1), Row::Header(), Row::End()}},
      {"", {Row::Header(), Row::State(2), Row::End()}},  // without the initial state
  };
  LogCapture log;
  for (const auto& wrong : kCases) {
    SCOPED_TRACE(wrong.message);
    engine.DbgLevelSet(10);
    EXPECT_EQ(make(wrong.table.data()), nullptr);
    const std::string line = log.take();
    EXPECT_EQ(line.find("ERR: ffw64_rtxc/ffw/CFSM") == 0, *wrong.message != 0) << line;
    EXPECT_NE(line.find(wrong.message), std::string::npos) << line;
    engine.DbgLevelSet(9);
    EXPECT_EQ(make(wrong.table.data()), nullptr);
    EXPECT_EQ(log.take(), "");
  }
  EXPECT_EQ(make(nullptr), nullptr);
  EXPECT_EQ(engine.TotGet(), 0u);
}

constexpr int kStay = 3;
constexpr int kLeave = 4;
constexpr int kSilent = 5;

TEST_F(CFSMTest, RunsExitActionAndEntry) {
  const Row table[] = {Row::Header(),
                       Row::State(1, entry, exit),
                       Row::Transition(kStay, 1, action),
                       Row::Transition(kLeave, 2, action),
                       Row::Transition(kLeave, 1),  // never: the first one counts
                       Row::State(2, entry),
                       Row::Transition(kSilent, 1),
                       Row::End()};
  CFSM::Machine* fsm = make(table);
  EXPECT_EQ(post(fsm, kStay), "x1 a0 e1 =0 ");
  EXPECT_EQ(post(fsm, kStay), "x2 a0 e2 =0 ");
  EXPECT_EQ(post(fsm, kSilent), "=1 ");  // ends the series
  EXPECT_EQ(post(fsm, kStay), "x1 a0 e1 =0 ");
  EXPECT_EQ(post(fsm, kLeave), "x0 a0 e0 =0 ");
  EXPECT_EQ(engine.Get(fsm), 2);

  EXPECT_EQ(engine.Set(fsm, 2), FSM_NO_TRANSITION);
  EXPECT_EQ(engine.Set(fsm, 1), FSM_DONE);
  EXPECT_EQ(std::exchange(done, {}), "e0 ");
  EXPECT_EQ(engine.Get(fsm), 1);
  engine.Delete(fsm);
}

TEST_F(CFSMTest, AFailingFunctionKeepsTheState) {
  const Row table[] = {Row::Header(), Row::State(1, nullptr, exit, "idle"),
                       Row::Transition(kLeave, 2, action, "start", "busy"), Row::State(2, entry), Row::End()};
  const struct {
    char function;
    const char* done;
    const char* message;
  } kCases[] = {{'x', "x0 =2 ", "FSMCh00: STATUS EXITING FAILED (4, start): [1, idle]->[2, busy]"},
                {'a', "x0 a0 =3 ", "FSMCh00: ACTION FAILED (4, start): [1, idle]->[2, busy]"},
                {'e', "x0 a0 e0 =4 ", "FSMCh00: STATUS ENTERING FAILED (4, start): [1, idle]->[2, busy]"}};
  LogCapture log;
  CFSM::Machine* fsm = make(table);
  for (const auto& failure : kCases) {
    failing = failure.function;
    EXPECT_EQ(post(fsm, kLeave), failure.done);
    EXPECT_EQ(engine.Get(fsm), 1);
    EXPECT_NE(log.take().find(failure.message), std::string::npos);
  }
  failing = 0;
  EXPECT_EQ(engine.DebugLevelSet(fsm, 9), 10);
  EXPECT_EQ(post(fsm, kLeave), "x0 a0 e0 =0 ");
  engine.Delete(fsm);
}

TEST_F(CFSMTest, EventsPostedFromWithinRunAfterwards) {
  const Row table[] = {Row::Header(), Row::State(1), Row::Transition(1, 1, postMore), Row::Transition(2, 1, action),
                       Row::End()};
  // An event holds its entry until it was called back.
  const struct {
    std::uint32_t asked;
    int room;
  } kCases[] = {{0, 1}, {1, 0}, {8, 7}, {10, 15}};
  for (const auto& ring : kCases) {
    SCOPED_TRACE(ring.asked);
    CFSM::Machine* fsm = make(table, ring.asked);
    for (int turn = 0; turn < 3; ++turn) {
      more = ring.room + 1;
      refused = 0;
      std::string expected = "post =0 ";
      for (int i = 0; i < ring.room; ++i) expected += "a0 =0 ";
      EXPECT_EQ(post(fsm, 1), expected);
      EXPECT_EQ(refused, -1);
    }
    engine.Delete(fsm);
  }
}

TEST_F(CFSMTest, EventsOfAnotherTaskAreServedByTheRunningOne) {
  static constexpr long kGo = 1;
  const auto wait = [](void*) {
    KS_wait(kGo);
    return 0;
  };
  const Row table[] = {Row::Header(), Row::State(1), Row::Transition(1, 1, wait), Row::Transition(2, 1, action),
                       Row::End()};
  CFSM::Machine* fsm = make(table);
  spawn(50, [&] { engine.PostCallback(fsm, 1, callback); });
  EXPECT_EQ(post(fsm, 2), "");
  KS_signal(kGo);
  EXPECT_EQ(done, "=0 a0 =0 ");
  engine.Delete(fsm);
}

TEST_F(CFSMTest, MachinesAreFoundNewestFirst) {
  const Row named[] = {Row::Header("main"), Row::State(1, nullptr, nullptr, "off"), Row::End()};
  const Row nameless[] = {Row::Header(), Row::State(1), Row::End()};
  CFSM::Machine* first = engine.Create(named, nullptr, 1, 1, 0, 0);
  CFSM::Machine* second = engine.Create(named, std::string(40, 'n').c_str(), nullptr, 1, 1, 0, 0);
  CFSM::Machine* third = engine.Create(nameless, nullptr, 1, 1, 0, 0);

  EXPECT_STREQ(engine.NameGet(first), "main");
  EXPECT_EQ(engine.NameGet(second), std::string(31, 'n'));
  EXPECT_STREQ(engine.NameGet(third), "");
  EXPECT_STREQ(engine.GetLabel(first), "off");
  EXPECT_EQ(engine.GetLabel(third), nullptr);
  EXPECT_TRUE(CFSM::IsFSM(second));
  EXPECT_FALSE(CFSM::IsFSM(&engine));

  EXPECT_EQ(engine.TotGet(), 3u);
  EXPECT_EQ(engine.FSMByIndexGet(0), third);
  EXPECT_EQ(engine.FSMByIndexGet(2), first);
  EXPECT_EQ(engine.FSMByIndexGet(3), nullptr);
  EXPECT_EQ(engine.FSMByIndexGet(-1), nullptr);
  EXPECT_EQ(engine.FSMByNameGet("main"), second);
  EXPECT_EQ(engine.FSMByNameGet(""), nullptr);

  CObject& object = engine;
  object.Info(Printed::print);
  const std::string printed = Printed::take();
  EXPECT_NE(printed.find("  [000] "), std::string::npos);
  EXPECT_NE(printed.find(" - main - state: off\n"), std::string::npos) << printed;

  engine.Delete(second);
  EXPECT_EQ(engine.FSMByNameGet("main"), first);
  engine.Delete(third);
  engine.Delete(first);
  EXPECT_EQ(engine.TotGet(), 0u);
}

}  // namespace
