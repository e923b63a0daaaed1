/*
 * Puts the filter under test between feeds that play its inputs and taps that catch what it sends
 * on. `run` builds the graph inside a firmware task, connects both channels, runs the test and
 * then checks that requests, message entries and buffers are back. `frame` sends a frame and,
 * through `collect`, lets the filter react and moves its output into `jobs`; `finish` answers a
 * job with statistics, which may set off the next one. The recording flows note which request a
 * job belongs to, so jobs must leave the taps before that request changes.
 */
#pragma once

#include <deque>
#include <memory>

#include "camfirm/IspEngine/Tq11/CIspEngineClientTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CPool.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/Flow/CVideoFlowTq11.h"
#include "camfirm/filters/Flow/FlowCommands.h"
#include "camfirm/filters/Flow/FlowOutputs.h"
#include "camfirm/filters/IC/HostMetaLayout.h"
#include "tests/camfirm/ExtraHeap.h"
#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/filters/FilterRig.h"

// Algorithm control with two channels. The test plays the frame history and the algorithms. Unless it calls
// useRealFlow, it also plays the flows, and decides when each job ends.
class AlgoControlTest : public EngineTest {
 protected:
  using Client = CIspEngineClientTq11;
  using Numbers = std::vector<std::uint32_t>;
  static constexpr int kChannels = 2;
  static constexpr std::uint64_t kQueueDepth = 16;

  // Shows the channel records, and notes the first block of each group that is set up.
  struct Filter : CAlgoControlTq11 {
    Filter() : CAlgoControlTq11("Algo", nullptr, 50, kQueueDepth, kChannels) {}
    using CAlgoControl::ChannelAt;
    using CAlgoControl::GetKeySubsampleFactor;
    using CAlgoControl::stillFramesInFlight_;
    using CAlgoControlTq11::StatDecimationProcess;

    // The name goes into `blocks` before the real setup runs, so the string gives the order of the
    // groups.
    void BLCSetup(const Frame& frame) override { blocks += "raw ", CAlgoControlTq11::BLCSetup(frame); }
    void RNFSetup(const Frame& frame) override { blocks += "bayer ", CAlgoControlTq11::RNFSetup(frame); }
    void HueMapSetup(const Frame& frame) override { blocks += "hue ", CAlgoControlTq11::HueMapSetup(frame); }
    void DemosaicSetup(const Frame& frame) override { blocks += "rgb ", CAlgoControlTq11::DemosaicSetup(frame); }
    void CTFSetup(const Frame& frame) override { blocks += "ycc ", CAlgoControlTq11::CTFSetup(frame); }
    void BESSetup(const Frame& frame) override { blocks += "scaler ", CAlgoControlTq11::BESSetup(frame); }
    void DecimationAndCropUpdate(Channel& ch, std::uint8_t instance) override {
      ++decimationUpdates;
      CAlgoControlTq11::DecimationAndCropUpdate(ch, instance);
    }
    std::uint64_t freeEntries() const { return msgPool_->Count(); }

    std::string blocks;
    int decimationUpdates = 0;
  };

  // Notes the requests, and carries out none.
  struct RecordingFlow : CVideoFlowTq11 {
    RecordingFlow() : CVideoFlowTq11("Flow", nullptr, 49, kChannels, kChannels) {}
    using CVideoFlowTq11::Cmd;
    // Codes from 0 to that of HueMapDmaDst are only noted and answered with success. The rest, and
    // everything once `real` is set, goes to the real flow.
    int Cmd(sCIOObjectCmd* command, int timeout) override {
      if (real || command->code < 0 || command->code > FlowCmd::HueMapDmaDst::kCode)
        return CVideoFlowTq11::Cmd(command, timeout);
      const CChannelCmd block(command->payload);
      std::uint32_t& request = requests[block.Channel()];
      // Jobs already in the taps belong to the old request, so they are collected before this
      // command can replace it.
      receive();
      codes.push_back(command->code);
      // A copy, since tests look at it long after the command.
      if (command->code == FlowCmd::Setup::kCode) setup = *block.Get<FlowCmd::Setup>().info;
      if (command->code == FlowCmd::InputConfig::kCode) input = block.Get<FlowCmd::InputConfig>().value;
      if (command->code == FlowCmd::Start::kCode) request = block.Get<FlowCmd::Start>().value->context;
      if (command->code == FlowCmd::AlgDataUpdate::kCode) request = block.Get<FlowCmd::AlgDataUpdate>().info->context;
      if (command->code == FlowCmd::Stop::kCode) stopped(block.Channel());
      return 0;
    }

