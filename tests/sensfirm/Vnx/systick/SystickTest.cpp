/*
 * Checks how clients get their periodic ticks, which come from the accelerometer's samples if
 * these are frequent enough for the period and otherwise from a timer or not at all. Hub puts a
 * Systick and an Accelerometer on one run loop. The accelerometer's broadcasts carry new
 * intervals, which may change a client's mode, and samples, which may tick it. The last tests
 * cover the watchdog that stops the system when a watched client isn't ticked.
 */
#include "sensfirm/Vnx/systick/Systick.h"

#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/systick/SystickClient.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

constexpr std::uint32_t kInterval = 64;  // property

struct Accelerometer : VnxService {
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void*) override {
    return key == kInterval ? Vnx_answer(out, length, interval) : VNX_ST_UNSUPPORTED;
  }
  // The field is set before the broadcast, so a listener that asks for the property gets the
  // interval just announced.
  void sampleEvery(std::uint32_t us) {
    interval = us;
    Vnx_service_broadcast(VNX_EVENT_PROPERTY_CHANGED, kInterval, &interval, sizeof interval, &row);
  }
  // The time is passed by the address of a parameter, so listeners can read it only during the
  // broadcast.
  void sample(std::uint64_t time) { Vnx_service_broadcast(VNX_EVENT_SAMPLED, &time, {}, {}, &row); }

  std::uint32_t interval = 0;
  VnxServiceRow row{.name = "accel", .service = this};
};

// Notes the time of each tick and each change of mode. The vectors are constructed after the base
// class, which therefore must not call back from its constructor.
struct Client : SystickClient {
  explicit Client(RunLoop& main) : SystickClient(ticked, this, changed) { main.addEventSource(this); }

  // Hides the start() of the base class, hence the qualified call below. The period is in
  // microseconds.
  void start(std::uint64_t period, bool repeat) {
    setParameter(period);
    setOption(repeat);
    SystickClient::start();
  }
  static void ticked(void* self, SystickClient* client) {
    static_cast<Client*>(self)->ticks.push_back(client->lastTick());
  }
  static void changed(void* self, SystickClient* client) {
    static_cast<Client*>(self)->modes.push_back(client->mode());
  }

  std::vector<std::uint64_t> ticks;
  std::vector<Mode> modes;
};

class SystickTest : public HubTest {
 protected:
  // The constructor's body runs when all members exist, so the rows are complete when they are
  // registered. Clients are declared after the hub and so are destroyed before it.
  struct Hub {
    explicit Hub(RunLoop& loop) : main(loop) {
      registerServices(rows);
      Vnx_service_internal_command(&row, VNX_COMMAND_READY, &main);
    }

    RunLoop& main;
    Systick systick;
    VnxServiceRow row{.name = "systick", .service = &systick};
    Accelerometer accelerometer;
    VnxServiceRow* const rows[2] = {&accelerometer.row, &row};
  };

  static std::function<void(RunLoop&)> withHub(const std::function<void(Hub&)>& body) {
    // The result refers to body and doesn't copy it, so it must be called within the statement
    // that made it.
    return [&body](RunLoop& main) {
      Hub hub(main);
      body(hub);
    };
  }
};

using Times = std::vector<std::uint64_t>;

