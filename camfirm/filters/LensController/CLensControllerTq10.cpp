/*
 * Runs the lens drivers of up to four camera channels from one task. Starting a channel starts its
 * drivers, the shared 1 kHz timer and its sync interrupt; stopping undoes this in roughly the
 * reverse order. The interrupt handlers record times and signal semaphores, and SignalProcessor
 * offers each semaphore to the drivers of every channel. Frame metadata, motion samples and focus
 * statistics arrive as buffers, which BufferProcessor sorts by pin, and stabiliser mode switches
 * arrive as small data messages. On boards with a voltage configuration, the timer also paces the
 * adjustment of the actuator supply.
 */
#include "camfirm/filters/LensController/CLensControllerTq10.h"

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/bases/FrameMessages.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/Platform.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/drivers/LensCtrlDrv/CLensCtrlAfDrv.h"
#include "camfirm/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camfirm/drivers/LensCtrlDrv/CameraProjects.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/drivers/TIMER/CISPTimer.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/sMotionDataMeta.h"

namespace {

constexpr char kLogSource[] = "filters/LensController/CLensControllerTq10";

constexpr std::uint64_t kStackBytes = 4608;
constexpr std::uint32_t kLoopRateHz = 1000;
// At 1000 ticks a second, one step in five gives 200 voltage updates a second.
constexpr std::uint64_t kTicksPerVoltageStep = 5;
constexpr std::uint32_t kRVSyncBit = 4, kFVSyncBit = 8;
// What a capture filter that leaves the lens to this one sends beside the frame's metadata.
constexpr std::size_t kFocusMetaDataSlot = 3, kFocusHintSlot = 4, kHostMetaDataCopySlot = 5;

constexpr sDynamicVoltageConfig kBoard160 = {{{14, 14, 16}, {0.002f, 0.113f, 0.117f, 0.0653f, 0.1362f}}, {}, 0.097f};
constexpr sDynamicVoltageConfig kBoard161 = {{{14, 14, 16}, {0.005f, 0.085f, 0.122f, 0.1136f, 0.103f}}, {}, 0.08f};
constexpr sDynamicVoltageConfig kBoard162 = {{{14, 14, 16}, {0.03f, 0.119f, 0.1f, 0.0613f, 0.0749f}},
                                             {{13.131f, 13.988f, 13.338f}, {0.002f, 0.097f, 0.111f, 0.0537f, 0.0784f}},
                                             0.072f};

}  // namespace

void CLensControllerTq10::Initialization() {
  if (CSystemConfigurator::instance) ispTimer_ = CSystemConfigurator::instance->ISPTimerGet();
  // Four channels with six triggers each, plus the timer semaphore, make 25 entries. Each
  // semaphore is kept twice: here for the task to wait on, and in its lens or timerSemaphore_ so
  // that a wake-up can be matched to its cause.
  SemaphoreId triggers[kChannels * kChannelTriggers + 1];
  SemaphoreId* next = triggers;
  for (Lens& lens : lenses_)
    for (SemaphoreId& trigger : lens.triggers) *next++ = trigger = TriggerAcquire();
  *next = timerSemaphore_ = TriggerAcquire();
  Spawn(kStackBytes, std::size(triggers), triggers, true);
  CommonInit();
}

CLensControllerTq10::~CLensControllerTq10() {
  CLensControllerTq10::TearDown();
  // A timer can only have come from the configurator, so a non-null timer is enough to use the
  // instance here.
  if (ispTimer_) CSystemConfigurator::instance->ISPTimerReturn(ispTimer_);
}

int CLensControllerTq10::TearDown() {
  // The task is more urgent than the caller, so it must have stopped serving before its drivers go.
  Stop();
  for (Channel channel = 0; channel < kChannels; ++channel) DriverDelete(channel);
  return 0;
}