    bool real = false;
    std::function<void()> receive;
    std::function<void(std::uint64_t)> stopped;
    std::vector<int> codes;
    sFlowBaseSetupInfo setup;
    sFlowBaseInputConfig input;
    std::uint32_t requests[kChannels] = {};
  };

  // A message taken from a tap, with the path it came by and the request that its flow held at
  // that time.
  struct Job {
    int channel;
    eAlgoControlFlowType path;
    std::uint32_t request;
    sFrameExtraInfo info;
    rig::Message message;
  };

  struct Pins {
    rig::Feed frames, awb, ltm, toneCurve, statistics[2] = {rig::Feed(32), rig::Feed(32)};
    rig::Tap jobs[2] = {rig::Tap(32), rig::Tap(32)};
    rig::Feed toRealFlow, acknowledgements;
    rig::Tap pictures;
    Client client{"Client", nullptr, 16, true};
  };

  // Members are destroyed in reverse order, so the filter goes first, then the flows and pins, and
  // the pools last, after whatever may still hold their buffers.
  struct Graph {
    rig::Pool raw{200, 2048, 128}, records{100, sizeof(sMetaData)}, bundles{16, sizeof(sFlowAlgDataBundle)};
    rig::Pool results{8, 128 << 10}, statistics{16, 64}, images{8, 2048, 64, 2};
    CBufferRef hostRecord;  // goes with every frame
    Pins pins[kChannels];
    RecordingFlow flows[2];
    Filter algo;
  };

  AlgoControlTest() { createEngine(); }

  void run(const std::function<void()>& test) {
    inTask([&] {
      AlgoMisc::CreateInstance();
      g = std::make_unique<Graph>();
      // Counted before the filter starts, as the number that must be free again at the end.
      const std::uint64_t entries = g->algo.freeEntries();
      g->algo.Start();
      for (int channel = 0; channel < kChannels; ++channel) connect(channel);
      test();

      // A test may already have stopped a channel itself. Jobs left unanswered are no error, as
      // the stop must bring their requests back too.
      for (int channel = 0; channel < kChannels; ++channel) {
        if (g->algo.IsChannelStarted(channel)) stop(channel);
        g->algo.DownstreamInit(channel, nullptr, nullptr, nullptr);
      }
      EXPECT_EQ(requestsOut(), 0u);
      EXPECT_EQ(g->algo.freeEntries(), entries);
      EXPECT_EQ(g->algo.stillFramesInFlight_, 0u);
      g->algo.Stop();
      if (g->flows[0].real) g->flows[0].Stop();
      rig::settle(50);
      g.reset();  // the pools check that their buffers are back
      delete std::exchange(AlgoMisc::mpInstance, nullptr);
    });
  }

