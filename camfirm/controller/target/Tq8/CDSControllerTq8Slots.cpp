// The back end runs at most two streams at a time, each in a slot. Slot 0 ("Ch0") serves channels 0 and 3, and slot 1
// channels 1 and 2. The machine knows what the two slots do, and its actions move capture and the image flow from one
// combination to the next. An event without a transition, or whose action fails, changes no state and is not reported
// to its poster.

#include <utility>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/protocol/CameraChannels.h"

namespace {

// Starts, pauses and stops the streams and raw reprocessing of channels through a state machine
// over two slots. SlotStart, SlotStop and RawReprocessEnable turn a request into the event of the
// channel's slot; the table picks the action and the next state. The actions get the controller as
// context and find their channel through currentChannel_, and the one beside it through
// slotChannel_, so both must be right before an event is posted. Systems without the two slots
// call the start and stop actions directly. A channel's inStandby flag tells the actions whether
// to resume a kept set-up or build a new one.
constexpr std::uint32_t kEventRing = 10;

// Named by what slot 0 does, and then slot 1.
enum eSlotState : int {
  IDLE_IDLE,
  STREAM_IDLE,
  IDLE_STREAM,
  // The memory states exist for a slot that runs alone. Once the other slot streams or takes raw
  // frames as well, the slot counts as STREAM, and it remains so when the other one stops.
  MEMORY_IDLE,
  IDLE_MEMORY,
  STANDBY_IDLE,
  IDLE_STANDBY,
  STANDBY_STREAM,
  STREAM_STANDBY,
  STANDBY_STANDBY,
  STREAM_STREAM,
  RAW_IDLE,
  IDLE_RAW,
  RAW_STREAM,
  STREAM_RAW,
  RAW_STANDBY,
  STANDBY_RAW,
  RAW_RAW,
};

enum eSlotEvent : int {
  // The digit is the slot and not the channel, so channel 3 is started with START0.
  START0,
  STOP0,
  STANDBY0,
  START1,
  STOP1,
  STANDBY1,
  RAW_ON0,
  RAW_OFF0,
  RAW_ON1,
  RAW_OFF1,
  START_MEMORY0,
  START_MEMORY1,
  SWITCH0,
  SWITCH1,
};

// Other systems start and stop their channels without the machine.
bool HasTwoSlots() { return !CSystemConfigurator::instance->SysConfigGet()->enabled; }

}  // namespace

// All actions work on the current channel. `other` is the slot that does not serve it.
struct CDSControllerTq8::Slots {
  using Controller = CDSControllerTq8;

  // The context is the pointer that SlotsCreate gives to the machine, or that a direct call passes
  // in.
  static Controller& Of(void* context) { return *static_cast<Controller*>(context); }
  // Depends on currentChannel_ being set before the event is posted, as RawReprocessEnable does.
  // With a stale value the action would work on another camera.
  static sDSCChannelInfo& Current(void* context) { return Of(context).Channel(Of(context).currentChannel_); }
  // Gives the channel that SlotStart last recorded for the slot, since two channels share each
  // slot and the number alone does not tell which one runs.
  static sDSCChannelInfo& InSlot(void* context, std::uint32_t slot) {
    return Of(context).Channel(Of(context).slotChannel_[slot]);
  }

  // Changes capture's mode alone; the image flow of the channel goes on as it is.
  static int ModeSet(const sDSCChannelInfo& info, eStreamingMode mode) {
    return info.capture->StreamingModeSet(info.channel, mode, kApplyNow);
  }

  // The configuration is applied before the flow starts, so the first frame already meets the
  // blocks as the record describes them.
  static int FlowStart(void* context, eStreamingMode mode) {
    sDSCChannelInfo& info = Current(context);
    info.flow.inStandby = false;
    Of(context).ChannelConfigurationApply(info);
    return Of(context).flow_->ChannelStart(info.channel, mode);
  }

