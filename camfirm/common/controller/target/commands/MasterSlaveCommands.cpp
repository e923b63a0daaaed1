// Which camera of a group leads, and how many may follow it at once.

#include <bit>
#include <span>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CaptureParams.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

// Answers the host's commands that give the cameras of a group their roles. A table pairs each
// command with its handler. The two limit commands only count the channels of the group and print,
// while the parameter command is checked first and then passed to the capture object and the
// system configurator. The roles end up in shared state: a later choice of master reads the stats
// master stored here, and the slaves' frame skipping is changed only while masterSlaveSync is set.
constexpr char kLogSource[] = "common/controller/target/CDSControllerBase";

// The record may end after the slaves that it counts.
struct sCIspCmdChMultiCamMasterSlaveParamsSet {
  static constexpr std::uint32_t kSlavesMax = 4;
  // The slaves start at byte 24, so a record of this length holds none; NamesChannels measures the
  // longer ones.
  static constexpr std::uint16_t kShortest = 21;

  sCIspControllerCmdHdrCh header;
  sCICMasterParams master;
  std::uint8_t slaveCount;
  sCIspMultiCamSlaveConfig slaves[kSlavesMax];
};
using ParamsRecord = sCIspCmdChMultiCamMasterSlaveParamsSet;
static_assert(offsetof(ParamsRecord, slaves) == 24 && sizeof(sCIspMultiCamSlaveConfig) == 16);

}  // namespace

struct CDSControllerBase::MasterSlaveHandlers {
  using Controller = CDSControllerBase;

  // Returns the number of channels that the command is for, or nothing for a channel that a running session has left
  // out.
  static std::optional<int> GroupSize(const Controller& c, const CmdContext& command) {
    // Zero is a count here and not a failure, so the callers go on to print it.
    if (!command.IsMultiChannel()) return 0;
    const auto addressed = static_cast<std::uint32_t>(command.info.channel);
    if (c.session_.enabled && !command.ChannelMask() && !c.session_.GroupMask(addressed)) return std::nullopt;
    // Bits at or above channels_ are dropped before the count: with 6 channels the mask is 0x3F,
    // so a group of 0x4B becomes 0x0B, which counts as 3.
    return std::popcount(c.GroupOf(command, addressed) & ((1u << c.channels_) - 1));
  }

  // Nothing depends on the two limits.
  static int SlavesMaxSet(Controller& c, CmdContext& command) {
    const auto most = command.Value<std::uint16_t>();
    const auto count = GroupSize(c, command);
    if (!count) return kFailed;
    c.Print("[%s] CH = 0x%zx MultiCam Slave Property: maxNumActiveSlaveCams %d totalChInGroup %d\n", c.Name(),
            command.info.channel, most, *count);
    return 0;
  }

  static int FrameHistoriesMaxSet(Controller& c, CmdContext& command) {
    const auto most = command.Value<std::uint16_t>();
    const auto count = GroupSize(c, command);
    if (!count) return kFailed;
    c.Print("[%s] CH = 0x%zx MultiCam Quorlith Property: maxNumActiveQuorliths %d totalChInGroup %d\n", c.Name(),
            command.info.channel, most, *count);
    return 0;
  }

  static bool NamesChannels(const Controller& c, const CmdContext& command, const ParamsRecord& record) {
    // The count has to be checked first, because the span and the length below are built from it.
    if (record.slaveCount > ParamsRecord::kSlavesMax) return false;
    const std::span slaves(record.slaves, record.slaveCount);
    // Three slaves need 24 + 3 * 16 = 72 bytes. An empty list skips this test, since such a record
    // may end before byte 24.
    if (!slaves.empty() && !command.Holds(offsetof(ParamsRecord, slaves) + slaves.size_bytes())) return false;
    const sCICMasterParams& master = record.master;
    if (master.masterChannel >= c.channels_) return false;
    // The stats master's channel matters only when its mode is on; with mode 0 it is not looked
    // at.
    if (master.statsMasterMode != 0 && master.statsMasterChannel >= c.channels_) return false;
    return std::ranges::all_of(slaves, [&](const auto& slave) { return slave.channel < c.channels_; });
  }

  static int RolesSet(Controller& c, sDSCChannelInfo& info, const ParamsRecord& record) {
    const sCICMasterParams& master = record.master;
    CSystemConfigurator* board = CSystemConfigurator::instance;
    if (board) {
      board->StatsMasterModeSet(master.statsMasterMode);
      board->StatsMasterSet(master.statsMasterChannel);
    } else if (c.LogsErrors()) {
      FFW_ERROR("No CSystemConfigurator is created yet!");
    }
    // Outside a synchronisation the slaves keep the skipping state they had.
    if (c.switches_.masterSlaveSync) {
      for (const sCIspMultiCamSlaveConfig& slave : std::span(record.slaves, record.slaveCount))
        c.Channel(slave.channel).multiCam.skipsFrames = slave.frameRateMode == 0;
    }
    const int result = info.capture->MasterSlaveParamsSet(info.channel, master, record.slaveCount, record.slaves);
    if (board) {
      board->MasterChannelSet(info.channel, master.masterChannel);
      // 3A follows the stats master if its mode is on, else the master: with master 0 and stats
      // master 2, mode 1 gives 2 and mode 0 gives 0. Both channels are set even if the capture
      // object has refused the roles.
      board->Master3AChannelSet(info.channel,
                                master.statsMasterMode ? master.statsMasterChannel : master.masterChannel);
    }
    if (result == 0) c.PipelineFrequencyRequest(info);
    return result;
  }

  static int ParamsSet(Controller& c, CmdContext& command) {
    const auto record = command.Read<ParamsRecord>();
    int result = 0;
    // A command that is not multi-channel changes no roles and still returns 0. NamesChannels must
    // come before RolesSet, which uses the channels and the slave count as they are.
    if (command.IsMultiChannel())
      result = NamesChannels(c, command, record) ? RolesSet(c, command.info, record) : kFailed;
    c.Print("[%s] CH = 0x%zx previewMaster %d statsMasterMode %d statsMasterCh %d totalSlave %d\n", c.Name(),
            command.info.channel, record.master.masterChannel, record.master.statsMasterMode,
            record.master.statsMasterChannel, record.slaveCount);
    return result;
  }
};

CmdResult CDSControllerBase::MasterSlaveCommands(CmdContext& command) {
  using H = MasterSlaveHandlers;
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_MULTICAM_SLAVE_PROPERTY_SET, kPayloadOf<std::uint16_t>, H::SlavesMaxSet},
      {CISP_CMD_CH_MULTICAM_QUORLITH_SET, kPayloadOf<std::uint16_t>, H::FrameHistoriesMaxSet},
      {CISP_CMD_CH_MULTICAM_MASTER_SLAVE_PARAMS_SET, ParamsRecord::kShortest, H::ParamsSet},
  };
  return RunCommand(kCommands, *this, command);
}
