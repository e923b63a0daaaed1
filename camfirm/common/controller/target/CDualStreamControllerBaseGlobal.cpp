// The global commands about the firmware as a whole: its start and stop, power, clocks, log and back channel.

#include <cstdio>
#include <cstring>

#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/CDualStreamControllerBase.h"
#include "camfirm/common/controller/target/ControllerEvents.h"
#include "camfirm/common/controller/target/StartMask.h"
#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/board/MemoryMap.h"
#include "camfirm/ffw64_rtxc/ffw/CChannelManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/CTimeProfiler.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureBase.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/protocol/HostCommands.h"
#include "camfirm/service/PowerControlService/CPowerControlService.h"

namespace {

constexpr char kLogSource[] = "common/controller/target/CDualStreamControllerBase";

struct sCIspCmdConfigGet {
  sCIspControllerCmdHdr header;
  std::uint32_t timestampFrequency;  // Hz
  std::uint32_t channels;
  std::uint32_t fixed[3];
};
static_assert(sizeof(sCIspCmdConfigGet) == 28);

struct sCIspCmdConfigGetExt {
  static constexpr std::uint32_t kReplyLength = 1056;

  sCIspCmdConfigGet config;
  std::uint32_t motionInterrupt;
};
static_assert(sizeof(sCIspCmdConfigGetExt) == 32);

struct sCIspCmdBuildInfo {
  sCIspControllerCmdHdr header;
  char name[32];
  char linkTime[32];
  char release[32];
  char toolChainName[32];
  char toolChainVersion[32];
};
static_assert(sizeof(sCIspCmdBuildInfo) == 168);

struct sCIspCmdBESParamGet {
  sCIspControllerCmdHdr header;
  std::uint16_t count;  // 0: the other fields are not set
  std::uint16_t parameter[3];
};
static_assert(sizeof(sCIspCmdBESParamGet) == 16);

struct sCIspCmdPreviewFrameRateSet {
  sCIspControllerCmdHdr header;
  std::uint16_t rate;  // 8.8 frames per second
  std::uint16_t pool;  // Earlier hosts leave it out.
};
static_assert(offsetof(sCIspCmdPreviewFrameRateSet, pool) == 10);

struct sCIspCmdPlatformInfo {
  sCIspControllerCmdHdr header;
  std::uint32_t platform;
  std::uint32_t revision;
};
static_assert(sizeof(sCIspCmdPlatformInfo) == 16);

struct sCIspCmdPMPControlSet {
  sCIspControllerCmdHdr header;
  sCIspPMPControlDescriptor clock;
  sCIspPMPControlDescriptor bandwidth;
};
static_assert(offsetof(sCIspCmdPMPControlSet, bandwidth) == 28 && sizeof(sCIspCmdPMPControlSet) == 48);

struct sCIspCmdStatsMasterSet {
  sCIspControllerCmdHdr header;
  std::uint32_t channel;
  std::uint32_t mode;
};
static_assert(sizeof(sCIspCmdStatsMasterSet) == 16);

// START and STOP name channels in bits 4-15 of their word when its mode isn't 0.
constexpr std::uint32_t ModeOf(std::uint32_t word) { return word & 0xf; }
constexpr std::uint32_t MaskOf(std::uint32_t word) { return word >> 4 & 0xfff; }

// The ISP's clock must keep in step with the processor's. This logs when it ran away since it was made.
class ClockCheck {
 public:
  ~ClockCheck() {
    const std::uint64_t ticks = IspTimeCodeGet() - timeCode_;
    const std::uint64_t microseconds = IspMicrosecondsGet() - microseconds_;
    if (ticks > kTooFast * microseconds)
      CLogger::Log("ERR: FASTER ISP TIMER DETECTED! %llu vs %llu\n",
                   static_cast<unsigned long long>(ticks / kTicksPerMicrosecond),
                   static_cast<unsigned long long>(microseconds));
  }

 private:
  static constexpr std::uint64_t kTicksPerMicrosecond = 6;
  static constexpr std::uint64_t kTooFast = 11;  // ticks for each microsecond

