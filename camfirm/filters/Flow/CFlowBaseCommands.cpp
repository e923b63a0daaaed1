// Sends each public operation to the flow's task, and carries out there what all hardware generations have in common.

#include <algorithm>

#include "camfirm/filters/Flow/CFlowBase.h"
#include "camfirm/filters/Flow/FlowChannel.h"
#include "camfirm/filters/Flow/FlowCommands.h"

namespace {

constexpr char kLogSource[] = "filters/Flow/CFlowBase";

// Properties 0x2000 to 0x2007; 0x2100 to 0x2107 are the same.
constexpr std::uint32_t kSecondPropertySet = 0x100;
// The enumerators count up from 0x2000, so their order is their numbering: kDumpTables is 0x2003
// and kDumpRegistersLong 0x2007. An entry inserted in the middle would renumber those after it.
enum eProperty : std::uint32_t {
  kDebugLevels = 0x2000,
  kFirstFlag,
  kDumpRegisters,
  kDumpTables,
  kSpare,
  kSecondFlag,
  kDumpRegisterImage,
  kDumpRegistersLong,
};

}  // namespace

// The outcome travels back inside the command record: CmdProcessor stores CmdSetupFlow's result in
// it and replies. What Ask itself returns is not used. A channel out of range gets no reply, so
// the result then stays as FlowCmd::Setup initialises it.
int CFlowBase::SetupFlow(const sFlowBaseSetupInfo* info, std::uint64_t channel) {
  FlowCmd::Setup setup{info};
  CChannelCmd::Ask(*this, channel, &setup);
  return setup.result;
}

// Only the pointer is sent, and the flow's task dereferences it without a check. The record must
// not be null and has to stay valid until the call returns.
int CFlowBase::StartFlow(const sFlowBaseStartInfo* info, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::Start{info});
}

int CFlowBase::StopFlow(std::uint64_t channel) { return CChannelCmd::Send(*this, channel, FlowCmd::Stop{}); }
int CFlowBase::ExitFlow(std::uint64_t channel) { return CChannelCmd::Send(*this, channel, FlowCmd::Exit{}); }

int CFlowBase::UpdateAlgData(const sFlowBaseAlgDataInfo* info, std::uint64_t, std::uint32_t* frame,
                             std::uint64_t channel) {
  // The caller's info->frame goes along as the frame number, and CmdProcessor acts only if it is
  // 0. With 0 and a channel whose seqNum is 41, the caller gets 41. With 7 nothing is applied, no
  // reply is made, and the caller gets 7 back.
  FlowCmd::AlgDataUpdate update{info, info->frame};
  const int result = CChannelCmd::Ask(*this, channel, &update);
  if (frame) *frame = update.frame;
  return result;
}

// Here the record is dereferenced in the caller's task, before anything is sent, so config must
// not be null even for a channel that would be refused.
int CFlowBase::UpdateInputConfig(const sFlowBaseInputConfig* config, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::InputConfig{*config});
}

int CFlowBase::EnableDma(std::uint32_t group, std::uint32_t bit, bool enable, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::DmaEnable{group, bit, enable});
}

int CFlowBase::StatsBufferConfig(const sFlowBaseStatsBufferInfo* info, std::uint32_t instance, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::StatsBuffer{instance, *info});
}

int CFlowBase::ConfigOutStreamSelect(eFlowBaseOutStrmSelect select, std::uint32_t pass, std::uint64_t channel,
                                     bool enable, bool toSink) {
  return CChannelCmd::Send(*this, channel, FlowCmd::OutStreamSelect{select, pass, enable, toSink});
}

// The command carries the address of the array and its length, not the entries, so the array must
// outlive the call.
int CFlowBase::ConfigOutStream(eFlowBaseOutStrmSelect select, const sFlowBaseOutStrmConfig* configs,
                               std::uint32_t count, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::OutStreams{select, configs, count});
}

int CFlowBase::EnableSyncOutput(bool enable, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::SyncOutputEnable{enable});
}

int CFlowBase::PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) {
  return CChannelCmd::Send(*this, channel, FlowCmd::PropertyWrite{id, value});
}

