// The synchronisation of a master camera with its slaves, set files, properties and single settings.

#include "camfirm/bases/ImageSensorRecords.h"
#include "camfirm/common/controller/target/commands/ExposureValues.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/Algorithm/3A/AEProperties.h"
#include "camfirm/ffw64_rtxc/board/CachedView.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CWired.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Algorithm/3A/CLTM.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/filters/Quorlith/CQuorlith.h"
#include "camfirm/filters/Quorlith/QuorlithProperties.h"
#include "camfirm/protocol/CameraChannels.h"

namespace {

// Keeps master and slave cameras in step, and carries set files, properties and single settings
// from the host to the objects that own them. SyncSet splits into SyncJoin and SyncLeave, which
// change the mask of synchronised channels in the system configurator and, outside a session, tell
// the back end. The masterSlaveSync switch that SyncSet leaves behind decides how a later skipping
// ratio is read. BackEndSyncRenew rebuilds the back end's state from the stored mask. Commands
// that need the filters sit in a table of their own, tried second.
enum eSyncMode : std::uint32_t { kOff = 0, kMaster = 1, kSlave = 2, kExternal = 3, kSensorMaster = 4 };

constexpr std::uint32_t kPairSyncStop = 2;  // Values of PAIR_PROPERTY_SYNC_CONTROL.
constexpr std::uint32_t kPairSyncStart = 3;

// Two payloads share this shape: address and size for a set file, id and value for a property.
struct sTwoWords {
  std::uint32_t first;
  std::uint32_t second;
};

}  // namespace

struct CDSControllerBase::ModeHandlers {
  using Controller = CDSControllerBase;

  static int SetFileLoad(Controller& c, CmdContext& command) {
    const auto [address, size] = command.Value<sTwoWords>();
    // The range comes from the host, so it is checked before the address is turned into a pointer.
    if (!InSharedWindow(address, size)) return kFailed;
    auto* file = reinterpret_cast<std::uint8_t*>(BSP_SHARED_CACHED_VIRTUAL_VP(address));
    auto* shared = reinterpret_cast<void*>(std::uintptr_t{address});
    // Declared ahead of the cache calls, so that it is destroyed last and covers the load as well
    // as the final clean.
    const CWired wired(shared, size);
    // The host has written the file through its own view of the memory. The cached view is dropped
    // before the load so that stale data are not taken for the file.
    CachedViewForget(shared, size);
    // With a hardware id of 0 the file is not run, and the command still succeeds.
    if (command.info.module.hardwareId != 0) c.SetFileLoad(command.info, file, size);
    CachedViewClean(shared, size);  // the file's commands have left their answers in it
    return 0;
  }

  static int PropertyWrite(Controller& c, CmdContext& command) {
    const auto [id, value] = command.Value<sTwoWords>();
    return dsc::Traced(c, command, c.PropertyWrite(command.info.channel, id, value),
                       "[%s] CH = 0x%x   Property Write [0x%x = 0x%x] %s\n", id, value);
  }

  static int PropertyRead(Controller& c, CmdContext& command) {
    auto property = command.Value<sTwoWords>();
    const int result = c.PropertyRead(command.info.channel, property.first, &property.second);
    // The pair is written back even after a failed read: the id is unchanged, and the result tells
    // whether the value counts.
    command.SetValue<sTwoWords>(property);
    return result;
  }

  static int Diagnosis(Controller& c, CmdContext& command) {
    return c.PerformDiagnosis(command.info, command.ChannelWord(), command.Value<std::uint32_t>());
  }

  // Within a session, the session's own commands tell the back end.
  static int BackEndSyncSet(Controller& c, std::uint64_t channel, std::uint32_t controlMask, std::uint32_t mask) {
    // The results are joined with OR, so that a failure does not stop the later calls. Nonzero
    // means that at least one failed, but the value need not be the code of any of them.
    int result = c.algoControl_->MSControlEnable(controlMask);
    result |= c.frameHistory_->MSControlEnable(mask);
    return result | c.frameHistory_->PropertyWrite(channel, QUORLITH_PROPERTY_SYNC_ENABLE, mask != 0);
  }

