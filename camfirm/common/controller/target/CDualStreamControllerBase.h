#pragma once

#include <atomic>
#include <cstdint>
#include <span>

#include "camfirm/common/controller/target/CCommandHistory.h"
#include "camfirm/common/controller/target/CHostCommand.h"
#include "camfirm/common/controller/target/CmdContext.h"
#include "camfirm/common/controller/target/sDSCSession.h"
#include "camfirm/ffw64_rtxc/ffw/CController.h"
#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

class CBufferPoolDynamicManager;
class CBufferPoolDynamicManagerSynch;
class CDSControllerBase;
class CParallelTaskProc;
class CPipe;
class CRPCClient;
class CSystemConfigurator;
class CTimeProfiler;
struct ffwMsg;

// The lengths of a global command without a payload, and of one whose payload is a single value.
inline constexpr std::uint16_t kGlobalCommand = CHostCommand::kPayload;
template <typename T>
inline constexpr std::uint16_t kGlobalPayloadOf = kGlobalCommand + sizeof(T);

// Carries out the host's commands, one at a time. Every record goes back once, in order, with its status, but for the
// few commands that end the firmware or whose host expects no answer.
//
// The main state machine knows whether the ISP is powered and started, and each camera channel has a machine of its
// own. They run in the controller's task, within the command that moves them.
class CDualStreamControllerBase : public CController {
 public:
  static constexpr std::uint64_t kChannelsMax = sDSCSession::kChannels;

  struct HostChannel {
    CChannelManager* manager;
    std::uint64_t index;
  };
  struct HostChannels {
    HostChannel io;
    HostChannel ioT2H;
    HostChannel bufH2T;
    HostChannel bufT2H;
  };

  CDualStreamControllerBase(const char* name, CObject* parent, int priority, std::uint64_t stack,
                            const HostChannels& host, bool sharedCached, bool fillEmptyDescriptors,
                            std::uint64_t channels, bool fixedClock);
  ~CDualStreamControllerBase() override;
  using CObject::Info;
  int Info() const override;
  const char* CmdStringGet(std::uint32_t code) override = 0;
  void CmdInternalProcessor(std::uint32_t code) override;
  int CmdProcessor(void* record, std::uint32_t length, std::uint32_t* replyLength) override;
  int SignalProcessor(SemaphoreId semaphore) override;
  virtual int NotificationProcessor(std::uint64_t channel, const ffwMsg& message);
  virtual CDSControllerBase* ControllerCreate(const char* name, int priority, CBufferPoolDynamicManager* poolManager,
                                              bool sharedCached, std::uint64_t channels) = 0;
  virtual void ControllerDelete(CDSControllerBase* controller) = 0;

  void Print(const char* format, ...) const __attribute__((format(printf, 2, 3)));  // while the host wants it

 protected:
  // Power on and off. The final class calls them, because creating and deleting the generation controller is its part.
  void Setup() { CmdInternal(kPowerOn); }
  void TearDown() { CmdInternal(kPowerOff); }

  bool print_ = false;
  const bool fixedClock_;

 private:
  enum eInternalCommand : std::uint32_t { kPowerOn, kPowerOff };

  static constexpr std::uint32_t kEventRing = 32;
  static constexpr std::uint32_t kEveryChannel = ~0u;

  struct Channel {
    CDSControllerBase& Generation() const { return *owner->generation_; }

    CDualStreamControllerBase* owner;
    std::uint64_t number;
    CFSM::Machine* fsm;
    CPipe* notifications;
    SemaphoreId notified;
    CParallelTaskProc* runner;
  };

  struct CurrentCommand {
    uCIspCmd* record;  // null once it was answered
    std::uint32_t replyLength;
    std::uint32_t auxiliary;
    std::uint16_t code;
  };

  // Handlers of the commands that concern no channel, in source files of their own.
  struct GlobalCommands;
  struct DeviceCommands;

  void ChannelCreate(std::uint64_t number);
  void ChannelDelete(Channel& channel);
  std::span<Channel> Channels() { return {channel_, channels_}; }

  // Results, also of the machines' actions: 0 done, FSM_NO_TRANSITION not allowed now, others failed.
  int Execute(CHostCommand& command);
  CmdResult GlobalCommand(CHostCommand& command);
  CmdResult DeviceCommand(CHostCommand& command);
  int ChannelCommand(CHostCommand& command);
  int ChannelCommand(const CHostCommand& command, const Channel& channel);
  int GenerationCommand();
  void Answer(int result);
  std::uint16_t Code() const { return current_.code; }
  const char* CodeName() { return CmdStringGet(current_.code); }
  CSystemConfigurator* Board() const;  // null, and the log says so, when there is none

  void Trace(std::uint16_t code);
  bool NotifyHost(std::uint64_t channel, std::uint32_t kind, std::uint16_t code);  // false: dropped
  static double SecondsSinceBoot();

  // Events run within these calls.
  int PostMain(int event);
  int PostChannel(const Channel& channel, int event);
  static void CmdQuickCallback(void* controller, int result);
  static void ChCmdQuickCallback(void* channel, int result);

  int PowerOnEvent();
  int PowerOffEvent();
  int ForcePowerOffEvent();
  int ResetEvent();
  int StartEvent();
  int StopEvent();
  int StopAll();

  bool IsSelected(std::uint64_t channel) const { return startMask_ >> channel & 1; }
  std::uint32_t SelectedChannels() const { return startMask_ & ((1u << channels_) - 1); }
  bool AreSelectedSetUp() const;
  void SetUpSelected();
  void SetUpInParallel();
  static void ChannelSetup01(std::uint64_t controller, std::uint64_t);
  static void ChannelSetup23(std::uint64_t controller, std::uint64_t);
  void SetUp(std::uint64_t channel);

  static int ChannelCmd(void* channel);
  static int ChannelCmdInvalid(void* channel);
  static int ChannelSetup(void* channel);
  static int ChannelTearDown(void* channel);
  static int ChannelReset(void* channel);
  static int ChannelStart(void* channel);
  static int ChannelStop(void* channel);
  static int ChannelStandby(void* channel);

  int MultiSessionCreate(CHostCommand& command);
  void MultiSessionDestroy();

  static void suspendWrapper(void* controller, int mode);
  void SuspendHook(int mode);
  void Suspend();
  void ModulesPowerOn();
  void Resume();

  static const sCFSMElem fsmMain[];
  static const sCFSMElem fsmChannel[];

  const bool sharedCached_;
  const bool fillEmptyDescriptors_;
  const std::uint64_t channels_;
  const HostChannel bufH2T_;
  const HostChannel bufT2H_;

  CTimeProfiler* profiler_;
  CRPCClient* backChannel_;
  SemaphoreId requestDone_;
  void* commandBlock_;  // the host's
  CFSM::Machine* fsm_;
  Channel channel_[kChannelsMax] = {};

  // These two exist while the ISP is powered.
  CBufferPoolDynamicManagerSynch* poolManager_ = nullptr;
  CDSControllerBase* generation_ = nullptr;

  std::uint32_t startMask_ = 0;           // the channels that START and STOP are for
  bool prepared_ = false;                 // the generation has set up what the channels share
  std::atomic<std::uint32_t> setUp_ = 0;  // a bit for each channel; two runners set them at once

  CurrentCommand current_ = {};
  CHostCommand command_ = {nullptr, 0, nullptr, nullptr};  // the same for the handlers
  int result_ = 0;                                         // of the event posted last
  CCommandHistory history_;
};
