#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/ffw/IOProcessor.h"

class CChannelManager;

// Serves a channel of host commands with a task of its own.
class CController : public CObject {
 public:
  CController(const char* name, CObject* parent, int priority, bool startWithInternal, CChannelManager* commandManager,
              std::uint64_t commandIndex, CChannelManager* secondManager, std::uint64_t secondIndex);
  ~CController() override;
  using CObject::Info;
  int Info() const override;
  virtual const char* CmdStringGet(std::uint32_t code);
  virtual void CmdInternalProcessor(std::uint32_t code);
  // Answers now when it returns 0 and a reply length; otherwise the subclass calls Post later.
  virtual int CmdProcessor(void* record, std::uint32_t length, std::uint32_t* replyLength);
  virtual int PostCmdSynchronous(void* record, std::uint32_t length, std::uint32_t* inOut);
  virtual int SignalProcessor(long semaphore);

  void Spawn(std::uint64_t stackSize, std::uint64_t triggers, const long* semaphores, bool start);
  void CmdInternal(std::uint32_t code);  // runs it in the controller's task and waits; never from that task
  int Post(void* record, std::uint32_t length);
};