  const std::uint64_t timeCode_ = IspTimeCodeGet();
  const std::uint64_t microseconds_ = IspMicrosecondsGet();
};

// Has the host's daemon take part in a request without work, and waits for it.
void BackChannelCheck(CRPCClient& client, CObject* owner, SemaphoreId done, std::uint32_t identifier) {
  constexpr std::uint32_t kBytes = 1024;
  const auto allocate = [owner](std::uint64_t size, const char* tag) {
    return CSharedMemory::Malloc(size, SharedMemoryTag(tag), owner, nullptr, CACHE_MODE_LEGACY, kLogSource, __LINE__);
  };
  auto* record = static_cast<sBackChannelRecord*>(allocate(sizeof(sBackChannelRecord), "RPCC"));
  auto* buffer = static_cast<char*>(allocate(kBytes, "RPCB"));
  if (record && buffer) {
    std::memset(buffer, 0, kBytes);
    *record = {};
    record->header.code = sBackChannelRpc::kCode;
    record->rpc.one = 1;
    record->rpc.identifier = identifier;
    record->rpc.bufferTot = 1;
    record->rpc.buffers[0] = {static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(buffer)), 0, kBytes, 0};

    CRPCClient::_sRPCUserRequestCmd request = {};
    request.semaphore = done;
    request.identifier = identifier;
    request.bufferTot = 1;
    request.buffers[0] = {record->rpc.buffers[0].address, kBytes, 0};
    client.SendUserRequest(&request);
  } else {
    FFW_ERROR("No memory to check the back channel");
  }
  CSharedMemory::Free(buffer);
  CSharedMemory::Free(record);
}

}  // namespace

struct CDualStreamControllerBase::GlobalCommands {
  using Controller = CDualStreamControllerBase;

  static void Echo(Controller& c) { c.Print("[%s] CMD = %#04x [%s]\n", c.Name(), c.Code(), c.CodeName()); }
  static void Log(Controller& c) { CLogger::Log("[%s] CMD = %#04x [%s]\n", c.Name(), c.Code(), c.CodeName()); }

  static int Start(Controller& c, CHostCommand& command) {
    const ClockCheck clocks;
    const std::uint32_t word = command.Word(0);
    const bool isChosen = ModeOf(word) != 0;
    c.startMask_ = isChosen ? MaskOf(word) : DefaultStartMask(CEnvironment::instance->PlatformIdGet(), c.startMask_);
    CLogger::Log("[%s: %.6f] CMD = %#04x [%s], mode %d (0x%x)\n", c.Name(), SecondsSinceBoot(), c.Code(), c.CodeName(),
                 static_cast<int>(ModeOf(word)), MaskOf(word));
    const int result = c.PostMain(MAIN_START);
    c.Answer(result);
    if (!isChosen || c.startMask_ == 1u << (c.channels_ - 1)) {
      TracePoint(KTRACE_EVENT_CISP_CMD_START_Done);
      c.profiler_->Show();
      c.profiler_->ProfilingEnd();
    }
    return result;
  }

  static int Stop(Controller& c, CHostCommand& command) {
    const std::uint32_t word = command.Word(0);
    c.startMask_ = ModeOf(word) ? MaskOf(word) : kEveryChannel;
    CLogger::Log("[%s] CMD = %#04x [%s], mode %d (0x%x)\n", c.Name(), c.Code(), c.CodeName(),
                 static_cast<int>(ModeOf(word)), MaskOf(word));
    return c.PostMain(MAIN_STOP);
  }

  static int Reset(Controller& c, CHostCommand&) {
    Echo(c);
    return c.PostMain(MAIN_RESET);
  }

  static int ConfigGet(Controller& c, CHostCommand& command) {
    Echo(c);
    command.Write(sCIspCmdConfigGet{
        {}, static_cast<std::uint32_t>(IspTimestampFrequency()), static_cast<std::uint32_t>(c.channels_), {8, 0, 1}});
    command.Reply(sizeof(sCIspCmdConfigGet));
    return 0;
  }

  static int ConfigGetExt(Controller& c, CHostCommand& command) {
    ConfigGet(c, command);
    auto reply = command.Read<sCIspCmdConfigGetExt>();
    reply.motionInterrupt = CMotionCaptureBase::GetXwqIspInt();
    command.Write(reply);
    command.Reply(reply.kReplyLength);
    return 0;
  }

  static int PrintEnable(Controller& c, CHostCommand& command) {
    Echo(c);
    const bool previous = c.print_;
    c.print_ = command.Word(0) != 0;
    c.generation_->PrintSet(c.print_);
    command.SetWord(0, previous);
    command.Reply(12);
    return 0;
  }