  // A wake is no start: a channel in standby has kept its set-up, and only needs capture's mode back.
  template <eStreamingMode mode>
  static int StartOrResume(void* context) {
    sDSCChannelInfo& info = Current(context);
    if (!info.flow.inStandby) return FlowStart(context, mode);
    info.flow.inStandby = false;
    // Undoes the hold that Pause placed on exposure. Without it, the resumed stream would keep its
    // old exposure whatever the scene does.
    info.ae->PauseSet(info.channel, false);
    // Focus starts a new search because the scene may have changed during the pause. Not every
    // camera has a focus loop.
    if (info.af) info.af->SearchRenew(info.channel);
    return Of(context).flow_->ChannelResume(info.channel, mode);
  }
  static constexpr auto Start = StartOrResume<STREAMING_OTF>;
  // A stream that shares the back end goes through memory instead of straight from the sensor. A
  // start from memory needs the same mode, hence the alias below.
  static constexpr auto StartBeside = StartOrResume<STREAMING_DMA>;
  static constexpr auto StartFromMemory = StartBeside;

  template <std::uint32_t other>
  static int StartDual(void* context) {
    // The running stream is moved to memory before the second one starts, so that the two do not
    // both feed the back end directly. One that bypasses the front end is left in its mode.
    const sDSCChannelInfo& running = InSlot(context, other);
    if (!running.flow.BypassesFrontEnd()) ModeSet(running, STREAMING_DMA);
    return StartBeside(context);
  }

  // Nothing measures a flash in standby, nor comes a frame that shows a change of exposure.
  static int Pause(void* context) {
    const sDSCChannelInfo& info = Current(context);
    FlashCancel(info);
    // Exposure is held after the flow has paused and regardless of the outcome, but the result is
    // the flow's, and that decides whether the machine changes state.
    const int result = Of(context).flow_->ChannelPause(info.channel);
    info.ae->PauseSet(info.channel, true);
    return result;
  }

  static int FlowStop(void* context) {
    sDSCChannelInfo& info = Current(context);
    // Makes the next CropRegionSet set the statistics windows again.
    info.statistics.windowsSet = false;
    info.tone.localWidth = 0;  // Local tone mapping forgets its geometry with the flow.
    // This comes before the stop, which ends a flash: a lock that has waited for that would take the preflash's
    // exposure.
    if (std::exchange(info.flow.inStandby, false)) info.ae->PauseSet(info.channel, false);
    return Of(context).flow_->ChannelStop(info.channel);
  }

  static int Stop(void* context) {
    Controller& c = Of(context);
    sDSCChannelInfo& info = Current(context);
    // The host's raw frames may also end without a stream that could pause.
    const bool pauses = info.flow.standbyRequested && info.flow.HasStarted();
    int result = pauses ? Pause(context) : FlowStop(context);
    // Written after the call, because FlowStop reads the old value to find out whether exposure is
    // still on hold.
    info.flow.inStandby = pauses;

    const sBTRect& sensor = info.configuration.sensor;
    const sDSCTemporalFilter& filter = c.Extension(info).temporalFilter;
    if (filter.motionHistory) c.TemporalFilterMotionHistoryStop(info.channel, sensor.width, sensor.height);
    // With a reference in use, this result replaces that of the flow and is what the machine
    // judges the action by.
    if (filter.reference) result = c.TemporalFilterStop(info.channel, sensor.width, sensor.height);
    c.flow_->ImageCaptureLocalRawOutDisable(info.channel);
    return result;
  }

  template <std::uint32_t other>
  static int StopDual(void* context) {
    // The current channel stops first, and then the other stream gets the back end to itself.
    const int result = Stop(context);
    const sDSCChannelInfo& running = InSlot(context, other);
    // A stream that reads from memory has no direct path to return to, so its mode stays.
    if (running.flow.ReadsMemory()) return result;
    // Capture passes through standby on the way from the shared mode to the one for a single
    // stream.
    ModeSet(running, STREAMING_STANDBY);
    return ModeSet(running, STREAMING_DMA_OTF);
  }

