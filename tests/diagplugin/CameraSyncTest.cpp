#include "diagplugin/MkzCameraSyncAnalysis.h"
#include "diagplugin/MkzCameraSyncExperiment.h"
#include "standins/hostrt/tavrosk/VexpaKeys.h"
#include "tests/diagplugin/DiagnosticsTest.h"

namespace {

using hostrt::Value;

constexpr const char* kWide = kVexpaCapturePortType_BackFacingCamera;
constexpr const char* kTele = kVexpaCapturePortType_BackFacingTelephotoCamera;
constexpr const char* kSuperWide = kVexpaCapturePortType_BackFacingSuperWideCamera;

class CameraSyncTest : public DiagnosticsTest {
 protected:
  static Value property(const char* port, const char* key) { return world().stream(port)->read(key); }

  const Value ports = Value::array({kWide, kTele, kSuperWide});
  const Value slave = Value::dict({{"StreamingOutputsEnabled", true},
                                   {"FrameSkippingEnabled", false},
                                   {"QuorlithEnabled", false},
                                   {"MasterToSlaveFrameRateRatio", 1}});
  MkzCameraSyncExperiment experiment{ports, Value::array({16, 14, 9}), 24};
};

TEST_F(CameraSyncTest, ConfiguresEachCamera) {
  const auto result = run(experiment, {{"duration", 2}});
  ASSERT_TRUE(result) << error.description();
  EXPECT_EQ(result->measurements.at("BackTele.Frames").value, 48);

  EXPECT_EQ(property(kWide, kVexpaCaptureStreamProperty_FormatIndex), 16);
  EXPECT_EQ(property(kTele, kVexpaCaptureStreamProperty_FormatIndex), 14);
  EXPECT_EQ(property(kSuperWide, kVexpaCaptureStreamProperty_FormatIndex), 9);
  EXPECT_EQ(property(kSuperWide, kVexpaCaptureStreamProperty_MinimumFrameRate), 24);
  const auto& group = *world().groups.back();
  EXPECT_EQ(group.read(kVexpaCaptureSynchronizedStreamsGroupProperty_ActiveStreams).size(), 3u);
  EXPECT_EQ(group.read(kVexpaCaptureSynchronizedStreamsGroupProperty_MasterConfiguration),
            Value::dict({{"SlaveConfigurationByPortType", Value::dict({{kTele, slave}, {kSuperWide, slave}})}}));
}

TEST_F(CameraSyncTest, ConfiguresSlavesOneByOneWhereTheGroupCannot) {
  describe(
      "refuse group get MasterConfigurationSupportedKeys\n"
      "refuse BackFacingTelephotoCamera set MultipleOutputSupportEnabled");
  const auto result = run(experiment, {{"duration", 2}});
  ASSERT_TRUE(result) << error.description();
  EXPECT_TRUE(result->measurements.contains("BackTele.Frames"));

  constexpr const char* kKey = kVexpaCaptureStreamProperty_SynchronizedStreamsSlaveConfiguration;
  EXPECT_EQ(property(kSuperWide, kKey), slave);
  EXPECT_TRUE(property(kTele, kKey).isNone());
  EXPECT_TRUE(property(kWide, kKey).isNone());
}

TEST_F(CameraSyncTest, NeedsADuration) {
  EXPECT_FALSE(run(experiment, {}));
  EXPECT_EQ(error.text, "duration must be at least 2s!");
}

TEST_F(CameraSyncTest, PassesOverGroupsThatAreTooSmall) {
  ASSERT_TRUE(run(experiment, {{"duration", 2}}));
  EXPECT_FALSE(called("FrontFacingCamera get PortType"));
}

TEST_F(CameraSyncTest, ExaminesTheOthersWhenOneCameraRecordedNothing) {
  describe(
      "errors BackFacingSuperWideCamera none\nerrors BackFacingSuperWideCamera SIFErrorCount=4\n"
      "errors BackFacingCamera none\nerrors BackFacingCamera SIFErrorCount=3\n"
      "status BackFacingCamera FrameCount=-5\nstatus BackFacingSuperWideCamera Offset=2");
  EXPECT_FALSE(run(experiment, {{"duration", 2}}));
  EXPECT_EQ(error.text, "BackFacingCamera did not record any frames!");
  EXPECT_TRUE(
      logged("BackFacingCamera <-- sync master\n  Offset: 0\n  Frames: 0\n  Total: 0\n"
             "  ErrorCounters: {SIFErrorCount = 3}\n"));
  EXPECT_TRUE(
      logged("BackFacingSuperWideCamera\n  Offset: 2\n  Frames: 48\n  Total: 50\n"
             "  ErrorCounters: {SIFErrorCount = 4}\n"));
}

TEST_F(CameraSyncTest, AnalysisNamesTheMissingMeasurement) {
  MkzExperimentResult result;
  for (const char* key : {"BackWide.FrameOffset", "BackWide.Frames", "BackTele.FrameOffset"}) {
    result.measurements[key] = {60, MkzDimensionlessUnit::frames};
  }
  EXPECT_FALSE(MkzCameraSyncAnalysis(ports).analyzeExperimentResult(result, &error));
  EXPECT_EQ(error.code, 6);
  EXPECT_EQ(error.text, "Missing measurement for BackTele.Frames");

  const auto one = MkzCameraSyncAnalysis(Value::array({kWide})).analyzeExperimentResult(result, nullptr);
  ASSERT_TRUE(one);
  ASSERT_EQ(one->measuredResults.size(), 3u);
  EXPECT_FALSE(one->measuredResults[2].limit);
}

}  // namespace
