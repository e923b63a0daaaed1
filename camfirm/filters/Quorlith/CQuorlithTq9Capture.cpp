// Stills of a group: the master's history selects the frames, and the slaves' supply those with the same sync tags. If
// the selected frame was taken alone, the next complete set is captured in its place.

#include <algorithm>
#include <utility>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Quorlith/QuorlithCommands.h"
#include "camfirm/filters/Quorlith/QuorlithSyncChannel.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/StillLosses.h"

namespace {

constexpr char kLogSource[] = "filters/Quorlith/CQuorlithTq9";

constexpr std::uint32_t kLoneFramesMax = 30;  // A slave that skips more than these counts as one that pauses.

enum eState { kIdle, kCheck, kAwaitSet, kOutput };
enum eEvent { kFrameSelected, kSetComplete, kNoSet, kSent };

auto HasTag(std::uint32_t syncTag) {
  return [=](const sFrameDescriptor& frame) { return frame.Meta().SyncTag() == syncTag; };
}

}  // namespace

constinit const sCFSMElem CQuorlithTq9::multiCapFSMDefinition[] = {
    sCFSMElem::Header(),
    sCFSMElem::State(kIdle),
    sCFSMElem::Transition(kFrameSelected, kCheck),
    sCFSMElem::State(kCheck, FSMCheckQueue),
    sCFSMElem::Transition(kNoSet, kAwaitSet),
    sCFSMElem::Transition(kSetComplete, kOutput),
    sCFSMElem::State(kAwaitSet),
    sCFSMElem::Transition(kSetComplete, kOutput),
    sCFSMElem::State(kOutput, FSMOutputMultiCap),
    sCFSMElem::Transition(kSent, kIdle),
    sCFSMElem::End(),
};

bool CQuorlithTq9::CaptureAwaitsSet() const { return multiCapFSM_ && CFSM::instance->Get(multiCapFSM_) == kAwaitSet; }

// Once the host has separated the cameras, only the one that led is waited for.
bool CQuorlithTq9::IsAwaited(std::uint64_t channel) {
  if (!CaptureAwaitsSet()) return false;
  const Group* group = GroupOf(capture_.master);
  const bool isPartner = group && (group == GroupOf(channel) || ArePartners(capture_.master, channel, false));
  return channel == capture_.master || isPartner;
}

// No set comes while the other cameras are stopped or pause, nor once the host has separated the cameras, nor after a
// restart until the host forms the group again, unless the preview has depth. The master, or the camera that is left,
// then takes the photograph alone, and its frame counts as a set.
bool CQuorlithTq9::StandsInForSet(ChQuorlithDescr& channel, sMetaData& meta) {
  if (!IsAwaited(channel.channel) || !capture_.Names(channel.channel)) return false;
  const bool isSetDue = GroupOf(capture_.master) && HasPartner(channel);
  if (isSetDue && (!meta.prevMS || ++capture_.loneFrames <= kLoneFramesMax)) return false;
  meta.syncTag = meta.SyncWordWith(1);
  channel.channelsInSync = 1;
  return true;
}

// Without frames in `capture_` this only ends the wait.
void CQuorlithTq9::AwaitedSetDeliver() { CFSM::instance->PostCallback(multiCapFSM_, kSetComplete, nullptr); }

void CQuorlithTq9::StillMaskCheck(std::uint64_t channel, std::uint32_t mask) {
  const Group* group = GroupOf(channel);
  if ((!group || (mask & ~group->channels)) && LogsErrors())
    FFW_ERROR("channel %u is not valid for still captire channel mask 0x%x\n", static_cast<unsigned>(channel), mask);
}

// Returns the cameras that take part if the host names these, or 0 for all. The one that leads always does, and so does
// the one to which the host has sent its command.
std::uint32_t CQuorlithTq9::TakersOf(std::uint64_t channel, std::uint32_t named) {
  const Group* group = GroupOf(channel);
  return named ? named | 1u << channel | (group && group->master != kNone ? 1u << group->master : 0) : 0;
}

