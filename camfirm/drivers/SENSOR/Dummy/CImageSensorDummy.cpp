/*
 * Imitates sensors without hardware by answering from fixed mode tables. The simulated core also
 * produces frame signals with a timer, a semaphore and a task. Starting the stream arms the timer,
 * which signals the semaphore; the task wakes, signals a frame's start or end, and arms the timer
 * again. Semaphores are to be attached before the start, since a missing one is passed over
 * without an error.
 */
#include "camfirm/drivers/SENSOR/Dummy/CImageSensorDummy.h"

#include <array>

#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

namespace {

constexpr int kPriority = 120;
constexpr std::uint64_t kStackBytes = 1024;
constexpr long kFirstFrameMs = 5;
// Taken out of the frame period, so it doesn't slow the frame rate.
constexpr long kBlankingMs = 3;
constexpr long kStopMs = 30;

constexpr std::uint32_t kSlowClockHz = 7'663'872;

// A mode of 1 to 2 frames per second.
constexpr sCImageSensorConfig SlowMode(std::uint16_t width, std::uint16_t height, std::uint32_t scale) {
  // At scale 1 a frame takes 2348 * 3264 = 7,663,872 clocks, which is one second and matches the
  // lowest rate of 256 / 256.
  return {.sensorId = 0x3650,
          .outputWidth = width,
          .outputHeight = height,
          .binH = 1,
          .binV = 1,
          .maxFrameRate = 512,
          .minFrameRate = 256,
          .lineLength = 2348 * scale,
          .frameLength = 3264 * scale,
          .pixelClock = kSlowClockHz * scale,
          .blackLevel = 16,
          .ifParamA = 2,
          .linkWord = 18};
}

constexpr sCImageSensorConfig kFullMode = {.sensorId = CImageSensorPlaceholder::kId,
                                           .outputWidth = 4032,
                                           .outputHeight = 3024,
                                           .maxFrameRate = 7672,
                                           .minFrameRate = 256,
                                           .lineLength = 4416,
                                           .frameLength = 5124,
                                           .pixelClock = 678'857'143,
                                           .regListIndex = 1,
                                           .blackLevel = 64,
                                           .ifParamA = 21,
                                           .ifParamB = 3,
                                           .cropX = 32,
                                           .linkWord = 1320};

constexpr std::array kDummyModes = {SlowMode(672, 512, 1), SlowMode(1280, 960, 2), kFullMode};
// Differs from kDummyModes only in the size of the first mode.
constexpr std::array kCoreModes = {SlowMode(640, 480, 1), SlowMode(1280, 960, 2), kFullMode};

float LineTime(std::uint32_t lineLength, std::uint32_t pixelClock) {
  // In microseconds: 4416 clocks at 678,857,143 Hz take about 6.5.
  return static_cast<float>(lineLength) * 1e6f / static_cast<float>(pixelClock);
}

void SignalIfAttached(SemaphoreId semaphore) {
  if (semaphore) KS_signal(semaphore);
}

}  // namespace

CImageSensorPlaceholder::CImageSensorPlaceholder(const char* name, CObject* parent,
                                                 std::span<const sCImageSensorConfig> modes, bool simulate)
    : CImageSensor(name, parent, 0, nullptr, kId, nullptr, simulate), modes_(modes) {
  // The timing set here lasts until ConfigSet puts a mode's own in its place.
  configIndex_ = 0;
  configCount_ = static_cast<std::uint16_t>(modes.size());
  totalH_ = 640;
  totalV_ = 480;
  mainClock_ = kSlowClockHz;
  lineTime_ = LineTime(totalH_, mainClock_);
}

void CImageSensorPlaceholder::InfoGet(sCImageSensorInfo* info) const {
  *info = {.busAddress = kId,
           .busSpeed = 400'000,
           .firstPixel = 2,
           .maxAnalogGain = 2048,
           .module = moduleInfo_,
           .widthRegister = 0xFFFF};
}

const sCImageSensorConfig* CImageSensorPlaceholder::ConfigGet(std::uint64_t config) const {
  // An unknown number gets mode 0, so callers always receive a mode. ConfigSet refuses such a
  // number instead.
  return &modes_[config < modes_.size() ? config : 0];
}

