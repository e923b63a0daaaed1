/*
 * Tests the path of jobs from clients through the engine server's queues into the two register
 * banks and back to the clients' callbacks, against a model of the hardware. A test submits jobs,
 * lets the firmware's tasks run with settle, and plays the hardware by finishing sources. The
 * model reports starts in started, and ended sorts the finished jobs' tags into completed and
 * aborted. Most tests close by checking that no resource is still held. Clients are created and
 * deleted inside firmware, because both involve the server.
 */
#include <sanitizer/asan_interface.h>

#include <deque>
#include <map>
#include <random>
#include <set>

#include "camfirm/IspEngine/FaceDetectionRegisters.h"
#include "camfirm/IspEngine/Tq11/CIspEngineClientTq11.h"
#include "camfirm/IspEngine/Tq11/CIspEngineServerTq11.h"
#include "camfirm/IspEngine/Tq11/CIspFDRegConfigTq11.h"
#include "camfirm/IspEngine/Tq11/CIspHwResourceServiceTq11.h"
#include "camfirm/IspEngine/Tq11/CIspOperationTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMAManagerTq11.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/service/PowerControlService/CPowerControlService.h"
#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/Printed.h"

namespace {

using Client = CIspEngineClientTq11;
using Go = camhw::TopLevel::Go;
using Tags = std::vector<std::uint32_t>;
using enum eDataDestination;

// Passed to submit when a job uses no DMA manager.
constexpr std::uint32_t kNoManager = Client::kNoIndex;
constexpr std::uint64_t kMicrosecond = machine::Clock::kTicksPerMicrosecond;

// The back end's power switch, without a power management unit.
struct Power : CPowerControlService {
  // The switch only counts its clients. When the last one leaves, it calls lost, which must be set
  // before that, since calling an empty std::function throws.
  Power() : CPowerControlService("power", nullptr) {}
  bool PowerControl(_ePowerDomainId, bool) override { return true; }
  bool GetPowerStatus(_ePowerDomainId) override { return clients != 0; }
  bool RegisterDomainClientPriv(_ePowerDomainId, bool add) override {
    clients += add ? 1 : -1;
    if (clients == 0) lost();
    return true;
  }
  void Resume() override {}
  int clients = 0;
  std::function<void()> lost;
};

class EngineJobsTest : public EngineTest {
 protected:
  // Sources run until the test finishes them.
  EngineJobsTest() {
    createEngine();
    // Starts are only recorded, so a source stays busy until a test calls finish, and a test
    // decides what overlaps.
    onEverySource([this](const Go& go) { started.push_back(go); });
  }

  void onEverySource(const camhw::TopLevel::GoHandler& handler) {
    for (std::uint32_t source = kFirstEngineSource; source < kDataSources; ++source)
      isp.top.onGo(eDataSource{source}, handler);
  }

  // The caller owns the client and deletes it inside firmware. The fixture is passed as the
  // callback's context, which is how the static function ended finds it.
  Client* newClient() {
    auto* client = new Client("client", nullptr, 4, false);
    client->JobEndsRegister(ended, this);
    return client;
  }

  static int ended(void* test, std::uint32_t bits, eAispInterruptSource source, std::uint32_t job, std::uint32_t tag) {
    // Whatever is not SourceDone counts as aborted. The tag is recorded before onDone runs, and
    // onDone may be empty.
    auto& self = *static_cast<EngineJobsTest*>(test);
    (source == eAispInterruptSource::SourceDone ? self.completed : self.aborted).push_back(tag);
    if (self.onDone) self.onDone(bits, job, tag);
    return 0;
  }

  static int submit(Client& client, std::uint32_t job, eDataSource source,
                    const std::vector<eDataDestination>& destinations, std::uint32_t tag, std::uint32_t queue = 0,
                    std::uint32_t manager = kNoManager) {
    // None comes first to drop the destinations that an earlier use of the job slot has left; the
    // loop then adds the new ones. The queue number 0 to 7 is split into a group and a place, so 5
    // becomes 1 and 1. The result is 0 if the server has accepted the job.
    client.DataDestinationConfig(source, None, job);
    for (const eDataDestination destination : destinations) client.DataDestinationConfig(source, destination, job);
    return client.SourceGo(source, job, manager, tag, queue / 4, queue % 4, false);
  }

