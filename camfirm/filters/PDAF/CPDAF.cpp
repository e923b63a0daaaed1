// The filter's operations, and the commands behind them.

#include "camfirm/filters/PDAF/CPDAF.h"

#include <algorithm>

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
  Send(0, PDAFCmd::Control{}, kForEver);
  delete state_;
}

template <typename Command>
int CPDAF::Send(std::uint64_t channel, const Command& command, int timeout) {
  if (channel >= State::kChannels) return kFailed;
  if (timeout != kPost) return CChannelCmd::Send(*this, channel, command, kApplyNow, timeout);
  const CResourceLock lock(state_->commandLock);
  CChannelCmd::Post(*this, &state_->posted[Command::kCode][channel], channel, command);
  return 0;
}

int CPDAF::Cmd(sCIOObjectCmd* command, int timeout) {
  const CResourceLock lock(state_->commandLock);
  return CMultiFilter::Cmd(command, timeout);
}

int CPDAF::configure(std::uint64_t channel, const Sensor& sensor) {
  return Send(channel, PDAFCmd::Configure{sensor}, kForEver);
}
bool CPDAF::isEnabled(std::uint64_t channel) const { return state_->IsEnabled(channel); }
void CPDAF::rpcSetupChanged() { Send(0, PDAFCmd::RPCSetupChanged{}, kForEver); }
int CPDAF::focusHint(std::uint64_t channel) { return Send(channel, PDAFCmd::FocusHint{}, kPost); }
int CPDAF::setMultiCamBehavior(std::uint32_t behavior) {
  return Send(0, PDAFCmd::SetMultiCamBehavior{PDAFMultiCamBehavior{behavior}}, kForEver);
}
int CPDAF::focusNow(std::uint64_t channel, sCIspCmdVorteChAFFocusNow* request) {
  return Send(channel, PDAFCmd::FocusNow{*request}, kPost);
}

int CPDAF::setDebug(std::uint64_t channel, std::uint32_t mask, bool set) {
  return Send(channel, PDAFCmd::SetDebug{mask, set}, kForEver);
}

int CPDAF::setVisibleRect(std::uint64_t channel, const sCIspRectNormalized& rect, bool wait) {
  return Send(channel, PDAFCmd::SetVisibleRect{rect}, wait ? kForEver : kPost);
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
  const RoiType type = count == 1 || count == kWindows ? TAP : DEFAULT;
  return Send(channel, PDAFCmd::SetUserDefinedROI{box, type}, wait ? kForEver : kPost);
}

int CPDAF::control(std::uint64_t channel, std::uint64_t, const std::uint8_t* data) {
  PDAFCmd::Control command;
  std::copy_n(data, command.value.size(), command.value.begin());
  return Send(channel, command, kPost);
}

// Two properties cannot share a posted record, so a write waits for a tick at least.
int CPDAF::PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value, int timeout) {
  return Send(channel, PDAFCmd::PropertyWrite{id, value}, timeout == kPost ? 1 : timeout);
}

int CPDAF::PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value) {
  *value = 0;
  return Send(channel, PDAFCmd::PropertyRead{id}, kForEver);
}