  static int SyncLeave(Controller& c, sDSCChannelInfo& info, std::uint32_t mode) {
    CSystemConfigurator& system = *CSystemConfigurator::instance;
    info.capture->PropertyWrite(info.channel, PAIR_PROPERTY_SYNC_CONTROL, kPairSyncStop);
    // Only a full stop takes the channel out of the mask: channel 1 leaving 0b0111 gives 0b0101.
    // The external and sensor master modes leave the bit in place.
    if (mode == kOff) system.MasterSlaveMaskSet(system.MasterSlaveMaskGet() & ~(1u << info.channel));
    // The back end's controls are shared by the channels, and a running session looks after them
    // itself.
    if (mode == kOff && !c.session_.enabled) {
      c.algoControl_->MSControlEnable(0);
      c.frameHistory_->MSControlEnable(0);
    }
    // The channel no longer follows anyone, neither as a camera nor for 3A.
    system.MasterChannelSet(info.channel, CSystemConfigurator::kNoChannel);
    system.Master3AChannelSet(info.channel, CSystemConfigurator::kNoChannel);
    int result = info.ltm ? info.ltm->MSControlEnable(false) : 0;
    if (!c.session_.enabled) result |= c.frameHistory_->PropertyWrite(info.channel, QUORLITH_PROPERTY_SYNC_ENABLE, 0);
    const std::uint32_t sensorSync = mode == kExternal       ? SENSOR_SYNC_EXTERNAL
                                     : mode == kSensorMaster ? SENSOR_SYNC_MASTER
                                                             : SENSOR_SYNC_OFF;
    info.capture->PropertyWrite(info.channel, IC_PROPERTY_SENSOR_SYNC_MODE, sensorSync);
    return result;
  }

  static int SyncJoin(Controller& c, sDSCChannelInfo& info, bool asMaster) {
    // A slave counts as front whatever its channel is; only a master on a rear channel takes the
    // rear path.
    const bool front = !asMaster || !IsRear(info.channel);
    std::uint32_t mask = asMaster ? c.session_.GroupMask(info.channel) : 0;
    // A master without a session group, and any slave, falls back to the fixed group of its side.
    if (mask == 0) mask = front ? sDSCSession::kFrontChannels : ThisBoard().rearGroup;

    CSystemConfigurator& system = *CSystemConfigurator::instance;
    info.capture->PropertyWrite(info.channel, PAIR_PROPERTY_SYNC_CONTROL, kPairSyncStart);
    const int result = info.ltm ? info.ltm->MSControlEnable(asMaster) : 0;
    // Bits are only added, so that cameras which joined earlier stay in the mask; SyncLeave takes
    // them out one at a time.
    system.MasterSlaveMaskSet(system.MasterSlaveMaskGet() | mask);
    // The control mask is 0 for the front and the whole group for the rear, while the frame
    // history gets the group in both cases. BackEndSyncRenew follows the same rule.
    return c.session_.enabled ? result : BackEndSyncSet(c, info.channel, front ? 0 : mask, mask);
  }

  static int SyncSet(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto mode = command.Value<std::uint32_t>();
    // A session gives channels that it leaves out a group number of kGroups or more; such a
    // channel cannot lead.
    if (mode == kMaster && c.session_.enabled && c.session_.group[info.channel] >= sDSCSession::kGroups) return kFailed;
    const bool joins = mode == kMaster || mode == kSlave;
    const int result = joins                   ? SyncJoin(c, info, mode == kMaster)
                       : mode <= kSensorMaster ? SyncLeave(c, info, mode)
                                               : 0;
    // Any mode but master and slave clears the switch, even one above kSensorMaster, which changes
    // nothing else and returns 0. SkippingRatioSet and the master and slave parameters read it.
    c.switches_.masterSlaveSync = joins;
    return dsc::Traced(c, command, result, "[%s] CH = 0x%x MS_SYNC_SET mode [%u] %s\n", mode);
  }

  static int MasterSelect(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    CSystemConfigurator& system = *CSystemConfigurator::instance;
    const auto master = command.Value<std::uint32_t>();
    // Checked before anything is changed, so a refused master leaves the old one in place.
    if (master >= c.channels_) return kFailed;
    const int result = info.capture->PropertyWrite(info.channel, PAIR_PROPERTY_REFERENCE, master);
    system.MasterChannelSet(info.channel, master);
    // A stats master set earlier keeps the lead for 3A: if it is 2 and its mode is on, selecting
    // master 0 moves the camera's master to 0 and leaves 3A on 2.
    system.Master3AChannelSet(info.channel, system.StatsMasterModeGet() ? system.StatsMasterGet() : master);
    c.SlaveCameraFrameSkippingControl(info);
    if (result == 0) c.PipelineFrequencyRequest(info);
    return dsc::Traced(c, command, result, "[%s] CH = 0x%x Select Master [%u] %s\n", master);
  }

  static int SkippingRatioSet(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto ratio = command.Value<std::uint32_t>();
    int result = 0;
    // Ratio 0 has two readings. In a synchronisation it hands the skipping to
    // SlaveCameraFrameSkippingControl and leaves skipRatio as it was; outside one it is written as
    // an interval like any other number.
    info.multiCam.skipsFrames = c.switches_.masterSlaveSync && ratio == 0;
    if (info.multiCam.skipsFrames) {
      c.SlaveCameraFrameSkippingControl(info);
    } else {
      result = info.capture->PropertyWrite(info.channel, PAIR_PROPERTY_SKIP_INTERVAL, ratio);
      info.multiCam.skipRatio = ratio;
    }
    if (result == 0) c.PipelineFrequencyRequest(info);
    return dsc::Traced(c, command, result, "[%s] CH = 0x%x Frame Skipping Ratio Master [%u] %s\n", ratio);
  }

