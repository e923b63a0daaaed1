/*
 * Plays the host that lends memory to a buffer pool manager over BUF_H2T and gets it back over
 * BUF_T2H. A test lends buffers by tag, takes them from the pool with lent, may group them with
 * give, and releases them. Then told shows the answers: D once the last buffer that a delivery
 * waits for is released, U for a buffer that comes back undelivered. Calls into the manager run
 * inside firmware, or between begin and end when they are expected to block. The manager has 65
 * messages and needs the host to return them, so several tests withhold the replies.
 */
#include <algorithm>
#include <cstring>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicDummy.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicManagerSynch.h"
#include "camfirm/ffw64_rtxc/ffw/CMMU.h"
#include "tests/camfirm/BootedTest.h"
#include "tests/camfirm/Printed.h"

namespace {

constexpr std::uint32_t kPool = 31;  // channel 1, kind 0
// In an entry's last word: the address leads to an ffwInterProcMsg with up to eight buffers
// instead of to one buffer.
constexpr std::uint32_t kList = 1u << 28;
constexpr unsigned long kSizes[] = {4096};
constexpr unsigned long kAlignments[] = {64};
constexpr unsigned long kStrides[] = {64};

// The manager with one pool, which the host has lent no buffer yet.
class CBufferPoolDynamicManagerTest : public BootedTest {
 protected:
  struct Options {
    bool fillEmptyDescriptors = false;
    std::uint64_t capacity = 16;
    bool callbackMode = false;
  };

  void create() { create({}); }
  void create(const Options& options) {
    // A test may have booted already, to act before the manager exists.
    if (!environment) boot();
    firmware([=, this] {
      // The pool takes the manager in its constructor, so the manager comes first, and the
      // destructor deletes them the other way round.
      manager = newManager(options.fillEmptyDescriptors);
      pool = new CBufferPoolDynamic("frames", nullptr, manager, true, kPool, options.capacity, 1, kSizes, kAlignments,
                                    kStrides, false, true, false, options.callbackMode);
    });
  }
  CBufferPoolDynamicManagerSynch* newManager(bool fillEmptyDescriptors) const {
    const auto channels = [this](const char* name) { return environment->ChannelManagerGet(name); };
    const auto index = [this](const char* name) { return environment->ChannelIndexGet(name); };
    return new CBufferPoolDynamicManagerSynch("PoolMan", nullptr, 40, channels("BUF_H2T"), index("BUF_H2T"),
                                              channels("BUF_T2H"), index("BUF_T2H"), 124, fillEmptyDescriptors);
  }
  ~CBufferPoolDynamicManagerTest() override {
    firmware([this] {
      delete pool;
      delete manager;
    });
  }

  void post(const camhost::RingMessage& entry) {
    camhost::HostChannel& channel = *host.channels.find("BUF_H2T");
    // A full ring fails the test but, as an ASSERT in a helper, only leaves this function.
    ASSERT_TRUE(channel.ring.give(entry));
    host.chip.port.ring(channel.group);
  }
  void lend(std::uint32_t tag) { post({host.window.allocate(4096), tag, kPool}); }
  std::uint32_t write(const ffwInterProcMsg& message) {
    const std::uint32_t address = host.window.allocate(sizeof message);
    *host.window.at<ffwInterProcMsg>(address) = message;
    return address;
  }

  // Lends buffers with these tags, which the firmware takes.
  std::vector<CBuffer*> lent(std::initializer_list<std::uint32_t> tags) {
    std::vector<CBuffer*> buffers;
    for (const std::uint32_t tag : tags) lend(tag);
    firmware([&] {
      for (std::size_t i = 0; i < tags.size(); ++i) buffers.push_back(pool->Get(10));
    });
    EXPECT_EQ(std::ranges::count(buffers, nullptr), 0);
    return buffers;
  }
  void give(std::uint32_t pin, std::vector<CBuffer*> buffers, const std::string& metadata = "") {
    firmware([&] { manager->GiveAccessToHost(pin, buffers.size(), buffers.data(), metadata.size(), metadata.data()); });
  }
  void release(const std::vector<CBuffer*>& buffers) {
    firmware([&] {
      for (CBuffer* buffer : buffers) buffer->Release();
    });
  }
  std::uint64_t inFlight(std::uint64_t index = kPool) {
    std::uint64_t count;
    firmware([&] { count = manager->InFlight(index); });
    return count;
  }

