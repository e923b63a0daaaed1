#include "camfirm/filters/Algorithm/3A/CDepthHistProc.h"

#include "camfirm/bases/ProjectorRecords.h"
#include "tests/camfirm/BootedTest.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace {

using CDepthHistProcTest = BootedTest;

TEST_F(CDepthHistProcTest, HandsOutABufferForEachFrameWhileEnabled) {
  boot();
  inTask([] {
    rig::Pool frames(1, 64), histograms(1, 256);
    rig::Feed input;
    rig::Tap output;
    CDepthHistProc filter("DepthHist", nullptr, 50);
    filter.BindInput(0, &input);
    filter.BindOutput(0, &output);
    filter.BindBufferPool(0, &histograms);
    filter.Start();
    input.send({frames.take().Get()});
    EXPECT_FALSE(output.next());

    CFilterCmd::Send(filter, DepthHistCmd::EnableSet{true});
    for (int i = 0; i < 2; ++i) input.send({frames.take().Get()});
    EXPECT_EQ((*output.next())[0]->payload[0], 256u);
    EXPECT_FALSE(output.next());  // The pool was empty for the second frame.

    sCIspTofProjectorCompliance record;
    record.current = 1;
    filter.TofProjectorComplianceGet(0, &record);
    EXPECT_EQ(record.current, 0);
    filter.Stop();
  });
}

}  // namespace
