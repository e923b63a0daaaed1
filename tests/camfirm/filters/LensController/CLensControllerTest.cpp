#include "camfirm/bases/CaptureParams.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/SENSOR/Dummy/CImageSensorDummy.h"
#include "camfirm/filters/LensController/CLensControllerTq11.h"
#include "camfirm/service/CLensService.h"
#include "tests/camfirm/BoardTest.h"
#include "tests/camfirm/drivers/FOCUS/SensingFocusBench.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace {

constexpr std::uint32_t kRVSync = 4, kFVSync = 8;
constexpr std::uint32_t kReportLogicalPosition = 0x5c2;
constexpr std::uint32_t kRequest = 77;

// A camera whose capture filter leaves the lens to the controller.
class LensControllerTest : public BoardTest {
 protected:
  struct Camera {
    explicit Camera(CLensControllerTq11& lensController) : controller(lensController) {
      controller.BindInput(0, 0, CLensController::INPUT_CAPTURE, &frames);
      controller.BindInput(0, 0, CLensController::INPUT_FOCUS, &results);
      controller.SetupLensDeviceByChannel(0, bench.focus.get(), nullptr, &sensor, nullptr);
      controller.Start();
      controller.ChannelStart(0);
    }
    ~Camera() {
      for (const auto pin : {CLensController::INPUT_CAPTURE, CLensController::INPUT_FOCUS})
        controller.BindInput(0, 0, pin, nullptr);
    }

    CLensControllerTq11& controller;
    CImageSensorDummy sensor{"sensor", nullptr};
    sensing::Bench bench{sensing::kAD5843};
    rig::Pool records{4, sizeof(sMetaData)}, hostRecords{2, 8000};
    rig::Feed frames, results;
    CBufferRef latest;  // the newest frame's record
  };

  LensControllerTest() { powerOn(); }

  // Returns what the host is told about the lens.
  sCIspMetaDataSharedAF frame(Camera& camera) {
    host.chip.isp.top.raise(SensorInterfaceInterrupt(0), kRVSync);
    KS_delay(0, 30);
    host.chip.isp.top.raise(SensorInterfaceInterrupt(0), kFVSync);
    const CBufferRef buffer = camera.records.take(), hints = camera.records.take(), told = camera.hostRecords.take();
    auto& record = *BufferRecord<sMetaData>(buffer);
    record.marker = 1;
    record.rawPixelInfo.frameOrigin = STREAMING_DMA;
    if (camera.latest) record.af = BufferRecord<sMetaData>(camera.latest)->af;
    camera.latest = buffer;
    const HostMetaData sections = HostMetaDataOf(told);
    sections.Header()->sectionCount = kHostMetaSectionCount;
    sections.Header()->offsets[kHostMetaAF] = 400;
    camera.frames.send({nullptr, buffer, told, buffer, hints});
    KS_delay(0, 3);
    return *sections.Get<sCIspMetaDataSharedAF>();
  }
};

TEST_F(LensControllerTest, MovesTheLensOfACameraThatLeavesItToTheController) {
  inTask([&] {
    CLensService service("lens", nullptr, 64, 2);
    CLensControllerTq11 controller("LC", nullptr, 31, 96, 4);
    {
      Camera camera(controller);
      frame(camera);
      const CBufferRef result = camera.records.take();
      auto& control = *BufferRecord<sAFMetaData>(result);
      control.moveKind = sAFMetaData::kMoveLens;
      control.moveSeq = 5;
      control.targetPosition = 200;
      control.manualRequestId = kRequest;
      camera.results.send({result});
      EXPECT_EQ(frame(camera).lensPosition, 200);
      EXPECT_EQ(frame(camera).settledRequestId, kRequest);
      EXPECT_EQ(BufferRecord<sMetaData>(camera.latest)->af.moveSeq, 5);
      EXPECT_EQ(camera.bench.focus->PositionGet(), 200);

      std::uint32_t value = 1;
      controller.PropertyRead(0, kReportLogicalPosition, &value);
      EXPECT_EQ(value, 0u);
      controller.FocusPositionSet(0, kRequest + 1, 30);
      KS_delay(0, 50);
      EXPECT_EQ(camera.bench.focus->PositionGet(), 30);

      controller.ChannelPrepareToStop(0);
      controller.ChannelStop(0, -1);
      EXPECT_EQ(camera.bench.focus->StateGet(), DEVICE_STANDBY);
      controller.TearDown();
    }
  });
}

}  // namespace
