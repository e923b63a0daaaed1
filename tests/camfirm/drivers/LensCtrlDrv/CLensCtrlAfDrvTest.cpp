#include "camfirm/drivers/LensCtrlDrv/CLensCtrlAfDrv.h"

#include <memory>
#include <vector>

#include "camfirm/bases/CaptureParams.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camfirm/drivers/SENSOR/Dummy/CImageSensorDummy.h"
#include "camfirm/service/CLensService.h"
#include "tests/camfirm/BoardTest.h"
#include "tests/camfirm/drivers/FOCUS/SensingFocusBench.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace {

constexpr std::uint32_t kRequest = 77;

sAFMetaData moveTo(std::uint16_t target, std::uint16_t moveSeq) {
  sAFMetaData control = {};
  control.moveKind = sAFMetaData::kMoveLens;
  control.moveSeq = moveSeq;
  control.targetPosition = target;
  control.manualRequestId = sAFMetaData::kNoRequest;
  return control;
}

class FocusMoveTest : public BoardTest {
 protected:
  FocusMoveTest() { powerOn(); }

  // A camera at 30 frames a second, with this actuator or that of the bench.
  void run(const std::function<void()>& body, CAutoFocusDevice* focus = nullptr) {
    inTask([&] {
      CLensService service("lens", nullptr, 64, 2);
      CPooledSemaphore events, modeSwitch, step;
      rig::Pool pool(3, sizeof(sMetaData));
      CImageSensorDummy sensor("sensor", nullptr);
      sensing::Bench actuator(sensing::kAD5843);
      CLensCtrlDrv loops("LensDrv0", nullptr, focus ? focus : actuator.focus.get(), nullptr, &sensor, nullptr,
                         {events, modeSwitch}, 0, 1000, nullptr);
      CLensCtrlAfDrv moves("LensAfDrv0", nullptr, 0, &loops, step);
      bench = &actuator;
      driver = &moves;
      records = &pool;
      stepSignal = step;
      body();
      latest.Reset();
    });
  }

  void pass(int milliseconds) {
    for (int ms = 0; ms < milliseconds; ++ms)
      if (KS_waitt(stepSignal, 1) == RC_GOOD) driver->StepElapsed();
  }
  void exposeFrame() {
    driver->VBlankProcessingSet(false, IspTimeCodeGet());
    pass(30);
  }
  // Returns the frame's focus record.
  sAFMetaData readFrame() {
    driver->VBlankProcessingSet(true, IspTimeCodeGet());
    const CBufferRef buffer = records->take();
    auto& record = *BufferRecord<sMetaData>(buffer);
    record.marker = 1;
    record.rawPixelInfo.frameOrigin = STREAMING_DMA;
    if (latest) record.af = BufferRecord<sMetaData>(latest)->af;
    latest = buffer;
    driver->IsFocusStarted() ? driver->UpdateInternalMetaData(buffer, buffer) : driver->FocusStart(buffer);
    pass(3);
    return record.af;
  }
  std::uint32_t reportedRequest() {
    std::vector<std::uint32_t> memory(2000);
    const HostMetaData told(memory.data(), memory.size() * 4);
    told.Header()->sectionCount = kHostMetaSectionCount;
    told.Header()->offsets[kHostMetaAF] = 400;
    driver->UpdateHostMetaData(told);
    return told.Get<sCIspMetaDataSharedAF>()->settledRequestId;
  }

  sAFMetaData frame() {
    exposeFrame();
    return readFrame();
  }

  // The lens service's records since the last call: kind, position and duration.
  using Moves = std::vector<std::tuple<std::uint32_t, int, std::uint32_t>>;
  Moves history() {
    Moves moves;
    for (_sLenPositionZ entry; CLensService::instance->GetLenZByIndex(historyNext, &entry, 0) == 0; ++historyNext)
      moves.emplace_back(entry.kind, entry.endPosition, entry.duration);
    return moves;
  }

  std::uint64_t historyNext = 0;
  sensing::Bench* bench = nullptr;
  CLensCtrlAfDrv* driver = nullptr;
  rig::Pool* records = nullptr;
  SemaphoreId stepSignal = 0;
  CBufferRef latest;
};

