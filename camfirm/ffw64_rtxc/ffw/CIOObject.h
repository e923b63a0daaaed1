#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/ffw/sCIOObjectCmd.h"

class CBuffer;
class CBufferPool;
class CPipe;

// An object with a task of its own, which serves commands, trigger semaphores and input pipes, in this order of
// urgency.
class CIOObject : public CObject {
 public:
  CIOObject(const char* name, CObject* parent, int priority, std::uint64_t inputs, std::uint64_t outputs,
            std::uint64_t pools);
  ~CIOObject() override;  // from another task
  using CObject::Info;
  int Info() const override;

  // Hooks of the subclass, all run by the object's task.
  virtual int SetupExecute();
  virtual int TearDownExecute();
  virtual void Flush();
  virtual int Sources(std::uint64_t index, CPipe* pipe);
  virtual int Consumers(std::uint64_t index, CPipe* pipe);
  virtual int BufferPool(std::uint64_t index, CBufferPool* pool);

  // Sends a command. Timeout 0: doesn't wait; positive: ticks until all ones is returned; negative: until it is done.
  // Waiting senders share the object's one reply semaphore: where several tasks command it, each brings its own.
  virtual int Cmd(sCIOObjectCmd* command, int timeout);
  virtual int Cmd(sCIOObjectCmd* command, long semaphore);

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
  virtual void CmdDeferringRequest();  // the current command is acknowledged later, by CmdAcknowledge()
  virtual void CmdAcknowledge();
  virtual int SignalProcessor(long semaphore);
  virtual int Start();
  virtual int Stop();

  int Setup();
  int TearDown();
  int Spawn(std::uint64_t stackSize, std::uint64_t triggers, const long* semaphores, bool fpu);

  // Sends a record that may still wait in the mailbox from the last time: then only its code and payload are replaced.
  // `command` is the record, `next` what it is to say.
  void CmdRepost(sCIOObjectCmd* command, const sCIOObjectCmd& next);

  // Several deferred commands at once. CmdDefer sets the current one aside under a token of the subclass's choice (a
  // channel, a purpose), so that later commands are served and acknowledged as usual. What is still open when the
  // object ends is acknowledged then.
  void CmdDefer(std::uint64_t token);
  void* CmdDeferredReply(std::uint64_t token);  // where its reply goes; null when no sender waits under this token
  void CmdAcknowledgeDeferred(std::uint64_t token);
  void CmdAcknowledgeAllDeferred();

  // Tells whether a data message asks a filter to run its deferred commands.
  static bool IsTrigger(std::uint64_t length, void* data);
  void ShowCmdSendWarnMsg(bool show);

 protected:
  void InputPipeDrop(std::uint64_t pin);
  int Simple(std::int32_t code, int timeout);  // a framework command without arguments

  bool IsStopped() const { return stopped_; }
  CPipe* Input(std::uint64_t index) const { return index < inputs_ ? inputPipe_[index] : nullptr; }
  CPipe* Output(std::uint64_t index) const { return index < outputs_ ? outputPipe_[index] : nullptr; }
  CBufferPool* Pool(std::uint64_t index) const { return index < pools_ ? pool_[index] : nullptr; }

  std::uint64_t commandsIssued_ = 0;
  std::uint64_t messagesDelivered_ = 0;  // the sequence number of what the subclass posts on its outputs
  bool stopped_ = true;
  std::uint64_t inputs_;
  std::uint64_t outputs_;
  std::uint64_t pools_;
  std::uint8_t* accepting_ = nullptr;       // for each input
  std::uint8_t* channelStarted_ = nullptr;  // for each channel; multi-channel objects only
  CPipe** inputPipe_ = nullptr;
  CPipe** outputPipe_ = nullptr;
  CBufferPool** pool_ = nullptr;
};