void CQuorlithTq9::SeriesAnnounce(std::uint64_t channel, std::uint32_t named) {
  stillChannelMask_ = named;
  const std::uint32_t pair = IsInRearPair(channel) ? kRearPairMask : ~kRearPairMask;
  leftOut_ = (leftOut_ & ~pair) | (named ? pair & ~TakersOf(channel, named) : 0);
}

// A request without frames only names the channels of a bracket or flash that is to come.
int CQuorlithTq9::CmdGroupSnapShot(ChQuorlithDescr& channel, std::uint64_t channelWord,
                                   const sQuorlithSnapShot& request) {
  const bool forGroup = channelWord >> 31 & 1;
  const std::uint32_t mask = channelWord >> 16 & 0x7fff;
  if (request.numOfReqFrames == 0) {
    if (forGroup) {
      StillMaskCheck(channel.channel, mask);
      SeriesAnnounce(channel.channel, mask);
    } else if (LogsWarnings()) {
      FFW_WARNING("TM: numOfReqFrames zero but multibit is not set\n");
    }
    return 0;
  }

  for (ChQuorlithDescr* each : channels_) {
    CaptureParamsTake(*each, request);
    each->outputCount = 0;
  }
  const int status = forGroup ? GroupCapture(channel, mask, request) : CmdSnapShot(channel, request);
  if (request.captureTag & sQuorlithSnapShot::kKeepParams)  // for the series that follows
    SeriesAnnounce(channel.channel, forGroup ? mask : 0);
  else
    for (ChQuorlithDescr* each : channels_) ResetCaptureParams(*each);
  return status;
}

int CQuorlithTq9::GroupCapture(ChQuorlithDescr& channel, std::uint32_t mask, const sQuorlithSnapShot& request) {
  const Group* group = GroupOf(channel.channel);
  if (!group || group->master == kNone) {
    if (LogsErrors())
      FFW_ERROR("TM: master chennel has not determined yet for channel %u\n", static_cast<unsigned>(channel.channel));
    return QuorlithCmd::kRefused;
  }
  StillMaskCheck(channel.channel, mask);
  if (!HasPartner(*channels_[group->master]) || !multiCapFSM_ || CaptureAwaitsSet()) return QuorlithCmd::kRefused;

  capture_.requested = true;
  capture_.channels = TakersOf(channel.channel, mask);
  const int status = RequestServe(*channels_[group->master], request);
  capture_.requested = false;
  ForEachIn(group, [](ChQuorlithDescr& each) { each.requestedIndex = ChQuorlithDescr::kNoRequestedIndex; });
  return status;
}

// The histories of a group stay aligned.
void CQuorlithTq9::FrameSkipped(ChQuorlithDescr& channel) {
  if (!capture_.requested) return;
  ForEachIn(GroupOf(channel.channel), [&](ChQuorlithDescr& slave) {
    // A slave that has missed frames must not lose the partner of a later one.
    const sFrameDescriptor* oldest = slave.history.Peek();
    if (&slave != &channel && oldest && !channel.history.Find(HasTag(oldest->Meta().SyncTag())))
      ReleaseOneFrame(slave.history.Get());
  });
}

void CQuorlithTq9::FrameSelected(ChQuorlithDescr& channel, sFrameDescriptor& frame, eCIspCaptureFrameType type) {
  if (!capture_.requested) return CQuorlith::FrameSelected(channel, frame, type);
  if (CaptureAwaitsSet()) return;
  ForEachIn(GroupOf(channel.channel), [&](ChQuorlithDescr& each) {
    each.retainQueue = channel.retainQueue;
    each.requestedIndex = channel.requestedIndex;
  });
  capture_.master = channel.channel;
  capture_.type = type;
  capture_.frames[channel.channel] = &frame;
  CFSM::instance->PostCallback(multiCapFSM_, kFrameSelected, nullptr);
}

