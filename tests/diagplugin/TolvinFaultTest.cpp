#include "diagplugin/MkzTolvinFaultExperiment.h"
#include "diagplugin/MkzTolvinQuarnReportExperiment.h"
#include "standins/hostrt/tavrosk/VexpaKeys.h"
#include "tests/diagplugin/DiagnosticsTest.h"

namespace {

using hostrt::Value;

class TolvinFaultTest : public DiagnosticsTest {
 protected:
  const std::shared_ptr<TvkVexpaCaptureStream> camera = world().stream(kVexpaCapturePortType_FrontFacingInfraredCamera);
  std::shared_ptr<MkzTolvinFaultExperiment> experiment = std::make_shared<MkzTolvinFaultExperiment>();
};

TEST_F(TolvinFaultTest, ConfiguresTheCamera) {
  ASSERT_TRUE(run(*experiment, {{"frameCount", 1}, {"timeout", 1}})) << error.description();
  const Value scaler = Value::dict({{"PrimaryScaler", true}});
  const std::pair<const char*, Value> cases[] = {
      {kVexpaCaptureStreamProperty_InfraredLightSourceConfiguration,
       Value::dict({{"Mode", 2}, {"StructuredLightCurrent", 0}, {"StructuredLightPattern", 1}})},
      {kVexpaCaptureStreamProperty_MultipleOutputSupportEnabled, true},
      {kVexpaCaptureStreamProperty_FormatIndex, 0},
      {kVexpaCaptureStreamProperty_MinimumFrameRate, 30},
      {kVexpaCaptureStreamProperty_MaximumFrameRate, 30},
      {kVexpaCaptureStreamProperty_VideoOutputConfigurations,
       Value::dict({{"PrimaryScaler", Value::dict({{"AttachRaw", true}})}})},
      {kVexpaCaptureStreamProperty_VideoOutputsEnabled, scaler},
      {kVexpaCaptureStreamProperty_AEEnabled, false}};
  for (const auto& [key, value] : cases) EXPECT_EQ(camera->read(key), value) << key;
}

TEST_F(TolvinFaultTest, FramesAfterTheStopDoNotCount) {
  describe("refuse FrontFacingInfraredCamera stop");
  EXPECT_FALSE(run(*experiment, {{"frameCount", 2}, {"timeout", 1}}));
  EXPECT_EQ(error.code, 205);

  hostrt::Log::clear();
  hostrt::sleep(0.05);
  const auto lines = hostrt::Log::lines();
  ASSERT_FALSE(lines.empty());
  for (const hostrt::LogLine& line : lines) {
    EXPECT_TRUE(line.text.starts_with("Received frame that won't be counted at time: ")) << line.text;
    EXPECT_EQ(line.level, hostrt::LogLevel::standard);
  }
}

TEST_F(TolvinFaultTest, RefusesMetadataThatIsNoDictionary) {
  camera->metadata = [](std::int64_t) { return Value("lit"); };
  EXPECT_FALSE(run(*experiment, {{"frameCount", 2}, {"timeout", 1}}));
  EXPECT_EQ(error.text, "Frame metadata is not a dictionary!");
}

TEST_F(TolvinFaultTest, GivesBuffersAndItselfBack) {
  ASSERT_TRUE(run(*experiment, {{"frameCount", 1}, {"timeout", 1}}));
  const auto handler =
      std::static_pointer_cast<TvkPixelBufferHandler>(camera->read(kVexpaCaptureStreamProperty_VideoOutputHandlers)
                                                          .get("PrimaryScaler")
                                                          .get("PixelBufferHandler")
                                                          .object());
  const auto buffer = std::make_shared<const TvkPixelBuffer>();
  (*handler)(buffer, {});
  hostrt::sleep(0.01);
  EXPECT_EQ(buffer.use_count(), 1);

  const std::weak_ptr<MkzTolvinFaultExperiment> weak = experiment;
  experiment.reset();
  EXPECT_FALSE(weak.expired());  // the time-out is still to come
  hostrt::sleep(1);
  EXPECT_TRUE(weak.expired());
  (*handler)(buffer, {});
}

TEST_F(TolvinFaultTest, ExperimentsChooseTheirCounters) {
  world().counters = {{{"Tq10ISP", "Tq10ISP Events", "both"}, 1u, 2},
                      {{"Tq10ISP 2", "More Tq10ISP Events", "report"}, 3u, 0},
                      {{"Other", "Tq10ISP Events", "fault"}, 5u, 0},
                      {{"Tq10ISP", "Tq10ISP Power", "none"}, 7u, 0}};
  const auto report = run(*std::make_unique<MkzTolvinQuarnReportExperiment>(), {});
  ASSERT_TRUE(report);
  ASSERT_EQ(report->measurements.size(), 2u);
  EXPECT_EQ(report->measurements.at("both").value, 1);
  EXPECT_EQ(report->measurements.at("report").value, 3);

  const auto fault = run(*experiment, {{"frameCount", 1}, {"timeout", 1}});
  ASSERT_TRUE(fault);
  EXPECT_EQ(fault->measurements.at("both").value, 2);
  EXPECT_EQ(fault->measurements.at("fault").value, 0);
  EXPECT_FALSE(fault->measurements.contains("report") || fault->measurements.contains("none"));
}

}  // namespace