// The table is static, so the span stays valid after the return. Board 164 shares the
// configuration of board 162.
std::span<const CLensControllerTq10::Board> CLensControllerTq10::Boards() const {
  static constexpr Board kBoards[] = {{eBoard::Board160, &kBoard160},
                                      {eBoard::Board161, &kBoard161},
                                      {eBoard::Board162, &kBoard162},
                                      {eBoard::Board164, &kBoard162}};
  return kBoards;
}

void CLensControllerTq10::CommonInit() {
  const std::span<const Board> boards = Boards();
  const auto board = std::ranges::find(boards, ThisBoard().design, &Board::design);
  if (board == boards.end()) CLogger::Log("%s: platform ID 0x%zx is not support\n", Name(), std::size_t{PlatformId()});
  // Voltage control stays off both for a board missing from the table, which is logged, and for an
  // entry with a null configuration, which is not.
  dvEnable_ = board != boards.end() && board->config;
  if (dvEnable_) dvConfig_ = *board->config;
}

// A pair's extrinsic calibration may lie in either module's memory, and the wide camera's focus calibration depends on
// it.
int CLensControllerTq10::NVMDataExchange() {
  CLensCtrlDrv *const wide = Driver(kWideChannel), *const tele = Driver(kTeleChannel);
  // Both modules need a driver and a sensor. This and every other outcome returns 0; a failed
  // exchange shows only in the log.
  if (!wide || !tele || !wide->ImageSensor() || !tele->ImageSensor()) return 0;
  sExtBaseCalData extrinsic = {};
  // A record in the wide module wins, and the tele module is read only when the wide one has none.
  if (wide->ImageSensor()->ExtBaseCalDataGet(&extrinsic) == 0) {
    CLogger::Log("%s: Valid WIDE Extrinsic Cal data, void exchange\n", Name());
  } else if (tele->ImageSensor()->ExtBaseCalDataGet(&extrinsic) != 0) {
    CLogger::Log("%s: Blank TELE Extrinsic Cal data, exchange failed\n", Name());
  } else {
    // The record must be stored before the focus calibration is fetched, so that the calibration
    // passed to the focus device takes it into account.
    wide->ImageSensor()->ExtBaseCalDataSet(&extrinsic);
    sApsCalData aps;
    if (wide->ImageSensor()->ApsCalDataGet(&aps) == 0) wide->FocusDevice().APSCalibrationDataSet(&aps);
  }
  return 0;
}

void CLensControllerTq10::ChannelStarted(Channel channel) {
  CLensCtrlDrv* const driver = Driver(channel);
  // A second start without a stop between is ignored, which keeps runningChannels_ equal to the
  // number of running lenses.
  if (!driver || lenses_[channel].running) return;
  // A driver that fails to start is logged, and the channel still counts as running, so the
  // matching stop still undoes everything.
  if (driver->Start(false) != 0) CLogger::Log("%s: %s: %s start failed\n", Name(), __func__, driver->Name());
  if (CLensCtrlAfDrv* const focus = AfDriver(channel); focus && focus->Start() != 0)
    CLogger::Log("%s: %s: %s start failed\n", Name(), __func__, focus->Name());
  // For a second channel this does nothing, as the timer already runs at the same rate.
  LensCtrlStart(kLoopRateHz);
  // The channels' sync sources are consecutive, and SyncISR recovers the channel by subtracting
  // the first one.
  const eAispInterruptSource source{static_cast<std::uint32_t>(FirstSyncSource() + channel)};
  syncs_[channel].interruptHandle = CConfigDrv::Instance()->InterruptRegister(source, SyncISR, this);
  ++runningChannels_;
  // Until this is set, ChannelSignalServe withholds timer and I2C events from the driver.
  lenses_[channel].running = true;
}