  // A paused stream lends the host's frames its flow, as it stands.
  static int RawStart(void* context) {
    sDSCChannelInfo& info = Current(context);
    // Returning 0 still lets the machine enter the raw state, although no flow was started.
    if (info.flow.inStandby) return 0;
    Of(context).RawReprocessConfigurationApply(info);
    return Of(context).flow_->ChannelStart(info.channel, STREAMING_HOST_RAW);
  }

  template <std::uint32_t other>
  static int RawStartBesideStream(void* context) {
    // As in StartDual, the running stream makes room by going through memory before the raw flow
    // starts.
    ModeSet(InSlot(context, other), STREAMING_DMA);
    return RawStart(context);
  }

  // Beside a paused slot the raw configuration is applied and capture's mode is changed, without
  // the flow start that RawStart makes.
  static int RawStartBesideStandby(void* context) {
    Of(context).RawReprocessConfigurationApply(Current(context));
    return ModeSet(Current(context), STREAMING_HOST_RAW);
  }

  template <std::uint32_t slot>
  static int ContextSwitch(void* context) {
    // Takes the channel from the slot and not from currentChannel_, since a switch arrives on its
    // own and may concern the stream that was not addressed last.
    const sDSCChannelInfo& info = InSlot(context, slot);
    Of(context).ContextSwitchNotificaitonProcess(info.channel, &info.configuration.contextSwitch);
    return 0;
  }

  template <std::uint32_t slot>
  static void ContextSwitchRejected(void* context, int result) {
    // An accepted switch has already been confirmed to capture with true by the action. For a
    // rejected one capture gets false here, so that it has an answer too.
    const sDSCChannelInfo& info = InSlot(context, slot);
    if (result != FSM_DONE) info.capture->ISPConfigured(info.channel, false);
  }

  // The actions under the names of their slots.
  static constexpr sCFSMElem::Action Ch0StartEvent = Start, Ch1StartEvent = Start;
  static constexpr sCFSMElem::Action Ch0StartEventDMA = StartFromMemory, Ch1StartEventDMA = StartFromMemory;
  // The argument of the dual actions, and of the raw starts beside a stream, is the opposite slot:
  // slot 0 passes 1.
  static constexpr sCFSMElem::Action Ch0StartEventDual = StartDual<1>, Ch1StartEventDual = StartDual<0>;
  static constexpr sCFSMElem::Action Ch0StartEventInRawCh1Event = StartBeside, Ch1StartEventInRawCh0Event = StartBeside;
  static constexpr sCFSMElem::Action Ch0StopEvent = Stop, Ch1StopEvent = Stop;
  static constexpr sCFSMElem::Action Ch0StopEventDual = StopDual<1>, Ch1StopEventDual = StopDual<0>;
  static constexpr sCFSMElem::Action Ch0RawStartEvent = RawStart, Ch1RawStartEvent = RawStart;
  static constexpr sCFSMElem::Action Ch0RawStartInCh1Event = RawStartBesideStream<1>;
  static constexpr sCFSMElem::Action Ch1RawStartInCh0Event = RawStartBesideStream<0>;
  static constexpr sCFSMElem::Action Ch0RawStartInS1Event = RawStartBesideStandby;
  static constexpr sCFSMElem::Action Ch1RawStartInS0Event = RawStartBesideStandby;
  static constexpr sCFSMElem::Action Ch0Standby2RawEvent = RawStart, Ch1Standby2RawEvent = RawStart;
  static constexpr sCFSMElem::Action Ch0RawStartInS0R1Event = RawStartBesideStream<1>;
  static constexpr sCFSMElem::Action Ch1RawStartInS1R0Event = RawStartBesideStream<0>;
  // Here the argument is the slot's own number, unlike in the dual actions.
  static constexpr sCFSMElem::Action Ch0ContextSwitchEvent = ContextSwitch<0>, Ch1ContextSwitchEvent = ContextSwitch<1>;
  static constexpr CFSM::Callback Ch0ContextSwitchRejected = ContextSwitchRejected<0>;
  static constexpr CFSM::Callback Ch1ContextSwitchRejected = ContextSwitchRejected<1>;
};