int CFlowBase::StartCTF(eDMAPixelFormat format, eFEPixelPackType pack, bool first, bool second, std::uint16_t width,
                        std::uint16_t height, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::CTFStart{format, pack, {width, height}, first, second});
}

int CFlowBase::StopCTF(std::uint64_t channel, bool unused) {
  return CChannelCmd::Send(*this, channel, FlowCmd::CTFStop{unused});
}

int CFlowBase::EnableOptionalPipeDst(std::uint32_t dstEn, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::OptionalPipeDst{dstEn});
}

int CFlowBase::EnableBEIF(bool enable, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::BEIFEnable{enable});
}

int CFlowBase::ConfigureMultiPassMultiStep(eMultiPassMode passMode, std::uint32_t passes, eMultiStepMode stepMode,
                                           std::uint32_t steps, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::MultiPassMultiStep{passMode, passes, stepMode, steps});
}

int CFlowBase::SetMsMBNRM$Config(const sMsMbnrM$ConfigInfo* info, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::MsMbnrConfig{*info});
}

int CFlowBase::SetPyramidConfig(const sFlowBasePyramidConfig* config, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::PyramidConfig{*config});
}

int CFlowBase::SetVIODownScaleFactor(std::uint16_t factor, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::VIOScale{factor});
}

int CFlowBase::EnableTileGDC(bool enable, bool twoPass, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::TileGDC{enable, twoPass});
}

int CFlowBase::SetStripConfig(const sFlowBaseStripConfigInfo* info, std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, FlowCmd::StripConfig{*info});
}

// A generation without these blocks has nothing to configure.
int CFlowBase::FDProcBufferConfig(const sFlowBaseFDProcBufferInfo*, std::uint64_t) { return 0; }
int CFlowBase::SetVisProcDmaDstConfig(const sFlowBaseVisProcDmaDstConfigInfo*, std::uint64_t) { return 0; }
int CFlowBase::SetHueMapDmaDstConfig(const sFlowBaseHueMapDmaDstConfigInfo*, std::uint64_t) { return 0; }

// The refusal does not depend on logging: with error logs off the result is the same, only silent.
// That lets a handler put its whole check into the condition of an if.
bool CFlowBase::Accepts(bool valid, const char* what, std::uint64_t channel) const {
  if (!valid && LogsErrors()) FLOW_ERROR("flow=%d, ch=%ld invalid %s", flowIndex_, channel, what);
  return valid;
}

