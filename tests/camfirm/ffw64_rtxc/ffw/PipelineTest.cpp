#include <array>
#include <deque>
#include <functional>
#include <memory>
#include <random>

#include "camfirm/ffw64_rtxc/ffw/CBufferPoolProxy.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CFilter.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "tests/camfirm/FrameworkTest.h"

// Buffers travel through filters that are commanded, stopped and bound anew at random, by tasks of random priorities
// and by interrupts. Nothing may be lost or left behind.
namespace {

enum Request : std::int32_t { kReply, kReplyLater, kReplyToOthers };

constexpr std::uint32_t kTokens = 3;
constexpr int kPipesPerRelay = 4;
constexpr unsigned long kSize = 64;

std::minstd_rand randomNumbers;
int pick(int count) { return randomNumbers() % count; }
bool chance(int in) { return pick(in) == 0; }
int pickTimeout() { return std::array{0, 1, 5, -1}[pick(4)]; }

ffwMsg messageOf(CBuffer* first, CBuffer* second) {
  ffwMsg message{};
  message.WordSet(MsgWord(ffwMsg::kBufferListLength, 0, eMsgClass::BufferList));
  message.list.count = 2;
  message.list.buffers[0] = first;
  message.list.buffers[1] = second;
  return message;
}

class Relay : public CFilter {
 public:
  Relay() : CFilter("relay", nullptr, 10 + pick(60), 2, 1, 0) {
    CSignalPool::instance->Acquire();
    Spawn(512, 1, &trigger, false);
  }

  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override {
    KS_delay(0, pick(2));
    const ffwMsg onward = messageOf(buffers[0], buffers[1]);
    if (Output(0)) Output(0)->Post(&onward, pick(3));
    CFilter::BufferProcessor(pin, count, buffers, contextLength, context);
  }
  int CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t replyCapacity, void* data) override {
    if (replyCapacity) ++*static_cast<std::uint8_t*>(data);
    KS_delay(0, pick(3));
    if (code == kReplyLater) chance(2) ? CmdDeferringRequest() : CmdDefer(pick(kTokens));
    if (code == kReplyToOthers) CmdAcknowledgeDeferred(pick(kTokens));
    return 0;
  }
  int SignalProcessor(long) override {
    CmdAcknowledge();
    CmdAcknowledgeDeferred(pick(kTokens));
    return 0;
  }
  void Stopped() override {
    if (chance(2)) CmdDeferringRequest();
  }

  const long trigger = CSemaphorePool::instance->ObjectAcquire();
  sCIOObjectCmd posted;
};

class PipelineTest : public FrameworkTest {
 protected:
  struct Inventory {
    std::uint64_t heap, queues, mailboxes, semaphores, signals;
    bool operator==(const Inventory&) const = default;
  };
  Inventory inventory() const {
    return {heap_space_allocated(), queues.Available(), mailboxes.Available(), semaphores.Available(),
            signals.Available()};
  }

  // What happens in one schedule. Every pin has two pipes that it is bound to in turn.
  struct Scene {
    CBufferPoolStatic frames{"frames", nullptr, 5, 1, &kSize, &kSize, nullptr};
    CBufferPoolProxy windows{"windows", nullptr, 3, 1, &kSize, &kSize, nullptr};
    std::deque<CPipe> pipes;
    std::array<std::unique_ptr<Relay>, 3> relays;
    std::deque<std::function<void()>> bodies;
    int busy = 0;

    Scene() {
      for (std::size_t i = 0; i < relays.size() * kPipesPerRelay; ++i) pipes.emplace_back("pipe", nullptr, 1 + pick(3));
      for (auto& relay : relays) relay.reset(new Relay);
    }
    CPipe* anyPipe() { return &pipes[pick(pipes.size())]; }
    int anyRelay() { return pick(relays.size()); }
  };