// Each State entry opens a block, and the transitions up to the next State belong to it. Two
// cameras in turn go from IDLE_IDLE by START0 to STREAM_IDLE, and by START1 with the dual action
// to STREAM_STREAM; STOP0 then leads to IDLE_STREAM. STREAM_STREAM has no RAW_ON event, so one
// stream must stop or pause before raw frames can come in. Dual stops belong to states whose other
// slot streams. The two halves mirror each other, so a change for one slot usually needs its
// counterpart for the other.
constinit const sCFSMElem CDSControllerTq8::fsmDSC[] = {
    sCFSMElem::Header(),

    sCFSMElem::State(IDLE_IDLE),
    sCFSMElem::Transition(START0, STREAM_IDLE, Slots::Ch0StartEvent),
    sCFSMElem::Transition(START1, IDLE_STREAM, Slots::Ch1StartEvent),
    sCFSMElem::Transition(START_MEMORY0, MEMORY_IDLE, Slots::Ch0StartEventDMA),
    sCFSMElem::Transition(START_MEMORY1, IDLE_MEMORY, Slots::Ch1StartEventDMA),
    sCFSMElem::Transition(RAW_ON0, RAW_IDLE, Slots::Ch0RawStartEvent),
    sCFSMElem::Transition(RAW_ON1, IDLE_RAW, Slots::Ch1RawStartEvent),

    sCFSMElem::State(RAW_IDLE),
    sCFSMElem::Transition(STOP0, IDLE_IDLE, Slots::Ch0StopEvent),
    sCFSMElem::Transition(RAW_OFF0, IDLE_IDLE, Slots::Ch0StopEvent),
    sCFSMElem::Transition(STANDBY0, STANDBY_IDLE, Slots::Ch0StopEvent),
    sCFSMElem::Transition(START1, RAW_STREAM, Slots::Ch1StartEventInRawCh0Event),
    sCFSMElem::Transition(RAW_ON1, RAW_RAW, Slots::Ch1RawStartEvent),

    sCFSMElem::State(IDLE_RAW),
    sCFSMElem::Transition(STOP1, IDLE_IDLE, Slots::Ch1StopEvent),
    sCFSMElem::Transition(RAW_OFF1, IDLE_IDLE, Slots::Ch1StopEvent),
    sCFSMElem::Transition(STANDBY1, IDLE_STANDBY, Slots::Ch1StopEvent),
    sCFSMElem::Transition(START0, STREAM_RAW, Slots::Ch0StartEventInRawCh1Event),
    sCFSMElem::Transition(RAW_ON0, RAW_RAW, Slots::Ch0RawStartEvent),

    sCFSMElem::State(STREAM_IDLE),
    sCFSMElem::Transition(STOP0, IDLE_IDLE, Slots::Ch0StopEvent),
    sCFSMElem::Transition(STANDBY0, STANDBY_IDLE, Slots::Ch0StopEvent),
    sCFSMElem::Transition(START1, STREAM_STREAM, Slots::Ch1StartEventDual),
    sCFSMElem::Transition(START_MEMORY1, STREAM_STREAM, Slots::Ch1StartEventDual),
    sCFSMElem::Transition(SWITCH0, STREAM_IDLE, Slots::Ch0ContextSwitchEvent),
    sCFSMElem::Transition(RAW_ON1, STREAM_RAW, Slots::Ch1RawStartInCh0Event),

    sCFSMElem::State(IDLE_STREAM),
    sCFSMElem::Transition(STOP1, IDLE_IDLE, Slots::Ch1StopEvent),
    sCFSMElem::Transition(STANDBY1, IDLE_STANDBY, Slots::Ch1StopEvent),
    sCFSMElem::Transition(START0, STREAM_STREAM, Slots::Ch0StartEventDual),
    sCFSMElem::Transition(START_MEMORY0, STREAM_STREAM, Slots::Ch0StartEventDual),
    sCFSMElem::Transition(SWITCH1, IDLE_STREAM, Slots::Ch1ContextSwitchEvent),
    sCFSMElem::Transition(RAW_ON0, RAW_STREAM, Slots::Ch0RawStartInCh1Event),

    sCFSMElem::State(MEMORY_IDLE),
    sCFSMElem::Transition(STOP0, IDLE_IDLE, Slots::Ch0StopEvent),
    sCFSMElem::Transition(STANDBY0, STANDBY_IDLE, Slots::Ch0StopEvent),
    sCFSMElem::Transition(START1, STREAM_STREAM, Slots::Ch1StartEventDual),
    sCFSMElem::Transition(START_MEMORY1, STREAM_STREAM, Slots::Ch1StartEventDual),
    sCFSMElem::Transition(SWITCH0, MEMORY_IDLE, Slots::Ch0ContextSwitchEvent),
    sCFSMElem::Transition(RAW_ON1, STREAM_RAW, Slots::Ch1RawStartInCh0Event),

    sCFSMElem::State(IDLE_MEMORY),
    sCFSMElem::Transition(STOP1, IDLE_IDLE, Slots::Ch1StopEvent),
    sCFSMElem::Transition(STANDBY1, IDLE_STANDBY, Slots::Ch1StopEvent),
    sCFSMElem::Transition(START0, STREAM_STREAM, Slots::Ch0StartEventDual),
    sCFSMElem::Transition(START_MEMORY0, STREAM_STREAM, Slots::Ch0StartEventDual),
    sCFSMElem::Transition(SWITCH1, IDLE_MEMORY, Slots::Ch1ContextSwitchEvent),
    sCFSMElem::Transition(RAW_ON0, RAW_STREAM, Slots::Ch0RawStartInCh1Event),

    sCFSMElem::State(STANDBY_IDLE),
    sCFSMElem::Transition(STOP0, IDLE_IDLE, Slots::Ch0StopEvent),
    sCFSMElem::Transition(START0, STREAM_IDLE, Slots::Ch0StartEvent),
    sCFSMElem::Transition(START1, STANDBY_STREAM, Slots::Ch1StartEvent),
    sCFSMElem::Transition(RAW_ON0, RAW_IDLE, Slots::Ch0Standby2RawEvent),
    sCFSMElem::Transition(RAW_ON1, STANDBY_RAW, Slots::Ch1RawStartInS0Event),

    sCFSMElem::State(IDLE_STANDBY),
    sCFSMElem::Transition(STOP1, IDLE_IDLE, Slots::Ch1StopEvent),
    sCFSMElem::Transition(START1, IDLE_STREAM, Slots::Ch1StartEvent),
    sCFSMElem::Transition(START0, STREAM_STANDBY, Slots::Ch0StartEvent),
    sCFSMElem::Transition(RAW_ON1, IDLE_RAW, Slots::Ch1Standby2RawEvent),
    sCFSMElem::Transition(RAW_ON0, RAW_STANDBY, Slots::Ch0RawStartInS1Event),

    sCFSMElem::State(STREAM_STREAM),
    sCFSMElem::Transition(STOP0, IDLE_STREAM, Slots::Ch0StopEventDual),
    sCFSMElem::Transition(STOP1, STREAM_IDLE, Slots::Ch1StopEventDual),
    sCFSMElem::Transition(SWITCH0, STREAM_STREAM, Slots::Ch0ContextSwitchEvent),
    sCFSMElem::Transition(SWITCH1, STREAM_STREAM, Slots::Ch1ContextSwitchEvent),
    sCFSMElem::Transition(STANDBY0, STANDBY_STREAM, Slots::Ch0StopEventDual),
    sCFSMElem::Transition(STANDBY1, STREAM_STANDBY, Slots::Ch1StopEventDual),

    sCFSMElem::State(STANDBY_STREAM),
    sCFSMElem::Transition(STOP0, IDLE_STREAM, Slots::Ch0StopEvent),
    sCFSMElem::Transition(START0, STREAM_STREAM, Slots::Ch0StartEventDual),
    sCFSMElem::Transition(RAW_ON0, RAW_STREAM, Slots::Ch0RawStartInS0R1Event),
    sCFSMElem::Transition(STANDBY1, STANDBY_STANDBY, Slots::Ch1StopEvent),
    sCFSMElem::Transition(STOP1, STANDBY_IDLE, Slots::Ch1StopEvent),

    sCFSMElem::State(STREAM_STANDBY),
    sCFSMElem::Transition(STOP1, STREAM_IDLE, Slots::Ch1StopEvent),
    sCFSMElem::Transition(START1, STREAM_STREAM, Slots::Ch1StartEventDual),
    sCFSMElem::Transition(RAW_ON1, STREAM_RAW, Slots::Ch1RawStartInS1R0Event),
    sCFSMElem::Transition(STANDBY0, STANDBY_STANDBY, Slots::Ch0StopEvent),
    sCFSMElem::Transition(STOP0, IDLE_STANDBY, Slots::Ch0StopEvent),

    sCFSMElem::State(STANDBY_STANDBY),
    sCFSMElem::Transition(STOP0, IDLE_STANDBY, Slots::Ch0StopEvent),
    sCFSMElem::Transition(STOP1, STANDBY_IDLE, Slots::Ch1StopEvent),
    sCFSMElem::Transition(START0, STREAM_STANDBY, Slots::Ch0StartEvent),
    sCFSMElem::Transition(START1, STANDBY_STREAM, Slots::Ch1StartEvent),
    sCFSMElem::Transition(RAW_ON0, RAW_STANDBY, Slots::Ch0Standby2RawEvent),
    sCFSMElem::Transition(RAW_ON1, STANDBY_RAW, Slots::Ch1Standby2RawEvent),

    sCFSMElem::State(RAW_STREAM),
    sCFSMElem::Transition(STOP0, IDLE_STREAM, Slots::Ch0StopEventDual),
    sCFSMElem::Transition(RAW_OFF0, IDLE_STREAM, Slots::Ch0StopEventDual),
    sCFSMElem::Transition(STANDBY0, STANDBY_STREAM, Slots::Ch0StopEventDual),
    sCFSMElem::Transition(STOP1, RAW_IDLE, Slots::Ch1StopEvent),
    sCFSMElem::Transition(STANDBY1, RAW_STANDBY, Slots::Ch1StopEvent),

    sCFSMElem::State(STREAM_RAW),
    sCFSMElem::Transition(STOP1, STREAM_IDLE, Slots::Ch1StopEventDual),
    sCFSMElem::Transition(RAW_OFF1, STREAM_IDLE, Slots::Ch1StopEventDual),
    sCFSMElem::Transition(STANDBY1, STREAM_STANDBY, Slots::Ch1StopEventDual),
    sCFSMElem::Transition(STOP0, IDLE_RAW, Slots::Ch0StopEvent),
    sCFSMElem::Transition(STANDBY0, STANDBY_RAW, Slots::Ch0StopEvent),

    sCFSMElem::State(RAW_STANDBY),
    sCFSMElem::Transition(STOP0, IDLE_STANDBY, Slots::Ch0StopEvent),
    sCFSMElem::Transition(RAW_OFF0, IDLE_STANDBY, Slots::Ch0StopEvent),
    sCFSMElem::Transition(STANDBY0, STANDBY_STANDBY, Slots::Ch0StopEvent),
    sCFSMElem::Transition(START1, RAW_STREAM, Slots::Ch1StartEventInRawCh0Event),
    sCFSMElem::Transition(STOP1, RAW_IDLE, Slots::Ch1StopEvent),
    sCFSMElem::Transition(RAW_ON1, RAW_RAW, Slots::Ch1RawStartEvent),

    sCFSMElem::State(STANDBY_RAW),
    sCFSMElem::Transition(STOP1, STANDBY_IDLE, Slots::Ch1StopEvent),
    sCFSMElem::Transition(RAW_OFF1, STANDBY_IDLE, Slots::Ch1StopEvent),
    sCFSMElem::Transition(STANDBY1, STANDBY_STANDBY, Slots::Ch1StopEvent),
    sCFSMElem::Transition(START0, STREAM_RAW, Slots::Ch0StartEventInRawCh1Event),
    sCFSMElem::Transition(STOP0, IDLE_RAW, Slots::Ch0StopEvent),
    sCFSMElem::Transition(RAW_ON0, RAW_RAW, Slots::Ch0RawStartEvent),

    sCFSMElem::State(RAW_RAW),
    sCFSMElem::Transition(STOP0, IDLE_RAW, Slots::Ch0StopEvent),
    sCFSMElem::Transition(RAW_OFF0, IDLE_RAW, Slots::Ch0StopEvent),
    sCFSMElem::Transition(STANDBY0, STANDBY_RAW, Slots::Ch0StopEvent),
    sCFSMElem::Transition(STOP1, RAW_IDLE, Slots::Ch1StopEvent),
    sCFSMElem::Transition(RAW_OFF1, RAW_IDLE, Slots::Ch1StopEvent),
    sCFSMElem::Transition(STANDBY1, RAW_STANDBY, Slots::Ch1StopEvent),

    sCFSMElem::End(),
};