void CLensControllerTq10::ChannelStopped(Channel channel) {
  CLensCtrlDrv* const driver = Driver(channel);
  if (!driver || !lenses_[channel].running) return;
  // The interrupt goes first, so no new sync signals arise while the drivers stop. A handle of 0
  // means none is registered, and clearing it prevents a second unregistration.
  if (const int handle = std::exchange(syncs_[channel].interruptHandle, 0))
    CConfigDrv::Instance()->InterruptUnregister(handle);
  // The timer is shared: with two channels running, the first stop leaves it going and the second
  // ends it.
  if (--runningChannels_ == 0) LensCtrlStop();
  if (CLensCtrlAfDrv* const focus = AfDriver(channel); focus && focus->Stop() != 0)
    CLogger::Log("%s: %s: %s stop failed\n", Name(), __func__, focus->Name());
  if (driver->Stop() != 0) CLogger::Log("%s: %s: %s stop failed\n", Name(), __func__, driver->Name());
  lenses_[channel].running = lenses_[channel].suspended = false;
}

// A rate of 0 just stops the timer. Without a timer, timerRateHz_ stays 0, and this keeps
// LensCtrlStop from using the null pointer.
void CLensControllerTq10::LensCtrlStart(std::uint32_t rateHz) {
  if (rateHz == timerRateHz_) return;
  LensCtrlStop();
  if (rateHz == 0 || !ispTimer_) return;
  // The period is in nanoseconds: 1000 Hz gives 1,000,000.
  ispTimer_->Start(1'000'000'000 / rateHz, CISPTimer::kIndefinitely, LensCtrlTimerISRCallBack, this);
  timerRateHz_ = rateHz;
}

void CLensControllerTq10::LensCtrlStop() {
  if (std::exchange(timerRateHz_, 0) != 0) ispTimer_->Stop();
}

void CLensControllerTq10::LensCtrlTimerISRCallBack(std::uint64_t, void* filter) {
  auto& self = *static_cast<CLensControllerTq10*>(filter);
  // Keeps the first tick times only; once the log is full, ticks are still signalled but no longer
  // recorded.
  if (self.timerLogCount_ < std::size(self.timerLog_)) self.timerLog_[self.timerLogCount_++] = IspTimeCodeGet();
  KS_ISRsignal(self.timerSemaphore_);
}

int CLensControllerTq10::SyncISR(void* filter, std::uint32_t bits, eAispInterruptSource source) {
  auto& self = *static_cast<CLensControllerTq10*>(filter);
  const Channel offset = Number(source) - self.FirstSyncSource();
  // The difference is unsigned, so a source below the first one wraps to a large value and, like
  // one beyond the fourth channel, falls back to channel 0. The first source plus 2 gives channel
  // 2.
  const Channel channel = offset < kChannels ? offset : 0;
  Sync& sync = self.syncs_[channel];
  if (bits & kRVSyncBit) {
    ++sync.rvsyncCount;
    // Stored before the signal, because the task passes this time to the focus driver when it
    // wakes. One interrupt may carry both sync bits, and then both triggers fire.
    sync.rvsyncTime = IspTimeCodeGet();
    KS_ISRsignal(self.lenses_[channel].triggers[kRVSync]);
  }
  if (bits & kFVSyncBit) {
    sync.fvsyncTime = IspTimeCodeGet();
    KS_ISRsignal(self.lenses_[channel].triggers[kFVSync]);
  }
  return 1;
}

int CLensControllerTq10::SignalProcessor(SemaphoreId semaphore) {
  // With no channel running, pending signals are consumed without effect.
  if (runningChannels_ == 0) return 0;
  for (Channel channel = 0; channel < kChannels; ++channel)
    if (CLensCtrlDrv* driver = Driver(channel)) {
      ChannelSignalServe(channel, *driver, semaphore);
      if (CLensCtrlAfDrv* focus = AfDriver(channel)) AfSignalServe(channel, *focus, semaphore);
    }
  // The counter advances only on timer signals, whether or not voltage control is enabled. Ticks
  // 0, 5, 10 and so on pass the test.
  if (semaphore == timerSemaphore_ && timerTicks_++ % kTicksPerVoltageStep == 0 && dvEnable_) DynamicVoltageStep();
  return 0;
}

// The timer semaphore serves all running channels, while each trigger belongs to one. Only the
// timer and I2C events depend on this lens running; the others also reach a stopped lens as long
// as another channel runs.
void CLensControllerTq10::ChannelSignalServe(Channel channel, CLensCtrlDrv& driver, SemaphoreId semaphore) {
  const Lens& lens = lenses_[channel];
  if (semaphore == timerSemaphore_ && lens.running) driver.TimerEvent();
  if (semaphore == lens.triggers[kLensEvent] && lens.running) driver.I2CEvent();
  if (semaphore == lens.triggers[kModeSwitch]) driver.OisModeSwitchSettled();
  if (semaphore == lens.triggers[kFVSync]) driver.ProcessFVSync();
  if (semaphore == lens.triggers[kRVSync]) {
    driver.ProcessRVSync();
    driver.TemperatureReadout();
  }
}

void CLensControllerTq10::AfSignalServe(Channel channel, CLensCtrlAfDrv& driver, SemaphoreId semaphore) {
  const Lens& lens = lenses_[channel];
  // The flag tells the two syncs apart: true for FVSync, false for RVSync, each with the time its
  // interrupt stored.
  if (semaphore == lens.triggers[kFVSync]) driver.VBlankProcessingSet(true, syncs_[channel].fvsyncTime);
  if (semaphore == lens.triggers[kRVSync]) driver.VBlankProcessingSet(false, syncs_[channel].rvsyncTime);
  if (semaphore == lens.triggers[kAfFsm]) driver.StepElapsed();
  if (semaphore == lens.triggers[kAfStop] && driver.PrepareToStop() != 0 && LogsErrors())
    FFW_ERROR("%s: %s: %s failed", Name(), __func__, driver.Name());
}

void CLensControllerTq10::DynamicVoltageStep() {
  sDynamicVoltageCurrent currents[2];
  float celsius[2] = {};
  for (const Channel channel : {kWideChannel, kTeleChannel}) {
    CLensCtrlDrv* const driver = Driver(channel);
    if (!driver || (channel == kTeleChannel && !ThisBoard().measuresTeleLens)) continue;
    // Both arrays are indexed by channel, so the wide and tele channel numbers must stay below 2.
    currents[channel] = driver->getCurret();
    driver->FocusDevice().APSGetRawActuatorValue(&currents[channel].coil[2]);
    celsius[channel] = driver->LensTemperatureFiltered();
  }
  // The hotter lens decides: 41.5 and 38 give 41.5. A skipped lens counts as 0.
  const std::uint32_t code = DynamicVoltage(dvConfig_, currents[0], currents[1], std::ranges::max(celsius), dvMargin_);
  // The supply is written only when the code differs from the last one, so a steady load causes no
  // traffic.
  if (std::exchange(dvLastCode_, code) != code && CPowerSupply::instance)
    CPowerSupply::instance->MiscOutputSet(POWER_OUTPUT_VCM_CODE, 0, code, kForEver);
}

void CLensControllerTq10::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t,
                                          void*) {
  TracePoint(KTRACE_EVENT_CBESBUFFERIN);
  const Channel channel = PinChannelGet(pin);
  if (pin == PinIndexGet(channel, 0, INPUT_CAPTURE)) FrameProcess(channel, {buffers, count});
  if (pin == PinIndexGet(channel, 0, INPUT_MOTION) && count != 0 && HasDriver(channel)) {
    const auto* const motion = BufferRecord<sMotionDataMeta>(buffers[0]);
    // The focus driver gets the sample before the lens driver, which also receives the channel's
    // two motion switches.
    if (CLensCtrlAfDrv* focus = AfDriver(channel)) focus->MotionDataProcess(motion);
    Driver(channel)->MotionDataProcess(motion, lenses_[channel].apsMotionEnable, lenses_[channel].oisMotionEnable);
  }
  if (pin == PinIndexGet(channel, 0, INPUT_FOCUS) && count != 0 && AfDriver(channel))
    AfDriver(channel)->AfControl(BufferRecord<sAFMetaData>(buffers[0]));
  // Reached for every pin, even without a driver, so no buffer is held back. It comes last because
  // the drivers read records inside these buffers.
  BuffersRelease({buffers, count});
}

