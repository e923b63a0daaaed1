#include "camfirm/filters/Algorithm/3A/CAFVorte.h"

#include <algorithm>
#include <utility>

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/filters/Algorithm/3A/Focus/FocusStep.h"
#include "camfirm/service/CMotionService.h"

using namespace af;

namespace {

constexpr char kLogSource[] = "filters/Algorithm/3A/CAFVorte";
constexpr std::uint64_t kStackBytes = 8192;
constexpr Ticks kBracketCheckTicks = 100;
constexpr std::uint32_t kSilenceUs = 300'000, kManualSilenceUs = 1'000'000;
constexpr CAFBase::eInput kTriggerInputs[] = {CAFBase::INPUT_STATISTICS, CAFBase::INPUT_SECOND_STATISTICS};

void InputsRelease(sCAFCameraFocusState& state, std::span<const CAFBase::eInput> inputs) {
  for (CAFBase::eInput input : inputs) state.inputSlots[input] = {};
}

void InputsRelease(sCAFCameraFocusState& state) { std::ranges::fill(state.inputSlots, sCAFCameraFocusState::Slot{}); }

// What a stream starts with. What the host wants from stream to stream, and its last focus-now request, stay.
void StreamReset(sCAFCameraFocusState& state) {
  static_cast<FocusStreamWishes&>(state) = {};
  static_cast<FocusStreamState&>(state) = {};
  state.pdafResult.status = PDAF::Status::kNotAvailable;
  state.search.Reset();
  state.hint.ChannelInitFocusHintParams();
  state.lastFrame = state.hint.hintTimerStart = IspTimeCodeGet();
  if (const CMotionService* motion = CMotionService::instance) {
    motion->GetQuaternionByTs(0, &state.prevQuaternion, false);
    if (motion->GetGravityByTs(0, &state.hint.gravityNow, false) != 0)
      motion->GetGravityByTs(0, &state.hint.gravityPrev, false);
  }
  state.driver->Reset();
}

}  // namespace

CAFVorte::CAFVorte(const char* name, CObject* parent, int priority, std::uint64_t firstChannel, std::uint64_t channels)
    : CAFBase(name, parent, priority, channels), channelBaseNumber_(firstChannel) {
  auto* states = new sCAFCameraFocusState[channels]();
  FFW_ASSERT(states);
  shared_.channels = {states, channels};
  for (sCAFCameraFocusState& state : shared_.channels) {
    char driverName[kNameBytes];
    state.channel = &state - states;
    state.driver = new CAFAFETq10(NameAppend(driverName, "Dev", static_cast<int>(state.channel)), this);
    FFW_ASSERT(state.driver);
    StreamReset(state);
  }
  bracketTimer_ = CTimerPool::instance->Acquire();
  bracketTimerExpired_ = TriggerAcquire();
  Spawn(kStackBytes, 1, &bracketTimerExpired_, true);
  TracePoint(KTRACE_EVENT_AF_CREATED);
}

CAFVorte::~CAFVorte() {
  if (bracketTimer_) {
    KS_stop_timer(bracketTimer_);
    CTimerPool::instance->Return(bracketTimer_);
  }
  for (sCAFCameraFocusState& state : shared_.channels) delete state.driver;
  delete[] shared_.channels.data();
}

int CAFVorte::DbgLevelSet(int level) {
  for (sCAFCameraFocusState& state : shared_.channels)
    if (state.driver) state.driver->DbgLevelSet(level);
  return CAFBase::DbgLevelSet(level);
}

int CAFVorte::Info() const {
  CAFBase::Info();
  outputter_("\n");
  outputter_("channelBaseNumber = %zu\n", std::size_t{channelBaseNumber_});
  outputter_("cafChannelTot = %zu\n", shared_.channels.size());
  outputter_("totActiveCh = %zu\n", std::size_t{shared_.totActiveCh});
  for (const sCAFCameraFocusState& state : shared_.channels) {
    if (!state.driver) break;
    outputter_("\n\n");
    outputter_("cafChannel = %d\n", static_cast<int>(state.channel));
    outputter_("  started = %d\n", state.started);
    outputter_("  driver  = %p [%s]\n", state.driver, state.driver->Name());
    outputter_("\n");
    outputter_("  CAF enabled = %d\n", state.IsContinuous());
    outputter_("  PDAF enabled = %d\n", state.pdafEnabled);
    outputter_("  bInFlash = %d\n", state.flash != kNoFlash);
    outputter_("\n");
    state.driver->Info(outputter_);
  }
  return 0;
}

int CAFVorte::BindInput(std::uint64_t channel, std::uint64_t port, std::uint64_t pin, CPipe* pipe) {
  return CAFBase::BindInput(channel - channelBaseNumber_, port, pin, pipe);
}

int CAFVorte::BindOutput(std::uint64_t channel, std::uint64_t port, std::uint64_t pin, CPipe* pipe) {
  return CAFBase::BindOutput(channel - channelBaseNumber_, port, pin, pipe);
}

int CAFVorte::BindBufferPool(std::uint64_t channel, std::uint64_t port, std::uint64_t slot, CBufferPool* pool) {
  return CAFBase::BindBufferPool(channel - channelBaseNumber_, port, slot, pool);
}

int CAFVorte::ChannelStart(std::uint64_t channel) { return CAFBase::ChannelStart(channel - channelBaseNumber_); }

int CAFVorte::ChannelStop(std::uint64_t channel, int timeout) {
  return CAFBase::ChannelStop(channel - channelBaseNumber_, timeout);
}