// Has to run before the first event is posted. The machine gets this controller as the context of
// all actions and begins with both slots idle.
void CDSControllerTq8::SlotsCreate() {
  slots_ = CFSM::instance->Create(fsmDSC, this, IDLE_IDLE, kEventRing, 0, kDbgErrors);
}

void CDSControllerTq8::SlotsReset() { CFSM::instance->Set(slots_, IDLE_IDLE); }

// The front end has a statistics unit for each slot, so the cameras of a slot stream together only if the back end
// measures the frames of all of them, as in a session of rear and front cameras.
bool CDSControllerTq8::SlotIsFree(const sDSCChannelInfo& info) const {
  // Sharing needs a system without the two slots and a back end that measures this channel's
  // frames; the loop then asks the same of each other user of the slot.
  const bool shares = !HasTwoSlots() && info.flow.BypassesFrontEnd();
  for (std::uint64_t other = 0; other < channels_; ++other) {
    const sDSCFlow& flow = Channel(other).flow;
    // With two slots, a paused channel still holds its slot, because its set-up is kept there for
    // the resume. Other systems do not count it.
    const bool isUsed = flow.streaming || Channel(other).reprocess.IsRaw() || (HasTwoSlots() && flow.inStandby);
    // The channel itself is passed over, so one that is paused can start again. With channel 0
    // streaming, channel 3 is refused on a two-slot system because both use slot 0, whereas
    // channel 1 is in the other slot and passes.
    if (other == info.channel || SlotOf(other) != SlotOf(info.channel) || !isUsed) continue;
    if (!shares || !flow.BypassesFrontEnd()) return false;
  }
  return true;
}