int CPDAF::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) {
  const CChannelCmd block(data);
  const auto serve = [&]<typename Command>(void (State::*handler)(std::size_t, const Command&)) {
    (state_->*handler)(block.Channel(), block.Get<Command>());
    return 0;
  };
  switch (code) {
    case PDAFCmd::PropertyWrite::kCode:
      return serve(&State::CmdPropertyWrite);
    case PDAFCmd::RPCSetupChanged::kCode:
      return serve(&State::CmdRPCSetupChanged);
    case PDAFCmd::SetMultiCamBehavior::kCode:
      return serve(&State::CmdSetMultiCamBehavior);
    case PDAFCmd::Configure::kCode:
      return serve(&State::CmdConfigure);
    case PDAFCmd::SetUserDefinedROI::kCode:
      return serve(&State::CmdSetUserDefinedROI);
    case PDAFCmd::SetVisibleRect::kCode:
      return serve(&State::CmdSetVisibleRect);
    case PDAFCmd::FocusHint::kCode:
      return serve(&State::CmdFocusHint);
    case PDAFCmd::FocusNow::kCode:
      return serve(&State::CmdFocusNow);
    case PDAFCmd::SetDebug::kCode:
      return serve(&State::CmdSetDebug);
    case PDAFCmd::PropertyRead::kCode:
    case PDAFCmd::Control::kCode:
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

void CPDAF::State::CmdRPCSetupChanged(std::size_t, const PDAFCmd::RPCSetupChanged&) {
  if (pool.getRPC(true)) return;
  for (Channel* channel : channels_)
    if (channel) channel->abortTasks();
}

void CPDAF::State::CmdConfigure(std::size_t index, const PDAFCmd::Configure& command) {
  constexpr std::int32_t kHostVideo = 1;
  const Sensor& sensor = command.value;
  if (!channels_[index]) channels_[index] = new Channel(index, rois_[index]);
  if (!channels_[index]) return;
  Channel& channel = *channels_[index];
  channel.LogMaskSet(logMask_);
  channel.settings.debugMask = debugMasks_[index];
  PDAFCommand defaults;
  const bool configured = enabled_ && channel.configure(sensor, &defaults);
  postOutputToCAF(channel, false, channel.getOutput());
  if (!configured || !defaults.valid) return;

  const PDAFCommandFocusNow& preset = defaults.focusNow;
  sCIspCmdVorteChAFFocusNow request = {};
  request.usePhaseDetection = channel.IsEnabled();
  request.lockWhenDone = preset.focusingMode == LOCK_WHEN_DONE;
  request.timeout = request.lockWhenDone ? preset.timeLimit : 0;
  request.contrastMethod = preset.focusMethods[1] == CBAF_PEAKTRACKING ? kHostPeakTracking : kHostOneShot;
  request.type = sensor.photoConfig ? request.kPhoto : kHostVideo;
  request.speedHint = preset.lensMotionSpeedHint;
  request.requestId = PDAFCommandFocusNow::kDefaultTag;
  channel.focusNow(request);
}

void CPDAF::State::CmdSetUserDefinedROI(std::size_t channel, const PDAFCmd::SetUserDefinedROI& roi) {
  if (!IsEnabled(channel)) return;
  const Rect rect = channels_[channel]->GetSensor().normalizedConfigToAbsoluteSensor(roi.rect, 1000);
  if (Logs(kLogWindows))
    CLogger::Print("PDAF:CH%zu AFRECT     [ %4d x %4d @ (%+5d, %+5d) ] TYPE = %s\n", channel, rect.w, rect.h, rect.x,
                   rect.y, NameOf(roi.type));
  rois_[channel].userRoi = {TAP, roi.type == TAP ? rect : Rect{}, 1, true};
  rois_[channel].defaultRoi = {DEFAULT, roi.type == TAP ? Rect{} : rect, 1, true};
}

void CPDAF::State::CmdFocusHint(std::size_t channel, const PDAFCmd::FocusHint&) {
  constexpr std::uint32_t kHintsMax = 9;
  if (channels_[channel]) channels_[channel]->focusHint();
  hintCounts_[channel] = stableMask_ >> channel & 1 ? std::min(hintCounts_[channel] + 1, kHintsMax) : 0;
  stableMask_ |= 1u << channel;
}

void CPDAF::State::CmdFocusNow(std::size_t channel, const PDAFCmd::FocusNow& command) {
  const sCIspCmdVorteChAFFocusNow& request = command.value;
  ROIManager& rois = rois_[channel];
  rois.intent = IntentOf(request, rois.intent);
  rois.categoryMask = request.objectFocus >= 2 ? ROIManager::kAllButSaliency : 0;
  CategoriesForce(rois);
  if (channels_[channel]) channels_[channel]->focusNow(request);
  IntentOverrideApply(channel);
}

void CPDAF::State::CmdSetDebug(std::size_t channel, const PDAFCmd::SetDebug& bits) {
  std::uint32_t& mask = debugMasks_[channel];
  mask = bits.set ? mask | bits.mask : mask & ~bits.mask;
  if (channels_[channel]) channels_[channel]->settings.debugMask = mask;
}
