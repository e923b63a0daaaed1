#include "camfirm/filters/Algorithm/3A/CLSC2.h"

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/filters/Algorithm/3A/LSCProperties.h"
#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/drivers/Algorithm/3A/ShadingCalibration.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace {

using namespace shading;
using ShadingFilterTest = IspTest;

// Plays capture, which returns each record with the next frame.
struct Bench {
  explicit Bench(eCIspALSMethod method = {}) {
    filter.BindInput(CLSC::INPUT_CAPTURE, &capture);
    filter.BindInput(CLSC::INPUT_STATISTICS, &statistics);
    filter.BindOutput(CLSC::OUTPUT_RESULT, &output);
    filter.BindBufferPool(CLSC::POOL_RESULT, &records);
    filter.LensShadingEnableSet(true, kApplyNow);
    filter.ALSEnableSet(method != 0, method, kApplyNow);
    filter.Start();
    filter.LSParamsFullImageSet(Calibration().get());
    filter.LSParamsCroppedImageSet(&kWholeSensor, kApplyNow);
    receive();
    meta.ae.analogGain = meta.ae.sensorDigitalGain = meta.ae.ispGain = 256;
    meta.awb.stable = 1;
  }
  ~Bench() { filter.Stop(); }

  sLensShadingMeta& receive() {
    last = output.next().value().buffers[0];
    return *BufferRecord<sLensShadingMeta>(last);
  }
  sLensShadingMeta& frames(int count) {
    while (count--) {
      capture.send({metaBuffer, last}, {.frameNumber = ++meta.frameNumber});
      receive();
    }
    return *BufferRecord<sLensShadingMeta>(last);
  }

  rig::Pool records{2, sizeof(sLensShadingMeta)}, inputs{2, 32768};
  rig::Feed capture, statistics;
  rig::Tap output;
  CLSC2 filter{"LSC2", nullptr, 59};
  CBufferRef metaBuffer = inputs.take(), last;
  sMetaData& meta = *BufferRecord<sMetaData>(metaBuffer);
};

TEST_F(ShadingFilterTest, WeakensTheCorrectionInTheDarkUnlessItIsHeld) {
  inTask([] {
    Bench bench;
    bench.meta.ae.avgBrightness = 40;
    const sLensShadingMeta& bright = bench.frames(3);
    EXPECT_EQ(std::pair(bright.settingCounter, bright.state.strength), std::pair(4u, 256u));
    EXPECT_EQ(bright.adjustedTable[1], GainAt(0, 0, 0));
    EXPECT_EQ(bright.normalizers[kNodes - 1], 8192);

    bench.meta.ae.analogGain = 16 * 256;
    EXPECT_EQ(bench.frames(1).state.brightnessTarget, 75u);
    bench.meta.flashActive = 1;
    bench.frames(1);
    bench.meta.flashActive = 0;
    EXPECT_EQ(bench.frames(2).state.brightnessTarget, 75u);
    const sLensShadingMeta& dark = bench.frames(5);
    EXPECT_EQ(dark.state.strength, 64u);
    EXPECT_NEAR(dark.adjustedTable[1], 10240, 2);
    EXPECT_EQ(dark.baseTable[1], GainAt(0, 0, 0));

    bench.filter.PropertyWrite(LSC_PROPERTY_MANUAL_STRENGTH, 200, -1);
    EXPECT_EQ(bench.frames(1).state.strength, 200u);

    const CBufferRef spare = bench.records.take();
    bench.capture.send({bench.metaBuffer, bench.last});
    EXPECT_EQ(bench.output.next().value()[0], nullptr);
  });
}

TEST_F(ShadingFilterTest, TheAdaptationStaysWhenTheTemperatureHasSettled) {
  inTask([] {
    Bench bench(ALS_METHOD_DEFAULT);
    bench.filter.ALSManualCCTSet(1, 2000, kApplyNow);
    const std::uint16_t adapted = bench.frames(1).adjustedTable[0];
    EXPECT_NE(adapted, GainAt(1, 0, 0));
    EXPECT_EQ(bench.frames(3).adjustedTable[0], adapted);
  });
}

TEST_F(ShadingFilterTest, AGreyThumbnailStartsASearchWhoseChoiceReprocessingRestores) {
  inTask([] {
    Bench bench(ALS_METHOD_CANDIDATES);
    bench.filter.ALSFastmodeEnable(true, kApplyNow);
    CBufferRef buffer = bench.inputs.take();
    auto& header = *BufferRecord<_FE_3A_Stats_Tq11>(buffer);
    header.thumbnailRegion = sFEStatsSize::Of(kWidth, kHeight);
    header.thumbnailStepX = header.thumbnailStepY = 128;
    header.thumbnailChannels = 3;
    header.scaleX = header.scaleY = 65536;
    header.thumbnailOffset = kFEStatsTileOffset;
    header.thumbnailSize = 768 * 6;
    for (int i = 0; i < 768 * 3; ++i) {
      const int x = i / 3 % 32 * 2 - 31, y = i / 3 / 32 * 2 - 23;
      FEStatsSections(&header).thumbnail[i] = 16000 - (i % 3 == 0 ? (x * x + y * y) / 5 : 0);
    }
    std::ranges::fill(bench.frames(1).sceneCoordinates, 17 << 12);
    bench.frames(40);
    bench.statistics.send({buffer, bench.metaBuffer});
    const sLensShadingMeta& record = bench.frames(2);
    EXPECT_EQ(record.state.als2.index[0], 1);
    const std::uint16_t adapted = record.adjustedTable[0];
    EXPECT_NEAR(adapted, GainAt(1, 0, 0) * 1.02, 15);

    buffer.Reset();
    buffer = bench.inputs.take();
    auto& directory = *BufferRecord<sCIspMetaDataShared>(buffer);
    directory.version = directory.kVersion;
    directory.sectionCount = kHostMetaSectionCount;
    directory.offsets[kHostMetaAWB] = 512;
    auto& saved = *HostMetaDataOf(buffer).Get<sCIspMetaDataSharedAWB>();
    saved.alsActive = saved.lscModulationEnable = saved.alsIndexHistory[0] = 1;
    saved.alsMethod = ALS_METHOD_CANDIDATES;
    saved.lscStrength = 128;
    bench.filter.ConfigRawReprocessLSC(nullptr, buffer, nullptr, kApplyNow);
    EXPECT_NEAR(bench.receive().adjustedTable[0], adapted * 0.75, 3);
  });
}

}  // namespace