// Expects currentChannel_ to name this channel, as the actions do not get the info passed here.
int CDSControllerTq8::SlotStart(const sDSCChannelInfo& info) {
  if (!HasTwoSlots()) return Slots::Ch0StartEventDMA(this);
  constexpr eSlotEvent kLive[kSlots] = {START0, START1};
  constexpr eSlotEvent kFromMemory[kSlots] = {START_MEMORY0, START_MEMORY1};
  const std::uint32_t slot = SlotOf(info.channel);
  // The machine resumes a slot from standby only through the plain start event.
  const bool fromMemory = info.flow.ReadsMemory() && !info.flow.inStandby;
  // Channel 3 reading from memory and not paused posts START_MEMORY0; the same channel in standby
  // posts START0, which the standby states know.
  const int result = CFSM::instance->PostCallback(slots_, (fromMemory ? kFromMemory : kLive)[slot], nullptr);
  // Can follow the post because the start actions look up the opposite slot and not their own.
  // Later events of the other slot find this channel here.
  slotChannel_[slot] = info.channel;
  return result;
}

// Posts the standby event if a pause was requested, and the stop event otherwise. Both lead to the
// same actions, which read the request again and pause only a flow that has started.
int CDSControllerTq8::SlotStop(const sDSCChannelInfo& info) {
  if (!HasTwoSlots()) return Slots::Ch0StopEvent(this);
  constexpr eSlotEvent kStop[kSlots] = {STOP0, STOP1};
  constexpr eSlotEvent kStandby[kSlots] = {STANDBY0, STANDBY1};
  return CFSM::instance->PostCallback(slots_, (info.flow.standbyRequested ? kStandby : kStop)[SlotOf(info.channel)],
                                      nullptr);
}