  void connect(int channel) {
    Pins& pins = g->pins[channel];
    const std::pair<eCAlgoControlInputPin, CPipe*> inputs[] = {{CALGOCONTROL_INPUT_FRAME, &pins.frames},
                                                               {CALGOCONTROL_INPUT_AWB, &pins.awb},
                                                               {CALGOCONTROL_INPUT_LTM, &pins.ltm},
                                                               {CALGOCONTROL_INPUT_TONE_CURVE, &pins.toneCurve}};
    for (const auto& [pin, pipe] : inputs) g->algo.BindInput(channel, CALGOCONTROL_GROUP_FRAME, pin, pipe);
    g->algo.BindInput(channel, CALGOCONTROL_GROUP_STAT, CALGOCONTROL_INPUT_FLOW_STAT, &pins.statistics[0]);
    g->algo.BindInput(channel, CALGOCONTROL_GROUP_STAT, CALGOCONTROL_INPUT_FLOW_STILL_STAT, &pins.statistics[1]);
    // Read here once, so a test must set `useRealFlow` before it calls `run`.
    g->algo.BindOutput(channel, 0, CALGOCONTROL_OUTPUT_FLOW,
                       useRealFlow ? &pins.toRealFlow : static_cast<CPipe*>(&pins.jobs[0]));
    g->algo.BindOutput(channel, 0, CALGOCONTROL_OUTPUT_FLOW_STILL, &pins.jobs[1]);
    for (const auto path : {algoctl::kVideo, algoctl::kStill}) {
      g->flows[path].receive = [this] { receive(); };
      g->flows[path].stopped = [this, path](int stopped) {
        // A stopped flow gets no more answers, so its jobs on that channel are forgotten; the
        // other path and channel keep theirs.
        std::erase_if(jobs, [&](const Job& job) { return job.channel == stopped && job.path == path; });
      };
    }
    ASSERT_EQ(g->algo.DownstreamInit(channel, &g->flows[0], &g->flows[1], &pins.client), 0);
    start(channel);
  }

  sAlgoControlChDescr& ch(int channel = 0) { return *g->algo.ChannelAt(channel); }
  // Requests that are not in the free pool, counted over both channels.
  static std::uint64_t requestsOut() { return Client::nbrOfReq - Client::pReqIndexPool->Count(); }

  // The output sizes are written straight into the channel record, 32 by 24 for video and still,
  // so that the first frame finds its outputs enabled.
  void start(int channel = 0) {
    auto& out = ch(channel).out;
    for (const eBackEndOutput output : {algoctl::kOutVideo, algoctl::kOutStill}) {
      out.besOutEnable[output] = true;
      out.besOutWidth[output] = out.besOutFullWidth[output] = 32;
      out.besOutHeight[output] = out.besOutFullHeight[output] = 24;
    }
    EXPECT_EQ(g->algo.ChannelStart(channel), 0);
  }
  void stop(int channel = 0) {
    EXPECT_EQ(g->algo.ChannelStop(channel, 5000), 0);
    collect();
  }

  using Edit = std::function<void(sMetaData&)>;
  // The edit runs after the defaults, so it can overrule each of them, even the frame number and
  // channel in the record. If a pool is empty, nothing is sent.
  void frame(std::uint32_t number, const Edit& edit = {}, int channel = 0, std::uint8_t kind = 0) {
    const CBufferRef image = g->raw.take(), record = g->records.take(), second = g->raw.take();
    if (!image || !record || !second) return;
    sMetaData& meta = *BufferRecord<sMetaData>(record);
    meta.frameNumber = number;
    meta.chIndex = channel;
    meta.prevMS = meta.statMS = 1;
    meta.activeRect = meta.inputRect = meta.fsclCrop = {0, 0, size.width, size.height};
    meta.zoomCrop.width = meta.frameWidth = size.width;
    meta.zoomCrop.height = meta.frameHeight = size.height;
    if (edit) edit(meta);
    std::vector<CBuffer*> buffers(algoctl::kFrameSlots);
    buffers[QuorlithOutSlot::kImage] = image;
    buffers[QuorlithOutSlot::kMetaData] = record;
    buffers[QuorlithOutSlot::kHostMetaData] = g->hostRecord;
    buffers[QuorlithOutSlot::kSecondRaw] = buffers[QuorlithOutSlot::kHueMap] = second;
    g->pins[channel].frames.send(buffers, {.frameNumber = number, .kind = kind});
    collect();
  }
  void still(std::uint32_t number, eMultiPassMode mode = MULTI_PASS_NONE, const Edit& edit = {}, int channel = 0) {
    // The mode is assigned before the caller's edit, which may then add further bits with `|=`.
    const auto withMode = [&](sMetaData& meta) {
      meta.passStepModes = algoctl::kPassMode.Of(mode);
      if (edit) edit(meta);
    };
    frame(number, withMode, channel, sFrameExtraInfo::kKindStill);
  }

