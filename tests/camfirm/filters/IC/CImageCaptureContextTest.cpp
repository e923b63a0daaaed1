/*
 * Checks how exposure and frames carry over when the exposure control asks for the low light
 * context. The fixture brings a camera with a two-mode sensor to streaming and settles it with a
 * request for no transition; each test then calls Request() again and looks at the sensor and the
 * frames put out.
 */
#include "tests/camfirm/filters/IC/CaptureTest.h"

namespace capture {
namespace {

// Its second mode has half the clock and four times the sensitivity.
struct LowLightSensor : Sensor {
  explicit LowLightSensor(CObject* parent) : Sensor(parent) {
    configCount_ = 2;
    lowLight.pixelClock /= 2;
    lowLight.frameLength /= 2;
    lowLight.unityGain /= 4;
  }
  const sCImageSensorConfig* ConfigGet(std::uint64_t config) const override { return config ? &lowLight : &mode; }
  std::uint32_t ContextSwitchConfigGet(std::uint32_t config) const override { return 1 - config; }
  std::uint32_t IsContextSwitchRequired(eContextSwitchConfiguration, eContextSwitchConfiguration to,
                                        eContextSwitchConfiguration*) override {
    // The comparison doubles as the index of the wanted mode: 1 for low light, 0 for any other
    // context. kNoConfig says that the sensor can stay in its mode.
    return switches ? to == CONTEXT_LOW_LIGHT : kNoConfig;
  }

  sCImageSensorConfig lowLight = mode;
  bool switches = true;
};

class CaptureContextTest : public CaptureTest {
 protected:
  CaptureContextTest() {
    camera.Run();
    Connect(camera, 0, around);
    camera.Start();
    camera.Prepare(STREAMING_DMA);
    camera.Stream();
    Request(kAENoContextTransition);
  }
  ~CaptureContextTest() override { clockRuns = false; }

  void Request(std::uint32_t context) {
    auto ae = std::make_unique<sAEMetaDataExt>();
    ae->updateFlags = kAEUpdateRegular;
    ae->csTransition = context;
    ae->exposure = 1'600'000;
    ae->analogGain = 0x600;
    ae->ispGain = ae->sensorDigitalGain = ae->binningFactor = kUnityGain;
    ae->vFrameSize = 2000;
    camera.Do([&] { camera.AeControl(0, ae.get(), false); });
    Frames(4);
  }

  // Declared before the camera connected to it, so it is destroyed after the camera.
  Surroundings around;
  Open<CImageCaptureTq11> camera{"IC", nullptr, 60, 0, false};
  LowLightSensor& sensor = *Equip<LowLightSensor>(camera, 0);
};

TEST_F(CaptureContextTest, ASwitchKeepsTheBrightnessAndWaitsForThePipeline) {
  Request(CONTEXT_LOW_LIGHT);
  EXPECT_EQ(camera.fsm_.Get(), IC_STATE_CONTEXT_SWITCH);
  EXPECT_EQ(sensor.TotalVGet(), 1000u);
  // Gain counts in 1/256, so 0x600 is 6 and the request amounts to 9,600,000. Half the clock
  // halves the exposure count and fourfold sensitivity takes a quarter of that, leaving 1,200,000.
  EXPECT_NEAR(sensor.exposure * (sensor.gain / 256.0), 1'600'000 * 6 / 2 / 4, 5000);

  around.output.frames.clear();
  // The switch stays pending until this call reports the pipeline as configured; the frames were
  // cleared first so that those counted come after it.
  camera.ISPConfigured(0, false);
  Frames(4);
  ASSERT_GE(around.output.frames.size(), 2u);
  EXPECT_EQ(around.output.frames.back().record.ae.csTransition, CONTEXT_LOW_LIGHT);
  EXPECT_EQ(around.output.frames.back().record.configIndex, 1u);
  EXPECT_EQ(camera.Halt(), 0);
}

TEST_F(CaptureContextTest, ASensorThatNeedsNoSwitchLosesNoFrame) {
  sensor.switches = false;
  Request(CONTEXT_LOW_LIGHT);
  const sMetaData& last = around.output.frames.back().record;
  EXPECT_EQ(last.ae.csTransition, CONTEXT_LOW_LIGHT);
  // Frames are numbered from 0 and none were cleared here, so a gap would make the last number
  // exceed the count less one.
  EXPECT_EQ(last.frameNumber + 1, around.output.frames.size());
  EXPECT_EQ(camera.Halt(), 0);
}

}  // namespace
}  // namespace capture