TEST_F(FocusMoveTest, AShortMoveLandsInQuartersAndALongerOneAtOnce) {
  run([&] {
    bench->focus->EnableAFRingingControlSet(1);
    driver->Start();
    frame();
    pass(100);
    const auto started = _sLenPositionZ::kMoveStarted, step = _sLenPositionZ::kStep, arrived = _sLenPositionZ::kArrived;
    history();
    driver->FocusPositionSet(kRequest, 2);
    pass(100);
    EXPECT_EQ(history(),
              (Moves{{started, 0, 16667}, {step, 1, 3958}, {step, 1, 3958}, {step, 2, 3958}, {arrived, 2, 0}}));
    driver->FocusPositionSet(kRequest, 5);
    pass(100);
    EXPECT_EQ(history(), (Moves{{started, 5, 16667}, {arrived, 5, 0}}));
  });
}

TEST_F(FocusMoveTest, AMoveIsReportedWithTheFirstFrameThatItDoesNotBlur) {
  run([&] {
    driver->earlyCompletion = false;
    driver->Start();
    for (int i = 0; i < 3; ++i) frame();
    sAFMetaData control = moveTo(200, 9);
    EXPECT_EQ(driver->AfControl(&control), 0);
    EXPECT_EQ(driver->AfControl(&control), 1) << "the last one is still pending";
    EXPECT_EQ(frame().moveSeq, 9);

    control = moveTo(100, 10);
    control.oneShotState = sAFMetaData::kFinalSearch;
    control.multiStep = true;  // Each of these costs one more frame, as does a move during the read-out.
    exposeFrame();
    EXPECT_EQ(driver->AfControl(&control), 0);
    const sAFMetaData blurred = readFrame(), sharp = frame();
    EXPECT_EQ(std::tuple(blurred.moveSeq, blurred.moveKind, blurred.targetPosition), std::tuple(9, 3, 100));
    EXPECT_EQ(std::tuple(sharp.moveSeq, sharp.moveKind), std::tuple(10, 0));
    EXPECT_FALSE(frame().moveInProgress);
  });
}

TEST_F(FocusMoveTest, TheHostLearnsOfAMoveThatEndsWithinItsFrame) {
  run([&] {
    driver->Start();
    for (int i = 0; i < 3; ++i) frame();
    EXPECT_EQ(reportedRequest(), sAFMetaData::kNoRequest);
    driver->FocusPositionSet(kRequest, 90);
    EXPECT_EQ(reportedRequest(), kRequest);
  });
}

TEST_F(FocusMoveTest, AStoppedStreamParksTheLensAndTheNextOneBringsItBack) {
  run([&] {
    const CAutoFocusDevice& focus = *bench->focus;
    for (int stream = 0; stream < 2; ++stream) {
      EXPECT_EQ(driver->Start(), 0);
      frame();
      pass(100);
      EXPECT_EQ(focus.PositionGet(), stream * 120);
      driver->FocusPositionSet(kRequest, 120);
      driver->PrepareToStop();  // in the middle of the move
      EXPECT_EQ(focus.StateGet(), DEVICE_STANDBY);
      EXPECT_EQ(focus.PositionGet(), 0);
      driver->PrepareToStop();
      EXPECT_EQ(driver->Stop(), 0);
    }
    for (int timer = 0; timer < 4; ++timer) EXPECT_NE(configurator->ISPTimerGet(), nullptr);
  });
}

TEST_F(FocusMoveTest, AnActuatorThatDoesNotParkHoldsNobodyUp) {
  struct Stuck : CAutoFocusDevice {
    Stuck() : CAutoFocusDevice("stuck", nullptr, nullptr, 0) {}
    int MoveToPosition(std::uint16_t position) override { return position_ = position, 0; }
    int MoveToPosition(std::uint16_t position, std::uint16_t) override { return MoveToPosition(position); }
    int InfinityToStandby(std::uint32_t* delay) override { return *delay = 0; }
  };
  std::unique_ptr<Stuck> stuck;
  inTask([&] { stuck = std::make_unique<Stuck>(); });
  run(
      [&] {
        for (int stream = 0; stream < 2; ++stream) {
          driver->Start();
          frame();
          driver->FocusPositionSet(kRequest, 40);
          pass(50);
          EXPECT_EQ(stuck->PositionGet(), 40);
          driver->PrepareToStop();
          EXPECT_EQ(driver->Stop(), 0);
        }
      },
      stuck.get());
  inTask([&] { stuck.reset(); });
}

}  // namespace
