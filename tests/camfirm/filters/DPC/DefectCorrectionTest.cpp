/*
 * Checks defect replacement and the light-driven lookup of knob values against numbers worked out
 * by hand. The kernel and logarithm tests call functions directly, outside a task; the other two
 * run in one. The filter test sends one request at a time through a started filter and inspects
 * the copied answer, while the controller test loads a table and asks for knobs. In both, later
 * checks build on what earlier lines left set, so their order matters.
 */
#include <numeric>

#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/DPC/CDPCVorteTq9.h"
#include "camfirm/filters/DPC/CLuxAdaptiveController.h"
#include "camfirm/filters/DPC/DefectKernels.h"
#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace {

using DefectCorrectionTest = IspTest;

// In the last row a lux of 3 against the final argument, 5, gives 256 * 3 / 5 = 153.6, expected as
// 153. The 2048 row has weight 0 without being noisy, so both fields are compared.
TEST(DefectKernelsTest, NoiseAndDarknessSoftenTheKernels) {
  const struct {
    std::uint32_t analog, digital, isp, lux;
    bool noisy;
    std::int32_t weight;
  } cases[] = {{256, 256, 256, 100, false, 256},
               {2048, 256, 256, 100, false, 0},
               {256, 384, 256, 100, true, 128},
               {4096, 256, 768, 100, true, 128},
               {256, 256, 256, 3, true, 153}};
  for (const auto& each : cases) {
    const dpc::KernelBlend blend = dpc::KernelBlendAt(each.analog, each.digital, each.isp, each.lux, 5);
    EXPECT_EQ(std::pair(blend.noisy, blend.weight), std::pair(each.noisy, each.weight));
  }
}

// On a grey surface the raw levels are the inverse of the white-balance gains, and the replacement must be the pixel's.
TEST(DefectKernelsTest, AGreySurfaceIsRestoredUnderAnyWhiteBalance) {
  constexpr sBTRGGB16 kGains{8192, 4096, 4096, 6144};
  constexpr double kLevels[] = {1000, 500, 1000 / 1.5, 1000};  // by eColorChannel
  for (const bool binned : {false, true})
    for (const dpc::KernelBlend blend : {dpc::KernelBlend{false, 256}, {false, 100}, {true, 0}}) {
      sRawProcDPCTq8Settings settings{};
      dpc::KernelsCompute(blend, kGains, binned, eFEFirstPixelType{1}, settings);
      for (int position = 0; position < 4; ++position) {
        double sum = 0;
        // The 24 weights are stored row by row without the centre, so the pointer moves on for
        // real neighbours only. An odd dx flips bit 0 of the position and an odd dy flips bit 1:
        // from position 1, the pixel to the right is at 0 and the one below is at 3.
        const std::int16_t* weight = settings.coefficients[position];
        for (int dy = -2; dy <= 2; ++dy)
          for (int dx = -2; dx <= 2; ++dx)
            if (dx || dy) sum += *weight++ * kLevels[position ^ (dx & 1) ^ (dy & 1) << 1];
        EXPECT_NEAR(sum / 256, kLevels[position], 40) << binned << " " << blend.weight << " " << position;
      }
    }
}

