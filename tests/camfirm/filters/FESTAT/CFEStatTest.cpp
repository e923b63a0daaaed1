/*
 * Drives the statistics filter against a model of its hardware unit and checks what reaches the
 * exposure, white-balance and focus outputs. Bench wires the filter to pools and pipes and starts
 * it. Its send hands over a frame's record, then measure plays the sensor, upon which the filter
 * should pass on the statistics. The tests vary the order of these two steps, the banks and the
 * contents of the buffers, and one leaves out the measurement.
 */
#include <algorithm>
#include <numeric>

#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/FE/IspTypes.h"
#include "camfirm/drivers/FE/StatsRegisters.h"
#include "camfirm/drivers/FE/SubBlockRegisters.h"
#include "camfirm/filters/FESTAT/CFEStatTq11.h"
#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace {

constexpr sBTRect kInput = {0, 0, 640, 480};

class CFEStatTest : public IspTest {
 protected:
  void measure(const camhw::Frame& frame, std::uint32_t bank = 0) {
    isp.statistics[0].measure({eDataSource::SensorInterface0, bank, DestinationBit(eDataDestination::Stats0FrontEnd)},
                              frame);
    rig::settle();
  }

  struct Bench {
    explicit Bench(eBankOpMode banks) {
      constexpr sBTRect kRightHalf = {320, 0, 320, 480};
      filter.BindInput(0, &input);
      filter.BindOutput(CFESTAT_OUTPUT_AE, &exposure);
      filter.BindOutput(CFESTAT_OUTPUT_AWB, &whiteBalance);
      filter.BindOutput(CFESTAT_OUTPUT_AF, &focus);
      filter.BindBufferPool(CFESTAT_POOL_STATISTICS, &statistics);
      filter.RegisterBankOpModeSet(banks);
      filter.InputSizeConfig(kInput.width, kInput.height);
      filter.TileSetup(160, 120, &kInput, true);
      filter.AEWindowSet(1, &kRightHalf, true);
      filter.AEWindowEnable(1, true, true);
      filter.Start();
    }
    void send(std::uint32_t bank = 0, CBuffer* shading = nullptr) {
      const CBufferRef record = records.take();
      BufferRecord<sMetaData>(record)->inputRect = BufferRecord<sMetaData>(record)->activeRect = kInput;
      input.send({nullptr, record, nullptr, nullptr, shading},
                 {.width = kInput.width, .height = kInput.height, .bank = bank});
    }

    // The pools come first, so they are destroyed last, and their check for missing buffers runs
    // after the filter and the pipes have let go.
    rig::Pool records{3, sizeof(sMetaData)}, statistics{3, 64 * 1024};
    rig::Feed input;
    rig::Tap exposure, whiteBalance, focus;
    CFEStatTq11 filter{"FEStat", nullptr, 30, 8, 3};
  };
};

TEST_F(CFEStatTest, EachFramesWindowSumsReachTheAlgorithms) {
  const auto frame = std::make_unique<camhw::Frame>();
  frame->grid.cells.fill({10 << 8, 20 << 8, 30 << 8});
  inTask([&] {
    Bench bench(BANK_OP_SINGLE);
    for (int i = 0; i < 3; ++i) {
      bench.send();
      EXPECT_FALSE(bench.exposure.next());
      measure(*frame);
      const auto message = bench.exposure.next();
      ASSERT_TRUE(message && bench.whiteBalance.next());
      const auto* header = BufferRecord<_FE_3A_Stats_Tq11>((*message)[Stat3ASlot::kStatistics]);
      EXPECT_EQ(header->tileCols * header->tileRows, 16);
      const _AEAWB_Stat_Elem& window = FEStatsSections(header).aeawbWindows[1];
      EXPECT_EQ(window.N[0], 320 * 432 / 16u);  // the height is limited to nine tenths of the crop
      // The frame's colours carry 8 fractional bits that the sums no longer have: 10 << 8 over
      // 8640 samples is expected as 86400.
      EXPECT_EQ(window.R[0], 10 * window.N[0]);
      EXPECT_EQ(window.B[3], 30 * window.N[0]);
    }
  });
}

TEST_F(CFEStatTest, FrameThatCameEarlyIsProgrammedWhenItsBankIsFree) {
  const auto frame = std::make_unique<camhw::Frame>();
  inTask([&] {
    Bench bench(BANK_OP_ALTERNATE);
    // Three frames are queued before the first measurement, but there are two banks, so the second
    // frame for bank 0 has to wait until the first has been measured.
    for (std::uint32_t bank : {0, 1, 0}) bench.send(bank);
    for (std::uint32_t bank : {0, 1, 0}) {
      measure(*frame, bank);
      const auto message = bench.exposure.next();
      ASSERT_TRUE(message && bench.whiteBalance.next());
      EXPECT_EQ(message->context().bank, bank);
    }
  });
}

