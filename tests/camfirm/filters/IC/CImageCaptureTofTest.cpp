/*
 * Checks that the settings stored with a depth frame are those the sensor used while taking it,
 * even when one of them is replaced during the stream. The modelled sensor takes over new settings
 * with a frame of delay and stamps the id it ran with into the image. The fixture turns each
 * software trigger of the camera into a frame start and a frame end interrupt. The test then
 * compares the stamp with the metadata that the camera wrote into the same buffer.
 */
#include <cstring>

#include "camfirm/filters/IC/Tof/TofFrames.h"
#include "tests/camfirm/filters/IC/CaptureTest.h"
#include "tests/camfirm/filters/IC/Tof/TofSensor.h"

namespace capture {
namespace {

constexpr std::uint32_t kMetadataOffset = 400;  // in a frame's buffer, behind the sensor's own data

// It runs one bank. At the start of a frame it takes over what the bank holds, for the frame after it.
struct OneBankSensor : TofSensor {
  // The mode gives a line of 1000 / 50 MHz = 20 µs and a frame of 2000 lines, or 40 ms.
  explicit OneBankSensor(CObject* parent) : TofSensor(parent) {
    configCount_ = 1;
    mainClock_ = mode.pixelClock;
    totalH_ = mode.lineLength;
    totalV_ = mode.frameLength;
    lineTime_ = 20;
    syncMode_ = SENSOR_SYNC_SOFTWARE;
    streamInfo_ = {{{}, {.enabled = true, .kind = 8, .size = kMetadataOffset}, {}, {}}};
  }

  std::uint16_t LayoutVersionGet() const override { return 1; }
  std::uint16_t TofPllVtMpyGet() const override { return tof::kNominalPll; }
  const sCImageSensorConfig* ConfigGet(std::uint64_t) const override { return &mode; }
  int StreamingStart() override { return streaming_ = true, 0; }
  int StreamingStop() override { return streaming_ = false, 0; }
  int TriggerManualSync() override { return onTrigger(), 0; }
  int TriggerManualSync(std::uint64_t) override { return onTrigger(), 0; }
  // The inner exchange runs first: next takes the id written last, and running gets what next held
  // before. An id written during frame n is thus taken over at the start of n + 1 and used in n +
  // 2. Some id must have been written before the first call.
  std::uint32_t FrameStart() { return std::exchange(running, std::exchange(next, ids.back())); }

  sCImageSensorConfig mode = {.outputWidth = kWidth,
                              .outputHeight = kHeight,
                              .maxFrameRate = 25 * 256,
                              .lineLength = 1000,
                              .frameLength = 2000,
                              .pixelClock = 50'000'000};
  std::function<void()> onTrigger;
  std::uint32_t running = 0;
  std::uint32_t next = 0;
};

class CaptureTofTest : public CaptureTest {
 protected:
  CaptureTofTest() {
    // Only one frame can be pending; further triggers before it starts are ignored. The callback
    // has to be set before the stream starts, as the sensor calls it without a check.
    sensor.onTrigger = [this] {
      if (!std::exchange(triggered_, true)) interruptAfter(kFrameMs, [this] { FrameRun(); });
    };
    camera.AttachDevice(DEVICE_BUS, CSystemConfigurator::instance->DummyInstanceGet());
    camera.AttachDevice(DEVICE_SENSOR, &sensor);
    camera.AttachDevice(DEVICE_DMA_OUT, new OutputDma(&camera));
    camera.Run();
    Connect(camera, 0, around);
    camera.Start();
    camera.AttachDevice(DEVICE_LPDP, new Link(&camera));
    top.Unmask(SideBandOutInterrupt(0));
  }
  ~CaptureTofTest() override { clockRuns = false; }

  // The same config object is filled again for each id. The test expects 102 and 100 to keep
  // version 1 after 101 has become 7, so the camera cannot rely on this object later.
  void Add(std::uint32_t id, std::uint16_t version) {
    config->version = version;
    config->global.modulation.entries[0] = {0, 48, 1};
    config->bank.totalCount = 100'000;
    const sCIspTofBankCommandParams bank = {};
    ASSERT_EQ(camera.TofFrameSet(0, &bank, config.get(), id), 0);
  }

  Surroundings around;
  std::unique_ptr<sCIspTofFrameConfig> config = std::make_unique<sCIspTofFrameConfig>();
  Open<CImageCaptureTq11> camera{"IC", nullptr, 60, 0, false};
  OneBankSensor& sensor = *new OneBankSensor(&camera);

 private:
  void FrameRun() {
    triggered_ = false;
    if (!clockRuns || !sensor.IsStreaming()) return;
    sensor.FrameStart();
    top.Raise(SideBandOutInterrupt(0), 1u << 0);
    interruptAfter(kReadOutMs, [this] {
      if (!clockRuns) return;
      // The id goes into the image before the end interrupt, because that interrupt lets the
      // camera pass the buffer on.
      if (auto* image = BufferRecord<std::uint8_t>(camera.buffers_.raw)) std::memcpy(image + 4, &sensor.running, 2);
      top.Raise(SideBandOutInterrupt(0), 1u << 1);
    });
  }

  bool triggered_ = false;
};

TEST_F(CaptureTofTest, EachFrameCarriesTheSettingsWithWhichItWasTaken) {
  for (const std::uint32_t id : {100, 101, 102}) Add(id, 1);
  const sCIspTofFrameSequences sequences = {1, 4, {{100, 102, 1}}};
  ASSERT_EQ(camera.TofFrameSequenceSet(0, &sequences), 0);
  camera.Prepare(STREAMING_DMA);
  camera.Stream();
  Frames(4);
  Add(101, 7);

  struct Metadata {
    std::uint32_t marker;
    sCIspTofFrameConfig config;
  };
  std::vector<std::pair<int, int>> seen;
  around.output.keeps = true;
  while (seen.size() < 6) {
    while (around.output.kept.empty()) KS_delay(0, 1);
    const auto* image = BufferRecord<std::uint8_t>(around.output.kept[ICOutSlot::kImage]);
    // Points into the kept buffer, so it may be used only until kept is cleared below.
    const auto* metadata = reinterpret_cast<const Metadata*>(image + kMetadataOffset);
    EXPECT_EQ(metadata->marker, 5u);
    // The header of the stored settings begins with the id, which must match the one that the
    // sensor stamped.
    EXPECT_EQ(std::memcmp(metadata->config.bank.header, image + 4, 2), 0);
    seen.emplace_back(image[4], metadata->config.version);
    around.output.kept.clear();
  }
  const auto update = std::ranges::find(seen, std::pair(101, 7));
  // The ids repeat after three frames, so the new 101 has to show among the first four. An index
  // of 3 at most also leaves room for the two frames read after it, and if it is not found the
  // distance is 6 and fails here.
  ASSERT_LT(update - seen.begin(), 4);
  EXPECT_EQ(update[1], std::pair(102, 1));
  EXPECT_EQ(update[2], std::pair(100, 1));

  around.output.keeps = false;
  EXPECT_EQ(camera.Halt(), 0);
  EXPECT_FALSE(sensor.IsStreaming());
}

}  // namespace
}  // namespace capture
