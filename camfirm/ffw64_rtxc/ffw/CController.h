#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CHostChannel.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// Serves a channel of host commands with a task of its own. A record that is not wholly in the shared window goes back
// untouched.
class CController : public CObject {
 public:
  // The second channel is the one that the firmware posts on; its manager may be null.
  CController(const char* name, CObject* parent, int priority, bool startWithInternal, CChannelManager* commandManager,
              std::uint64_t commandIndex, CChannelManager* secondManager, std::uint64_t secondIndex);
  ~CController() override;
  using CObject::Info;
  int Info() const override;
  virtual const char* CmdStringGet(std::uint32_t code);
  virtual void CmdInternalProcessor(std::uint32_t code);
  // Answers now when it returns 0 and a reply length; otherwise the subclass calls Post later.
  virtual int CmdProcessor(void* record, std::uint32_t length, std::uint32_t* replyLength);
  // Sends a record on the second channel and waits until the host returns it, with the reply's length in `inOut`. For
  // the controller's own task. 0, or all ones without that channel.
  virtual int PostCmdSynchronous(void* record, std::uint32_t length, std::uint32_t* inOut);
  virtual int SignalProcessor(SemaphoreId semaphore);

  // Takes over the trigger semaphores, each with its signal. Returns when the channels are registered.
  void Spawn(std::uint64_t stackSize, std::uint64_t triggers, const SemaphoreId* semaphores, bool fpu);
  // Runs it in the controller's task and waits; for one caller at a time, and never from that task.
  void CmdInternal(std::uint32_t code);
  int Post(void* record, std::uint32_t length);

 protected:
  // Ends the task, after which no virtual operation is called. A subclass whose task needs its members begins its
  // destructor with this.
  void End();
  int Priority() const { return priority_; }

 private:
  static constexpr std::uint32_t kExit = 0xdeaddead;

  static void TaskWrapper();
  void Task();
  bool Serve(SemaphoreId semaphore);  // false: the task is to end
  bool Internal();
  void CmdProcess();
  void Process(const CHostChannel::Message& entry);

  CHostChannel command_;
  CHostChannel second_;
  std::uint64_t triggers_ = 0;
  SemaphoreId internalRequest_ = 0;
  SemaphoreId internalDone_ = 0;
  SemaphoreId commandAvailable_ = 0;
  SemaphoreId answerAvailable_ = 0;
  SemaphoreId* awaited_ = nullptr;  // the first three of these, the triggers, 0
  std::uint32_t code_ = 0;
  bool startWithInternal_;
  int priority_;
  TaskId task_ = 0;
  std::uint64_t commands_ = 0;
  std::uint64_t signals_ = 0;
};