  static int BuildInfo(Controller& c, CHostCommand& command) {
    Echo(c);
    const CEnvironment& environment = *CEnvironment::instance;
    auto reply = command.Read<sCIspCmdBuildInfo>();
    std::snprintf(reply.name, sizeof reply.name, "%s", environment.Name());
    environment.LinkTime(reply.linkTime, sizeof reply.linkTime);
    environment.Release(reply.release, sizeof reply.release);
    environment.ToolChainName(reply.toolChainName, sizeof reply.toolChainName);
    environment.ToolChainVersion(reply.toolChainVersion, sizeof reply.toolChainVersion);
    command.Write(reply);
    command.Reply(sizeof reply);
    return 0;
  }

  static int TimeProfileStart(Controller& c, CHostCommand&) {
    Echo(c);
    c.profiler_->ProfilingBegin();
    return 0;
  }

  static int TimeProfileStop(Controller& c, CHostCommand&) {
    Echo(c);
    c.profiler_->ProfilingEnd();
    return 0;
  }

  static int TimeProfileShow(Controller& c, CHostCommand& command) {
    TimeProfileStop(c, command);
    c.profiler_->Show();
    return 0;
  }

  static int DmaInfoShow(Controller& c, CHostCommand&) {
    Echo(c);
    c.generation_->DMAInfo();
    return 0;
  }

  static int ClockSet(Controller& c, CHostCommand& command) {
    Echo(c);
    CEnvironment::instance->SystemClockSet(command.Payload<std::uint64_t>());
    return 0;
  }

  static int ClockPairSet(Controller& c, CHostCommand& command) {
    Echo(c);
    CClockPairs& pairs = CEnvironment::instance->ClockPairs();
    if (!pairs.IsLocked()) pairs.Add(command.Payload<sClockPair>());
    return 0;
  }

  // Frames go to the host on the channel of the buffers.
  static int FrameCoalesceSet(Controller& c, CHostCommand& command) {
    const std::uint32_t microseconds = command.Word(0);
    c.Print("[%s] CMD = %#04x [%s] [%d]\n", c.Name(), c.Code(), c.CodeName(), static_cast<int>(microseconds));
    c.bufT2H_.manager->DoorBellCadenceSet(microseconds);
    return 0;
  }

  static int RunMode(Controller& c, CHostCommand& command) {
    const auto mode = command.Payload<std::uint16_t>();
    c.Print("[%s]  CMD = %#04x [%s] : MODE = 0x%x\n", c.Name(), c.Code(), c.CodeName(), mode);
    if (mode == 1 && CMotionCaptureBase::instance) CMotionCaptureBase::instance->Info(infoOutputterDefault);
    return 0;
  }

  static int BackEndScalerGet(Controller& c, CHostCommand& command) {
    Echo(c);
    const std::uint32_t chip = ChipIDGet();
    auto reply = command.Read<sCIspCmdBESParamGet>();
    reply.count = 0;
    if (chip == 4 || chip == 5) reply = {reply.header, 1, {9, 0x152a, 9}};
    command.Write(reply);
    command.Reply(sizeof reply);
    return 0;
  }

  // The host takes the power away and waits for no answer.
  static int PowerDown(Controller& c, CHostCommand&) {
    Log(c);
    c.current_.record = nullptr;
    CEnvironment::instance->Shutdown();
    return 0;
  }

  static int PmuBaseSet(Controller& c, CHostCommand& command) {
    const auto address = command.Payload<std::uint64_t>();
    c.Print("PMU base is 0x%zx\n", address);
    if (address && !AreHostRegisters(address, CPowerControlService::kPMUBytes)) return kFailed;
    if (CPowerControlService::instance) CPowerControlService::instance->SetPMUBaseAddress(address);
    return 0;
  }

  static int BackChannelTest(Controller& c, CHostCommand& command) {
    constexpr std::uint32_t kNoTest = 1;
    const std::uint32_t identifier = command.Word(0);
    c.Print("RPC Id is 0x%x\n", identifier);
    c.Answer(0);
    if (identifier != kNoTest) BackChannelCheck(*c.backChannel_, &c, c.requestDone_, identifier);
    return 0;
  }

  static int BackChannelEnable(Controller& c, CHostCommand& command) {
    const std::uint64_t services = command.Word(0);
    c.backChannel_->EnabledSet(static_cast<std::uint32_t>(services));
    c.Print("[%s] CMD = %#04x [%s] [0x%zx]\n", c.Name(), c.Code(), c.CodeName(), services);
    return 0;
  }

  // The record is used for each channel's command in turn, and goes back as the last one left it.
  static int FlickerFrequencySet(Controller& c, CHostCommand& command) {
    Echo(c);
    for (const Channel& channel : c.Channels()) {
      if (!(c.setUp_ >> channel.number & 1)) continue;
      command.SetCode(CISP_CMD_VORTE_CH_AE_FLICKER_FREQ_SET);
      command.SetChannelWord(static_cast<std::uint32_t>(channel.number));
      c.GenerationCommand();
    }
    return 0;
  }