sFrameDescriptor* CQuorlithTq9::GetSlaveFrame(ChQuorlithDescr& channel, std::uint32_t syncTag) {
  const auto matches = HasTag(syncTag);
  if (channel.retainQueue) return channel.history.Find(matches);
  while (sFrameDescriptor* frame = channel.history.Get()) {
    if (matches(*frame)) return frame;
    ReleaseOneFrame(frame);
  }
  return nullptr;
}

int CQuorlithTq9::FSMCheckQueue(void* context, int) {
  auto& self = *static_cast<CQuorlithTq9*>(context);
  MultiCapture& capture = self.capture_;
  ChQuorlithDescr& master = *self.channels_[capture.master];
  const sMetaData& meta = capture.frames[capture.master]->Meta();
  if (meta.ChannelsInSync() < 2) {
    capture.frames[capture.master] = nullptr;
    self.GroupFlush(capture.master);
    return CFSM::instance->PostCallback(self.multiCapFSM_, kNoSet, nullptr);
  }

  self.ForEachIn(self.GroupOf(capture.master), [&](ChQuorlithDescr& slave) {
    if (&slave == &master || !capture.Names(slave.channel)) return;
    capture.frames[slave.channel] = self.GetSlaveFrame(slave, meta.SyncTag());
    capture.owned[slave.channel] = !slave.retainQueue;
    if (!capture.frames[slave.channel] && self.LogsWarnings())
      FFW_WARNING("no frame in slave channel %zu\n", slave.channel);
  });
  return CFSM::instance->PostCallback(self.multiCapFSM_, kSetComplete, nullptr);
}

void CQuorlithTq9::MultiCaptureStamp() {
  const sMetaData& master = capture_.frames[capture_.master]->Meta();
  const std::uint32_t stills =
      std::ranges::count_if(capture_.frames, [](const auto* frame) { return frame != nullptr; });
  StillLosses::SetBegin(master);
  for (std::uint64_t index = 0; index < kChannels; ++index) {
    if (!capture_.frames[index]) continue;
    channels_[index]->channelsInSync = stills;
    capture_.frames[index]->Meta().ae.bktMode = master.ae.bktMode;
    // A slave that was in no group when it kept the frame knew no master.
    capture_.frames[index]->Meta().masterChannel = capture_.master;
  }
}

void CQuorlithTq9::MultiCaptureSend(eCIspCaptureFrameType type, bool forceRetain) {
  const ChQuorlithDescr& master = *channels_[capture_.master];
  const auto send = [&](std::uint64_t index) {
    if (!capture_.frames[index]) return;
    ChQuorlithDescr& channel = *channels_[index];
    const bool retain = std::exchange(channel.retainQueue, channel.retainQueue || forceRetain);
    CaptureProcess(channel, *capture_.frames[index], type, master);
    channel.retainQueue = retain;
  };
  if (!master.frontPair) send(master.channel);
  for (std::uint64_t index = 0; index < kChannels; ++index)
    if (index != master.channel) send(index);
  if (master.frontPair) send(master.channel);
}

int CQuorlithTq9::FSMOutputMultiCap(void* context, int) {
  auto& self = *static_cast<CQuorlithTq9*>(context);
  MultiCapture& capture = self.capture_;
  if (capture.frames[capture.master]) {
    self.MultiCaptureStamp();
    const std::uint32_t ofSeries = std::exchange(self.stillChannelMask_, capture.channels);
    const bool inTwoRounds = capture.type == CISP_CAPTURE_FRAME_BOTH && !self.channels_[capture.master]->frontPair;
    if (inTwoRounds) self.MultiCaptureSend(CISP_CAPTURE_FRAME_MAIN, true);
    self.MultiCaptureSend(inTwoRounds ? CISP_CAPTURE_FRAME_SIFR : capture.type, false);
    self.stillChannelMask_ = ofSeries;
  }
  for (std::uint64_t index = 0; index < kChannels; ++index)
    if (capture.owned[index]) self.ReleaseOneFrame(capture.frames[index]);
  capture = {.requested = capture.requested, .channels = capture.channels};
  return CFSM::instance->PostCallback(self.multiCapFSM_, kSent, nullptr);
}