  // The messages since the last call.
  std::vector<ffwInterProcMsg> messages() {
    // The condition never holds, so the full time passes and pending answers can arrive.
    machine.run(machine::Clock::kHz / 100, [] { return false; });
    std::vector<ffwInterProcMsg> all;
    // Emptying the arrivals means that no message is seen twice.
    for (const auto& arrival : std::exchange(host.channels.find("BUF_T2H")->arrivals, {})) {
      EXPECT_EQ(arrival.content.size(), sizeof(ffwInterProcMsg));
      std::memcpy(&all.emplace_back(), arrival.content.data(), sizeof(ffwInterProcMsg));
      lastWord = arrival.message.second;
    }
    return all;
  }
  // The same as text: D for a delivery, U for an undelivered buffer, and the tags.
  std::string told() {
    std::string all;
    for (const ffwInterProcMsg& message : messages()) {
      all += message.kind == ffwInterProcMsg::kDelivery ? "D" : "U";
      for (std::uint32_t i = 0; i < message.buffers.count; ++i)
        all += ' ' + std::to_string(message.buffers.descriptor[i].tag[0]);
      all += '\n';
    }
    return all;
  }

  CBufferPoolDynamicManagerSynch* manager = nullptr;
  CBufferPoolDynamic* pool = nullptr;
  std::uint32_t lastWord = 0;
};

TEST_F(CBufferPoolDynamicManagerTest, TakesTheBuffersOfTheHost) {
  create();
  lend(1);
  ffwInterProcMsg list{.kind = 0, .buffers = {.count = 3, .descriptor = {}, .metadataLength = 0, .metadata = {}}};
  // Descriptor 1 stays zero with no planes, and no buffer comes of it: the count of 3 yields the
  // tags 2 and 4.
  for (std::uint32_t i : {0, 2}) {
    list.buffers.descriptor[i] = {
        .planeAddress = {host.window.allocate(4096)}, .planeWord = {}, .planes = 1, .pool = kPool, .tag = {i + 2, 5}};
  }
  const std::uint32_t address = write(list);
  post({address, 0, kList});
  // The single buffer is answered with address 0, the list with its own address, which gives the
  // message back to the host.
  EXPECT_EQ(script("receive BUF_H2T\nprint address first hex(second)\nreceive BUF_H2T\n"),
            "BUF_H2T: 0x0 0x80000000\n0 0 0x80000000\nBUF_H2T: 0x0 0x80000000\n");
  EXPECT_EQ(script("print address\n"), std::to_string(address) + '\n');

  firmware([this] {
    // The second tag word forms the upper half: {2, 5} reads as 0x5'0000'0002.
    for (const std::uint64_t tag : {0x1ull, 0x5'0000'0002ull, 0x5'0000'0004ull}) {
      CBuffer* buffer = pool->Get(0);
      EXPECT_EQ(buffer->tag, tag);
      buffer->Release();
    }
    EXPECT_EQ(pool->Get(0), nullptr);
  });
}

TEST_F(CBufferPoolDynamicManagerTest, DeliversOnceAllBuffersAreReleased) {
  create();
  const auto buffers = lent({1, 2});
  buffers[0]->payload[0] = 100;
  // Shows up as kCleaned in the plane word of the delivery.
  buffers[0]->writeBackPending = true;
  buffers[1]->payload[0] = 200;
  const std::uint64_t address = buffers[1]->address[0];
  give(5, buffers, "frame");
  release({buffers[0]});
  EXPECT_EQ(told(), "");
  release({buffers[1]});

  const auto delivered = messages();
  ASSERT_EQ(delivered.size(), 1u);
  // The low bits carry the pin, here 5.
  EXPECT_EQ(lastWord, 0x1000'0005u);
  const ffwInterProcMsgBuff& content = delivered[0].buffers;
  EXPECT_EQ(content.count, 2u);
  EXPECT_EQ(content.descriptor[0].planeWord[0], 100 | ffwInterProcBuffDescr::kCleaned);
  EXPECT_EQ(content.descriptor[1].planeWord[0], 200u);
  EXPECT_EQ(content.descriptor[1].planeAddress[0], address);
  EXPECT_EQ(content.descriptor[1].planes, 1u);
  EXPECT_EQ(content.descriptor[1].pool, kPool);
  EXPECT_EQ(content.descriptor[1].tag[0], 2u);
  EXPECT_EQ(std::string(reinterpret_cast<const char*>(content.metadata), content.metadataLength), "frame");
  EXPECT_EQ(inFlight(), 0u);
}

TEST_F(CBufferPoolDynamicManagerTest, JoinsBuffersToTheDeliveryOfTheirFrame) {
  create();
  const auto buffers = lent({1, 2, 3, 4});
  give(0, {buffers[0], buffers[1]});
  release({buffers[1]});
  // buffers[0] already belongs to the open delivery, so buffers[2] joins that one although the pin
  // differs. The fourth buffer shares none and goes out alone, before the older delivery is
  // complete.
  give(2, {buffers[2], buffers[0]});
  give(7, {buffers[3]});
  release({buffers[0]});
  release({buffers[3]});
  EXPECT_EQ(told(), "D 4\n");
  release({buffers[2]});
  EXPECT_EQ(told(), "D 1 2 3\n");
}

TEST_F(CBufferPoolDynamicManagerTest, LargeDeliveriesTakeSeveralMessages) {
  create();
  const auto buffers = lent({1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});
  give(3, {buffers.begin(), buffers.begin() + 7}, std::string(100, 'm'));
  // Seven of the twelve are in the delivery already, so five join it. A message holds eight, so
  // the twelve go out as eight and four.
  give(3, buffers, std::string(100, 'm'));
  release(buffers);
  EXPECT_EQ(told(), "D 1 2 3 4 5 6 7 8\nD 9 10 11 12\n");
  EXPECT_EQ(lastWord, 0x1000'0003u);
}

TEST_F(CBufferPoolDynamicManagerTest, KeepsThePlaceOfBuffersThatAreNotTheHosts) {
  create({.fillEmptyDescriptors = true});
  const auto buffers = lent({1, 2});
  // The null takes a descriptor with tag 0, so the second buffer stays third in the message.
  give(0, {buffers[0], nullptr, buffers[1]});
  release(buffers);
  EXPECT_EQ(told(), "D 1 0 2\n");
  give(0, {nullptr});
  EXPECT_EQ(told(), "D 0\n") << "there is no release to wait for";
}

TEST_F(CBufferPoolDynamicManagerTest, RecyclesWhatWasNotDelivered) {
  create();
  const struct {
    // The two modes that keep the buffer come first, since the next pass takes the same one from
    // the pool; GiveBack ends with an empty pool.
    eRecycleMode mode;
    const char* told;
    std::uint64_t left;
  } kCases[] = {{eRecycleMode::KeepEmpty, "", 1}, {eRecycleMode::KeepAll, "", 1}, {eRecycleMode::GiveBack, "U 9\n", 0}};
  lend(9);
  for (const auto& c : kCases) {
    firmware([&] {
      EXPECT_EQ(manager->Recycle(kPool, c.mode), 0);
      CBuffer* buffer = pool->Get(10);
      buffer->payload[0] = 1;
      buffer->Release();
    });
    EXPECT_EQ(told(), c.told);
    EXPECT_EQ(pool->BufferInPoolGet(), c.left);
    EXPECT_EQ(inFlight(), c.left);
  }
  EXPECT_EQ(lastWord, 0x3000'0000u);
  // The manager is built for 124 pools, so index 124 is the first it refuses.
  firmware([this] { EXPECT_EQ(manager->Recycle(124, eRecycleMode::KeepAll), ~0); });
}

TEST_F(CBufferPoolDynamicManagerTest, DoesNotRecycleWhatIsTooSmallForTheLayout) {
  create();
  lend(9);
  firmware([this] {
    manager->Recycle(kPool, eRecycleMode::KeepAll);
    CBuffer* buffer = pool->Get(10);
    // The buffer was lent with 4096 bytes; a layout of 4097 no longer fits it, so it goes home in
    // spite of KeepAll.
    const unsigned long larger = kSizes[0] + 1;
    pool->Configure(1, &larger, kAlignments, kStrides);
    buffer->Release();
  });
  EXPECT_EQ(told(), "U 9\n");
  EXPECT_EQ(pool->BufferInPoolGet(), 0u);
}

TEST_F(CBufferPoolDynamicManagerTest, RefusesWhatTheHostMustNotSend) {
  create();
  const auto list = [&](std::uint32_t count, std::uint32_t planes, std::uint32_t plane, std::uint32_t index) {
    ffwInterProcMsg message{};
    message.buffers.count = count;
    message.buffers.descriptor[0].planeAddress[0] = plane;
    message.buffers.descriptor[0].planes = planes;
    message.buffers.descriptor[0].pool = index;
    return write(message);
  };
  const std::uint32_t plane = host.window.allocate(4096);
  // Single entries first, with a bad pool, address or alignment: plane + 32 isn't a multiple of
  // 64. Then lists at bad addresses, with too many buffers or planes, or with a bad plane address
  // or pool.
  const camhost::RingMessage kCases[] = {
      {plane, 1, 124},
      {plane, 1, 0x0fff'ffff},
      {0, 1, kPool},
      {0x4000, 1, kPool},
      {0x9fff'fffc, 1, kPool},
      {plane + 32, 1, kPool},
      {0, 0, kList},
      {0x4000, 0, kList},
      {0x9fff'fffc, 0, kList},
      {list(9, 1, plane, kPool), 0, kList},
      {list(~0u, 1, plane, kPool), 0, kList},
      {list(1, 5, plane, kPool), 0, kList},
      {list(1, 1, 0x4000, kPool), 0, kList},
      {list(1, 1, plane, ~0u), 0, kList},
  };
  for (const auto& entry : kCases) post(entry);
  EXPECT_EQ(inFlight(), 0u);
  EXPECT_EQ(pool->BufferInPoolGet(), 0u);
  EXPECT_EQ(host.channels.find("BUF_H2T")->arrivals.size(), std::size(kCases)) << "each entry has its answer";
  // The six single entries come back with tag 1; two of the lists name a buffer that can be
  // returned, with the tag left at 0.
  EXPECT_EQ(told(), "U 1\nU 1\nU 1\nU 1\nU 1\nU 1\nU 0\nU 0\n") << "every buffer of a valid message comes back";
  release(lent({1}));
  EXPECT_EQ(told(), "U 1\n");
}

TEST_F(CBufferPoolDynamicManagerTest, UsesOnlyItsOwnMessages) {
  create();
  auto& arrivals = host.channels.find("BUF_T2H")->arrivals;
  const std::uint32_t foreign = host.window.allocate(sizeof(ffwInterProcMsg));
  script("reply BUF_T2H never\n");
  release(lent({1, 2, 3, 4}));
  const std::uint32_t own = arrivals[0].message.address;
  // Only own is a valid return, and only the first time: the other addresses are foreign or point
  // inside a message.
  for (const std::uint32_t address : {foreign, own + 64, own, own})
    EXPECT_EQ(script("return BUF_T2H " + std::to_string(address) + " 0 0\n"), "");

  // Of the 65 messages the host still has three.
  arrivals.clear();
  // Uses up the 62 free messages, so the next release has to wait.
  for (int i = 0; i < 62; ++i) release(lent({5}));
  const auto last = lent({6});
  begin([&] { last[0]->Release(); });
  std::set<std::uint32_t> used;
  // Collected before the call of messages, which empties the same arrivals.
  for (const auto& arrival : arrivals) used.insert(arrival.message.address);
  EXPECT_EQ(messages().size(), 62u);
  EXPECT_EQ(used.size(), 62u);
  EXPECT_EQ(used.count(foreign), 0u);
  // Lets the waiting release go on, or end would wait for it in vain.
  script("return BUF_T2H\n");
  end();
}

// Whoever lends too much to one camera must not keep the other one from its buffers.
TEST_F(CBufferPoolDynamicManagerTest, AFullPoolHoldsUpNoOther) {
  create({.capacity = 2});
  CBufferPoolDynamic* other = nullptr;
  firmware([&] {
    other = new CBufferPoolDynamic("others", nullptr, manager, true, 0, 2, 1, kSizes, kAlignments, kStrides, false,
                                   true, false, false);
  });
  const auto buffers = lent({1, 2});
  lend(3);
  post({host.window.allocate(4096), 4, 0});
  // Tag 3 waits outside the full pool and isn't counted.
  EXPECT_EQ(inFlight(), 2u);
  EXPECT_EQ(other->BufferInPoolGet(), 1u);
  release({buffers[0]});
  EXPECT_EQ(told(), "U 1\n");
  // Tag 3 has taken the room that tag 1 left.
  firmware([this] { pool->Get(0)->Release(); });
  release({buffers[1]});
  EXPECT_EQ(told(), "U 3\nU 2\n");

  // What finds no room to wait goes back.
  for (std::uint32_t tag = 0; tag < 131; ++tag) {
    lend(tag);
    inFlight();  // The manager has taken it.
  }
  // Two buffers fill the pool and 128 wait, which leaves no room for the 131st, tag 130.
  EXPECT_EQ(told(), "U 130\n");
  firmware([&] {
    other->Get(0)->Release();
    delete other;
  });
  EXPECT_EQ(told(), "U 4\n");
}

TEST_F(CBufferPoolDynamicManagerTest, ABufferThatWaitsForRoomOutlastsANewLayout) {
  create({.capacity = 1});
  const auto buffers = lent({1});
  lend(2);
  // Changes the layout while tag 2 waits for the room that tag 1 still takes.
  firmware([this] { pool->Configure(1, kSizes, kAlignments, kStrides); });
  release(buffers);
  firmware([this] { EXPECT_EQ(pool->BufferInPoolGet(), 1u); });
}

TEST_F(CBufferPoolDynamicManagerTest, WaitsForTheHostToReturnMessages) {
  create();
  script("reply BUF_T2H never\n");
  for (std::uint32_t tag = 0; tag < 64; ++tag) release(lent({tag}));
  const auto buffers = lent({64, 65});
  bool released = false;
  // Started with begin because the releases block; firmware would wait for them to finish. buffers
  // and released must live until end.
  begin([&] {
    for (CBuffer* buffer : buffers) buffer->Release();
    released = true;
  });
  EXPECT_EQ(messages().size(), 64u);
  EXPECT_FALSE(released);
  script("return BUF_T2H\n");
  EXPECT_EQ(told(), "U 64\n");
  script("return BUF_T2H\n");
  end();
  EXPECT_EQ(told(), "U 65\n");
}

TEST_F(CBufferPoolDynamicManagerTest, TheCallbackMayKeepADelivery) {
  create();
  std::vector<std::uint32_t> tags;
  firmware([&] {
    manager->InstallCallback(
        [](void* context, const ffwInterProcMsgBuff* message) {
          auto& seen = *static_cast<std::vector<std::uint32_t>*>(context);
          seen.push_back(message->descriptor[0].tag[0]);
          // A nonzero result keeps the delivery from the host. After 69 kept ones, more than the
          // 65 messages there are, the 70th still finds a free one.
          return seen.size() < 70 ? 1 : 0;
        },
        &tags);
  });
  for (std::uint32_t tag = 1; tag <= 70; ++tag) {
    const auto buffers = lent({tag});
    give(0, buffers);
    release(buffers);
  }
  EXPECT_EQ(told(), "D 70\n") << "the messages of the others are free again";
  EXPECT_EQ(tags.front(), 1u);
}

TEST_F(CBufferPoolDynamicManagerTest, LinkedMemoryGoesToTheHostLikeItsOwn) {
  create();
  firmware([this] {
    CBufferPoolDynamicDummy dummy("BPDummy", nullptr, manager, true, 29, 1, false);
    const unsigned long sizes[] = {64, 32};
    const void* const addresses[] = {reinterpret_cast<void*>(0x200'0000), reinterpret_cast<void*>(0x200'0040)};
    CBuffer* buffer = dummy.BufferLink(77, 2, addresses, sizes, sizes, sizes);
    // Linked memory counts as filled: the payload is the size passed in.
    EXPECT_EQ(buffer->payload[1], 32u);
    // While the first buffer is out, dummy has none for a second link.
    EXPECT_EQ(dummy.BufferLink(78, 2, addresses, sizes, sizes, sizes), nullptr);
    buffer->Release();
    EXPECT_EQ(manager->InFlight(29), 0u);
  });
  const auto all = messages();
  ASSERT_EQ(all.size(), 1u);
  EXPECT_EQ(all[0].buffers.descriptor[0].tag[0], 77u);
  EXPECT_EQ(all[0].buffers.descriptor[0].planeAddress[1], 0x200'0040u);
}

// The host gets its delivery at once, so later buffers can't join it.
TEST_F(CBufferPoolDynamicManagerTest, NoDeliveryWaitsForABufferWithoutMemory) {
  create();
  const auto buffers = lent({1});
  firmware([&] {
    CBufferPoolDynamicDummy dummy("BPDummy", nullptr, manager, true, 29, 1, false);
    const unsigned long sizes[] = {64};
    const void* const nowhere[] = {nullptr};
    CBuffer* both[] = {dummy.BufferLink(77, 1, nowhere, sizes, sizes, sizes), buffers[0]};
    // Without an address the buffer isn't waited for, so this delivery goes out at once as D 77.
    // The next waits for buffers[0] alone, and the linked buffer, held by neither, returns as U 77
    // on its own release.
    manager->GiveAccessToHost(0, 1, both, 0, nullptr);
    manager->GiveAccessToHost(0, 2, both, 0, nullptr);
    both[1]->Release();
    both[0]->Release();
  });
  EXPECT_EQ(told(), "D 77\nD 77 1\nU 77\n");
}

// The manager's own task releases the buffers, while the host has all messages.
TEST_F(CBufferPoolDynamicManagerTest, CallbacksGetTheBuffersOfAPool) {
  create({.callbackMode = true});
  script("reply BUF_T2H 50ms\n");
  std::vector<std::uint64_t> tags;
  firmware([&] {
    const auto note = [](void* context, CBuffer* buffer) {
      static_cast<std::vector<std::uint64_t>*>(context)->push_back(buffer->tag);
    };
    // Installed twice, so each buffer is noted twice: 100 buffers make 200 entries, and tags[1] is
    // still the first buffer's.
    EXPECT_EQ(pool->InstallCallback(note, &tags), 0);
    EXPECT_EQ(pool->InstallCallback(note, &tags), 0);
    EXPECT_EQ(manager->Recycle(kPool, eRecycleMode::KeepAll), ~0);
  });
  for (std::uint32_t tag = 0; tag < 64; ++tag) lend(tag);
  EXPECT_EQ(messages().size(), 64u);
  for (std::uint32_t tag = 64; tag < 100; ++tag) lend(tag);
  // The 64 messages are still with the host, whose replies take 50 ms, so the other 36 wait.
  EXPECT_EQ(messages().size(), 0u);
  script("run 100ms\n");
  EXPECT_EQ(messages().size(), 36u);
  EXPECT_EQ(tags.size(), 200u);
  EXPECT_EQ(tags[1], 0u);
}

TEST_F(CBufferPoolDynamicManagerTest, TheHostMayLendBeforeTheManagerIsThere) {
  boot();
  lend(1);
  create();
  // The early entry is answered once the manager runs. Its buffer goes back without having entered
  // the pool, so the one Get in lent yields tag 2.
  EXPECT_EQ(script("receive BUF_H2T\n"), "BUF_H2T: 0x0 0x80000000\n");
  release(lent({2}));
  EXPECT_EQ(told(), "U 1\nU 2\n");
}

// It lends and delivers nothing then, but holds nobody up.
TEST_F(CBufferPoolDynamicManagerTest, MakesDoWithWhatTheHeapHas) {
  boot();
  firmware([this] {
    // Each pass leaves the manager about 512 bytes more than the last, from none to nearly 16 KiB,
    // so that its construction runs out at different points.
    for (std::size_t left = 0; left < 16'384; left += 512) {
      void* const spare = _ffwMalloc(left);
      std::vector<void*> taken;
      // Blocks from 64 MiB down to one byte use up the rest of the heap; freeing spare then opens
      // a gap of the chosen size.
      for (std::size_t size = 1 << 26; size; size /= 2)
        while (void* memory = _ffwMalloc(size)) taken.push_back(memory);
      _ffwFree(spare);
      CBufferPoolDynamicManagerSynch* poor = newManager(false);
      // Here new can return null, and a manager that got too little must report no buffers.
      EXPECT_EQ(poor ? poor->InFlight(kPool) : 0, 0u);
      delete poor;
      for (void* memory : taken) _ffwFree(memory);
    }
  });
}

TEST_F(CBufferPoolDynamicManagerTest, PrintsWhatWaits) {
  create();
  const auto buffers = lent({1, 2});
  give(5, buffers);
  // One buffer stays out, so the delivery is still open when Info lists it.
  release({buffers[0]});
  firmware([this] { manager->Info(Printed::print); });
  const std::string info = Printed::take();
  EXPECT_NE(info.find("  Managed buffer pools = 1\n  pool[31] = "), std::string::npos) << info;
  EXPECT_NE(info.find("    Buffers received 2\n    Buffers returned 1 [or"), std::string::npos) << info;
  EXPECT_NE(info.find("    [00] [pin = 5] Buffers 2, to be released 1\n"), std::string::npos) << info;
  release({buffers[1]});
  firmware([this] { pool->Info(Printed::print); });
  EXPECT_NE(Printed::take().find("  received = 2\n  returned = 2 (not"), std::string::npos);
}

TEST_F(CBufferPoolDynamicManagerTest, MapsMemoryWhileItIsLent) {
  create();
  firmware([&] {
    // The instance is global; it is put back below, and the usual map with it, before other tests
    // run.
    CMMU* const usual = CMMU::instance;
    auto* mmu = new CMMU("wiring", nullptr, true, true);
    mmu->InitLogger();
    auto* mapped = new CBufferPoolDynamic("mapped", nullptr, manager, true, 0, 1, 1, kSizes, kAlignments, kStrides,
                                          false, true, false, false);
    // The memory is mapped when the buffer is lent and unmapped when it is released, which the two
    // counts in Info show.
    post({host.window.allocate(4096), 1, 0});
    CBuffer* buffer = mapped->Get(10);
    mmu->Info(Printed::print);
    EXPECT_NE(Printed::take().find("Wired: successful = 1, failed = 0\n    UnWired: successful = 0"),
              std::string::npos);
    buffer->Release();
    mmu->Info(Printed::print);
    EXPECT_NE(Printed::take().find("Wired: successful = 1, failed = 0\n    UnWired: successful = 1"),
              std::string::npos);
    delete mapped;
    delete mmu;
    CMMU::instance = usual;
    _ffwMMUInit(false);
  });
}

// Whatever the firmware does with its buffers, each comes back to the host once.
TEST_F(CBufferPoolDynamicManagerTest, LosesNoBuffer) {
  create();
  // Seeded by default, so each run makes the same choices.
  std::minstd_rand random;
  std::vector<std::uint32_t> home, planes;
  std::vector<CBuffer*> held;
  for (std::uint32_t tag = 0; tag < 12; ++tag) {
    home.push_back(tag);
    // Each tag keeps its memory for the whole test, wherever it travels.
    planes.push_back(host.window.allocate(4096));
  }
  const auto takeHome = [&] {
    for (const ffwInterProcMsg& message : messages())
      for (std::uint32_t i = 0; i < message.buffers.count; ++i) home.push_back(message.buffers.descriptor[i].tag[0]);
  };
  for (int step = 0; step < 1000; ++step) {
    std::ranges::shuffle(held, random);
    const std::size_t some = random() / 8 % (held.size() + 1);
    switch (random() / 8 % 4) {
      case 0:
        // The exchange empties home first: a tag is either with the host or with the firmware.
        for (const std::uint32_t tag : std::exchange(home, {})) post({planes[tag], tag, kPool});
        break;
      case 1:
        firmware([&] {
          if (CBuffer* buffer = pool->Get(0)) held.push_back(buffer);
        });
        break;
      case 2:
        give(1, {held.begin(), held.begin() + some});
        break;
      case 3:
        release({held.begin(), held.begin() + some});
        held.erase(held.begin(), held.begin() + some);
        takeHome();
    }
    // Answers to lent buffers are of no interest here and would pile up.
    host.channels.find("BUF_H2T")->arrivals.clear();
  }
  release(held);
  firmware([this] {
    while (CBuffer* buffer = pool->Get(0)) buffer->Release();
  });
  takeHome();
  std::ranges::sort(home);
  // A lost buffer would be missing here and one returned twice would appear twice.
  EXPECT_EQ(home, (std::vector<std::uint32_t>{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}));
  EXPECT_EQ(inFlight(), 0u);
}

}  // namespace