TEST_F(DefectCorrectionTest, AnswersEachRequestWithTheStaticDefectsAndTheNextFrame) {
  inTask([] {
    // One buffer in each pool is enough because ask copies the answer out and drops both buffers
    // before it returns.
    rig::Pool requests(1, sizeof(sDPCStatBuffer)), answers(1, sizeof(sDPCTq8Output));
    rig::Feed input;
    rig::Tap output;
    CDPCVorteTq9 filter("DPC", nullptr, 59, 0);
    filter.BindInput(0, &input);
    filter.BindOutput(0, &output);
    filter.BindBufferPool(0, &answers);
    filter.Start();
    const auto ask = [&](std::uint32_t frame) {
      const CBufferRef request = requests.take();
      BufferRecord<sDPCStatBuffer>(request)->request.frameNumber = frame;
      input.send({request});
      return *BufferRecord<sDPCTq8Output>(output.next().value()[0]);
    };
    EXPECT_EQ(ask(41).nextFrame, 42u);
    // The follower of 0xfffffffe is 0, so 0xffffffff is left out when the count wraps.
    EXPECT_EQ(ask(0xffff'fffe).nextFrame, 0u);
    EXPECT_EQ(ask(0).settings.config.flags, 0x21578u);

    std::vector<std::uint32_t> defects(CDPCVorte::kStaticDefectsMax + 1);
    std::iota(defects.begin(), defects.end(), 7);
    // One entry too many is refused, the full length is taken. Entries count up from 7, so entry
    // 511 is 518, and the table adds 0x6 to the flags.
    EXPECT_EQ(filter.StaticDefectsTableSet(defects.data(), defects.size()), kFailed);
    EXPECT_EQ(filter.StaticDefectsTableSet(defects.data(), CDPCVorte::kStaticDefectsMax), 0);
    const sDPCTq8Output answer = ask(0);
    EXPECT_EQ(answer.settings.config.flags, 0x2157eu);
    EXPECT_EQ(answer.settings.staticDefectCount, 512u);
    EXPECT_EQ(answer.staticDefects[511], 518u);

    filter.PropertyWrite(CDPCVorte::kPropertyDisableCorrection, 1);
    EXPECT_EQ(ask(0).settings.config.flags, 0x21540u);
    filter.Stop();
  });
}

// Results are 16 * log2(x) rounded down, so 3 gives 25 from 25.36. Zero has no logarithm and is
// answered with 0.
TEST(LuxControllerTest, EstimatesSixteenTimesTheLogarithm) {
  for (const auto& [x, expected] : {std::pair{0u, 0u}, {2, 16}, {3, 25}, {10, 53}, {1000, 159}, {65535, 255}})
    EXPECT_EQ(CLuxAdaptiveController::EstimateLog2(x), expected) << x;
}

TEST_F(DefectCorrectionTest, TheLuxControllerLooksUpAndBiasesItsKnobs) {
  using Bias = sLATableBias;
  // The table maps light 100..200 to knobs 10..30 and holds the end values outside. On the
  // logarithmic scale 1000 becomes 159, then 10 + 59 * 20 / 100 = 21.8, cut to 21. Light biases
  // act before the lookup (300 * 128 / 256 = 150, so 20), knob biases after it, with a limit of
  // 0..255: 30 * 2560 / 256 = 300 gives 255.
  const struct {
    eLuxScale scale;
    std::uint16_t lux;
    Bias bias;
    std::uint32_t knob;
  } cases[] = {{LUX_SCALE_LOG2, 1000, {}, 21},
               {LUX_SCALE_LINEAR, 150, {}, 20},
               {LUX_SCALE_LINEAR, 0, {}, 10},
               {LUX_SCALE_LINEAR, 5000, {}, 30},
               {LUX_SCALE_LINEAR, 100, {Bias::kLightOffset, 50}, 20},
               {LUX_SCALE_LINEAR, 300, {Bias::kLightScale, 128}, 20},
               {LUX_SCALE_LINEAR, 200, {Bias::kKnobOffset, -50}, 0},
               {LUX_SCALE_LINEAR, 200, {Bias::kKnobScale, 128}, 15},
               {LUX_SCALE_LINEAR, 200, {Bias::kKnobScale, 2560}, 255}};
  inTask([&] {
    CLuxAdaptiveController controller("Lux", nullptr);
    sLATable table{2, 0, {100, 200}, {10, 30}};
    EXPECT_EQ(controller.SetLATable(LA_TABLE_DRC, &table), 0);
    EXPECT_EQ(controller.SetLATable(eLATableID{5}, &table), kFailed);
    table.count = 9;
    EXPECT_EQ(controller.SetLATable(LA_TABLE_DRC, &table), kFailed);
    for (const auto& each : cases) {
      controller.SetLuxScale(each.scale);
      controller.SetLuxLevel(each.lux);
      controller.SetLABias(LA_TABLE_DRC, &each.bias);
      EXPECT_EQ(controller.CalculateKnobFromCurrentLux(LA_TABLE_DRC), each.knob) << each.lux;
    }
  });
}

}  // namespace
