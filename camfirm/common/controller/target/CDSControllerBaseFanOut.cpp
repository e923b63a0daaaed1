// Finds the channels that a command is for, as one to a master may also be for its slaves, and refuses what a channel
// can't serve at the moment.

#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/CommandTraits.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr char kLogSource[] = "common/controller/target/CDSControllerBase";

std::uint32_t MasterOf(std::uint32_t channel) {
  return CSystemConfigurator::instance ? CSystemConfigurator::instance->MasterChannelGet(channel) : channel;
}

bool IsForStatsMaster(const CHostCommand& command, std::uint16_t code) {
  // Capture preparation is for it in one of its forms.
  constexpr std::uint32_t kWithStatistics = 1;
  if (code == CISP_CMD_CH_COMMAND_CAPTURE_PREPARE) return command.Word(1) == kWithStatistics;
  return Has(code, kForStatsMaster);
}

}  // namespace

std::uint32_t CDSControllerBase::MultiChannelCommandCheck(const CHostCommand& command,
                                                          std::uint16_t (&channels)[kChannelsPerCommand]) {
  std::uint32_t count = 0;
  const auto add = [&](std::uint32_t channel) {
    if (channel < channels_ && count < kChannelsPerCommand) channels[count++] = static_cast<std::uint16_t>(channel);
  };

  const std::uint16_t code = command.Code();
  const std::uint32_t addressed = command.Channel();
  if (addressed < channels_) {
    const CommandTargets targets = TargetsOf(command, code, addressed);
    add(targets.first);
    for (std::uint32_t channel = 0; channel < channels_; ++channel)
      if (targets.others >> channel & 1) add(channel);
  }
  if (count == 0 && LogsErrors()) FFW_ERROR("MultiChannelCommandCheck chTot=0! id = 0x%x", code);
  return count;
}

CDSControllerBase::CommandTargets CDSControllerBase::TargetsOf(const CHostCommand& command, std::uint16_t code,
                                                               std::uint32_t addressed) const {
  const bool isForStatsMaster = UseWideAsStats3AMaster(Channel(addressed)) && IsForStatsMaster(command, code);
  if (!switches_.masterSlaveSync || !command.IsMultiChannel())
    return {isForStatsMaster && IsRear(addressed) ? kWideChannel : addressed, 0};

  const bool isForGroup = Has(code, kForGroup);
  const std::uint32_t master = MasterOf(addressed);
  if (!IsRear(master))
    return {master, isForGroup ? 1u << (master == kFrontChannel ? kInfraredChannel : kFrontChannel) : 0};

  const std::uint32_t first = isForStatsMaster || Has(code, kForWide) ? kWideChannel : master;
  const std::uint32_t takers = TakersOf(code);
  return {takers >> first & 1 ? first : CSystemConfigurator::kNoChannel,
          isForGroup ? GroupOf(command, first) & takers & ~(1u << first) : 0};
}

bool CDSControllerBase::IsForMultiCam(const CHostCommand& command) const {
  return command.IsMultiChannel() || (switches_.masterSlaveSync && switches_.multiBit);
}

std::uint32_t CDSControllerBase::GroupOf(const CHostCommand& command, std::uint32_t channel) const {
  if (const std::uint32_t mask = command.ChannelMask()) return mask;
  if (const std::uint32_t mask = session_.GroupMask(channel)) return mask;
  return ThisBoard().rearGroup;
}

std::uint32_t CDSControllerBase::TakersOf(std::uint16_t code) const {
  std::uint32_t takers = 0;
  for (std::uint64_t channel = 0; channel < channels_; ++channel)
    if (IsValidFor(Channel(channel), code)) takers |= 1u << channel;
  return takers;
}

bool CDSControllerBase::IsValidFor(const sDSCChannelInfo& info, std::uint16_t code) {
  const bool lacksWhiteBalance = !info.awb && Has(code, kNeedsWhiteBalance);
  const bool lacksFocus = !info.module.hasFocus && Has(code, kNeedsFocus);
  return !lacksWhiteBalance && !lacksFocus;
}

CmdResult CDSControllerBase::RefusalOf(CmdContext& command) const {
  const sDSCChannelInfo& info = command.info;
  const auto needs = [code = command.Code()](CommandTrait trait) { return Has(code, trait); };
  if (needs(kNeedsRawFrames) && !info.reprocess.IsRaw())
    return kFailed;  // A stream would wait for it, and stand still.
  if (needs(kNeedsFrames) && !info.flow.streaming) {
    command.Auxiliary(AUXILIARY_NOT_STREAMING);
    return 0;
  }
  // The preflash burns until exposure and white balance have measured it.
  if (needs(kNeedsFlash) && !(info.exposure.enabled && info.whiteBalance.enabled)) {
    if (LogsErrors()) FFW_ERROR("CH = 0x%x: nothing would measure the flash\n", static_cast<int>(info.channel));
    return kFailed;
  }
  if (needs(kNeedsFlash) && !IsExposureFree(info, AE_SEQUENCE_FLASH)) return kFailed;
  if (needs(kNeedsExposure) && !IsExposureFree(info, AE_SEQUENCE_BRACKETS)) return kFailed;
  return std::nullopt;
}

int CDSControllerBase::ChannelCommandPreprocess(CmdContext& command, bool force) {
  command.Reply(0);
  const std::uint16_t code = command.Code();
  if (force || Has(code, kNeverIgnored)) return 0;
  Print("%s: command 0x%x ignored by fw!\n", Name(), code);
  return 1;
}
