// The filter's operations, and the commands behind them.

#include "camfirm/filters/PDAF/CPDAF.h"

#include <algorithm>
#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"
#include "camfirm/filters/PDAF/CPDAFState.h"
#include "camfirm/filters/PDAF/Rects.h"

using namespace PDAF;

namespace {

constexpr std::uint64_t kStackBytes = 16384;
constexpr int kPost = 0;  // the time-out of a command that is not waited for

}  // namespace

CPDAF::CPDAF(const char* name, CObject* parent, int priority, std::uint64_t channels)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, kInputs, kOutputs, kPools),
      state_(new State(*this)) {
  for (SemaphoreId& trigger : state_->triggers) {
    trigger = TriggerAcquire();
  }
  Spawn(kStackBytes, State::kTasks, state_->triggers, true);
}

// The waiting command lets the task take those that were posted, whose records end with the state.
CPDAF::~CPDAF() {
  Send(State::kControl, 0, State::Nothing{}, kForEver);
  delete state_;
}

template <typename Arguments>
int CPDAF::Send(std::int32_t code, std::uint64_t channel, const Arguments& arguments, int timeout) {
  if (channel >= State::kChannels) return kFailed;
  const State::Payload<Arguments> payload = {channel, arguments};
  sCIOObjectCmd command;
  command.code = code;
  command.word = CmdWordNext(sizeof code + sizeof payload);
  command.Set(0, payload);
  if (timeout != kPost) return Cmd(&command, timeout);
  const CResourceLock lock(state_->commandLock);
  CmdRepost(&state_->posted[code][channel], command);
  return 0;
}

int CPDAF::Cmd(sCIOObjectCmd* command, int timeout) {
  const CResourceLock lock(state_->commandLock);
  return CMultiFilter::Cmd(command, timeout);
}

int CPDAF::configure(std::uint64_t channel, const Sensor& sensor) {
  return Send(State::kConfigure, channel, sensor, kForEver);
}
bool CPDAF::isEnabled(std::uint64_t channel) const { return state_->IsEnabled(channel); }
void CPDAF::rpcSetupChanged() { Send(State::kRPCSetupChanged, 0, State::Nothing{}, kForEver); }
int CPDAF::focusHint(std::uint64_t channel) { return Send(State::kFocusHint, channel, State::Nothing{}, kPost); }
int CPDAF::setMultiCamBehavior(std::uint32_t behavior) {
  return Send(State::kSetMultiCamBehavior, 0, behavior, kForEver);
}
int CPDAF::focusNow(std::uint64_t channel, sCIspCmdVorteChAFFocusNow* request) {
  return Send(State::kFocusNow, channel, *request, kPost);
}

int CPDAF::setDebug(std::uint64_t channel, std::uint32_t mask, bool set) {
  return Send(State::kSetDebug, channel, State::DebugBits{mask, set}, kForEver);
}

int CPDAF::setVisibleRect(std::uint64_t channel, const sCIspRectNormalized& rect, bool wait) {
  return Send(State::kSetVisibleRect, channel, rect, wait ? kForEver : kPost);
}

int CPDAF::setUserDefinedROI(std::uint64_t channel, const sCIspRectNormalized* windows, const std::uint8_t* weights,
                             bool wait) {
  constexpr std::size_t kWindows = 16;
  Rect box;
  std::size_t count = 0;
  for (std::size_t i = 0; i < kWindows; ++i) {
    const auto [x, y, width, height] = windows[i];
    if (state_->Logs(kLogWindows))
      CLogger::Print("PDAF:CH%zu AFWIN%02zu    [ %4d x %4d @ (%+5d, %+5d) ] WEIGHT = %d\n", channel, i, width, height,
                     x, y, weights[i]);
    if (weights[i] == 0) continue;
    ++count;
    box = BoundingBox(box, {x, y, width, height});
  }
  return Send(State::kSetUserDefinedROI, channel, State::UserRoi{box, count == 1 || count == kWindows ? TAP : DEFAULT},
              wait ? kForEver : kPost);
}

int CPDAF::control(std::uint64_t channel, std::uint64_t, const std::uint8_t* data) {
  State::ControlData copy;
  std::memcpy(copy.bytes, data, sizeof copy.bytes);
  return Send(State::kControl, channel, copy, kPost);
}

// Two properties cannot share a posted record, so a write waits for a tick at least.
int CPDAF::PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value, int timeout) {
  return Send(State::kPropertyWrite, channel, State::Property{id, value}, timeout == kPost ? 1 : timeout);
}

int CPDAF::PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value) {
  *value = 0;
  return Send(State::kPropertyRead, channel, State::Property{id, 0}, kForEver);
}

int CPDAF::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t, void* data) {
  const auto serve = [&]<typename Arguments>(void (State::*handler)(std::size_t, const Arguments&)) {
    State::Payload<Arguments> payload;
    if (length < sizeof payload) return kFailed;
    std::memcpy(static_cast<void*>(&payload), data, sizeof payload);
    if (payload.channel >= State::kChannels) return kFailed;
    (state_->*handler)(payload.channel, payload.arguments);
    return 0;
  };
  switch (code) {
    case State::kPropertyWrite:
      return serve(&State::CmdPropertyWrite);
    case State::kRPCSetupChanged:
      return serve(&State::CmdRPCSetupChanged);
    case State::kSetMultiCamBehavior:
      return serve(&State::CmdSetMultiCamBehavior);
    case State::kConfigure:
      return serve(&State::CmdConfigure);
    case State::kSetUserDefinedROI:
      return serve(&State::CmdSetUserDefinedROI);
    case State::kSetVisibleRect:
      return serve(&State::CmdSetVisibleRect);
    case State::kFocusHint:
      return serve(&State::CmdFocusHint);
    case State::kFocusNow:
      return serve(&State::CmdFocusNow);
    case State::kSetDebug:
      return serve(&State::CmdSetDebug);
    case State::kPropertyRead:
    case State::kControl:
      return 0;
    default:
      return kFailed;
  }
}

