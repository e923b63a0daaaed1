/*
 * Runs the video flow on the engine code over a modelled chip, where an engine run is a callback
 * that notes the programmed registers and later reports completion. Frames enter through capture,
 * which sends them by the history first, or straight through submit, which hands over a job's
 * settings before its buffers. Images leave to a tap or, with toHost set, to the host side, while
 * collect takes the answers and releases the requests behind them. run builds the graph in a task,
 * calls the test and takes the graph down; the recorded runs and frame numbers outlive it for the
 * checks that follow.
 */
#include "camfirm/filters/Flow/CVideoFlowTq11.h"

#include <deque>
#include <map>
#include <random>

#include "camfirm/IspEngine/Tq11/CIspEngineClientTq11.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/FE/DmaRegisters.h"
#include "camfirm/drivers/FE/RegisterBlock.h"
#include "camfirm/filters/Flow/FlowDmaBits.h"
#include "camfirm/filters/Flow/FlowOutputs.h"
#include "camfirm/filters/Quorlith/CQuorlithTq9.h"
#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/filters/HostRig.h"

namespace {

using Client = CIspEngineClientTq11;
using Go = camhw::TopLevel::Go;
using Numbers = std::vector<std::uint32_t>;
using rig::HostSide;
using rig::settle;

constexpr std::uint32_t kPipeline =
    FLOWBASE_DST_RSCL0 | FLOWBASE_DST_BAYER | FLOWBASE_DST_RSM | FLOWBASE_DST_NOI | FLOWBASE_DST_CLR | FLOWBASE_DST_BES;
// 32 pixels of 2 bytes fill the 64-byte stride of the image buffers exactly, and 24 such rows need
// 1536 of their 2048 bytes, so a modest increase in either direction is too much.
constexpr sFlowBaseOutStrmConfig kPreview = {
    .width = 32, .height = 24, .dmaFmt = DMA_YCC4228_1PLANE, .pType = FE_UNPACKED, .toSink = true};

std::uint32_t addressOf(const CBuffer* buffer, int plane = 0) {
  return static_cast<std::uint32_t>(buffer->address[plane]);
}

// The flow on the real engine, between the frame history and the sink. The test plays capture and algorithm control.
class CVideoFlowTq11Test : public EngineTest {
 protected:
  // What the engine had programmed when a source was started.
  struct Run {
    Go go;
    std::map<_eISPHWTq11DMAId, std::uint32_t> addresses;  // of the DMAs that are on
    std::uint32_t outputSize;
  };

  // Members are destroyed in reverse: the flow, the history and the client first, then the pipes,
  // the pools last. A pool checks on its way out that its buffers are back, so a pipe that
  // outlived it with a buffer inside would fail the test.
  struct Graph {
    Graph(camhost::Host& host, CEnvironment& environment) : side(host, environment) {}

    rig::Pool raw{8, 2048, 128}, records{8, sizeof(sMetaData)}, bundles{4, sizeof(sFlowAlgDataBundle)};
    rig::Pool statistics{2, 1024}, references{2, 512, 64, 2}, working{2, 512, 64, 4}, pyramids{3, 1024, 64, 4};
    rig::Pool images{8, 2048, 64, 2}, tones{2, 384};
    HostSide side;
    rig::Feed captured, jobs[2], acknowledgements[2];
    rig::Tap previews, algData{32}, pairs, frames;
    Client client{"Client", nullptr, 16, false};
    CQuorlithTq9 history{"History", nullptr, 45, 4, 2};
    CVideoFlowTq11 flow{"VFlow", nullptr, 49, 2, 2};
  };

  CVideoFlowTq11Test() {
    createEngine();
    for (std::uint32_t source = kFirstEngineSource; source < kDataSources; ++source)
      isp.top.onGo(eDataSource{source}, [this](const Go& go) { engineRuns(go); });
  }

