// The multi-camera mode of hosts that create no session, and the depth engine's range.

#include "camfirm/controller/target/Tq11/CDSControllerTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "camfirm/filters/PDE/CPDEProc.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr char kLogSource[] = "controller/target/Tq11/CDSControllerTq11";

constexpr std::uint8_t kGroupedChannels = 4;

}  // namespace

struct CDSControllerTq11::ModeHandlers {
  using Controller = CDSControllerTq11;

  // All channels that are enabled this way form one group.
  static int MultiCamEnable(Controller& c, CmdContext& command) {
    sDSCSession& session = c.session_;
    sDSCChannelInfo& info = command.info;
    if (session.enabled) {
      if (c.LogsWarnings())
        FFW_WARNING("MultiCamSession Active, ignore old API, Cnt %d activeChMask %x", session.channels,
                    session.channelMask);
      return 0;
    }
    info.multiCam.member = command.Flag();
    if (!info.multiCam.member || (session.channelMask >> info.channel & 1)) return 0;

    session.channelMask |= 1u << info.channel;
    for (std::uint32_t channel = 0; channel < kGroupedChannels; ++channel)
      session.group[channel] = session.channelMask >> channel & 1 ? 0 : sDSCSession::kNoGroup;
    if (++session.channels == 1) return 0;
    session.groupMask[0] |= session.channelMask;
    const int result = info.ae ? info.ae->MultiCamSessionSet(info.channel, kGroupedChannels, session.group) : 0;
    return info.awb ? info.awb->MultiCamSessionSet(info.channel, kGroupedChannels, session.group) : result;
  }

  static int OutOfBoundDepthEnable(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    if (c.depth_) c.depth_->EnableOutOfBoundDepth(info.channel, command.Flag());
    c.Print("[%s] CH = 0x%zx Out of bound depth enable: %d\n", c.Name(), info.channel, command.Value<std::uint8_t>());
    return 0;
  }
};

CmdResult CDSControllerTq11::ModeCommands(CmdContext& command) {
  static constexpr CmdRow<CDSControllerTq11> kCommands[] = {
      {CISP_CMD_CH_MULTI_CAM_ENABLE, kFlagPayload, ModeHandlers::MultiCamEnable},
      {CISP_CMD_CH_OUT_OF_BOUND_DEPTH_ENABLE, kFlagPayload, ModeHandlers::OutOfBoundDepthEnable},
  };
  return RunCommand(kCommands, *this, command);
}