void CPDAF::Started() {
  state_->pool.init(this, state_->triggers);
  CMultiFilter::Started();
}

void CPDAF::Stopped() {
  state_->Stop();
  CMultiFilter::Stopped();
}

void CPDAF::ChannelStarted(std::uint64_t channel) {
  if (channel < State::kChannels) state_->ChannelStart(channel);
  CMultiFilter::ChannelStarted(channel);
}

void CPDAF::ChannelStopped(std::uint64_t channel) {
  if (channel < State::kChannels) state_->ChannelStop(channel);
  CMultiFilter::ChannelStopped(channel);
}

void CPDAF::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                            void* context) {
  const std::uint64_t channel = PinChannelGet(pin);
  if (isEnabled(channel)) state_->FrameProcess(channel, static_cast<eInput>(pin % kInputs), {buffers, count});
  CMultiFilter::BufferProcessor(pin, count, buffers, contextLength, context);
}

int CPDAF::SignalProcessor(SemaphoreId semaphore) { return state_->SignalServe(semaphore); }

void CPDAF::State::Stop() {
  for (Channel*& channel : channels_) delete std::exchange(channel, nullptr);
  pool.deinit();
  delete std::exchange(trace_, nullptr);
}

void CPDAF::State::ChannelStart(std::size_t channel) {
  stableMask_ |= 1u << channel;
  hintCounts_[channel] = 0;
}

void CPDAF::State::ChannelStop(std::size_t channel) {
  visible_[channel] = {};
  if (!channels_[channel]) return;
  channels_[channel]->stop();
  channels_[channel]->reset();
}

void CPDAF::State::CmdRPCSetupChanged(std::size_t, const Nothing&) {
  if (pool.getRPC(true)) return;
  for (Channel* channel : channels_)
    if (channel) channel->abortTasks();
}

void CPDAF::State::CmdConfigure(std::size_t index, const Sensor& sensor) {
  constexpr std::int32_t kHostVideo = 1;
  if (!channels_[index]) channels_[index] = new Channel(index, rois_[index]);
  if (!channels_[index]) return;
  Channel& channel = *channels_[index];
  channel.LogMaskSet(logMask_);
  channel.settings.debugMask = debugMasks_[index];
  PDAFCommand defaults;
  const bool configured = enabled_ && channel.configure(sensor, &defaults);
  postOutputToCAF(channel, false, channel.getOutput());
  if (!configured || !defaults.valid) return;

  const PDAFCommandFocusNow& command = defaults.focusNow;
  sCIspCmdVorteChAFFocusNow request = {};
  request.usePhaseDetection = channel.IsEnabled();
  request.lockWhenDone = command.focusingMode == LOCK_WHEN_DONE;
  request.timeout = request.lockWhenDone ? command.timeLimit : 0;
  request.contrastMethod = command.focusMethods[1] == CBAF_PEAKTRACKING ? kHostPeakTracking : kHostOneShot;
  request.type = sensor.photoConfig ? request.kPhoto : kHostVideo;
  request.speedHint = command.lensMotionSpeedHint;
  request.requestId = PDAFCommandFocusNow::kDefaultTag;
  channel.focusNow(request);
}

void CPDAF::State::CmdSetUserDefinedROI(std::size_t channel, const UserRoi& roi) {
  if (!IsEnabled(channel)) return;
  const Rect rect = channels_[channel]->GetSensor().normalizedConfigToAbsoluteSensor(roi.rect, 1000);
  if (Logs(kLogWindows))
    CLogger::Print("PDAF:CH%zu AFRECT     [ %4d x %4d @ (%+5d, %+5d) ] TYPE = %s\n", channel, rect.w, rect.h, rect.x,
                   rect.y, NameOf(roi.type));
  rois_[channel].userRoi = {TAP, roi.type == TAP ? rect : Rect{}, 1, true};
  rois_[channel].defaultRoi = {DEFAULT, roi.type == TAP ? Rect{} : rect, 1, true};
}

void CPDAF::State::CmdFocusHint(std::size_t channel, const Nothing&) {
  constexpr std::uint32_t kHintsMax = 9;
  if (channels_[channel]) channels_[channel]->focusHint();
  hintCounts_[channel] = stableMask_ >> channel & 1 ? std::min(hintCounts_[channel] + 1, kHintsMax) : 0;
  stableMask_ |= 1u << channel;
}

void CPDAF::State::CmdFocusNow(std::size_t channel, const sCIspCmdVorteChAFFocusNow& request) {
  ROIManager& rois = rois_[channel];
  rois.intent = IntentOf(request, rois.intent);
  rois.categoryMask = request.objectFocus >= 2 ? ROIManager::kAllButSaliency : 0;
  CategoriesForce(rois);
  if (channels_[channel]) channels_[channel]->focusNow(request);
  IntentOverrideApply(channel);
}

void CPDAF::State::CmdSetDebug(std::size_t channel, const DebugBits& bits) {
  std::uint32_t& mask = debugMasks_[channel];
  mask = bits.set ? mask | bits.mask : mask & ~bits.mask;
  if (channels_[channel]) channels_[channel]->settings.debugMask = mask;
}