  // The "picture" is one word, which goes from the raw image to the host's preview.
  void engineRuns(const Go& go) {
    camhw::TableMemory& bank = isp.banks[go.bank];
    Run run{go, {}, bank.word(kDmaBesLuma, DmaRegisters::kWrite.size)};
    for (const auto dma : {kDmaRawInput0, kDmaCtfLumaIn, kDmaCtfLumaOut, kDmaBesLuma, kDmaBesChroma, kDmaAuxLuma,
                           kDmaPyramidLuma1, kDmaPyramidLuma2}) {
      // Read and write channels have their own register layouts, so the kind decides where the
      // address is found. A channel with a clear enable bit is left out of the map, which lets
      // tests use contains() to ask whether it ran.
      const auto& layout = kIspDmaMap[dma].kind == eDmaKind::Read ? DmaRegisters::kRead : DmaRegisters::kWrite;
      if (bank.word(dma, DmaRegisters::kEnable) & 1) run.addresses[dma] = bank.word(dma, layout.address);
    }
    if (toHost) *host.window.at<std::uint32_t>(run.addresses.at(kDmaBesLuma)) = pictures[run.addresses[kDmaRawInput0]];
    runs.push_back(run);
    // The clock constant is in ticks per second, hence the division by 1000. go is captured by
    // value because the callback runs after this call has ended. With engineMs 0 nothing is
    // scheduled and the source stays busy until a test finishes it.
    if (engineMs) machine.clock.after(engineMs * machine::Clock::kHz / 1000, [=, this] { isp.top.finish(go.source); });
  }

  // The graph is made, used and destroyed inside the task, as its pipes and pools require. Once
  // the filters have stopped, 50 ms let the last buffers travel home before g.reset() runs the
  // pools' checks. Set toHost before this call, because connect chooses the output pipe and the
  // image pool by it.
  void run(const std::function<void(CVideoFlowTq11&)>& test) {
    inTask([&] {
      g = std::make_unique<Graph>(host, *environment);
      connect();
      test(g->flow);
      for (const int channel : {0, 1}) g->flow.ExitFlow(channel);
      g->flow.Stop();
      g->history.Stop();
      settle(50);
      g.reset();
    });
  }

  void connect() {
    g->history.BindInput(0, 0, CQUORLITH_INPUT_FRAME, &g->captured);
    g->history.BindOutput(0, 0, CQUORLITH_OUTPUT_FRAME, &g->previews);
    g->history.BindOutput(0, 0, CQUORLITH_OUTPUT_SINK, &g->side.fromHistory);
    g->history.Start();
    g->history.ChannelStart(0);
    CVideoFlowTq11& flow = g->flow;
    // Both channels share the outputs and the pools, but have job and acknowledgement pipes of
    // their own.
    for (const int channel : {0, 1}) {
      flow.BindInput(channel, 0, FLOWBASE_INPUT_FRAME, &g->jobs[channel]);
      flow.BindInput(channel, 0, FLOWBASE_INPUT_JOB_ACK, &g->acknowledgements[channel]);
      flow.BindOutput(channel, 0, FLOWBASE_OUTPUT_FRAME, toHost ? &g->side.fromFlow : static_cast<CPipe*>(&g->frames));
      flow.BindOutput(channel, 0, FLOWBASE_OUTPUT_ALG_DATA, &g->algData);
      flow.BindOutput(channel, 0, FLOWBASE_OUTPUT_SYNC_BUF, &g->pairs);
      const std::pair<eVFlowTq11Pool, CBufferPool*> pools[] = {
          {VFLOWTq11_BUFFER_POOL_BES0, toHost ? &g->side.previews : static_cast<CBufferPool*>(&g->images)},
          {VFLOWTq11_BUFFER_POOL_ALG_DATA, &g->bundles},
          {VFLOWTq11_BUFFER_POOL_STATS, &g->statistics},
          {VFLOWTq11_BUFFER_POOL_CTF, &g->references},
          {VFLOWTq11_BUFFER_POOL_MSMBNR, &g->working},
          {VFLOWTq11_BUFFER_POOL_CLR_BE, &g->working},
          {VFLOWTq11_BUFFER_POOL_PYR_LUMA, &g->pyramids},
          {VFLOWTq11_BUFFER_POOL_HITH, &g->tones}};
      for (const auto& [slot, pool] : pools) flow.BindBufferPool(channel, 0, slot, pool);
    }
    flow.Start();
    for (const int channel : {0, 1}) flow.ChannelStart(channel);
  }

  // The 64 x 16 input fits a raw buffer even at 2 bytes a sample: 16 rows of 128 bytes make 2048.
  // Tests call this again to begin another run, which sets the channel up anew with one output
  // stream.
  void start(std::uint32_t blocks = kPipeline, const sFlowBaseOutStrmConfig& stream = kPreview, int channel = 0) {
    sFlowBaseSetupInfo setup;
    setup.inputConfig.width = 64;
    setup.inputConfig.height = 16;
    setup.inputConfig.dmaFmt = DMA_RAW10;
    setup.outStrmCount = 1;
    setup.outStrm[0] = stream;
    setup.engineClient = &g->client;
    setup.dstEn = blocks;
    EXPECT_EQ(g->flow.SetupFlow(&setup, channel), 0);
    const sFlowBaseStartInfo tables;
    g->flow.StartFlow(&tables, channel);
  }

