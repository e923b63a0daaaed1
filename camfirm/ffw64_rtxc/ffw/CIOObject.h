#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <type_traits>

#include "camfirm/ffw64_rtxc/ffw/CCommandMailbox.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

class CBuffer;
class CBufferPool;
class CPipe;
struct PinLayout;

// An object with a task of its own, which serves commands, trigger semaphores and input pipes, in this order of
// urgency. While it is stopped, what comes through its inputs is dropped and triggers are ignored.
class CIOObject : public CObject {
 public:
  CIOObject(const char* name, CObject* parent, int priority, std::uint64_t inputs, std::uint64_t outputs,
            std::uint64_t pools);
  // Ends the task, from another one. Stop() the object before: its hooks are gone when this runs.
  ~CIOObject() override;
  using CObject::Info;
  int Info() const override;

  // Hooks of the subclass, all run by the object's task.
  virtual int SetupExecute();
  virtual int TearDownExecute();
  virtual void Flush();
  virtual int Sources(std::uint64_t index, CPipe* pipe);
  virtual int Consumers(std::uint64_t index, CPipe* pipe);
  virtual int BufferPool(std::uint64_t index, CBufferPool* pool);

  // Sends a command; all ones: it was not done. Timeout 0: doesn't wait, and the record must live on; positive: ticks;
  // negative: until it is done. An unread command is withdrawn when its time is up, and a late reply is dropped.
  virtual int Cmd(sCIOObjectCmd* command, int timeout);
  virtual int Cmd(sCIOObjectCmd* command,
                  SemaphoreId semaphore);  // until it is done, on a semaphore of the sender's own

  // The header word of a new command whose code and payload take `length` bytes.
  std::uint32_t CmdWordNext(std::uint32_t length) { return MsgWord(length, commandsIssued_++, eMsgClass::Command); }