// Hands the channel's flow to the host's raw frames or takes it back. A paused stream lends its
// set-up and returns to standby afterwards; any other channel returns to the sensor's flow.
int CDSControllerTq8::RawReprocessEnable(std::uint64_t channel, bool on) {
  constexpr eSlotEvent kOn[kSlots] = {RAW_ON0, RAW_ON1};
  constexpr eSlotEvent kOff[kSlots] = {RAW_OFF0, RAW_OFF1};
  constexpr eSlotEvent kBackToStandby[kSlots] = {STANDBY0, STANDBY1};
  sDSCChannelInfo& info = Channel(channel);
  // Set ahead of the post, since the raw actions work on the current channel.
  currentChannel_ = channel;
  // A stream must stop or pause first. Its capture, started once more, would move the buffers to which its frames are
  // written.
  if (on && (info.flow.streaming || !SlotIsFree(info))) return kFailed;
  if (on == info.reprocess.IsRaw()) return 0;  // The steps below would take a stream its flow.
  info.reprocess.mode = on ? sDSCReprocess::kRaw : 0;
  // Read before the event, because the stop action rewrites inStandby. The steps after the event
  // need to know how the channel stood at the call.
  const bool inPause = info.flow.inStandby;
  if (inPause && !on) algoControl_->ReProcessingEnd(channel);
  // Leaving raw mode from a pause posts the standby event, so the slot ends in a standby state and
  // the stream can be resumed. RAW_OFF would leave it idle.
  const eSlotEvent off = (inPause && HasTwoSlots() ? kBackToStandby : kOff)[SlotOf(channel)];
  const int result = CFSM::instance->PostCallback(slots_, on ? kOn[SlotOf(channel)] : off, nullptr);

  CSystemConfigurator& board = *CSystemConfigurator::instance;
  if (on) {
    // The capture of a paused stream has been started before, and a second start would move its
    // buffers.
    if (!inPause) info.capture->CaptureStart(channel);
    board.LoadRawReprocessingTunables(channel);
  } else {
    board.UnloadRawReprocessingTunables(channel);
    // A paused stream gets its own geometry and crops back at once, ready for the resume.
    // Otherwise the connection to the sensor is set up again for the next stream.
    if (inPause)
      PausedStreamRestore(info);
    else
      SensorFlowRestore(info);
  }
  RecordedTimeUse(on);
  return result;
}