void CLensControllerTq10::FrameProcess(Channel channel, std::span<CBuffer* const> buffers) {
  // A short bundle yields null for the slots it lacks, and each use below checks for that or
  // passes the null on.
  const auto slot = [&](std::size_t index) { return index < buffers.size() ? buffers[index] : nullptr; };
  auto* const meta = BufferRecord<sMetaData>(slot(LensControllerSlot::kMetaData));
  const HostMetaData host = HostMetaDataOf(slot(LensControllerSlot::kHostMetaData));
  const HostMetaData copy = HostMetaDataOf(slot(kHostMetaDataCopySlot));
  CLensCtrlDrv* const driver = Driver(channel);
  CLensCtrlAfDrv* const focus = AfDriver(channel);
  // Focus starts with the first frame that carries metadata, and a failed start is tried again on
  // the next such frame.
  if (focus && meta && !focus->IsFocusStarted() && focus->FocusStart(slot(LensControllerSlot::kMetaData)) != 0 &&
      LogsErrors())
    FFW_ERROR("%s: %s: focus start failed", Name(), __func__);
  if (driver) {
    // The sync trigger calls this too; here it runs before the driver sees the new frame's
    // metadata.
    driver->ProcessFVSync();
    driver->UpdateInternalMetaData(meta);
    if (host) driver->UpdateHostMetaData(host, syncs_[channel].fvsyncTime);
    if (host && copy) driver->CopyHostMetaData(copy, host);
    driver->NewFrame(meta);
  } else if (LogsWarnings()) {
    FFW_WARNING("LensC (ch %zu): previous frame not done yet, input dropped", channel);
  }
  // The focus driver needs both extra slots, and its host metadata is written only if the internal
  // update succeeds.
  if (focus && focus->IsFocusStarted() && slot(kFocusMetaDataSlot) && slot(kFocusHintSlot) &&
      focus->UpdateInternalMetaData(slot(kFocusHintSlot), slot(kFocusMetaDataSlot)) == 0) {
    if (host) focus->UpdateHostMetaData(host);
    if (host && copy) focus->CopyHostMetaData(copy, host);
  }
  // Signalled after the drivers have had the metadata, and also when the channel has no driver, so
  // a waiting task is released either way.
  if (meta && meta->afMetaDataDone) KS_signal(meta->afMetaDataDone);

  // Tells where each camera would focus on what this one has in focus.
  auto* const hints = BufferRecord<int[kChannels]>(slot(kFocusHintSlot));
  // Entries of channels without a driver become 0. The focus driver has been given this buffer
  // above, before its contents are replaced here.
  for (Channel other = 0; driver && hints && other < kChannels; ++other) {
    (*hints)[other] = 0;
    if (CLensCtrlDrv* lens = Driver(other))
      lens->APSGetZLogicalFocusPosFromObjectDist(driver->ApsDistanceGet().objectDistance, lens->ApsModeGet(),
                                                 &(*hints)[other]);
  }
}

void CLensControllerTq10::DataProcessor(std::uint64_t pin, std::uint64_t length, void* data) {
  const Channel channel = PinChannelGet(pin);
  sOisModeSwitch request;
  // Messages that are too short, on another pin or for a channel without a driver are dropped;
  // bytes beyond the request are ignored.
  if (pin != PinIndexGet(channel, 0, INPUT_CAPTURE) || !HasDriver(channel) || length < sizeof request) return;
  // Copied out because the message bytes need not be aligned for the structure.
  std::memcpy(&request, data, sizeof request);
  request.enter ? Driver(channel)->OisModeSwitchEnter(eLCOpticalImageStabilizationMode{request.mode})
                : Driver(channel)->OisModeSwitchExit();
}
