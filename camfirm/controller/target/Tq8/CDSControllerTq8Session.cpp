// Multi-camera sessions: tells the control loops and the frame history which channels run in step.

#include <algorithm>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/MultiCamSession.h"
#include "camfirm/common/controller/target/commands/SessionRecords.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/filters/Quorlith/CQuorlith.h"
#include "camfirm/filters/Quorlith/QuorlithProperties.h"

namespace {

// Starts, ends and reports sessions in which several cameras run in step. SessionBegin turns the
// host's groups into channel masks and a table from channel to group, and SessionTell hands these
// to the exposure and white balance loops, the frame history and the algorithm control. SessionEnd
// undoes this from the same session record, which is why it clears the record last.
constexpr char kLogSource[] = "controller/target/Tq8/CDSControllerTq8";

constexpr std::uint32_t kSyncInStep = 1;
constexpr std::uint8_t kLoopChannels = 4;  // the entries of the group table that the control loops take

// A null table takes the loops out of the session. Either loop may be absent.
void LoopsTell(const sDSCChannelInfo& info, const std::uint8_t* groups) {
  if (info.ae) info.ae->MultiCamSessionSet(info.channel, kLoopChannels, groups);
  if (info.awb) info.awb->MultiCamSessionSet(info.channel, kLoopChannels, groups);
}

}  // namespace

// The command is read when a session begins and may be null when one ends. SessionEnd resets the
// whole record, the enabled flag with it.
int CDSControllerTq8::EnableMultiCamSession(bool on, CHostCommand* command) {
  session_.enabled = on;
  const int result = on ? SessionBegin(*command) : SessionEnd();
  if (frameHistory_) frameHistory_->CurrTMSyncInfo();
  return result;
}

int CDSControllerTq8::SessionBegin(const CHostCommand& command) {
  const auto request = command.Read<sCIspCmdMultiCamSessionCreate>();
  // The masks below are built up bit by bit, so bits from an earlier session have to go first.
  session_.GroupsClear();
  // Cut to the size of the group table, which bounds the loop below.
  session_.groups = std::min<std::uint32_t>(request.groups, sDSCSession::kGroups);
  for (std::uint8_t index = 0; index < session_.groups; ++index) {
    const auto& group = request.group[index];
    // A group that does not run in step gets no mask. If it is the only one and holds exactly the
    // front channels, that is noted in a flag instead.
    if (group.syncType != kSyncInStep) {
      if (request.groups == 1 && group.channelMask == sDSCSession::kFrontChannels) session_.frontSyncGroup = true;
      continue;
    }
    std::uint32_t& mask = session_.groupMask[index];
    for (std::uint32_t channel = 0; channel < channels_; ++channel) {
      // The shift binds tighter than the mask: for a channel mask of 6, channel 1 gives 3 & 1,
      // which is 1, and channel 0 gives 0.
      if (!(group.channelMask >> channel & 1)) continue;
      const sDSCChannelInfo& info = Channel(channel);
      // While the mask is still 0 this is the group's first channel, and it becomes the clock
      // master: channel 1 for a channel mask of 6. The test must therefore stay ahead of the line
      // that adds the bit.
      if (mask == 0 && info.capture) info.capture->PropertyWrite(channel, PAIR_PROPERTY_CLOCK_MASTER, channel);
      session_.group[channel] = index;
      mask |= 1u << channel;
    }
  }
  if (frameHistory_) SessionTell();
  return 0;
}

void CDSControllerTq8::SessionTell() {
  std::uint32_t rear = 0, front = 0;
  for (const std::uint32_t mask : session_.groupMask) {
    // Ends once no bit is left at or above the channel, so a mask of 4 covers channels 0 to 2. All
    // of them get the same table.
    for (std::uint32_t channel = 0; mask >> channel != 0; ++channel) LoopsTell(Channel(channel), session_.group);
    // A group with both rear and front channels counts as rear.
    if (mask & sDSCSession::kRearChannels)
      rear = mask;
    else if (mask & sDSCSession::kFrontChannels)
      front = mask;
  }
  const bool synchronised = rear != 0 || front != 0;
  frameHistory_->PropertyWrite(synchronised, QUORLITH_PROPERTY_SYNC_ENABLE, 1);
  frameHistory_->MultiCamSessionsCreate(synchronised, session_.groups, session_.groupMask, session_.group);
  // Called without a rear group too, with a mask of 0.
  algoControl_->MSControlEnable(rear);
}

// Frees the loops of the channels in the session's mask, then the frame history, whose result is
// returned.
int CDSControllerTq8::SessionEnd() {
  for (std::uint32_t channel = 0; channel < channels_; ++channel) {
    if (!(session_.channelMask >> channel & 1)) continue;
    // A channel without a sensor is reported and skipped, and the others are still released.
    if (ChannelSensorAvailableGet(channel))
      LoopsTell(Channel(channel), nullptr);
    else if (LogsWarnings())
      FFW_WARNING("\x1b[31m\"FATAL: ch[%d] sensor not available\"\x1b[39m", channel);
  }
  int result = 0;
  if (frameHistory_)
    result = frameHistory_->MultiCamSessionsCreate(false, sDSCSession::kChannels, session_.groupMask, session_.group);
  session_ = {};
  return result;
}

void CDSControllerTq8::SetMultiCamBit(std::uint32_t channel, std::uint32_t channelMask, bool set) {
  // The base updates its own state first; a channel that leaves the session then also loses its
  // forced session type.
  CDSControllerBase::SetMultiCamBit(channel, channelMask, set);
  if (!set) Channel(channel).flow.sessionType = sDSCFlow::kNotForced;
}

// The status travels both ways: the host's request goes in, and the filled structure is written
// back even if the query fails.
int CDSControllerTq8::ProcessMultiCamSessionStatusCommand(CHostCommand& command) {
  auto status = command.Read<sCIspCmdMultiCamSessionStatus>();
  const int result = flow_->MultiCamSesionStatusGet(&status);
  command.Write(status);
  return result;
}