  // The settings go in first, so that they are there when the buffers arrive on the job pipe. The
  // acquired request stays out until collect sees the job's answer, and requestsOut counts such
  // requests. A context outside kJobSlots fails the test before anything is sent.
  void submit(const std::vector<CBuffer*>& buffers, const sFrameExtraInfo& info, int channel = 0) {
    sFlowBaseAlgDataInfo data;
    data.context = Client::RequestAcquire();
    data.pass = info.pass;
    data.tables = tableSet;
    ASSERT_LT(data.context, kJobSlots);
    ++requestsOut;
    std::uint32_t next;
    g->flow.UpdateAlgData(&data, 0, &next, channel);
    g->jobs[channel].send(buffers, info);
  }
  // The local references end on return, so the buffers go back to their pools as soon as the flow
  // lets go of them.
  void submit(const sFrameExtraInfo& info, int channel = 0) {
    const CBufferRef image = g->raw.take(), record = g->records.take();
    submit({image, record}, info, channel);
  }

  // A frame from the sensor, through the history.
  void capture(std::uint32_t number) {
    {
      // These references end with the block, so the filters alone decide how long the buffers stay
      // out. The number goes into the record and, under the image's address, into pictures, where
      // engineRuns looks it up for the preview.
      const CBufferRef image = g->raw.take(), record = g->records.take(), meta = HostSide::take(g->side.metaData);
      ASSERT_TRUE(image && record && meta);
      pictures[addressOf(image)] = BufferRecord<sMetaData>(record)->frameNumber = number;
      g->captured.send({image, record, meta}, {.frameNumber = number});
    }
    const auto preview = g->previews.next();
    submit({(*preview)[0], (*preview)[1], (*preview)[2]}, preview->context());
  }

  // Takes the flow's answers, and with them the requests.
  void collect(int milliseconds) {
    settle(milliseconds);
    // Several jobs may have been answered during the wait, so the pipe is emptied. If each job is
    // answered once, done and dropped together are as long as the number of jobs submitted.
    while (const auto answer = g->algData.next()) {
      const auto job = answer->context<sFlowAlgDataInfo>();
      (job.dropped ? dropped : done).push_back(job.frameNumber);
      Client::RequestRelease(job.engineCtx);
      --requestsOut;
    }
  }

  // The host keeps the previews that it gets, and lends all else again at once.
  void hostReceives() {
    // tag[0] carries the buffer's address. A delivered preview must contain the number of the
    // frame it came with, which shows that images and frame information were not mixed up. Other
    // buffers, undelivered previews among them, are lent again.
    for (const HostSide::Arrival& arrival : g->side.arrivals())
      for (const ffwInterProcBuffDescr& buffer : arrival.buffers) {
        const auto address = static_cast<std::uint32_t>(buffer.tag[0]);
        if (arrival.delivered && buffer.pool == POOL_PREVIEW) {
          EXPECT_EQ(*host.window.at<std::uint32_t>(address), arrival.info.frameNumber);
          EXPECT_EQ(arrival.buffers.size(), 2u);
          shown.push_back(arrival.info.frameNumber);
          onDisplay.push_back(address);
        } else {
          g->side.lendAgain(buffer.pool, address);
        }
      }
  }