int CImageSensorPlaceholder::ConfigSet(std::uint64_t config) {
  // Checked before anything is changed, so a refused call leaves the earlier mode whole.
  if (config >= modes_.size()) return 1;
  const sCImageSensorConfig* mode = ConfigGet(config);
  configIndex_ = static_cast<std::int16_t>(config);
  // The longest line in these tables is 2 * 2348 = 4696 clocks, so 16 bits are enough.
  totalH_ = static_cast<std::uint16_t>(mode->lineLength);
  totalV_ = mode->frameLength;
  mainClock_ = mode->pixelClock;
  lineTime_ = LineTime(totalH_, mainClock_);
  return 0;
}

CImageSensorDummy::CImageSensorDummy(const char* name, CObject* parent)
    : CImageSensorPlaceholder(name, parent, kDummyModes, true) {}

int CImageSensorDummy::StreamingStart() {
  streaming_ = true;
  return 0;
}

CImageSensorDummyCore::CImageSensorDummyCore(const char* name, CObject* parent)
    : CImageSensorPlaceholder(name, parent, kCoreModes, false),
      timer_(CTimerPool::instance->Acquire()),
      wakeUp_(TriggerAcquire()) {
  // Spawned last, because the task uses this object and waits on its semaphore as soon as it runs.
  task_ = CTaskPool::instance->Spawn(Name(), kPriority, kStackBytes, SimTimerTask, this, true);
}

CImageSensorDummyCore::~CImageSensorDummyCore() {
  // The task goes first, since it could otherwise restart the timer or wait on the semaphore after
  // they are given back.
  if (task_) CTaskPool::instance->Terminate(task_);
  if (timer_) {
    KS_stop_timer(timer_);
    CTimerPool::instance->Return(timer_);
  }
  TriggerReturn(wakeUp_);
}

void CImageSensorDummyCore::AttachSema(SemaphoreId frameStart, SemaphoreId frameEnd, SemaphoreId dmaDone) {
  frameStart_ = frameStart;
  frameEnd_ = frameEnd;
  dmaDone_ = dmaDone;
}

int CImageSensorDummyCore::StreamingStart() {
  if (!timer_) return 1;
  // Makes the first wake-up begin a frame rather than end one.
  inFrame_ = false;
  // The timer fires once, and Simulate sets each following interval itself.
  KS_start_timer(timer_, kFirstFrameMs, 0, wakeUp_);
  streaming_ = true;
  return 0;
}

// The delay lets a step of the simulation that is under way finish.
int CImageSensorDummyCore::StreamingStop() {
  // Cleared before the wait, so that a wake-up still pending is ignored by the task and begins no
  // new frame.
  streaming_ = false;
  if (timer_) KS_stop_timer(timer_);
  KS_delay(0, kStopMs);
  // Whoever waits for the end of a frame that was announced still gets it.
  if (inFrame_) FrameEndSignal();
  inFrame_ = false;
  return 0;
}

void CImageSensorDummyCore::SimTimerTask() {
  // The task function is static, so the object comes from the argument given to Spawn.
  auto& self = *static_cast<CImageSensorDummyCore*>(KS_inqtask_arg(0));
  for (;;) {
    KS_wait(self.wakeUp_);
    if (self.streaming_) self.Simulate();
  }
}

void CImageSensorDummyCore::Simulate() {
  // Each wake-up is one half of a frame: the first starts it, the next ends it.
  inFrame_ = !inFrame_;
  if (!inFrame_) {
    FrameEndSignal();
    return KS_restart_timer(timer_, kBlankingMs, 0);
  }
  SignalIfAttached(frameStart_);
  // A rate of 7672 gives 1000 * 256 / 7672 = 33.4 ms. Less the 3 ms of blanking, cut to whole
  // milliseconds, the frame lasts 30 ms.
  const float periodMs = 1000.0f * kUnity / CurrentConfigGet()->maxFrameRate;
  KS_restart_timer(timer_, static_cast<long>(periodMs - kBlankingMs), 0);
}

void CImageSensorDummyCore::FrameEndSignal() const {
  // No data is transferred, so the end of the frame also counts as the end of its DMA.
  SignalIfAttached(frameEnd_);
  SignalIfAttached(dmaDone_);
}