  static int PreviewFrameRateSet(Controller& c, CHostCommand& command) {
    const auto request = command.Read<sCIspCmdPreviewFrameRateSet>();
    c.Print("[%s]  CMD = %#04x [%s] : previewFrameRate=%#x, buffPoolId=%d\n", c.Name(), c.Code(), c.CodeName(),
            request.rate, request.pool);
    c.generation_->SetPreviewFrameRate(request.rate);
    return 0;
  }

  static int PlatformInfo(Controller& c, CHostCommand& command) {
    auto record = command.Read<sCIspCmdPlatformInfo>();
    if (CPowerSupply::instance) CPowerSupply::instance->GetBoardInfo(&record.platform, &record.revision);
    c.Print(" PlatForm ID = %#08x, rev %04x\n", record.platform, record.revision);
    command.Write(record);
    command.Reply(48);
    return 0;
  }

  static int DevicePowerOn(Controller& c, CHostCommand& command) {
    const std::uint32_t devices = command.Word(0);
    c.Print("[%s]  CMD = %#04x [%s] : Device Power=0x%x, hPSD: %p\n", c.Name(), c.Code(), c.CodeName(), devices,
            static_cast<void*>(CPowerSupply::instance));
    if (CPowerSupply::instance) CPowerSupply::instance->TurnOnDevicePower(devices);
    command.Reply(12);
    return 0;
  }

  static int DevicePowerOff(Controller& c, CHostCommand& command) {
    const std::uint32_t devices = command.Word(0);
    c.Print("[%s]  CMD = %#04x [%s] : Device Power=0x%x\n", c.Name(), c.Code(), c.CodeName(), devices);
    if (CPowerSupply::instance) CPowerSupply::instance->TurnOffDevicePower(devices);
    command.Reply(12);
    return 0;
  }

  static int PerformanceControlSet(Controller& c, CHostCommand& command) {
    const auto [header, clock, bandwidth] = command.Read<sCIspCmdPMPControlSet>();
    c.Print("PMP clock [scratch 0x%zx, Int 0x%zx (bit %d)], bandwidth [scratch 0x%zx, Int 0x%zx (bit %d)]\n",
            std::size_t{clock.scratch}, std::size_t{clock.interrupt}, static_cast<int>(clock.bit),
            std::size_t{bandwidth.scratch}, std::size_t{bandwidth.interrupt}, static_cast<int>(bandwidth.bit));
    const std::uint64_t registers[] = {clock.scratch, clock.interrupt, bandwidth.scratch, bandwidth.interrupt};
    for (const std::uint64_t address : registers)
      if (!AreHostRegisters(address | kHostRegisterPrefix, sizeof(std::uint32_t))) return kFailed;
    if (CSystemConfigurator::instance) CSystemConfigurator::instance->PMPControlSetup(clock, bandwidth);
    return 0;
  }

  static int TraceEnable(Controller& c, CHostCommand& command) {
    const std::uint32_t mask = command.Word(0);
    c.Print("[%s] CMD = %#04x [%s] flags 0x%x \n", c.Name(), c.Code(), c.CodeName(), mask);
    c.backChannel_->TraceMaskSet(mask, c.requestDone_);
    command.Reply(12);
    return 0;
  }

  static int StatsMasterSet(Controller& c, CHostCommand& command) {
    const auto [header, channel, mode] = command.Read<sCIspCmdStatsMasterSet>();
    c.Print("[%s]  CMD = %#04x [%s] : statsMasterMode=%d statsMasterCh %d\n", c.Name(), c.Code(), c.CodeName(),
            static_cast<int>(mode), static_cast<int>(channel));
    CSystemConfigurator* board = c.Board();
    if (!board) return 0;
    board->StatsMasterModeSet(mode);
    board->StatsMasterSet(channel);
    if (IsRear(channel) && channel < c.channels_) c.generation_->SetStatsMaster(channel, mode);
    return 0;
  }

  static int StereoDepthEnable(Controller& c, CHostCommand& command) {
    Echo(c);
    if (CSystemConfigurator* board = c.Board()) board->FrontPairSyncSet(command.Word(0) != 0);
    return 0;
  }

  static int IspClockSet(Controller& c, CHostCommand& command) {
    Echo(c);
    if (CSystemConfigurator::instance)
      CSystemConfigurator::instance->DefaultISPClkControlSet(command.Payload<std::uint8_t>(), 0);
    return 0;
  }