// The return value reports only whether the channel exists. A handler that refuses its command
// still leads to 0 here, so anything else the caller must learn has to go back through Reply.
int CFlowBase::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) {
  using namespace FlowCmd;
  const CChannelCmd command(data);
  const std::uint64_t index = command.Channel();
  // This check has to come before the record is looked up. The array has kChannelsMax places, but
  // a flow may have fewer channels: with two, index 2 is refused although the array has a place
  // for it.
  if (!Accepts(index < Channels().size(), "channel", index)) return kFailed;
  sChannelInfoBase& channel = *channelInfo_[index];

  switch (code) {
    case FlowCmd::Setup::kCode: {
      auto setup = command.Get<FlowCmd::Setup>();
      setup.result = CmdSetupFlow(index, *setup.info);
      command.Reply(setup);
      break;
    }
    case FlowCmd::Start::kCode:
      CmdStartFlow(index, *command.Get<FlowCmd::Start>().value);
      break;
    case FlowCmd::Stop::kCode:
      // The stop comes first because StopOutputSync goes by runningMask_ as it is after it. If a
      // channel still runs, the output stays on and only this channel's entries and the stills are
      // cancelled; if none does, both queues are emptied and the switch goes off.
      CmdStopFlow(index);
      if (syncOutEnabled_) StopOutputSync(index);
      break;
    case Exit::kCode:
      CmdExitFlow(index);
      break;
    case AlgDataUpdate::kCode:
      if (const auto update = command.Get<AlgDataUpdate>(); update.frame == 0) {
        CmdUpdateAlgData(index, *update.info);
        // seqNum is read after the update has been carried out, so the reply includes whatever the
        // update did to it.
        command.Reply(AlgDataUpdate{update.info, channel.seqNum});
      }
      break;
    case ContextSet::kCode:
      // A pass out of range changes nothing and gets no reply.
      if (const auto set = command.Get<ContextSet>(); Accepts(set.pass < kFlowPassesMax, "pass", index)) {
        channel.ContextSet(set.pass, set.context);
        command.Reply(ContextSet{set.context, set.pass, channel.seqNum});
      }
      break;
    case InputConfig::kCode:
      channel.inputConfig = command.Get<InputConfig>().value;
      // A configuration without a data source keeps the one in use. channel.dataSrc can therefore
      // differ from channel.inputConfig.dataSrc, which then holds kFlowNoDataSource.
      if (channel.inputConfig.dataSrc != kFlowNoDataSource) channel.dataSrc = channel.inputConfig.dataSrc;
      break;
    case JobDone::kCode:
      // The job is found by its tag alone; the channel index has served only for the range check
      // above.
      ProcessIspEngJobDone(command.Get<JobDone>().tag, command.Get<JobDone>().aborted);
      break;
    case DmaEnable::kCode:
      CmdEnableDma(index, command.Get<DmaEnable>());
      break;
    case StatsBuffer::kCode:
      CmdStatsBufferConfig(index, command.Get<StatsBuffer>());
      break;
    case OutStreamSelect::kCode:
      CmdConfigOutStreamSelect(index, command.Get<OutStreamSelect>());
      break;
    case OutStreams::kCode:
      CmdConfigOutStrm(index, command.Get<OutStreams>());
      break;
    case SyncOutputEnable::kCode:
      // The value written here is not final when it is false. With runningMask_ at 1,
      // StopOutputSync sets the switch back to true after cancelling entries; only with a mask of
      // 0 does it stay off.
      syncOutEnabled_ = command.Get<SyncOutputEnable>().value;
      if (!syncOutEnabled_) StopOutputSync(index);
      break;
    // The qualification is needed: inside a member function the plain name would find the method
    // CFlowBase::PropertyWrite before the command type.
    case FlowCmd::PropertyWrite::kCode: {
      const auto property = command.Get<FlowCmd::PropertyWrite>();
      CmdPropertyWrite(index, property.id, property.value);
      break;
    }
    case CTFStart::kCode:
      CmdStartCTF(index, command.Get<CTFStart>());
      break;
    case CTFStop::kCode:
      CmdStopCTF(index);
      break;
    case OptionalPipeDst::kCode:
      CmdEnableOptionalPipeDst(index, command.Get<OptionalPipeDst>().value);
      break;
    case BEIFEnable::kCode:
      CmdEnableBEIF(index, command.Get<BEIFEnable>().value);
      break;
    case MultiPassMultiStep::kCode:
      CmdMultiPassMultiStep(channel, command.Get<MultiPassMultiStep>());
      break;
    case MsMbnrConfig::kCode:
      channel.msMbnrConfig = command.Get<MsMbnrConfig>().value;
      break;
    case PyramidConfig::kCode:
      channel.pyramidConfig = command.Get<PyramidConfig>().value;
      // The size is derived from the pyramid configuration, so it must be computed again after the
      // new one is stored. For vio.level 0, Halved is asked for step 1.
      channel.vio.size = flow::Halved(channel.pyramidConfig, channel.vio.level + 1);
      break;
    case VIOScale::kCode:
      CmdSetVIODownScaleFactor(index, command.Get<VIOScale>().value);
      break;
    case TileGDC::kCode:
      channel.tileGdc = command.Get<TileGDC>().enable;
      break;
    // These codes are accepted without effect. Without the cases they would reach
    // ExtraCmdProcessor, which in this class logs them as unsupported.
    case Reserved::kCode:
    case StripConfig::kCode:
      break;
    default:
      ExtraCmdProcessor(code, command);
  }
  return 0;
}