  std::unique_ptr<Graph> g;
  sFlowBaseTableSet tableSet;
  bool toHost = false;
  unsigned engineMs = 5;  // 0: the engine never answers
  std::vector<Run> runs;
  std::map<std::uint32_t, std::uint32_t> pictures;  // by address
  int requestsOut = 0;
  Numbers done, dropped, shown;
  std::deque<std::uint32_t> onDisplay;
};

TEST_F(CVideoFlowTq11Test, FramesPassTheHistoryAndTheEngineAndReachTheHostInOrder) {
  toHost = true;
  engineMs = 20;  // so that frames overlap
  run([&](CVideoFlowTq11&) {
    // One meta and one preview buffer for each of the five frames, because the host looks at its
    // arrivals, and so lends again, after the last capture. The engine needs about 100 ms for
    // them, inside the 160 ms that collect waits.
    g->side.lend(POOL_META, 5);
    g->side.lend(POOL_PREVIEW, 5);
    start();
    for (std::uint32_t number = 11; number <= 15; ++number) capture(number);
    for (int i = 0; i < 8; ++i) collect(20);
    hostReceives();
  });
  EXPECT_EQ(shown, (Numbers{11, 12, 13, 14, 15}));
  EXPECT_EQ(done, shown);
  using enum eDataDestination;
  std::uint32_t blocks = 0;
  for (const eDataDestination block : {RawScale0, Bayer, Rsm, Noise, Color, Bes}) blocks |= DestinationBit(block);
  EXPECT_EQ(runs.at(0).go.source, eDataSource::RawInput0);
  EXPECT_EQ(runs.at(0).go.destinations, blocks);
  EXPECT_EQ(runs.at(0).outputSize, PairWord(32, 24));
}

TEST_F(CVideoFlowTq11Test, ASlowHostLosesFramesButNeitherOrderNorBuffers) {
  constexpr std::uint32_t kFrames = 80;
  toHost = true;
  run([&](CVideoFlowTq11& flow) {
    g->side.lend(POOL_META, 12);
    g->side.lend(POOL_PREVIEW, 2);
    start();
    for (std::uint32_t number = 0; number < kFrames; ++number) {
      capture(number);
      collect(20);
      hostReceives();
      // The host has two previews and gives one back every fourth frame, so about 80 / 4 = 20
      // frames can be shown. The others must be answered as dropped.
      if (number % 4 != 0 || onDisplay.empty()) continue;
      g->side.lendAgain(POOL_PREVIEW, onDisplay.front());
      onDisplay.pop_front();
    }
    flow.StopFlow(0);
    collect(5);
    hostReceives();
    EXPECT_EQ(g->side.metaData.BufferInPoolGet(), 12u);
    EXPECT_EQ(g->side.previews.BufferInPoolGet() + onDisplay.size(), 2u);
  });
  // The search stops at a number that is not above its predecessor, so repeated frames fail as
  // well as reordered ones.
  EXPECT_EQ(std::ranges::adjacent_find(shown, std::greater_equal()), shown.end());
  EXPECT_NEAR(shown.size(), kFrames / 4, 2);
  EXPECT_EQ(done.size() + dropped.size(), kFrames);
}

TEST_F(CVideoFlowTq11Test, BuffersThatAreTooSmallForTheImageGoBackUnwritten) {
  run([&](CVideoFlowTq11&) {
    // Each variant breaks the 2048-byte buffer or its 64-byte stride in another way: 40 rows of 64
    // bytes need 2560 bytes, 40 pixels of 2 bytes need 80 to the row, and the third reaches 80
    // because its 10-bit samples are unpacked to 2 bytes each.
    sFlowBaseOutStrmConfig higher = kPreview, wider = kPreview, deeper = kPreview;
    higher.height = 40;
    wider.width = 40;
    deeper.width = 40;
    deeper.dmaFmt = DMA_YCC42010_2PLANE;
    deeper.pType = FE_UNPACKED;
    for (const auto& larger : {higher, wider, deeper}) {
      start(kPipeline, larger);
      submit({.frameNumber = 1});
      collect(10);
      EXPECT_EQ(g->images.inUse(), 0u);
    }
  });
  EXPECT_EQ(dropped, (Numbers{1, 1, 1}));
  EXPECT_TRUE(runs.empty());
}

TEST_F(CVideoFlowTq11Test, AStopWaitsForTheJobInTheEngine) {
  engineMs = 100;
  run([&](CVideoFlowTq11& flow) {
    start();
    submit({.frameNumber = 4});
    flow.StopFlow(0);
    // next() does not wait, so frame 4 is found here only if StopFlow returned after the engine's
    // 100 ms.
    EXPECT_EQ(g->frames.next().value().context().frameNumber, 4u);
  });
}

TEST_F(CVideoFlowTq11Test, ASilentEngineEndsInAnAnsweredStop) {
  engineMs = 0;
  run([&](CVideoFlowTq11& flow) {
    start();
    submit({.frameNumber = 1});
    const std::uint64_t asked = machine.clock.now();
    EXPECT_EQ(flow.StopFlow(0), 0);
    // Ticks divided by ticks per second: the stop gives up after about 3 seconds, yet returns 0
    // and has released the buffers.
    EXPECT_NEAR(static_cast<double>(machine.clock.now() - asked) / machine::Clock::kHz, 3, 0.2);
    EXPECT_EQ(g->raw.inUse() + g->images.inUse(), 0u);

    // The late answer is not taken for a frame of the next run.
    start();
    isp.top.finish(eDataSource::RawInput0);
    settle();
    EXPECT_FALSE(g->frames.next());
    engineMs = 5;
    submit({.frameNumber = 2});
    settle(20);
    EXPECT_EQ(g->frames.next().value().context().frameNumber, 2u);
  });
  EXPECT_TRUE(logged("No response from ispEngine for ch=0!!!"));
}

// The warp of the image step and the pyramid step have the same tag.
TEST_F(CVideoFlowTq11Test, AStopWaitsForEachSourceOfEachStep) {
  engineMs = 20;
  run([&](CVideoFlowTq11& flow) {
    // Each engine run takes 20 ms, so the three delays let the stop fall at different points of
    // the frame's steps.
    for (const int stopAt : {20, 40, 50}) {
      SCOPED_TRACE(stopAt);
      start();
      flow.ConfigureMultiPassMultiStep(MULTI_PASS_NONE, 1, MULTI_STEP_HUE_MAP_PYRAMID, 3, 0);
      flow.ConfigOutStreamSelect(FLOWBASE_OUT_STRM_BES, 0, 0, true, true);
      flow.EnableTileGDC(true, false, 0);
      const CBufferRef image = g->raw.take(), record = g->records.take();
      for (const std::uint8_t step : {STEP_HUE_MAP, STEP_IMAGE, STEP_PYRAMID}) {
        const std::uint8_t flags = step == STEP_PYRAMID ? sFrameExtraInfo::kWaitForEmptyQueue : 0;
        submit({image, record}, {.frameNumber = 1, .step = step, .flags = flags});
      }
      settle(stopAt);
      const std::uint64_t asked = machine.clock.now();
      EXPECT_EQ(flow.StopFlow(0), 0);
      // 200 ms is far below the 3 seconds after which a stop gives up, so this shows that the stop
      // was ended by the engine's answers and not by the timeout.
      EXPECT_LT(machine.clock.now() - asked, 200 * machine::Clock::kHz / 1000);
      collect(1);
      g->frames.Drop();
    }
  });
}

TEST_F(CVideoFlowTq11Test, WhatAGivenUpJobWouldHaveProgrammedIsForgotten) {
  constexpr std::uint32_t kOthersImage = 0x1000;
  const auto scalerAddress = [this](unsigned bank) -> std::uint32_t& {
    return isp.banks[bank].word(kDmaBesLuma, DmaRegisters::kWrite.address);
  };
  engineMs = 0;
  run([&](CVideoFlowTq11& flow) {
    start();
    for (std::uint32_t number = 0; number < 3; ++number) submit({.frameNumber = number});
    flow.StopFlow(0);
    isp.top.finish(eDataSource::RawInput0);
    settle();

    // The next jobs don't use the scaler, with which another camera's job may be writing.
    engineMs = 5;
    flow.EnableOptionalPipeDst(FLOWBASE_DST_RSCL0, 0);
    const sFlowBaseStartInfo again;
    flow.StartFlow(&again, 0);
    // The marker goes into both banks after the restart, and six jobs follow. An output address
    // left over from the three abandoned jobs would overwrite it.
    for (const unsigned bank : {0, 1}) scalerAddress(bank) = kOthersImage;
    for (std::uint32_t number = 3; number < 9; ++number) {
      submit({.frameNumber = number});
      collect(10);
      g->frames.Drop();
    }
  });
  EXPECT_EQ(done, (Numbers{3, 4, 5, 6, 7, 8}));
  for (const unsigned bank : {0, 1}) EXPECT_EQ(scalerAddress(bank), kOthersImage);
}

TEST_F(CVideoFlowTq11Test, ToneStatisticsAreCountedInSamplesAndStayInTheirBuffer) {
  run([&](CVideoFlowTq11& flow) {
    start();
    for (const std::uint32_t bit : {flow::kClrThumbnail, flow::kClrLocalHist})
      flow.EnableDma(FLOWBASE_DMA_CLR, bit, true, 0);
    // The first number is an offset in bytes, the second a length in 2-byte samples, and the
    // buffer has 384 bytes. The thumbnail ends at 128 + 64 * 2 = 256. The histogram would end at
    // 256 + 65 * 2 = 386, so its channel must stay off while the thumbnail's still runs.
    tableSet.hithThumbnail = {128, 64};
    tableSet.hithLocalHist = {256, 65};  // one too many
    submit({.frameNumber = 1});
    collect(10);
  });
  camhw::TableMemory& bank = isp.banks[runs.at(0).go.bank];
  EXPECT_EQ(bank.word(kDmaClrThumbnail, DmaRegisters::kEnable) & 1, 1u);
  EXPECT_EQ(bank.word(kDmaClrThumbnail, DmaRegisters::kLinearLength), 64u);
  EXPECT_EQ(bank.word(kDmaClrLocalHistogram, DmaRegisters::kEnable) & 1, 0u);
}

TEST_F(CVideoFlowTq11Test, TheTemporalFilterReadsWhatThePreviousFrameWrote) {
  run([&](CVideoFlowTq11& flow) {
    start();
    flow.StartCTF(DMA_RAW16, FE_UNPACKED, true, false, 16, 8, 0);
    for (std::uint32_t number = 0; number < 4; ++number) {
      if (number == 3) flow.StopCTF(0, false);
      submit({.frameNumber = number});
      collect(10);
    }
  });
  ASSERT_EQ(runs.size(), 4u);
  // The first frame has no predecessor to read. The next two read the buffer that the run before
  // them wrote and write another, for which the pool's two references are enough. After StopCTF
  // neither channel is on.
  EXPECT_FALSE(runs[0].addresses.contains(kDmaCtfLumaIn));
  for (const int i : {1, 2}) {
    EXPECT_EQ(runs[i].addresses.at(kDmaCtfLumaIn), runs[i - 1].addresses.at(kDmaCtfLumaOut));
    EXPECT_NE(runs[i].addresses.at(kDmaCtfLumaIn), runs[i].addresses.at(kDmaCtfLumaOut));
  }
  EXPECT_FALSE(runs[3].addresses.contains(kDmaCtfLumaIn) || runs[3].addresses.contains(kDmaCtfLumaOut));
}

TEST_F(CVideoFlowTq11Test, PlanesPyramidLevelsAndStatisticsReachTheirConsumers) {
  run([&](CVideoFlowTq11& flow) {
    rig::Tap pyramid;
    flow.BindOutput(0, 0, VFLOWTq11_OUTPUT_PYR, &pyramid);
    sFlowBaseOutStrmConfig twoPlanes = kPreview;
    twoPlanes.dmaFmt = DMA_YCC4208_2PLANE;
    start(kPipeline | FLOWBASE_DST_STATS0, twoPlanes);
    const sFlowBasePyramidConfig config{DMA_YCC4208_2PLANE, FE_UNPACKED, 32, 24, true, false, 2};
    flow.SetPyramidConfig(&config, 0);
    for (const std::uint32_t bit : {flow::kBesLevel1Luma, flow::kBesLevel1Luma + 2})
      flow.EnableDma(FLOWBASE_DMA_BES, bit, true, 0);

    const CBufferRef image = g->raw.take(), record = g->records.take();
    std::ranges::fill(BufferRecord<sMetaData>(record)->decimationReady, 1);
    submit({image, record}, {.frameNumber = 3});
    settle(10);
    const rig::Message frame = g->frames.next().value(), levels = pyramid.next().value();
    const CBuffer *output = frame[FlowFrameSlot::kFrame], *luma = levels[FlowPyramidSlot::kLuma];
    // Comparing the whole map also shows that the temporal filter's channels, which engineRuns
    // looks at too, stayed off. The pyramid's levels are planes 0, 1 and 2 of a single buffer.
    EXPECT_EQ(runs.at(0).addresses, (decltype(Run::addresses){{kDmaRawInput0, addressOf(image)},
                                                              {kDmaBesLuma, addressOf(output)},
                                                              {kDmaBesChroma, addressOf(output, 1)},
                                                              {kDmaAuxLuma, addressOf(luma)},
                                                              {kDmaPyramidLuma1, addressOf(luma, 1)},
                                                              {kDmaPyramidLuma2, addressOf(luma, 2)}}));
    const rig::Message answer = g->algData.next().value();
    EXPECT_EQ(BufferRecord<sFlowAlgDataBundle>(answer[0])->buffers[sFlowAlgDataBundle::kStats0]->pool, &g->statistics);

    // A frame whose pyramid exceeds the buffers goes without.
    const sFlowBasePyramidConfig tall{DMA_YCC4208_2PLANE, FE_UNPACKED, 32, 240, true, false, 2};
    // Ten times the height is too much for the 1024 bytes of a pyramid plane: even at half size,
    // 120 rows of 16 samples make 1920. The image itself must still come out.
    flow.SetPyramidConfig(&tall, 0);
    const CBufferRef nextImage = g->raw.take(), nextRecord = g->records.take();
    submit({nextImage, nextRecord}, {.frameNumber = 4});
    settle(10);
    EXPECT_TRUE(g->frames.next());
    EXPECT_FALSE(runs.at(1).addresses.contains(kDmaAuxLuma) || runs[1].addresses.contains(kDmaPyramidLuma1));
    // The pipe ends with this lambda while the flow lives on, so it has to be unbound here.
    flow.BindOutput(0, 0, VFLOWTq11_OUTPUT_PYR, nullptr);
  });
}

TEST_F(CVideoFlowTq11Test, MultiScaleFilteringAndTheTiledWarpEachAddASource) {
  run([&](CVideoFlowTq11& flow) {
    start(kPipeline | FLOWBASE_DST_MS0 | FLOWBASE_DST_MS1);
    flow.EnableTileGDC(true, false, 0);
    submit({.frameNumber = 1, .flags = sFrameExtraInfo::kMultiScale});
    collect(50);
  });
  EXPECT_EQ(done, Numbers{1});
  // One job makes three engine runs: multi-scale filtering splits the raw run in two, with the
  // second part entering at the colour block, and the tiled warp adds a run that feeds the last
  // block.
  ASSERT_EQ(runs.size(), 3u);
  EXPECT_TRUE(runs[0].go.source == eDataSource::RawInput0 && runs[0].go.feeds(eDataDestination::MultiScaleAnalysis));
  EXPECT_TRUE(runs[1].go.source == eDataSource::MultiScaleSynthesis && runs[1].go.feeds(eDataDestination::Color));
  EXPECT_TRUE(runs[2].go.source == eDataSource::BesInput && runs[2].go.feeds(eDataDestination::Bes));
}

TEST_F(CVideoFlowTq11Test, APairThatLosesItsFirstFrameIsLeftOutWhole) {
  run([&](CVideoFlowTq11& flow) {
    for (const int channel : {0, 1}) start(kPipeline, kPreview, channel);
    flow.EnableSyncOutput(true, 0);
    for (std::uint32_t number = 0; number < 6; ++number) {
      const int channel = number % 2;
      // Frame 2 reaches channel 0 between its stop and its restart and is lost. Its partner, 3 on
      // channel 1, must not be paired with 4 instead, so both 2 and 3 are missing from the
      // expected list.
      if (number == 2) flow.StopFlow(0);
      submit({.frameNumber = number, .channelsInSync = 2}, channel);
      if (number == 2) start();
      collect(10);
      g->frames.Drop();
    }
    Numbers paired;
    while (const auto frame = g->pairs.next()) paired.push_back(frame->context().frameNumber);
    EXPECT_EQ(paired, (Numbers{0, 1, 4, 5}));
  });
}

// A stop takes a still's buffers, but the still keeps its place behind the other camera's frame in the engine.
TEST_F(CVideoFlowTq11Test, PairingEndsWhileAStillOfAStoppedCameraHasItsPlace) {
  run([&](CVideoFlowTq11& flow) {
    for (const int channel : {0, 1}) start(kPipeline, kPreview, channel);
    flow.EnableSyncOutput(true, 0);
    engineMs = 100;
    submit({.frameNumber = 0, .channelsInSync = 2}, 1);
    submit({.frameNumber = 1, .channelsInSync = 2, .kind = sFrameExtraInfo::kKindStill}, 0);
    settle(5);
    flow.StopFlow(0);
    // The call comes from the channel that was not stopped, with its frame still in the engine for
    // most of the 100 ms. It has to return although the still keeps its place, and no half pair
    // may come out.
    flow.EnableSyncOutput(false, 1);
    EXPECT_FALSE(g->pairs.next());
  });
}

// Depth has ended between the two stills of a photograph.
TEST_F(CVideoFlowTq11Test, AStillDoesNotWaitForOneThatGoesAlone) {
  run([&](CVideoFlowTq11& flow) {
    for (const int channel : {0, 1}) start(kPipeline, kPreview, channel);
    flow.EnableSyncOutput(true, 0);
    for (const bool isFirst : {true, false}) {
      // The first still is on channel 1 and asks for two channels in sync; the second, on channel
      // 0, goes alone although both records carry the sync word for two. If the first went on
      // waiting for a partner, the video pair behind it would be stuck.
      const int channel = isFirst;
      flow.BindBufferPool(channel, 0, VFLOWTq11_BUFFER_POOL_BES_ALTERNATE, &g->images);
      const CBufferRef image = g->raw.take(), record = g->records.take();
      auto& meta = *BufferRecord<sMetaData>(record);
      meta.chIndex = channel;
      meta.syncTag = meta.SyncWordWith(2);
      const std::uint8_t together = isFirst ? 2 : 1;
      submit({image, record}, {.channelsInSync = together, .kind = sFrameExtraInfo::kKindStill}, channel);
    }
    collect(20);
    for (const int channel : {0, 1}) submit({.frameNumber = 1, .channelsInSync = 2}, channel);
    collect(20);
    EXPECT_TRUE(g->pairs.next() && g->pairs.next());
  });
}

TEST_F(CVideoFlowTq11Test, PairsOfStillsThatHaveWaitedForAPairOfVideoFollowIt) {
  run([&](CVideoFlowTq11& flow) {
    rig::Feed stills;
    flow.BindInput(0, 0, FLOWBASE_INPUT_SYNC, &stills);
    for (const int channel : {0, 1}) start(kPipeline, kPreview, channel);
    flow.EnableSyncOutput(true, 0);
    submit({.frameNumber = 0, .channelsInSync = 2}, 0);
    collect(10);
    // Frame 0 is finished and waits for its partner, which now takes 20 ms. The six stills are
    // sent in about 6 ms, so they arrive before the pair is complete and must still leave after
    // it.
    engineMs = 20;
    submit({.frameNumber = 1, .channelsInSync = 2}, 1);
    const CBufferRef image = g->raw.take();
    for (std::uint32_t number = 2; number < 8; ++number) stills.send({image}, {.frameNumber = number});
    collect(200);
    Numbers sent;
    while (const auto frame = g->pairs.next()) sent.push_back(frame->context().frameNumber);
    EXPECT_EQ(sent, (Numbers{0, 1, 2, 3, 4, 5, 6, 7}));
    flow.BindInput(0, 0, FLOWBASE_INPUT_SYNC, nullptr);
  });
}

// The consumer keeps the images for a random time, so that jobs are deferred and dropped at every point of a frame.
TEST_F(CVideoFlowTq11Test, EveryJobOfEveryPassAndStepModeIsAnsweredOnce) {
  run([&](CVideoFlowTq11& flow) {
    std::mt19937 random(5);
    for (std::uint32_t mode = 0; mode < kMultiPassModes * kMultiStepModes; ++mode) {
      SCOPED_TRACE(mode);
      // mode counts through the combinations: the quotient is the pass mode and the remainder the
      // step mode. The fixed seed above makes the delays the same from one run to the next.
      const eMultiPassMode passMode{mode / kMultiStepModes};
      const eMultiStepMode stepMode{mode % kMultiStepModes};
      const std::uint8_t passes = passMode ? 2 : 1, steps = stepMode == 0 ? 1 : stepMode == 3 ? 3 : 2;
      engineMs = 1;
      start();
      flow.ConfigureMultiPassMultiStep(passMode, passes, stepMode, steps, 0);
      for (std::uint8_t pass = 0; pass < passes; ++pass)
        flow.ConfigOutStreamSelect(FLOWBASE_OUT_STRM_BES, pass, 0, true, true);
      std::deque<rig::Message> kept;
      Numbers output;
      for (std::uint32_t number = 0; number < 24; ++number) {
        const CBufferRef image = g->raw.take(), record = g->records.take();
        // A frame begins only if its jobs fit into 12 open requests, and is then submitted to the
        // end, since a submit raises requestsOut and job alike. With 2 passes of 3 steps, 6
        // requests may be open at the start; after the first job 7 + 6 - 1 is still 12. A frame is
        // skipped when no raw buffer is free.
        for (std::uint8_t job = 0; job < passes * steps && image && requestsOut + passes * steps - job <= 12; ++job) {
          const std::uint8_t pass = job / steps, step = job % steps;
          submit({image, record}, {.frameNumber = number, .pass = pass, .step = step});
          collect(random() % 2 + 1);
        }
        while (auto frame = g->frames.next()) {
          output.push_back(frame->context().frameNumber);
          // The other buffers of the message go back at once, so that the shortage falls on the
          // images.
          frame->buffers.resize(1);
          kept.push_back(*frame);
        }
        if (random() % 12 == 0) kept.clear();
      }
      collect(20);
      // The stop comes before kept is cleared, so it must also answer jobs that still wait for an
      // image. The collect after it takes those answers, and no request may be out then.
      flow.StopFlow(0);
      collect(1);
      kept.clear();
      g->frames.Drop();
      EXPECT_EQ(requestsOut, 0);
      EXPECT_FALSE(output.empty());
      EXPECT_EQ(std::ranges::adjacent_find(output, std::greater_equal()), output.end());
      EXPECT_EQ(g->raw.inUse() + g->images.inUse(), 0u);
    }
  });
  // If nothing had been dropped, the images would not have run short and the test would have
  // missed the cases it is after.
  EXPECT_FALSE(dropped.empty());
}

}  // namespace