// The next stream is the sensor's again.
void CDSControllerTq8::SensorFlowRestore(sDSCChannelInfo& info) {
  flow_->RestoreDefautFlowConnection(info.channel, static_cast<eImageFlowConnectionType>(info.flow.connectionMode));
  // Comes before the flow type is determined, so that the choice rests on the sensor's geometry
  // and not on that of the last raw frame.
  SensorGeometryRestore(info);
  DetermineFlowType(info);
  info.capture->StreamingModeSet(info.channel, STREAMING_OTF, kApplyNow);
}

int CDSControllerTq8::ContextSwitchNotificaiton(std::uint64_t channel, const sContextSwitchParams* params) {
  // Stored before the event is posted, because the action takes the parameters from the record.
  Channel(channel).configuration.contextSwitch = *params;
  // The table accepts a switch while the slot streams or reads from memory, though not beside a
  // paused or raw slot. In the remaining states the callback turns the refusal into an answer to
  // capture.
  if (channel == kWideChannel) return CFSM::instance->PostCallback(slots_, SWITCH0, Slots::Ch0ContextSwitchRejected);
  return CFSM::instance->PostCallback(slots_, SWITCH1, Slots::Ch1ContextSwitchRejected);
}

// Confirms to capture that the channel is configured; the parameters themselves are already in the
// record.
int CDSControllerTq8::ContextSwitchNotificaitonProcess(std::uint64_t channel, const sContextSwitchParams*) {
  return Channel(channel).capture->ISPConfigured(channel, true);
}