  static int Suspend(Controller& c, CHostCommand&) {
    Log(c);
    c.backChannel_->Suspend();
    c.Answer(0);
    CEnvironment::instance->Suspend();
    return 0;
  }
};

CmdResult CDualStreamControllerBase::GlobalCommand(CHostCommand& command) {
  using G = GlobalCommands;
  static constexpr CmdRow<CDualStreamControllerBase, CHostCommand> kCommands[] = {
      {CISP_CMD_START, kGlobalCommand, G::Start},  // without a word they are for the platform's channels, and for all
      {CISP_CMD_STOP, kGlobalCommand, G::Stop},
      {CISP_CMD_RESET, kGlobalCommand, G::Reset},
      {CISP_CMD_CONFIG_GET, sizeof(sCIspCmdConfigGet), G::ConfigGet},
      {CISP_CMD_PRINT_ENABLE, kGlobalPayloadOf<std::uint32_t>, G::PrintEnable},
      {CISP_CMD_BUILDINFO, sizeof(sCIspCmdBuildInfo), G::BuildInfo},
      {CISP_CMD_TIMEPROFILE_START, kGlobalCommand, G::TimeProfileStart},
      {CISP_CMD_TIMEPROFILE_STOP, kGlobalCommand, G::TimeProfileStop},
      {CISP_CMD_TIMEPROFILE_SHOW, kGlobalCommand, G::TimeProfileShow},
      {CISP_CMD_DMAINFO_SHOW, kGlobalCommand, G::DmaInfoShow},
      {CISP_CMD_CLOCK_SET, kGlobalPayloadOf<std::uint64_t>, G::ClockSet},
      {CISP_CMD_PELKO2_CLOCK_SET, kGlobalPayloadOf<sClockPair>, G::ClockPairSet},
      {CISP_CMD_FRAME_COALESCE_FREQ_SET, kGlobalPayloadOf<std::uint32_t>, G::FrameCoalesceSet},
      {CISP_CMD_FW_RUN_MODE, kGlobalPayloadOf<std::uint16_t>, G::RunMode},
      {CISP_CMD_GET_BES_PARA, sizeof(sCIspCmdBESParamGet), G::BackEndScalerGet},
      {CISP_CMD_POWER_DOWN, kGlobalCommand, G::PowerDown},
      {CISP_CMD_SET_ISP_PMU_BASE, kGlobalPayloadOf<std::uint64_t>, G::PmuBaseSet},
      {CISP_CMD_SET_ISP_RPC_CHECK_CMD, kGlobalPayloadOf<std::uint32_t>, G::BackChannelTest},
      {CISP_CMD_RPC_ENABLE, kGlobalPayloadOf<std::uint32_t>, G::BackChannelEnable},
      {CISP_CMD_FLICKER_FREQ_SET, kGlobalPayloadOf<std::uint32_t>, G::FlickerFrequencySet},
      {CISP_CMD_PREVIEW_FRAME_RATE_SET, offsetof(sCIspCmdPreviewFrameRateSet, pool), G::PreviewFrameRateSet},
      {CISP_CMD_PLATFORM_INFO, sizeof(sCIspCmdPlatformInfo), G::PlatformInfo},
      {CISP_CMD_CONFIG_GET_EXT, sizeof(sCIspCmdConfigGetExt), G::ConfigGetExt},
      {CISP_CMD_POWER_DEVICE_ON, kGlobalPayloadOf<std::uint32_t>, G::DevicePowerOn},
      {CISP_CMD_POWER_DEVICE_OFF, kGlobalPayloadOf<std::uint32_t>, G::DevicePowerOff},
      {CISP_CMD_PMP_CTRL_SET, sizeof(sCIspCmdPMPControlSet), G::PerformanceControlSet},
      {CISP_CMD_TRACE_ENABLE, kGlobalPayloadOf<std::uint32_t>, G::TraceEnable},
      {CISP_CMD_STATS_MASTER_SET, sizeof(sCIspCmdStatsMasterSet), G::StatsMasterSet},
      {CISP_CMD_IR_RGB_STEREO_DEPTH_ENABLE, kGlobalPayloadOf<std::uint32_t>, G::StereoDepthEnable},
      {CISP_CMD_ISP_CLOCK_SET, kGlobalPayloadOf<std::uint8_t>, G::IspClockSet},
      {CISP_CMD_SUSPEND, kGlobalCommand, G::Suspend},
  };
  return RunCommand(kCommands, *this, command);
}