  // One frame after the other, each to the end of its job.
  void process(const Edit& edit = {}, int channel = 0) {
    frame(nextFrame++, edit, channel);
    finishAll();
  }
  // Gives the following frames a new record for the host, with the usual sections and these.
  HostMetaData withHostMetaData(std::initializer_list<eCISPMetaDataField> more = {}) {
    HostMetaLayout layout;
    layout.Reset(0);
    // The sections have to be chosen before `Place` lays them out, and the directory written into
    // the record describes that layout.
    for (const eCISPMetaDataField section : more) layout.sections[section].enabled = true;
    layout.Place();
    g->hostRecord = g->results.take();
    layout.DirectoryWrite(HostMetaDataOf(g->hostRecord));
    return HostMetaDataOf(g->hostRecord);
  }

  // Moves what the flows have been sent into `jobs`. A job runs with the request that its flow was told last.
  void receive() {
    // Jobs found in one call are queued by channel, then path, whatever order they were sent in;
    // only separate calls keep the order of time.
    for (int channel = 0; channel < kChannels; ++channel)
      for (const auto path : {algoctl::kVideo, algoctl::kStill})
        while (auto message = g->pins[channel].jobs[path].next())
          jobs.push_back({channel, path, g->flows[path].requests[channel], message->context(), std::move(*message)});
  }
  void collect() {
    // Gives the other tasks time to react, or the taps could still be empty.
    rig::settle(1);
    receive();
  }

  // The flow answers a job.
  void finish(std::size_t index = 0, bool dropped = false) {
    {
      // The inner block drops the job and the bundle reference before `collect`, so the test no
      // longer holds them when it looks at the reaction.
      const Job job = std::move(jobs.at(index));
      jobs.erase(jobs.begin() + index);
      const CBufferRef bundle = g->bundles.take();
      // A dropped job is answered too, with no statistics in the bundle and the flag set.
      if (!dropped) BufferRecord<sFlowAlgDataBundle>(bundle)->buffers[sFlowAlgDataBundle::kHith] = g->statistics.Get(0);
      const sFlowAlgDataInfo info = {std::uint32_t(job.channel), job.info.frameNumber, job.request, dropped};
      post(g->pins[job.channel].statistics[job.path], bundle, info);
    }
    collect();
  }
  // An answer can bring the next pass or step, so the loop goes on until no job follows.
  void finishAll() {
    while (!jobs.empty()) finish();
  }

  // The context is copied as raw bytes, so its type must be trivially copyable and no larger than
  // kContextMax. The length covers the full context whatever the type, and the bytes left over are
  // zero.
  static void post(CPipe& pipe, CBuffer* buffer, const auto& context) {
    ffwMsg message{};
    message.kind = eMsgClass::BufferList;
    message.list.count = 1;
    message.list.buffers[0] = buffer;
    message.length = ffwMsg::kBufferListLength + ffwMsg::kContextMax;
    std::memcpy(message.list.context, &context, sizeof context);
    EXPECT_EQ(pipe.Post(&message, 0), 0);
  }

  Numbers each(auto value) const {
    Numbers values;
    for (const Job& job : jobs) values.push_back(value(job));
    return values;
  }
  Numbers framesAtFlow() const {
    return each([](const Job& job) { return job.info.frameNumber; });
  }

  std::unique_ptr<Graph> g;
  std::deque<Job> jobs;
  algoctl::Size16 size = {4032, 3024};
  std::uint32_t nextFrame = 0;
  bool useRealFlow = false;
};
