/*
 * Builds, resets and clears the state that the filter keeps for its four channels. The constructor
 * gives each channel a descriptor, default parameters and a state machine before it calls Spawn
 * and Setup. Starting a channel resets its drop counters, and stopping it ends its work and
 * empties its history. The frames of all histories come from one pool, so each path that drops a
 * history hands its frames back there.
 */
#include "camfirm/filters/Quorlith/CQuorlith.h"

#include <memory>

#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/filters/Quorlith/QuorlithChannel.h"
#include "camfirm/protocol/CameraChannels.h"

namespace {

constexpr std::uint64_t kStackBytes = 2048;
constexpr std::uint32_t kDefaultDropGrace = 30;

}  // namespace

CQuorlith::CQuorlith(const char* name, CObject* parent, int priority, std::uint64_t framePoolSize)
    : CMultiFilter(name, parent, priority, kChannels, kChannels, 1, 1, CQUORLITH_INPUTS, CQUORLITH_OUTPUTS,
                   CQUORLITH_POOLS),
      framePoolSize_(framePoolSize),
      framePool_(framePoolSize) {
  for (std::uint64_t channel = 0; channel < kChannels; ++channel) {
    channels_[channel] = new ChQuorlithDescr(this, channel, framePoolSize);
    // An override in a derived class does not run during this constructor, so such a class has to
    // apply its own defaults afterwards.
    CQuorlith::ParamReset(channel);
    char machineName[kNameBytes];
    channels_[channel]->multiPass =
        MachineCreate(multiPassChFSMDefinition, NameAppend(machineName, "MultiPassFSMCh", static_cast<int>(channel)),
                      channels_[channel]);
  }
  Spawn(kStackBytes, 0, nullptr, true);
  Setup();
}

CQuorlith::~CQuorlith() {
  for (ChQuorlithDescr* channel : channels_) {
    // The frames go back while the pool still exists, as members are destroyed after this body.
    // The machine goes before the channel that it has as its context.
    FlushQuorlith(*channel);
    if (channel->multiPass) CFSM::instance->Delete(channel->multiPass);
    delete channel;
  }
}

CFSM::Machine* CQuorlith::MachineCreate(const sCFSMElem* definition, const char* name, void* context) {
  constexpr std::uint32_t kEventRing = 5, kSpare = 16;
  return CFSM::instance ? CFSM::instance->Create(definition, name, context, 0, kEventRing, kSpare, kDbgErrors)
                        : nullptr;
}

void CQuorlith::ParamReset(std::uint64_t channel) {
  // In place, because the record is too large for a temporary on this task's stack.
  quorlith::ChannelParams* params = channels_[channel];
  // Only the ChannelParams base is rebuilt. What ChQuorlithDescr adds to it keeps its value.
  std::destroy_at(params);
  std::construct_at(params);
  params->flashMultiPass = channel != kInfraredChannel;
}

void CQuorlith::ChannelStarted(std::uint64_t index) {
  ChQuorlithDescr& channel = *channels_[index];
  channel.dropsInWindow = channel.failedPosts = 0;
  channel.dropGrace = kDefaultDropGrace;
  const CSystemConfigurator* system = CSystemConfigurator::instance;
  // Read again at each start, and false without a configurator. Channels of the rear pair keep the
  // value they had.
  if (!IsInRearPair(index)) channel.frontPair = system && system->FrontPairSyncGet();
}

// ParamReset is not called here, so parameters that no step below touches outlast a stop.
void CQuorlith::ChannelStopped(std::uint64_t index) {
  ChQuorlithDescr& channel = *channels_[index];
  MultiPassAbort(channel);
  ResetCaptureParams(channel);
  ClearCachedSetting(channel);  // Its buffers' pools go with the channel.
  channel.hueMap.Reset();
  FlushQuorlith(channel);
  channel.depth = 0;
  channel.ltmLock = false;
  channel.slaveProcMode = QUORLITH_SLAVE_PROC_FULL;
}

void CQuorlith::Stopped() {
  for (ChQuorlithDescr* channel : channels_) ClearCachedSetting(*channel);
}

std::uint64_t CQuorlith::OutputOf(const ChQuorlithDescr& channel, eCQuorlithOutput output) const {
  return OutputIndexGet(channel.channel, 0, output);
}

CBufferPool* CQuorlith::PoolOf(const ChQuorlithDescr& channel, eCQuorlithPool pool) const {
  return Pool(PoolIndexGet(channel.channel, 0, pool));
}

void CQuorlith::ReleaseOneFrame(sFrameDescriptor* frame) { framePool_.Return(frame); }

// An empty history is allowed, so the destructor can flush a channel that ChannelStopped has
// already emptied.
void CQuorlith::FlushQuorlith(ChQuorlithDescr& channel) {
  while (sFrameDescriptor* frame = channel.history.Get()) ReleaseOneFrame(frame);
}

// The history is left alone, so stored frames can still become stills.
void CQuorlith::ReleaseInternalBuffers(ChQuorlithDescr& channel) {
  channel.referenceLtm.Reset();
  channel.referenceMetaData.Reset();
  channel.hueMap.Reset();
}

int CQuorlith::Info() const {
  CMultiFilter::Info();
  for (const ChQuorlithDescr* channel : channels_) {
    if (!channel) continue;
    outputter_("  CH %d\n", static_cast<int>(channel->channel));
    if (channel->multiPass) CFSM::instance->Log(channel->multiPass, outputter_);
    // Printed as dropped frames, this is failedPosts, which counts from the channel's last start.
    outputter_("  frameDropped=%d\n", channel->failedPosts);
  }
  return 0;
}
