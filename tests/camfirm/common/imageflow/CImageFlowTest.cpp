#include <fstream>
#include <sstream>
#include <vector>

#include "camfirm/drivers/SENSOR/Dummy/CImageSensorDummy.h"
#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "camfirm/filters/DPC/CDPCVorte.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/CImageCaptureWrapper.h"
#include "tests/camfirm/common/imageflow/ImageFlowTest.h"

namespace {

using wiring::Pipe;

std::vector<CIOObject*> filtersOf(const CImageFlowTq11& flow, std::uint64_t channel) {
  std::vector<CIOObject*> filters = {
      flow.WrapperGet(channel), flow.ICGet(channel),     flow.AEGet(channel), flow.AFGet(channel),
      flow.AWBGet(channel),     flow.LSCGet(channel),    flow.QuorlithGet(),  flow.ToneCurveGet(channel),
      flow.DpcGet(channel),     flow.LTMGet(channel),    flow.PDAFGet(),      flow.FEStatGet(channel),
      flow.PDEProcGet(),        flow.DIDuvProcGet(),     flow.VideoFlowGet(), flow.StillFlowGet(),
      flow.AlgoControlGet(),    flow.UserAgentGet(),     flow.FODGet(),       flow.VisionResizeGet(channel),
      flow.FDDcnProcGet(),      flow.ADDcnProcGet(),     flow.KeypointGet(),  flow.VioProcGet(),
      flow.SinkGet(),           flow.LensControllerGet()};
  std::erase(filters, nullptr);
  return filters;
}

// The agent's pipes to its own two agents are not the flow's, nor are the detection filters' pipes to themselves.
bool isInner(const CPipe& pipe) {
  const std::string_view name = pipe.Name();
  return name.starts_with("UserAgent") || name == "PostProcPipe";
}

// Every bound pin of the filters that serve a channel, by its index among all of the filter's pins.
std::string graphOf(const CImageFlowTq11& flow, std::uint64_t channel) {
  constexpr std::uint64_t kPinsMax = 128;
  std::ostringstream text;
  for (const CIOObject* filter : filtersOf(flow, channel)) {
    std::ostringstream pins;
    for (std::uint64_t i = 0; i < kPinsMax; ++i)
      if (const CPipe* pipe = Pins::input(filter, i); pipe && !isInner(*pipe))
        pins << "  in " << i << ' ' << pipe->Name() << '\n';
    for (std::uint64_t i = 0; i < kPinsMax; ++i)
      if (const CPipe* pipe = Pins::output(filter, i); pipe && !isInner(*pipe))
        pins << "  out " << i << ' ' << pipe->Name() << '\n';
    for (std::uint64_t i = 0; i < kPinsMax; ++i)
      if (const CBufferPool* pool = Pins::pool(filter, i))
        pins << "  pool " << i << ' ' << pool->Name() << ' ' << pool->BufferInPoolGet() << '/' << pool->Capacity()
             << '\n';
    if (!pins.str().empty()) text << filter->Name() << '\n' << pins.str();
  }
  return text.str();
}

// The counts of everything that a channel could leak.
std::vector<std::uint64_t> resources() {
  KS_delay(0, 5);  // ended tasks are reaped
  return {heap_space_allocated(),
          CSharedMemory::instance->Outstanding(),
          CQueuePool::instance->Available(),
          CSemaphorePool::instance->Available(),
          CMailboxPool::instance->Available(),
          CResourcePool::instance->Available(),
          CSignalPool::instance->Available()};
}

TEST_F(ImageFlowTest, AChannelsGraphIsAsDrawnAndComesApartWithoutARest) {
  create();
  std::string graph, rest;
  inTask([&] {
    CObject owner("Host", nullptr);
    std::map<std::uint32_t, CBufferPool*> hostPools;
    for (std::uint32_t id = 0; id < kPoolStride; ++id)
      hostPools[id] = new CBufferPoolStatic(("Host" + std::to_string(id)).c_str(), &owner, nullptr, 0, 1, 1, nullptr,
                                            nullptr, nullptr);
    setUpChannel(0, hostPools);
    flow->MakeFlowConnection(0, FLOW_CONNECTION_DEFAULT, false, false);
    graph = graphOf(*flow, 0);

    flow->MakeFlowConnection(0, FLOW_CONNECTION_DEFAULT, true, true);
    flow->FDEnable(0, 3);
    flow->ConfigKelbo(1, 0);
    flow->BindVio(0);
    flow->Unbind(0);
    rest = graphOf(*flow, 0);
    tearDownChannel(0);
  });
  std::ostringstream golden;
  golden << std::ifstream(SOURCE_DIR "/tests/camfirm/common/imageflow/channel0.golden").rdbuf();
  EXPECT_EQ(graph, golden.str());
  EXPECT_EQ(rest, "");
}

TEST_F(ImageFlowTest, FiftyRoundsOfEveryChannelLeakNothing) {
  create();
  std::vector<std::uint64_t> first;
  for (int round = 0; round < 50; ++round)
    inTask([&] {
      for (std::uint64_t channel = 0; channel < 4; ++channel) {
        setUpChannel(channel);
        flow->LocalRawPoolSelect(channel, channel % 2 ? RAW_POOL_OWN : RAW_POOL_SHARED);
        flow->ImageCaptureLocalRawOutEnable(channel, 1280, 640, 480, 3, false, false);
        flow->AllocateBufForSifr(channel, 64, 48);
        flow->RequestClrBeTileBuffers(channel, 64, 48, 0, {});
        flow->CTFBufferMalloc(channel, 4096, 64);
        flow->FDEnable(channel, 1);
        if (round % 2 == 0) {
          EXPECT_EQ(flow->ChannelStart(channel, STREAMING_OTF), 0);
          flow->ChannelStop(channel);
        }
        tearDownChannel(channel);
      }
      if (round == 0) first = resources();
      ASSERT_EQ(resources(), first) << "round " << round;
    });
}

TEST_F(ImageFlowTest, TearingOneChannelDownLeavesTheOtherStreamingAndStoppable) {
  create();
  inTask([&] {
    for (std::uint64_t channel : {1, 0}) {
      setUpChannel(channel);
      flow->ChannelStart(channel, STREAMING_OTF);
    }
    flow->ChannelStop(1);
    tearDownChannel(1);
    EXPECT_TRUE(CObject::GetByName("FlowFDMapPool01"));
    for (const CIOObject* filter : std::initializer_list<CIOObject*>{
             flow->AFGet(0), flow->FODGet(), flow->QuorlithGet(), flow->VideoFlowGet(), flow->SinkGet()}) {
      EXPECT_TRUE(Pins::started(filter, 0)) << filter->Name();
      EXPECT_FALSE(Pins::started(filter, 1)) << filter->Name();
    }
    const CBufferPool* statistics = flow->PoolGet(0, {FILTER_FESTAT, CFESTAT_POOL_STATS});
    EXPECT_TRUE(Pins::started(flow->FEStatGet(0)));

    flow->ChannelStop(0);
    EXPECT_FALSE(Pins::started(flow->FEStatGet(0)));
    EXPECT_EQ(statistics->BufferInPoolGet(), 0u);
    tearDownChannel(0);
    EXPECT_FALSE(CObject::GetByName("FlowFDMapPool01"));
    EXPECT_FALSE(CObject::GetByName("FPCCommonPool"));
  });
}

TEST_F(ImageFlowTest, TheCaptureModeFollowsTheRequestAndTheFlowsMode) {
  const struct {
    eImageFlowStreamingMode flow;
    eStreamingMode requested, capture;
  } cases[] = {{FLOW_STREAMING_SINGLE, STREAMING_OTF, STREAMING_DMA_OTF},
               {FLOW_STREAMING_DUAL, STREAMING_DMA, STREAMING_DMA},
               {FLOW_STREAMING_BACK_END, STREAMING_OTF, STREAMING_SIF_DMA}};
  create();
  inTask([&] {
    setUpChannel(2);
    for (const auto& test : cases) {
      flow->StreamingModeSet(2, test.flow, false, false);
      flow->ChannelStart(2, test.requested);
      eStreamingMode mode{};
      flow->ICGet(2)->StreamingModeGet(2, &mode, kApplyNow);
      EXPECT_EQ(mode, test.capture);
      flow->ChannelStop(2);
    }
  });
}

// A camera that can focus and has focus pixels.
struct FocusingSensor : CImageSensorDummy {
  FocusingSensor(CObject* parent, std::uint64_t count) : CImageSensorDummy("Focusing", parent), pixels(count) {}
  void GetBasicModuleInfo(bool* hasFocus, bool*, eSensorType*, bool*) const override { *hasFocus = true; }
  std::uint64_t FocusPixelMaxCountGet(bool) const override { return pixels; }
  std::uint64_t pixels;
};

TEST_F(ImageFlowTest, FocusPixelMemoryFitsEveryCameraAndLastsUntilTheLastStop) {
  create();
  inTask([&] {
    for (std::uint64_t channel : {0, 1}) {
      CImageCaptureTq6* camera = flow->WrapperGet(channel)->Camera(channel);
      camera->AttachDevice(DEVICE_SENSOR, new FocusingSensor(camera, 1000 + 500 * channel));
    }
    for (std::uint64_t channel : {0, 1}) {
      setUpChannel(channel);
      flow->ChannelStart(channel, STREAMING_STANDBY);
    }
    const CBufferPool* fpc = flow->PoolGet(0, {FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_FPC});
    const CBufferPool* afe = flow->PoolGet(0, {FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_AFE});
    EXPECT_EQ(fpc->BlockSize(0), 4u * 1500);
    EXPECT_EQ(afe->BlockSize(0), 6u * 1500);
    flow->ChannelStop(0);
    EXPECT_EQ(fpc->BufferInPoolGet(), 7u);
    flow->ChannelStop(1);
    EXPECT_EQ(fpc->BufferInPoolGet() + afe->BufferInPoolGet(), 0u);
  });
}

TEST_F(ImageFlowTest, OnlyACameraThatCanFocusGetsTheBlurMeasure) {
  script("bootargs 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0x10\n");
  create();
  inTask([&] {
    CImageCaptureTq6* camera = flow->WrapperGet(0)->Camera(0);
    camera->AttachDevice(DEVICE_SENSOR, new FocusingSensor(camera, 0));
    setUpChannel(0);  // discovery learns what the module can do
    tearDownChannel(0);
    setUpChannel(0);
    setUpChannel(2);
    EXPECT_STREQ(flow->PipeGet(0, Pipe("VFlowBlurMOut"))->Consumer()->Name(), "FlowBlurM00");
    EXPECT_EQ(flow->PipeGet(0, Pipe("BlurM2CAF"))->Consumer(), flow->AFGet(0));
    EXPECT_FALSE(flow->PipeGet(2, Pipe("VFlowBlurMOut")));
    tearDownChannel(0);
    EXPECT_FALSE(CObject::GetByName("FlowBlurM00"));
  });
}

TEST_F(ImageFlowTest, GeneralProcessingOutlastsAStream) {
  create();
  inTask([&] {
    setUpChannel(0);
    flow->GeneralProcessStart(0);
    flow->ChannelStart(0, STREAMING_OTF);
    flow->ChannelStop(0);
    const std::initializer_list<CIOObject*> kept = {flow->QuorlithGet(), flow->UserAgentGet(), flow->SinkGet()};
    for (const CIOObject* filter : kept) EXPECT_TRUE(Pins::started(filter, 0)) << filter->Name();
    flow->Reset(0);
    for (const CIOObject* filter : kept) EXPECT_FALSE(Pins::started(filter, 0)) << filter->Name();

    flow->GeneralProcessStart(0);
    flow->GeneralProcessStop(0);
    EXPECT_TRUE(flow->AlgoControlGet()->IsChannelStarted(0));
    tearDownChannel(0);
    EXPECT_FALSE(flow->AlgoControlGet()->IsChannelStarted(0));
  });
}

TEST_F(ImageFlowTest, TheIRChannelHasNoWhiteBalance) {
  create();
  inTask([&] {
    setUpChannel(3);
    EXPECT_FALSE(flow->PoolGet(3, {FILTER_AWB, 0}));
    EXPECT_FALSE(flow->PipeGet(3, Pipe("Stat2AWB"))->Consumer());
    EXPECT_STREQ(flow->PoolGet(3, {FILTER_AE, 0})->Name(), "FlowAEIR0300AEFLASHDATA");
    EXPECT_EQ(flow->Reset(3), 0);
  });
}

TEST_F(ImageFlowTest, BackEndStatisticsTakeThePlaceOfTheFrontEnds) {
  create();
  inTask([&] {
    setUpChannel(0);
    const CBufferPool* pool = flow->PoolGet(0, {FILTER_FESTAT, CFESTAT_POOL_STATS});
    for (const bool backEnd : {true, false}) {
      flow->MakeFlowConnection(0, FLOW_CONNECTION_DEFAULT, backEnd, false);
      EXPECT_STREQ(Pins::input(flow->AEGet(0), 0)->Name(), backEnd ? "FlowAlgo2AE00" : "FlowStat2AE00");
      EXPECT_EQ(Pins::pool(flow->VideoFlowGet(), VFLOWTq11_BUFFER_POOL_STATS), backEnd ? pool : nullptr);
      EXPECT_EQ(Pins::pool(flow->FEStatGet(0), CFESTAT_POOL_STATS), backEnd ? nullptr : pool);
    }
  });
}

TEST_F(ImageFlowTest, WhatOneChannelLendsTheOtherIsRestoredOrTakenBackAtItsTearDown) {
  create();
  inTask([&] {
    setUpChannel(0);
    setUpChannel(1);
    const CIOObject* whiteBalance = flow->AWBGet(0);
    CPipe* statistics = flow->PipeGet(1, Pipe("Stat2AWB"));
    flow->MakeFlowConnection(0, FLOW_CONNECTION_OTHER_AWB, false, false);
    EXPECT_EQ(Pins::input(whiteBalance, 1), statistics);
    EXPECT_FALSE(Pins::input(whiteBalance, 2));
    flow->RestoreDefautFlowConnection(0, FLOW_CONNECTION_OTHER_AWB);
    EXPECT_FALSE(Pins::input(whiteBalance, 1));
    EXPECT_EQ(Pins::input(whiteBalance, 2), statistics);
    EXPECT_EQ(statistics->Consumer(), whiteBalance);

    const CIOObject* lent = flow->FEStatGet(1);
    flow->BindFEStatSecondary(0, true, false);
    flow->MakeFlowConnection(0, FLOW_CONNECTION_OTHER_HDR, false, false);
    EXPECT_STREQ(Pins::input(lent, 0)->Name(), "FlowICStatOut100");
    EXPECT_STREQ(Pins::output(lent, CFESTAT_OUTPUT_HDR)->Name(), "FlowStat2HDR00");
    EXPECT_FALSE(Pins::output(lent, CFESTAT_OUTPUT_AE));
    tearDownChannel(0);
    EXPECT_FALSE(Pins::input(lent, 0));
    EXPECT_FALSE(Pins::output(lent, CFESTAT_OUTPUT_HDR));
    EXPECT_TRUE(Pins::output(lent, CFESTAT_OUTPUT_LSC));
  });
}

}  // namespace