TEST_F(SystickTest, ATimerTicksWithoutSamples) {
  runWithRunLoop(withHub([](Hub& hub) {
    Client client(hub.main);
    client.start(20'000, true);
    const std::uint64_t start = Vnx_get_current_timestamp();
    serve(hub.main, 25'000);
    MVK_delay_us(30'000);  // late
    serve(hub.main, 10'000);
    ASSERT_GE(client.ticks.size(), 2u);
    EXPECT_NEAR(static_cast<double>(client.ticks[0]), static_cast<double>(start + 20'000), 100);
    // The loop is held up from 25 to 55 ms, yet the second tick is exactly one period after the
    // first: lastTick() gives the time at which a tick was due, not when it was served.
    EXPECT_EQ(client.ticks[1], client.ticks[0] + 20'000);

    client.stop();
    client.ticks.clear();
    serve(hub.main, 50'000);
    EXPECT_TRUE(client.ticks.empty());

    client.start(20'000, false);
    serve(hub.main, 100'000);
    EXPECT_EQ(client.ticks.size(), 1u);
  }));
}

TEST_F(SystickTest, SlowSamplesLeaveTheTimerInTime) {
  runWithRunLoop(withHub([](Hub& hub) {
    Client client(hub.main);
    hub.accelerometer.interval = 10'000;
    client.start(20'000, true);
    serve(hub.main, 15'000);
    hub.accelerometer.sampleEvery(30'000);  // from now on the timer ticks
    const std::uint64_t start = Vnx_get_current_timestamp();
    // The interval changes at 15, 30 and 45 ms, always to one too slow for the period. The timer
    // must run on through this and tick at 20 and 40 ms; if each change started it anew, no tick
    // would have come by 50 ms.
    for (const std::uint32_t interval : {40'000, 50'000, 60'000}) {
      serve(hub.main, 15'000);
      hub.accelerometer.sampleEvery(interval);
    }
    serve(hub.main, 5'000);
    ASSERT_EQ(client.ticks.size(), 2u);
    EXPECT_NEAR(client.ticks[0], start + 20'000, 100);
    EXPECT_EQ(client.ticks[1], client.ticks[0] + 20'000);
  }));
}

TEST_F(SystickTest, SamplesTickWhenTheyComeOftenEnough) {
  runWithRunLoop(withHub([](Hub& hub) {
    Client client(hub.main);
    // The client is now ticked within the broadcast of a sample, so the ticks below can be checked
    // without serving the loop.
    client.direct = true;
    hub.accelerometer.interval = 10'000;
    client.start(20'000, true);
    const std::uint64_t start = Vnx_get_current_timestamp();
    serve(hub.main, 50'000);
    EXPECT_EQ(client.ticks, Times{});
    // A sample may tick a little before the period is over, counted from the last tick. At 14 ms
    // it is too early and at 16 ms it ticks; 14 ms after that is too early again, and 15 ms after
    // it ticks.
    for (const std::uint64_t time : {14'000, 16'000, 30'000, 31'000}) hub.accelerometer.sample(start + time);
    EXPECT_EQ(client.ticks, (Times{start + 16'000, start + 31'000}));
    // Broadcasts from a row other than the registered accelerometer's must change neither mode nor
    // ticks.
    Accelerometer another;
    another.sampleEvery(0);
    another.sample(start + 60'000);
    EXPECT_EQ(client.ticks.size(), 2u);

    // At interval 0 the timer takes over and gives the third tick. An interval of 20 ms, equal to
    // the period, is frequent enough for samples again.
    hub.accelerometer.sampleEvery(0);
    serve(hub.main, 25'000);
    EXPECT_EQ(client.ticks.size(), 3u);
    hub.accelerometer.sampleEvery(20'000);
    EXPECT_EQ(client.modes, (std::vector{SystickClient::kSamples, SystickClient::kTimer, SystickClient::kSamples}));
    // Without a fallback, samples that are too slow leave the client with no ticks at all.
    client.fallback = SystickClient::kNone;
    hub.accelerometer.sampleEvery(40'000);
    serve(hub.main, 50'000);
    EXPECT_EQ(client.ticks.size(), 3u);
  }));
}

TEST_F(SystickTest, ASampleDuringTheStartIsNoTick) {
  runWithRunLoop(withHub([](Hub& hub) {
    struct Counter {
      Accelerometer* accelerometer;
      int ticks;
    } counter{&hub.accelerometer, 0};
    const auto count = [](void* context, SystickClient*) { ++static_cast<Counter*>(context)->ticks; };
    const auto sample = [](void* context, SystickClient*) {
      static_cast<Counter*>(context)->accelerometer->sample(Vnx_get_current_timestamp());
    };
    // The third argument is called on a change of mode, here from within start(), so its sample
    // arrives before start() has returned. That sample must not tick; one a whole period later
    // does.
    SystickClient client(count, &counter, sample);
    client.direct = true;
    hub.accelerometer.interval = 10'000;
    client.setParameter(20'000);
    client.start();
    EXPECT_EQ(counter.ticks, 0);
    hub.accelerometer.sample(Vnx_get_current_timestamp() + 20'000);
    EXPECT_EQ(counter.ticks, 1);
  }));
}

// No sample ever comes.
void startWatched(SystickClient& client) {
  // With samples as the fallback too, the timer never steps in, so the client stays without a tick
  // and the watchdog has something to find.
  client.fallback = SystickClient::kSamples;
  client.setParameter(20'000);
  client.start(true);
}

TEST_F(SystickTest, AWatchdogIsSuspendedAsLongAsThereIsAReason) {
  runWithRunLoop(withHub([](Hub& hub) {
    Client client(hub.main);
    startWatched(client);
    // Passing false adds a reason to suspend the watchdog, and true takes that reason away. After
    // these three calls kHost is left, so 3 seconds without a tick do no harm.
    hub.systick.setSuspended(false, Systick::kSensorTest);
    hub.systick.setSuspended(false, Systick::kHost);
    hub.systick.setSuspended(true, Systick::kSensorTest);
    serve(hub.main, 3'000'000);
    client.stop();
    // The last reason goes, but the client has been stopped and is no longer watched.
    hub.systick.setSuspended(true, Systick::kHost);
    serve(hub.main, 3'000'000);
  }));
}

TEST_F(SystickTest, AClientThatIsNotTickedStopsTheSystem) {
  runToPanic("Systick Watchog0 not pet !", [] {
    RunLoop* loop = RunLoop::create("test", nullptr, 4096, 20);
    Hub hub(*loop);
    Client client(*loop);
    startWatched(client);
    // The reason is added and taken away again, so the watchdog runs and must stop the system
    // within the 2.1 seconds below.
    hub.systick.setSuspended(false, Systick::kHost);
    hub.systick.setSuspended(true, Systick::kHost);
    MVK_thread_sleep(2'100'000);
  });
}

}  // namespace