// A generation with commands of its own overrides this. The sender of an unknown code is not told,
// as CmdProcessor returns 0 all the same.
void CFlowBase::ExtraCmdProcessor(std::int32_t code, const CChannelCmd&) {
  if (LogsErrors()) FLOW_ERROR("unsupported command=%ld\n", long{code});
}

void CFlowBase::CmdEnableOptionalPipeDst(std::uint64_t channel, std::uint32_t dstEn) {
  channelInfo_[channel]->dstEn = dstEn;
}

void CFlowBase::CmdEnableBEIF(std::uint64_t, bool) {}

// In 6.10 fixed point 1024 stands for 1.0, so a factor of 1536 means 1.5.
void CFlowBase::CmdSetVIODownScaleFactor(std::uint64_t channel, std::uint16_t factor) {
  channelInfo_[channel]->vioScale = factor;
}

void CFlowBase::CmdMultiPassMultiStep(sChannelInfoBase& channel, const FlowCmd::MultiPassMultiStep& modes) {
  // Both modes are checked before anything is written, so a refused command leaves the channel as
  // it was. They also index maxP and maxS below.
  if (!Accepts(modes.passMode < kMultiPassModes && modes.stepMode < kMultiStepModes, "mode", channel.channel)) return;
  // A command that repeats the current modes and changes only the counts keeps the output
  // selections. Selections made before a change of mode are lost and have to be made again after
  // it.
  if (modes.passMode != channel.mpMode || modes.stepMode != channel.msMode) {
    channel.mpMode = modes.passMode;
    channel.msMode = modes.stepMode;
    std::ranges::fill(channel.outSel, 0);
  }
  // The counts are kept for each mode separately, so setting one mode leaves the numbers of the
  // others alone.
  channel.maxP[modes.passMode] = modes.passes;
  channel.maxS[modes.stepMode] = modes.steps;
}

void CFlowBase::CmdPropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) {
  // This bit lies above the 16 bits of the count, so the two can share one argument: a count of
  // 0x20 is passed as 0x100020.
  constexpr std::uint32_t kLongDump = 0x100000;
  // The dumps take a start and a length from one value: 0x00400010 means 0x10 entries from 0x40.
  // The other properties use the value whole.
  const std::uint32_t first = value >> 16, count = value & 0xffff;
  // Clearing the bit folds the second set onto the first: 0x2103 becomes 0x2003, kDumpTables. An
  // id that matches no case is ignored without a log.
  switch (id & ~kSecondPropertySet) {
    case kDebugLevels:
      return DebugLevelsSet(value);
    case kFirstFlag:
      channelInfo_[channel]->propertyFlags[0] = value != 0;
      return;
    case kSecondFlag:
      channelInfo_[channel]->propertyFlags[1] = value != 0;
      return;
    case kSpare:  // nothing depends on it
      return;
    case kDumpTables:
      return DumpHWLutTables(channel, 0, first, count);
    case kDumpRegisters:
      return DumpHWRegisters(channel, first, count, kFlowNoContext, true);
    case kDumpRegisterImage:
      return DumpHWRegisters(channel, first, count, kFlowNoContext, false);
    case kDumpRegistersLong:
      return DumpHWRegisters(channel, first, kLongDump | count, kFlowNoContext, true);
  }
}

// The low byte is the level. The lowest of bits 8 to 11 says which level is meant; a bare level sets the first two.
void CFlowBase::DebugLevelsSet(std::uint32_t value) {
  const int level = value & 0xff;
  // For 0x203 this is 2, so the second level becomes 3. For 0x603 it is 6, and still only the
  // second level changes, as the tests stop at the first match. For 0x1003 it is 0x10, which
  // matches no test, and nothing changes.
  const std::uint32_t which = value >> 8;
  if (which == 0)
    dbgLevels_[0] = dbgLevels_[1] = level;
  else if (which & 1)
    dbgLevels_[0] = level;
  else if (which & 2)
    dbgLevels_[1] = level;
  else if (which & 4)
    dbgLevels_[2] = level;
  else if (which & 8)
    dropReportLevel_ = level;
}