  virtual void Started();
  virtual void Stopped();
  virtual void ChannelStarted(std::uint64_t channel);
  virtual void ChannelStopped(std::uint64_t channel);
  // Takes over a reference on every buffer that isn't null, and releases them.
  virtual void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                               void* context);
  virtual void DataProcessor(std::uint64_t pin, std::uint64_t length, void* data);
  // `replyCapacity` bytes of a reply may be written over the data; 0 when nobody waits.
  virtual int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data);
  // The current command is acknowledged later, by CmdAcknowledge(); its data stays valid until then. Without a deferred
  // command, CmdAcknowledge() is for the current one.
  virtual void CmdDeferringRequest();
  virtual void CmdAcknowledge();
  virtual int SignalProcessor(SemaphoreId semaphore);
  virtual int Start();
  virtual int Stop();

  int Setup();
  int TearDown();
  // Starts the task. It takes over the trigger semaphores, each with its signal from the signal pool.
  int Spawn(std::uint64_t stackSize, std::uint64_t triggers, const SemaphoreId* semaphores, bool fpu);

  // Sends a record that may still wait in the mailbox from the last time: then only its code and payload are replaced.
  // `command` is the record, `next` what it is to say.
  virtual void CmdRepost(sCIOObjectCmd* command, const sCIOObjectCmd& next);

  // Several deferred commands at once, each under a token of the subclass's choice (a channel, a purpose). Those that
  // share one are acknowledged together. What is still open is acknowledged when the object has stopped or ends.
  void CmdDefer(std::uint32_t token);
  void* CmdDeferredReply(std::uint32_t token);  // where its reply goes; null when no sender waits under this token
  void CmdAcknowledgeDeferred(std::uint32_t token);

  // Tells whether a data message asks a filter to run its deferred commands.
  static bool IsTrigger(std::uint64_t length, void* data);
  void ShowCmdSendWarnMsg(bool show) { warnsOfSenders_ = show; }

 protected:
  // Commands that the framework itself carries out. Every other code is CmdProcessor's.
  enum eFrameworkCmd : std::int32_t {
    kChannelStop = -11,
    kChannelStart = -10,
    kBindOutput = -9,
    kBindBufferPool = -8,
    kBindInput = -7,
    kStop = -6,
    kStart = -5,
    kSetup = -3,
    kTearDown = -2,
    kExit = -1,
  };
  sCIOObjectCmd FrameworkRecord(eFrameworkCmd code, std::initializer_list<std::uint64_t> arguments);
  int FrameworkCmd(eFrameworkCmd code, std::initializer_list<std::uint64_t> arguments, int timeout = kForEver);
  int Bind(eFrameworkCmd code, std::uint64_t index, std::uint64_t count, const void* pipeOrPool);

  void InputsAccept(std::uint64_t first, std::uint64_t count, bool on);
  void InputsClose();  // for objects that open them by channel
  int ChannelCmd(eFrameworkCmd code, std::uint64_t channel, const PinLayout& inputs, int timeout = kForEver);

  void InputPipeDrop(std::uint64_t pin);

  // Posts buffers, any of which may be null, on an output. The receiver gets references of its own. Returns kFailed if
  // the pipe stays full for the time-out; an output that is not bound takes everything and keeps nothing.
  int BuffersPost(std::uint64_t output, std::span<CBuffer* const> buffers, const void* context,
                  std::uint64_t contextLength, int timeout);
  int BuffersPost(std::uint64_t output, std::initializer_list<CBuffer*> buffers, const void* context = nullptr,
                  std::uint64_t contextLength = 0, int timeout = 0) {
    return BuffersPost(output, std::span(buffers), context, contextLength, timeout);
  }
  template <typename Context>
  requires std::is_class_v<Context>
  int BuffersPost(std::uint64_t output, std::initializer_list<CBuffer*> buffers, const Context& context,
                  int timeout = 0) {
    static_assert(std::is_trivially_copyable_v<Context> && sizeof(Context) <= ffwMsg::kContextMax);
    return BuffersPost(output, buffers, &context, sizeof context, timeout);
  }

  bool IsStopped() const { return stopped_; }
  bool IsChannelStarted(std::uint64_t channel) const { return channelsStarted_ >> channel & 1; }
  CPipe* Input(std::uint64_t index) const { return index < inputs_ ? inputPipe_[index] : nullptr; }
  CPipe* Output(std::uint64_t index) const { return index < outputs_ ? outputPipe_[index] : nullptr; }
  CBufferPool* Pool(std::uint64_t index) const { return index < pools_ ? pool_[index] : nullptr; }

  std::uint64_t commandsIssued_ = 0;
  std::uint64_t messagesDelivered_ = 0;  // the sequence number of what the subclass posts on its outputs
  std::uint64_t inputs_;
  std::uint64_t outputs_;
  std::uint64_t pools_;

 private:
  static constexpr TaskId kNobody = -1;

  struct Statistics {
    std::uint64_t commands = 0;
    std::int32_t lastCommands[8] = {};
    std::uint64_t signals = 0;
    std::uint64_t messages = 0;
    std::uint64_t buffers = 0;
    std::uint64_t dataMessages = 0;
    std::uint64_t inlineCommands = 0;
    std::uint64_t droppedMessages = 0;
    std::uint64_t droppedBuffers = 0;
  };

  bool SemaphoresAcquire(std::uint64_t triggers, const SemaphoreId* semaphores);
  void SemaphoresReturn();
  void TriggersReturn();
  SemaphoreId InputSemaphore(std::uint64_t pin) const { return waitList_ ? waitList_[1 + triggers_ + pin] : 0; }
  static void Run();
  void Task();
  void CmdProcess();
  void CmdExecute(sCIOObjectCmd& command);
  void ChannelSwitch(std::uint64_t channel, std::uint64_t first, std::uint64_t count, bool on);
  void StopExecute();
  void SignalServe(SemaphoreId semaphore);
  void InputServe(std::uint64_t pin);
  bool IsStopPending() const { return commands_.IsDeferred(kStop); }
  bool DeferredAnswer(std::uint32_t token);
  void SenderCheck();
  void CmdInfo() const;
  void TrafficInfo() const;

  CCommandMailbox commands_;
  Statistics statistics_;
  int priority_;
  TaskId task_ = 0;
  SemaphoreId replySemaphore_ = 0;  // of all waiting senders: the kernel wakes the one whose command is acknowledged
  SemaphoreId gateSemaphore_ = 0;   // lets the task begin, and at last go
  TaskId firstSender_ = kNobody;
  bool warnsOfSenders_ = true;
  bool running_ = false;
  bool processing_ = false;
  bool stopped_ = true;
  std::uint64_t triggers_ = 0;
  SemaphoreId* waitList_ = nullptr;  // the mailbox, the triggers, the inputs, 0

  CPipe** inputPipe_;
  CPipe** outputPipe_;
  CBufferPool** pool_;
  bool* accepting_;                    // for each input
  std::uint64_t channelsStarted_ = 0;  // a bit each
};