  // Gives the server's tasks time to handle what has been submitted or finished. Checks made
  // without it could run too early.
  static void settle() { KS_delay(0, 10); }
  void finish(eDataSource source) {
    isp.top.finish(source);
    settle();
  }

  // Reads the resource state from the text that the engine object prints about itself. An entry of
  // 1 counts as held, except in lines that begin with sectionPowerState, since sections may stay
  // powered without a job. For the first line rfind gives npos, and adding 1 wraps it to 0, the
  // start of the text.
  static bool nothingIsHeld() {
    CObject::GetByName("Tq11Aisp")->Info(Printed::print);
    const std::string text = Printed::take();
    for (std::size_t at = text.find("] = 1"); at != std::string::npos; at = text.find("] = 1", at + 1))
      if (text.compare(text.rfind('\n', at) + 1, 17, "sectionPowerState") != 0) return false;
    return true;
  }

  std::vector<Go> started;
  Tags completed, aborted;
  std::function<void(std::uint32_t bits, std::uint32_t job, std::uint32_t tag)> onDone;
};

// Each job marks a register, a table and a DMA of every block that it uses with its tag. The model of the blocks checks
// that all of them are in the bank from the start of the job until its end, and answers in a result register.
TEST_F(EngineJobsTest, RandomJobsOfFiveClientsCompleteOnceEachAndInOrder) {
  struct Block {
    eDataDestination destination;
    std::uint32_t marker;
    std::uint32_t table;
    _eISPHWTq11DMAId dma;
  };
  static constexpr Block kBlocks[] = {
      {KeyDetection, 0x6'4004, 122, kDmaKeyResized},
      {Bayer, 0x3'8004, 58, kDmaBayerOutput},
      {Rsm, 0x3'C004, 73, kDmaRsmInput},
      {MultiScaleSynthesis, 0x4'8004, 96, _eISPHWTq11DMAId{131}},
      {VisionPipe0, 0x5'C004, 119, kDmaVision0Output},
  };
  static constexpr std::uint32_t kKeyResult = 0x6'4008;
  struct Job {
    Client* client;
    std::uint32_t slot, manager, queue;
    eDataSource source;
    std::vector<const Block*> blocks;
  };
  constexpr std::uint32_t kJobs = 3000;
  std::mt19937 random(7);
  std::map<std::uint32_t, Job> jobs;  // those under way, by tag
  // The tags submitted to each of the eight queues, in order. A start must match the front of its
  // queue.
  std::deque<std::uint32_t> waiting[8];
  std::set<eDataDestination> busyBlocks;
  std::set<eDataSource> busySources;
  std::uint32_t startsByBank[2] = {}, powerLosses = 0;

  // Called at the start and again at the end of a job, so that a bank overwritten while its job
  // runs is noticed.
  const auto verify = [&](const Go& go, std::uint32_t tag) {
    camhw::TableMemory& bank = isp.banks[go.bank];
    for (const Block* block : jobs.at(tag).blocks) {
      EXPECT_TRUE(go.feeds(block->destination));
      EXPECT_EQ(bank.word(block->marker), tag);
      EXPECT_EQ(bank.table(block->table)[1], tag / 4 + 1);
      EXPECT_EQ(bank.word(block->dma, kIspDmaMap[block->dma].kind == eDmaKind::Read ? 0x10 : 0x14), tag << 6);
    }
  };
  onEverySource([&](const Go& go) {
    // Finds the tag without help from the server. A job's blocks are collected in the order of
    // kBlocks, so the first block that the start feeds is also blocks[0] of the job.
    const Block* first = std::ranges::find_if(kBlocks, [&](const Block& block) { return go.feeds(block.destination); });
    const std::uint32_t tag = isp.banks[go.bank].word(first->marker);
    const Job& job = jobs.at(tag);
    EXPECT_EQ(waiting[job.queue].front(), tag);
    waiting[job.queue].pop_front();
    EXPECT_EQ(go.source, job.source);
    // The insertion fails if the source is still busy, and the same check for the blocks below
    // shows that no two running jobs share one.
    EXPECT_TRUE(busySources.insert(go.source).second);
    for (const Block* block : job.blocks) EXPECT_TRUE(busyBlocks.insert(block->destination).second);
    ++startsByBank[go.bank];
    verify(go, tag);
    machine.clock.after(random() % 1000 * kMicrosecond, [&, go, tag] {
      verify(go, tag);
      // Block and source are given up before finish, because finish can lead to the next start,
      // which may use them at once. The result is also written before it, since the server reads
      // results when the job is done.
      for (const Block* block : jobs.at(tag).blocks) busyBlocks.erase(block->destination);
      busySources.erase(go.source);
      if (jobs.at(tag).blocks[0] == kBlocks) isp.banks[go.bank].word(kKeyResult) = ~tag;
      isp.top.finish(go.source);
    });
  });
  onDone = [&](std::uint32_t bits, std::uint32_t slot, std::uint32_t tag) {
    ASSERT_TRUE(jobs.contains(tag));
    // A copy, because the entry is erased before the manager and the slot are given back. Both are
    // released here and not by the submitting loop, which may be waiting for a slot.
    const Job job = jobs.at(tag);
    EXPECT_EQ(bits, SourceDoneBit(job.source));
    EXPECT_EQ(slot, job.slot);
    // Only jobs with key detection, the first of kBlocks, have a result to compare.
    EXPECT_TRUE(job.blocks[0] != kBlocks || Client::ppReqList[slot]->Register(kKeyResult) == ~tag);
    jobs.erase(tag);
    job.client->ManagerRelease(job.manager);
    Client::RequestRelease(slot);
  };

  firmware([&] {
    Power power;
    // Power may go only while neither of the two blocks that lose their tables is running.
    // Clearing the tables forces the server to write them again for the next job; a table wrongly
    // taken as still present would fail in verify.
    power.lost = [&] {
      ++powerLosses;
      EXPECT_FALSE(busyBlocks.contains(Rsm) || busyBlocks.contains(MultiScaleSynthesis));
      for (camhw::TableMemory& bank : isp.banks) bank.table(73)[1] = bank.table(96)[1] = 0;
    };
    Client* clients[5];
    for (Client*& client : clients) client = newClient();
    CIspHWRegConfigTq11 settings("settings", nullptr, 0, false);
    for (std::uint32_t tag = 0; tag < kJobs; ++tag) {
      // The 1 keeps the mark apart from the zero that a power loss leaves: tags 0 to 3 carry 1,
      // and tag 9 carries 9 / 4 + 1 = 3.
      std::uint32_t entries[2] = {0, tag / 4 + 1};  // four jobs in a row share their tables
      if (tag % 4 == 0)
        for (const Block& block : kBlocks) settings.AccessTable(block.table, entries, 2, 0, 0, true);
      // About 60 pauses in 3000 jobs let the work run dry, so that the power is switched off now
      // and then. The count of power losses checked at the end depends on them.
      if (random() % 50 == 0) settle();
      std::uint32_t slot;
      while ((slot = Client::RequestAcquire()) == Client::kNoIndex) KS_delay(0, 1);

      Client* client = clients[random() % 5];
      // A braced list is evaluated from left to right, so the random numbers are drawn in a fixed
      // order.
      Job job = {client,
                 slot,
                 client->ManagerAcquire(),
                 std::uint32_t(random() % 8),
                 eDataSource{18 + std::uint32_t(random() % 8)},
                 {}};
      while (job.blocks.empty())
        for (const Block& block : kBlocks)
          if (random() % 3 == 0) job.blocks.push_back(&block);
      std::vector<eDataDestination> destinations;
      for (const Block* block : job.blocks) {
        settings.RegisterStore(block->marker, tag);
        Client::ppReqList[slot]->CopySectionFrom(&settings, SectionsOf(block->destination)[0], kCopyLast);
        CISPLogicalDMATq11* dma = client->ManagerGet(job.manager)->GetDma(block->dma);
        // The shift keeps the address a multiple of 64 and different for each job.
        dma->address = tag << 6;
        dma->EnableSet(true);
        destinations.push_back(block->destination);
      }
      // The job must be known before it is submitted, because it may start, and look itself up,
      // before submit returns.
      jobs[tag] = job;
      waiting[job.queue].push_back(tag);
      ASSERT_EQ(submit(*client, slot, job.source, destinations, tag, job.queue, job.manager), 0);
    }
    KS_delay(0, 100);
    EXPECT_EQ(completed.size(), kJobs);
    EXPECT_TRUE(jobs.empty());
    EXPECT_TRUE(nothingIsHeld());
    EXPECT_EQ(Client::pReqIndexPool->Balance(), 0);
    EXPECT_EQ(power.clients, 0);
    EXPECT_GT(powerLosses, 20u);
    // Shows that both banks are really used: each needs more than 300 of the 3000 starts.
    EXPECT_GT(std::min(startsByBank[0], startsByBank[1]), kJobs / 10);
    for (Client* client : clients) delete client;
  });
}

TEST_F(EngineJobsTest, TheSecondJobGoesIntoTheOtherBankAndTheThirdBlocksOnlyItsQueue) {
  firmware([this] {
    Client* client = newClient();
    for (const std::uint32_t job : {0, 1, 2}) submit(*client, job, eDataSource::RawInput0, {RawScale0, Bayer}, job);
    // Shares queue 0 with the three jobs before it, so it must wait although its source is idle.
    // The next job is in queue 5 and starts at once.
    submit(*client, 3, eDataSource::HueMap, {HueMap}, 3);
    submit(*client, 4, eDataSource::CvPipe0, {CvPipe0}, 4, 5);
    settle();
    ASSERT_EQ(started.size(), 2u);
    EXPECT_EQ(started[0].destinations, DestinationBit(RawScale0) | DestinationBit(Bayer));
    EXPECT_EQ(started[1].source, eDataSource::CvPipe0);
    // Each finish lets the next job start, so the starts are 0, 4, 1, 2 and then 3, while jobs 0,
    // 1 and 2 alternate between the banks.
    for (int i = 0; i < 3; ++i) finish(eDataSource::RawInput0);
    finish(eDataSource::RawInput0);  // nobody has started it again
    ASSERT_EQ(started.size(), 5u);
    EXPECT_EQ((Tags{started[0].bank, started[2].bank, started[3].bank}), (Tags{0, 1, 0}));
    EXPECT_EQ(started[4].source, eDataSource::HueMap);
    EXPECT_EQ(completed, (Tags{0, 1, 2}));
    delete client;
  });
}

TEST_F(EngineJobsTest, AllSourcesMayFinishAtTheSameMoment) {
  firmware([this] {
    Client* client = newClient();
    std::vector<eDataSource> sources;
    for (std::uint32_t number = kFirstEngineSource; number < kDataSources; ++number)
      if (SectionsOf(eDataSource{number}).size() == 1) sources.push_back(eDataSource{number});
    constexpr std::uint32_t kRounds = 3;  // one job runs, one is in the other bank, and one waits for a bank
    for (std::uint32_t round = 0; round < kRounds; ++round)
      for (const eDataSource source : sources) ASSERT_EQ(submit(*client, 0, source, {}, Number(source)), 0);
    for (std::uint32_t round = 0; round < kRounds; ++round) {
      settle();
      EXPECT_EQ(started.size(), (round + 1) * sources.size());
      // No settle between these calls, so the server finds the ends of all these sources together.
      for (const eDataSource source : sources) isp.top.finish(source);
    }
    settle();
    EXPECT_EQ(completed.size(), kRounds * sources.size());
    EXPECT_TRUE(nothingIsHeld());
    delete client;
  });
}

TEST_F(EngineJobsTest, AStartWritesSelectionsAndFaceDetectionAndADoneReadsItsResult) {
  using namespace FaceDetectionRegisters;
  firmware([this] {
    Client* client = newClient();
    submit(*client, 0, eDataSource::RawInput0, {RawScale0, Bayer, FaceDetectionAlias}, 0);
    // Job 1 is given values that can be told apart: 17 and 18 for registers written at the start,
    // 19 for a face detection register written in advance.
    Client::ppReqList[1]->WriteRegValue(kPipeSelOffsets[8], 17);
    Client::ppReqList[1]->RegisterStore(0x5F0, 18);
    *Client::ppFDReqList[1]->RegisterWindow(0x228) = 19;
    client->ManagerGet(0)->GetFDDma(_eLogicalFDDMATq11{9})->address = 0x2000'0040;
    submit(*client, 1, eDataSource::RawInput0, {RawScale0, Bayer, FaceDetection}, 1, 0, 0);
    settle();
    EXPECT_EQ(read(BankRegisters(1)), 19u);
    // Address 9 of the table, at 9 * 4 = 0x24.
    EXPECT_EQ(read(BankTable(1) + 0x24), 0x2000'0040u);
    // While job 0 runs, job 1 is in bank 1 but must not have touched the selections. The sum is
    // zero only if both words are.
    EXPECT_EQ(read(kBankSelect) + isp.banks[1].word(0x5F0), 0u);

    finish(eDataSource::RawInput0);
    EXPECT_EQ(read(kBankSelect), 2u);
    EXPECT_EQ(isp.banks[1].word(kPipeSelOffsets[8]), 17u);
    EXPECT_EQ(isp.banks[1].word(0x5F0), 18u);
    // Plays the hardware's result; the server must copy it into the job's face detection image
    // when the source finishes.
    write(kResult, 20);
    finish(eDataSource::RawInput0);
    EXPECT_EQ(*Client::ppFDReqList[1]->RegisterWindow(0x220), 20u);
    delete client;
  });
}

// The reset takes the registers of what is in the banks: a job that runs, and one that waits for it in the other bank.
// A third is written into one afterwards.
TEST_F(EngineJobsTest, TheJobsOfADeletedClientEndQuietlyAndThoseOfOthersInTheBanksAreAborted) {
  firmware([this] {
    Client* leaving = newClient();
    for (const std::uint32_t job : {0, 1, 2, 3}) submit(*leaving, job, eDataSource::RawInput0, {Bayer}, job, 0, job);
    Client* staying = newClient();
    for (const std::uint32_t job : {5, 6, 7}) submit(*staying, job, eDataSource::HueMap, {HueMap}, job, 5);
    settle();
    // At this point jobs 0 and 5 run, 1 and 6 are in the other banks of their blocks, and 2, 3 and
    // 7 wait.
    delete leaving;
    settle();
    EXPECT_FALSE(isp.top.isBusy(eDataSource::RawInput0));
    EXPECT_EQ(aborted, (Tags{5, 6}));
    // The starts are those of jobs 0, 5 and 7. Jobs 2 and 3 of the deleted client must never
    // start.
    EXPECT_EQ(started.size(), 3u);
    finish(eDataSource::HueMap);
    EXPECT_TRUE(nothingIsHeld());
    delete staying;
    // One of these gets the same connection handle.
    std::vector<Client*> clients(20);
    for (Client*& client : clients) client = newClient();
    submit(*clients.back(), 4, eDataSource::RawInput0, {Bayer}, 4);
    settle();
    finish(eDataSource::RawInput0);
    EXPECT_EQ(started.size(), 4u);
    EXPECT_EQ(completed, (Tags{7, 4}));
    EXPECT_TRUE(nothingIsHeld());

    clients.push_back(newClient());
    EXPECT_EQ(submit(*clients.back(), 5, eDataSource::RawInput0, {Bayer}, 5), kFailed);
    for (Client* client : clients) delete client;
  });
  EXPECT_TRUE(logged("no such connection"));
}

TEST_F(EngineJobsTest, RequestsBeyondThePoolAreRefusedAndTheOthersComplete) {
  firmware([this] {
    Client* client = newClient();
    // Nothing is finished in this loop, so it ends only when the server refuses a job. The number
    // of accepted jobs also serves as the tag.
    std::uint32_t accepted = 0;
    while (submit(*client, 0, eDataSource::RawInput0, {SensorOutput0}, accepted) == 0) ++accepted;
    EXPECT_EQ(accepted, 80u + kIspBanks);
    // One finish for each accepted job; each settles, so that the next can start before it is
    // finished in turn.
    for (std::uint32_t i = 0; i < accepted; ++i) finish(eDataSource::RawInput0);
    EXPECT_EQ(completed.size(), accepted);
    delete client;
  });
}

TEST_F(EngineJobsTest, AnOperationWritesItselfAndGetsItsContextBack) {
  struct Operation : CIspOperationTq11 {
    Operation() : CIspOperationTq11("operation", nullptr) {
      source_ = eDataSource::CvPipe1;
      sectionList_ = {IspSection::CvPipe1};
      PipeSelSet(25, 46);
    }
    // The bank numbers recorded here and the 10 + bank written below show which bank each run was
    // given.
    void WriteRegisterFromPIO(std::uint32_t bank) override { banks.push_back(bank); }
    void ReadAllResultFromHW(std::uint32_t bank, void* context) override {
      *static_cast<std::uint32_t*>(context) = 10 + bank;
    }
    Tags banks;
  };
  firmware([this] {
    Client* client = newClient();
    Operation operation;
    std::uint32_t results[2] = {};
    // The same object is started twice, so what tells the runs apart is the context, which comes
    // back with the run's own result. The results must live until both runs are finished.
    for (const std::uint32_t run : {0, 1}) client->StartAnOperatoin(&operation, kNoManager, run, &results[run], 0, 2);
    settle();
    EXPECT_EQ(isp.top.word(kPipeSelOffsets[25]), 46u);
    for (int i = 0; i < 2; ++i) finish(eDataSource::CvPipe1);
    EXPECT_EQ(operation.banks, (Tags{0, 1}));
    EXPECT_EQ((Tags{results[0], results[1]}), (Tags{10, 11}));
    EXPECT_TRUE(started.at(1).feeds(CvPipe1));
    delete client;
  });
}

TEST_F(EngineJobsTest, ADumpedJobStillRunsAndAMaskedClientIsNotCalled) {
  firmware([this] {
    Client* client = newClient();
    // The job itself must still run and release its resources; only the callback is left out.
    client->Mask(eAispInterruptSource::SourceDone);
    client->ManagerGet(0)->GetDma(kDmaBayerOutput)->EnableSet(true);
    client->DataDestinationConfig(eDataSource::BayerInputPair, RawChainAlias, 0);
    EXPECT_EQ(client->SourceGo(eDataSource::BayerInputPair, 0, 0, 0, 0, 0, true), 0);
    settle();
    finish(eDataSource::BayerInputPair);
    EXPECT_EQ(started.at(0).destinations, 0xD'0000u);
    EXPECT_TRUE(completed.empty() && nothingIsHeld());

    // The dump is the last thing that the host has allocated.
    constexpr std::uint32_t kBase = camhost::SharedWindow::kBase, kPage = camhost::SharedWindow::kPageBytes;
    // A new allocation comes after the existing ones, so its distance from the base is the length
    // of memory to search.
    const std::uint32_t bytes = host.window.allocate(kPage, kPage) - kBase;
    const std::string_view memory(reinterpret_cast<const char*>(machine.memory.at(kBase, bytes)), bytes);
    ASAN_UNPOISON_MEMORY_REGION(memory.data(), memory.size());  // The gaps between blocks are searched, too.
    EXPECT_NE(memory.rfind("source = 8\ndst = [13, 14, 15, 17, 20, 21, ]\n"), std::string::npos);
    delete client;
  });
}

TEST_F(EngineJobsTest, OtherUsersOfTheResourcesAreToldOfAReleaseOrWaitForIt) {
  firmware([this] {
    auto& resources = *static_cast<CIspHwResourceServiceTq11*>(CIspHwResourceService::instance);
    const CPooledSemaphore notified;
    // The user stands beside the server as a second holder of the same sections. Its semaphore is
    // signalled when something that it was refused in Notify mode is released.
    const std::uint32_t user = resources.RegisterOneUser({.tag = UserTag("TEST"), .notificationSemaphore = notified});
    Client* client = newClient();
    submit(*client, 0, eDataSource::RawInput0, {Bayer}, 0);
    settle();

    std::uint32_t bank = 0;
    // The running job occupies bank 0, so this gets bank 1 without waiting.
    EXPECT_TRUE(resources.BankHold({IspSection::Bayer, IspSection::Rsm}, bank, user, eHoldMode::Try));
    EXPECT_EQ(bank, 1u);
    // Refused, because the job is using the section. The timeout on the next line shows that no
    // signal comes before the release.
    EXPECT_FALSE(resources.ExecutionHold({IspSection::Bayer}, user, eHoldMode::Notify));
    EXPECT_NE(KS_waitt(notified, 1), 0);
    // Scheduled before the blocking call, which would otherwise wait forever: the user holds bank
    // 1 itself, and only the end of the job frees bank 0.
    machine.clock.after(5000 * kMicrosecond, [this] { isp.top.finish(eDataSource::RawInput0); });
    EXPECT_TRUE(resources.BankHold({IspSection::Bayer}, bank, user, eHoldMode::Block));
    EXPECT_EQ(bank, 0u);
    EXPECT_EQ(KS_waitt(notified, 1), 0);
    EXPECT_TRUE(resources.PowerOffOneDomain(CIspHWStateTq11::kBackEndDomain).empty());
    resources.UnRegisterOneUser(user);
    // The section is not in use here, so the refusal comes from the user no longer being
    // registered.
    EXPECT_FALSE(resources.ExecutionHold({IspSection::Color}, user, eHoldMode::Try));
    delete client;
  });
}

}  // namespace