void CAFVorte::Started() {
  for (sCAFCameraFocusState& state : shared_.channels) {
    state.locked = false;
    state.byHand.reset();
  }
  CAFBase::Started();
}

void CAFVorte::ChannelStarted(std::uint64_t channel) {
  sCAFCameraFocusState& state = shared_.channels[channel];
  // A channel that is started twice keeps the sequence number that capture echoes, and its open search.
  const std::uint16_t moveSeq = state.started ? state.focusMoveSeq : 0;
  const eSearch openSearch = state.started ? state.openSearch : kNoSearch;
  StreamReset(state);
  state.focusMoveSeq = moveSeq;
  state.openSearch = openSearch;
  shared_.cafHoldRequest = shared_.cafHold = shared_.leaderHintReady = false;
  state.expectedTriggerInputs =
      std::ranges::count_if(kTriggerInputs, [&](eInput input) { return Input(PinIndexGet(channel, 0, input)); });
  InputsRelease(state);
  if (!std::exchange(state.started, true)) ++shared_.totActiveCh;
}

void CAFVorte::ChannelStopped(std::uint64_t channel) {
  sCAFCameraFocusState& state = shared_.channels[channel];
  if (std::exchange(shared_.bracketSuspendActive, false) || shared_.bracketChannel == channel) shared_.BracketRelease();
  shared_.slaveFollow = FocusShared::kFollowsNobody;  // Nobody is left to follow, or to be followed.
  CmdAcknowledgeDeferred(kBracketToken);
  if (std::exchange(state.started, false)) --shared_.totActiveCh;
  InputsRelease(state);
}

// A running stream goes on: the channel stays counted, and keeps the sequence number that capture echoes.
void CAFVorte::ChannelResetState(sCAFCameraFocusState& state) {
  const std::uint16_t moveSeq = state.focusMoveSeq;
  StreamReset(state);
  state.focusMoveSeq = moveSeq;
  const bool locked = state.locked;
  static_cast<FocusWishes&>(state) = {.locked = locked};
  static_cast<FocusPairState&>(state) = {};
  static_cast<FocusFilterState&>(shared_) = {};
  CmdAcknowledgeDeferred(kBracketToken);
}

void CAFVorte::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t, void*) {
  const std::uint64_t channel = PinChannelGet(pin);
  sCAFCameraFocusState& state = shared_.channels[channel];
  sCAFCameraFocusState::Slot& slot = state.inputSlots[pin % kInputs] = {.arrived = true, .buffers = {}};
  BuffersAdopt(slot.buffers, {buffers, count});
  BuffersRelease({buffers, count});
  const auto hasArrived = [&](eInput input) { return state.inputSlots[input].arrived; };
  if (std::ranges::count_if(kTriggerInputs, hasArrived) < std::max<int>(state.expectedTriggerInputs, 1)) return;

  const bool heard =
      Output(OutputIndexGet(channel, 0, OUTPUT_CAPTURE)) || Output(OutputIndexGet(channel, 0, OUTPUT_LENS_CONTROLLER));
  if (heard && RequestOutputBuffer(channel)) {
    CAFProcess(state);
    ReleaseOutputBuffer();
    InputsRelease(state);
    TracePoint(KTRACE_EVENT_E_AF);
  }
  InputsRelease(state, kTriggerInputs);
}

void CAFVorte::BracketTimerStart() {
  if (!bracketTimer_) return;
  KS_stop_timer(bracketTimer_);
  KS_start_timer(bracketTimer_, kBracketCheckTicks, 0, bracketTimerExpired_);
}

// While the host waits for its bracket command, it returns no buffers. The frames that focus measures may end with
// them, and the lenses are then held where they are. A manual move is given the time of slow frames.
int CAFVorte::SignalProcessor(SemaphoreId) {
  if (!shared_.bracketSuspendActive) return 0;
  const std::uint64_t now = IspTimeCodeGet();
  const auto isSilent = [&](const sCAFCameraFocusState& channel) {
    const std::uint32_t silentUs = ClockToMicroSecondConvert(Saturate<std::uint32_t>(now - channel.lastFrame));
    return !channel.started || silentUs > (channel.driver->IsManualPositionInProcess() ? kManualSilenceUs : kSilenceUs);
  };
  if (!std::ranges::all_of(shared_.channels, isSilent)) {
    BracketTimerStart();
    return 0;
  }
  for (sCAFCameraFocusState& channel : shared_.channels) channel.bracketHold |= channel.started;
  shared_.BracketHoldBegin(now);
  CmdAcknowledgeDeferred(kBracketToken);
  return 0;
}

void CAFVorte::CAFProcess(sCAFCameraFocusState& state) {
  const std::optional<FocusInputs> inputs = FocusInputs::Of(state, shared_.ReadsTiles());
  if (!inputs) return;
  const std::uint16_t echoedSeq = state.focusMoveSeq;
  const bool bracketWaited = shared_.bracketSuspendActive;
  FocusStep step(shared_, state, *inputs, *static_cast<sAFMetaData*>(outputPayload_), channelBaseNumber_);
  step.Trigger();
  if (bracketWaited && !shared_.bracketSuspendActive) CmdAcknowledgeDeferred(kBracketToken);
  step.Act();

  // A move that capture never gets is never echoed, and must not be waited for.
  if (BuffersPost(OutputIndexGet(state.channel, 0, OUTPUT_CAPTURE), {outputBuffer_}) != 0)
    state.focusMoveSeq = echoedSeq;
  BuffersPost(OutputIndexGet(state.channel, 0, OUTPUT_LENS_CONTROLLER), {outputBuffer_});
  step.Report();
}
