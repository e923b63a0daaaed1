#include "camfirm/filters/Algorithm/3A/CToneCurve.h"

#include "camfirm/bases/CaptureParams.h"
#include "camfirm/bases/MultiPass.h"
#include "camfirm/bases/sMetaData.h"
#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace {

using ToneCurveFilterTest = IspTest;

struct Bench {
  Bench() {
    filter.BindInput(CToneCurve::INPUT_HISTOGRAM, &input);
    filter.BindOutput(CToneCurve::OUTPUT_CURVE, &curves);
    filter.BindOutput(CToneCurve::OUTPUT_HDR, &advice);
    filter.BindBufferPool(CToneCurve::POOL_RESULT, &results);
    filter.Start();
  }
  ~Bench() { filter.Stop(); }

  // The scene has pixels from bin `darkest` on.
  std::optional<rig::Message> frame(int darkest) {
    auto& stats = *BufferRecord<sRGBHistStats>(histogram);
    for (int bin = 0; bin < 256; ++bin) stats.red[bin] = stats.green[bin] = stats.blue[bin] = bin >= darkest ? 900 : 0;
    ++meta.frameNumber;
    ffwMsg message{};
    message.kind = eMsgClass::BufferList;
    message.length = ffwMsg::kBufferListLength + sizeof request;
    message.list.count = RGBHistSlot::kCount;
    message.list.buffers[RGBHistSlot::kHistogram] = histogram;
    message.list.buffers[RGBHistSlot::kMetaData] = metaBuffer;
    std::memcpy(message.list.context, &request, sizeof request);
    input.Post(&message, 0);
    rig::settle(1);
    return curves.next();
  }

  rig::Pool inputs{2, sizeof(sMetaData)}, results{2, sizeof(sToneCurveOutput)};
  rig::Feed input;
  rig::Tap curves, advice;
  CToneCurve filter{"ToneCurve", nullptr, 56};
  CBufferRef histogram = inputs.take(), metaBuffer = inputs.take();
  sMetaData& meta = *BufferRecord<sMetaData>(metaBuffer);
  sRGBHistContext request = {.toneCurveId = 7, .lux = 1000, .sensorGain = 256, .exposureRatio = 512};
};

TEST_F(ToneCurveFilterTest, WaitsForTheAcknowledgementOfEachCurve) {
  inTask([] {
    Bench bench;
    EXPECT_EQ(bench.frame(0).value().context<sToneCurveContext>().id, 8);
    for (int i = 0; i < 20; ++i) EXPECT_FALSE(bench.frame(100));

    // The still of a flash sequence gets an answer even without a curve.
    bench.meta.passStepModes = MULTI_PASS_FLASH << 12;
    const rig::Message empty = bench.frame(100).value();
    EXPECT_EQ(empty[0], nullptr);
    EXPECT_EQ(empty.context<sToneCurveContext>().frameNumber, 22u);
    bench.meta.passStepModes = 0;

    bench.request.toneCurveId = 8;
    bench.request.force[1] = true;
    EXPECT_EQ(bench.frame(100).value().context<sToneCurveContext>().id, 9);
    bench.request.toneCurveId = 9;
    bench.request.force[1] = false;
    EXPECT_FALSE(bench.frame(100));
  });
}

TEST_F(ToneCurveFilterTest, AFrameOfTheHostTakesFixedParameters) {
  inTask([] {
    Bench bench;
    bench.request.captureMode = STREAMING_HOST_RAW;
    bench.filter.HistogramOutputEnable(true);
    const rig::Message message = bench.frame(3).value();
    const auto& result = *BufferRecord<sToneCurveOutput>(message[0]);
    EXPECT_TRUE(result.toneCurveMetaValid);
    EXPECT_EQ(std::tuple(result.toneCurveMeta.blackLevel, result.toneCurveMeta.linearityBlack), std::tuple(4, 64));
    EXPECT_EQ(std::tuple(result.histogram.valid, result.histogram.sum[2], result.histogram.sum[3]),
              std::tuple(1, 0u, 2700u));
  });
}

TEST_F(ToneCurveFilterTest, AdvisesExposureFromStatisticsOfTheRatioInEffect) {
  inTask([] {
    Bench bench;
    bench.meta.slinEnable = true;
    bench.meta.fsclOutSize = {100, 100};
    bench.meta.ae.luxMean = 5000;
    bench.meta.ae.hdrExposureRatio = 256;
    bench.frame(245);
    EXPECT_FALSE(bench.advice.next());
    bench.meta.ae.hdrExposureRatio = 512;
    bench.frame(245);
    EXPECT_EQ(bench.advice.next().value().context<sAEHDRExposureOutputMeta>().value, 522);
  });
}

}  // namespace
