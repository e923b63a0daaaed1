#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/Algorithm/3A/CLTMDrv.h"
#include "camfirm/drivers/Algorithm/3A/LTMProperties.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/filters/Algorithm/3A/CLTMTq11.h"
#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace {

using CLTMTest = IspTest;

struct Bench {
  Bench() {
    filter.BindInput(CLTM::INPUT_ALGOCONTROL, &input);
    filter.BindOutput(CLTM::OUTPUT_RESULT, &output);
    filter.BindBufferPool(CLTM::POOL_RESULT, &results);
    filter.InitParamsSet(4032, 3024, eLTMMode{});
    filter.Start();
  }
  ~Bench() { filter.Stop(); }

  void frame(std::uint32_t number, std::uint8_t kind = 0) {
    const CBufferRef statistics = inputs.take(), meta = records.take(), shading = shadings.take();
    auto& buffer = *BufferRecord<sHITHStatBuffer>(statistics);
    buffer.header.thumbnail.address = reinterpret_cast<std::uintptr_t>(buffer.thumbnail);
    buffer.header.globalHist.address = reinterpret_cast<std::uintptr_t>(buffer.globalHist);
    BufferRecord<sMetaData>(meta)->frameNumber = number;
    input.send({statistics, meta, nullptr, shading}, {.kind = kind});
  }

  // Returns the frame number of the oldest result, or 0.
  std::uint32_t result() {
    const auto message = output.next();
    return message ? BufferRecord<sLTMMetaDataBuffer>((*message)[0])->meta.sequence : 0;
  }

  rig::Pool inputs{1, sizeof(sHITHStatBuffer)}, records{1, sizeof(sMetaData)}, shadings{1, sizeof(sLensShadingMeta)};
  rig::Pool results{3, sizeof(sLTMMetaDataBuffer)};
  rig::Feed input;
  rig::Tap output{2};
  CLTMTq11 filter{"LTM", nullptr, 56};
};

TEST_F(CLTMTest, OnlyAStillsResultDisplacesAnotherInAFullPipe) {
  inTask([] {
    const auto b = std::make_unique<Bench>();
    for (const std::uint32_t number : {1, 2, 3}) b->frame(number);
    b->frame(4, sFrameExtraInfo::kKindStill);
    EXPECT_EQ(b->result(), 2u);
    EXPECT_EQ(b->result(), 4u);
  });
  EXPECT_TRUE(logged("failed to send LTM buffer for frame=3"));
  EXPECT_TRUE(logged("drop ltm buf from frame=1"));
}

TEST_F(CLTMTest, WhileSuspendedOnlyTheResultThatSettlingWaitsForIsSent) {
  inTask([] {
    const auto b = std::make_unique<Bench>();
    b->filter.UpdateSuspend(true);
    b->frame(1);
    EXPECT_EQ(b->result(), 0u);
    b->filter.PropertyWrite(LTM_PROPERTY_SETTLE, 1, 0);
    b->frame(2);
    b->frame(3);
    EXPECT_EQ(b->result(), 2u);
    EXPECT_EQ(b->result(), 0u);
  });
}

}  // namespace