// The model cannot write to this test's heap, so the test writes the records instead.
TEST_F(CFEStatTest, PackedRecordsAreSpreadOverTheSlotsOfTheirWindows) {
  const auto frame = std::make_unique<camhw::Frame>();
  inTask([&] {
    Bench bench(BANK_OP_ALTERNATE);
    bench.filter.AEWindowSet(4, &kInput, true);
    bench.filter.AEWindowEnable(4, true, true);
    bench.filter.AFWindowSet(2, &kInput, true);
    bench.filter.AFWindowEnable(2, true, true);
    bench.filter.AFCountValidPixEnableSet(true);
    CBufferRef all[3];
    // Holding the three buffers at once gives the address of each header, and take zeroes them.
    // They go back before the frame is sent, so that the filter can use them.
    for (CBufferRef& buffer : all) buffer = bench.statistics.take();
    const _FE_3A_Stats_Tq11* headers[3];
    std::ranges::transform(all, headers, [](CBuffer* b) { return BufferRecord<_FE_3A_Stats_Tq11>(b); });
    for (CBufferRef& buffer : all) buffer.Reset();
    bench.send();

    // The offsets were zeroed above, so a value other than zero marks the buffer that the filter
    // has prepared.
    const auto used = std::ranges::find_if(headers, [](const auto* header) { return header->miscOffset != 0; });
    ASSERT_NE(used, std::end(headers));
    const sFEStatsSections sections = FEStatsSections(*used);
    auto* packed = reinterpret_cast<std::uint32_t*>(sections.packedWindows);
    // Words count up from 1, so an expected value names its place in the packed data. Windows 1
    // and 4 take 16 words each, which puts N[3] of window 4 at word 32 and the focus record at 33.
    // Slots for fields that were not packed, wide and extB here, must read zero and not a
    // neighbour's words.
    std::iota(packed, packed + 100, 1);
    measure(*frame);
    EXPECT_TRUE(bench.exposure.next() && bench.whiteBalance.next() && bench.focus.next());
    EXPECT_EQ(sections.aeawbWindows[1].R[0], 1u);
    EXPECT_EQ(sections.aeawbWindows[4].N[3], 32u);
    EXPECT_EQ(sections.aeawbWindows[4].wide[0], 0u);
    EXPECT_EQ(sections.afWindows[2].base[0], 33u);
    EXPECT_EQ(sections.afWindows[2].extB[0], 0u);
    EXPECT_EQ(sections.afWindows[2].extC[6], 71u);
  });
}

TEST_F(CFEStatTest, ShadingCorrectionReturnsAfterFramesWithoutATable) {
  const auto frame = std::make_unique<camhw::Frame>();
  inTask([&] {
    rig::Pool tables{1, sizeof(sLensShadingMeta)};
    const CBufferRef table = tables.take();
    Bench bench(BANK_OP_SINGLE);
    bench.filter.ComponentEnable(CFESTAT_COMPONENT_LSC, true, true);
    // The first pass has no table and must find the correction bypassed, the second must find it
    // on again. The register is read before the measurement, while the frame is still in work.
    for (CBuffer* shading : {static_cast<CBuffer*>(nullptr), table.Get()}) {
      bench.send(0, shading);
      const std::uint32_t control =
          read(IspBankAddress(0) + StatsRegisters::kUnit[0] + StatsRegisters::kShading + LscRegisters::kControl);
      EXPECT_EQ(LscRegisters::kBypass.Get(control), shading == nullptr);
      measure(*frame);
    }
  });
}

TEST_F(CFEStatTest, SilentUnitWithTwoFramesInWorkEndsInAnAnsweredStop) {
  inTask([&] {
    Bench bench(BANK_OP_ALTERNATE);
    for (std::uint32_t bank : {0, 1, 0}) bench.send(bank);
    // Two banks hold two frames, so the third has no statistics buffer yet. As nothing is
    // measured, Stop has to give up waiting, return 0 and release what the three frames hold.
    EXPECT_EQ(bench.statistics.inUse(), 2u);
    EXPECT_EQ(bench.filter.Stop(), 0);
    EXPECT_EQ(bench.statistics.inUse() + bench.records.inUse(), 0u);
  });
  EXPECT_TRUE(logged("FEStat HW timeout, forcing stop 7 fc 1"));
}

}  // namespace