  void post(Scene& scene, CBuffer* frame, int timeout) {
    const unsigned long offset = 0;
    CBuffer* window = scene.windows.BufferLink(0, frame, 1, &offset, &kSize, &offset, &kSize);
    const ffwMsg message = messageOf(frame, window);
    scene.anyPipe()->Post(&message, timeout);
    if (window) window->Release();
    frame->Release();
  }

  void feed(Scene& scene) {
    CBuffer* frame = scene.frames.Get(pick(5));
    if (!frame) return;
    frame->Retain();
    frame->Release();
    post(scene, frame, pickTimeout());
  }

  // Outputs lead to later relays only, or messages would go round for ever.
  void bind(Scene& scene) {
    const int relay = scene.anyRelay();
    const int pin = pick(2);
    CPipe* pipe = chance(4) ? nullptr : &scene.pipes[relay * kPipesPerRelay + pin * 2 + pick(2)];
    scene.relays[relay]->BindInput(pin, pipe);
    const int later = (relay + 1) * kPipesPerRelay;
    const int others = scene.pipes.size() - later;
    scene.relays[relay]->BindOutput(0, others && chance(2) ? &scene.pipes[later + pick(others)] : nullptr);
  }

  void command(Scene& scene) {
    Relay& relay = *scene.relays[scene.anyRelay()];
    sCIOObjectCmd record;
    record.word = MsgWord(5, 0, eMsgClass::Command);
    record.code = pick(3);
    if (chance(4)) return relay.CmdRepost(&relay.posted, record);
    const int timeout = chance(2) ? 1 + pick(3) : -1;
    const bool done = relay.Cmd(&record, timeout) == 0;
    EXPECT_EQ(record.payload[0], done ? 1 : 0);
  }

  void startOrStop(Scene& scene) {
    Relay& relay = *scene.relays[scene.anyRelay()];
    chance(3) ? relay.Stop() : relay.Start();
  }

  void spawnWorker(Scene& scene) {
    scene.bodies.emplace_back([this, &scene] {
      for (int i = 0; i < 12; ++i) {
        constexpr void (PipelineTest::*kActions[])(Scene&) = {&PipelineTest::feed, &PipelineTest::feed,
                                                              &PipelineTest::bind, &PipelineTest::command,
                                                              &PipelineTest::startOrStop};
        (this->*kActions[pick(std::size(kActions))])(scene);
        KS_delay(0, pick(2));
      }
      --scene.busy;
    });
    ++scene.busy;
    const auto run = [] {
      (*static_cast<std::function<void()>*>(KS_inqtask_arg(0)))();
      CTaskPool::instance->Terminate(0);
    };
    tasks.Spawn("worker", 5 + pick(70), 512, run, &scene.bodies.back(), false);
  }

  void postFromInterrupt(Scene& scene) {
    CBuffer* frame = scene.frames.Get(0);
    if (!frame) return;
    ++scene.busy;
    interruptAfter(1 + pick(20), [this, &scene, frame] {
      post(scene, frame, 0);
      --scene.busy;
    });
  }

  void runSchedule() {
    Scene scene;
    for (int i = 0; i < 2; ++i) postFromInterrupt(scene);
    for (int i = 0; i < 4; ++i) spawnWorker(scene);
    // Triggers end what is deferred, in started relays.
    while (scene.busy > 0) {
      for (auto& relay : scene.relays) {
        relay->Start();
        interrupt([&] { KS_ISRsignal(relay->trigger); });
      }
      KS_delay(0, 1);
    }
    for (auto& relay : scene.relays) relay.reset();
    EXPECT_EQ(scene.frames.BufferInPoolGet(), 5u);
    EXPECT_TRUE(scene.windows.WaitUntilFull(0, 0));
  }
};

TEST_F(PipelineTest, AThousandSchedulesLeaveNothingBehind) {
  const Inventory before = inventory();
  for (int seed = 1; seed <= 1000; ++seed) {
    randomNumbers.seed(seed);
    runSchedule();
    ASSERT_TRUE(inventory() == before && !HasFailure()) << "seed " << seed;
  }
}

}  // namespace
