#include "diagplugin/MkzTolvinFrameDescription.h"

#include <algorithm>

#include "tests/diagplugin/DiagnosticsTest.h"

namespace {

using hostrt::Value;

class MkzTolvinFrameDescriptionTest : public DiagnosticsTest {
 protected:
  static std::optional<MkzTolvinFrameDescription> frameWith(const std::string& change) {
    describe(("frame FrontFacingInfraredCamera 0 " + change).c_str());
    return MkzTolvinFrameDescription::descriptionWithMonotonicCount(
        7, {3, 2, 0, 0}, world().stream("FrontFacingInfraredCamera")->metadata(1));
  }
};

TEST_F(MkzTolvinFrameDescriptionTest, NeedsEveryNumberButTheFloodTemperature) {
  const auto frame = frameWith("FloodActiveTemperature=none");
  ASSERT_TRUE(frame);
  EXPECT_TRUE(frame->floodActiveTemperature.isNone());
  EXPECT_EQ(frame->DIETemperatureActive, 34);
  EXPECT_FALSE(frameWith("NTCTemperatureIdle=cold"));
  EXPECT_FALSE(frameWith("NTCTemperatureIdle=20 MetaDataProjectorPulseWidth=none"));
}

TEST_F(MkzTolvinFrameDescriptionTest, KnowsWhyAFrameIsDark) {
  EXPECT_TRUE(frameWith("HardwareEvents=0x2000")->safetyDisabledProjection());
  EXPECT_FALSE(frameWith("HardwareEvents=0xDFFF")->safetyDisabledProjection());
  EXPECT_FALSE(frameWith("InfraredLightSource=0")->isIlluminated());
  EXPECT_TRUE(frameWith("InfraredLightSource=2")->isIlluminated());
}

TEST_F(MkzTolvinFrameDescriptionTest, WritesALineOfCsv) {
  auto frame = frameWith("FloodActiveTemperature=none");
  ASSERT_TRUE(frame);
  frame->creationDate = "today";
  EXPECT_EQ(MkzTolvinFrameDescription::csvHeader(),
            "Frame,Date,QvmTime(s),MetaDataProjectorMode,InfraredLightSource,MetaDataProjectorIndex,"
            "MetaDataProjectorPowerLow,MetaDataProjectorPowerHigh,MetaDataProjectorPowerFlood,"
            "MetaDataProjectorProbeMode,MetaDataProjectorPowerProbeA,MetaDataProjectorPowerProbeB,"
            "MetaDataProjectorPulseWidth,FloodActiveTemperature,NTCTemperatureIdle,NTCTemperatureStandby,"
            "NTCTemperatureActive,DIETemperatureIdle,DIETemperatureStandby,DIETemperatureActive,HardwareEvents\n");
  EXPECT_EQ(frame->csvRepresentation(), "7,today,1.500000,2,1,0,120,480,0,0,0,0,900,,28.5,29,31.25,30,30.5,34,0\n");
}

}  // namespace