  static int MinSkippingRatioSet(Controller& c, CmdContext& command) {
    const auto ratio = command.Value<std::uint32_t>();
    // Ratios 0 and 1 enable the enqueueing of frames, and 2 or more turns it off.
    c.frameHistory_->EnqueueFrameEnable(command.info.channel, ratio < 2, command.IsMultiChannel());
    return dsc::Traced(c, command, 0, "[%s] CH = 0x%x Min Frame Skipping Ratio Master [%u] %s\n", ratio);
  }

  static int MinimumGainPriority(Controller& c, CmdContext& command) {
    const auto value = command.Value<std::uint32_t>();
    // The value goes unchanged to the pair's long exposure property.
    const int result = command.info.capture->PropertyWrite(command.info.channel, PAIR_PROPERTY_LONG_EXPOSURE, value);
    return dsc::Traced(c, command, result, "[%s] CH = 0x%x MS MinGain Priority [%u] %s\n", value);
  }

  static int StreamingModeSet(Controller&, CmdContext& command) {
    command.info.overrides.flowType = command.Value<std::uint16_t>();
    return 0;
  }

  static int EVMinusEnable(Controller&, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    // This row is also tried for channels without filters, so a missing auto-exposure is accepted
    // and ignored.
    if (info.ae)
      info.ae->PropertyWrite(info.channel, AE_PROPERTY_EV_MINUS_ENABLE, command.Value<std::uint16_t>(), kForEver);
    return 0;
  }
};

void CDSControllerBase::BackEndSyncRenew() {
  const std::uint32_t all = CSystemConfigurator::instance->MasterSlaveMaskGet(),
                      rear = all & sDSCSession::kRearChannels;
  // If any rear channel is in the mask, both masks hold the rear ones alone; if none is, control
  // gets 0 and the history gets the whole mask. Were channels 0 and 1 the rear ones, 0x7 would
  // give 0x3 twice, and 0x4 would give 0 and 0x4. An empty mask turns the synchronisation off.
  ModeHandlers::BackEndSyncSet(*this, currentChannel_, rear, rear ? rear : all);
}

CmdResult CDSControllerBase::ModeCommands(CmdContext& command) {
  using H = ModeHandlers;
  static constexpr CmdRow<CDSControllerBase> kAlways[] = {
      {CISP_CMD_CH_PROPERTY_WRITE, kPayloadOf<sTwoWords>, H::PropertyWrite},
      {CISP_CMD_CH_PROPERTY_READ, kPayloadOf<sTwoWords>, H::PropertyRead},
      {CISP_CMD_CH_DIAG, kPayloadOf<std::uint32_t>, H::Diagnosis},
      {CISP_CMD_CH_DSC_STREAMING_MODE_SET, kPayloadOf<std::uint16_t>, H::StreamingModeSet},
      {CISP_CMD_CH_AE_EV_MINUS_ENABLE, kPayloadOf<std::uint16_t>, H::EVMinusEnable},
  };
  // These handlers use the capture object, the algorithm control and the frame history without
  // asking for them. A handler that needs one of the three belongs here and not in kAlways.
  static constexpr CmdRow<CDSControllerBase> kWithFilters[] = {
      {CISP_CMD_CH_SET_FILE_LOAD, kPayloadOf<sTwoWords>, H::SetFileLoad},
      {CISP_CMD_CH_MS_SYNC_SET, kPayloadOf<std::uint32_t>, H::SyncSet},
      {CISP_CMD_CH_MS_SELECT_MASTER, kPayloadOf<std::uint32_t>, H::MasterSelect},
      {CISP_CMD_CH_FRAME_SKIPPING_RATIO, kPayloadOf<std::uint32_t>, H::SkippingRatioSet},
      {CISP_CMD_CH_MIN_FRAME_SKIPPING_RATIO, kPayloadOf<std::uint32_t>, H::MinSkippingRatioSet},
      {CISP_CMD_CH_MS_MINIMUM_GAIN_PRIORITY_ENABLE, kPayloadOf<std::uint32_t>, H::MinimumGainPriority},
  };
  if (const CmdResult result = RunCommand(kAlways, *this, command)) return result;
  // Reached only if the first table gave no result. The condition covers all that the second
  // table's handlers take for granted.
  return RunCommandIf(command.info.capture && algoControl_ && frameHistory_, kWithFilters, *this, command);
}
