#pragma once

#include <cstdint>

#include "camfirm/IspEngine/CIspEngineServer.h"
#include "camfirm/IspEngine/CJobQueues.h"
#include "camfirm/IspEngine/CPoolSecured.h"
#include "camfirm/IspEngine/IspEngineRequest.h"
#include "camfirm/IspEngine/driver/Tq11/CISPRegActionTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/CPool.h"

class CIspEngineExeLoopTq11;
class CIspHwResourceServiceTq11;

// A job waits in its queue until one bank has all its sections free. The server then holds them, copies the job into
// that bank and hands it to the execution loop, which starts it. While it runs, the next job goes into the other bank.
// The loop's bank update frees the sections again.
//
// Locks are taken in this order: the server's, the resource service's, the section state's, the power service's.
class CIspEngineServerTq11 : public CIspEngineServer {
 public:
  using _sISPEngineUserRequestCmd = sIspEngineRequest;

  struct Connection {
    void* context;
    CompletionCallback completion;
    InterruptCallback interrupt;
    std::uint32_t serial;  // 0 while it is not in use
  };

  // Keeps the client of a request from being deleted while this lives.
  class ConnectionUse {
   public:
    ConnectionUse(CIspEngineServerTq11& server, const _sIspRequest& request);
    ~ConnectionUse() { KS_unlock(lock_); }
    ConnectionUse(const ConnectionUse&) = delete;
    ConnectionUse& operator=(const ConnectionUse&) = delete;

    const Connection* connection;  // null if the client has gone

   private:
    const ResourceId lock_;
  };

  // Also creates the resource service and the execution loop, whose tasks are one step more urgent.
  CIspEngineServerTq11(const char* name, CObject* parent, int priority, std::uint32_t connections, std::uint32_t rows,
                       std::uint32_t columns, std::uint32_t depth);
  ~CIspEngineServerTq11() override;
  using CObject::Info;
  int Info() const override;

  std::uint32_t CreateUserConnection(void* context, CompletionCallback completion,
                                     InterruptCallback interrupt) override;
  void DeleteUserConnection(std::uint32_t handle) override;
  void SendRegisterBankUpdate(const SectionList& sections, std::uint32_t bank) override;
  void SetSectionVirtualization(std::uint32_t section, std::uint32_t value) override;
  bool CheckSectionVirtualized(std::uint32_t section) override;
  // Ends what the processing blocks are doing. They lose their registers, and with them every job in the banks.
  void BlocksReset();
  // A job that was committed before the latest reset must not start any more.
  std::uint32_t Resets() const { return resets_; }
  // Copies the request. Logs an error and returns kFailed if its connection is unknown or too many requests wait.
  virtual int SendUserRequest(const _sISPEngineUserRequestCmd* request);

  void DataProcessor(std::uint64_t pin, std::uint64_t length, void* data) override;

 private:
  enum Pin : std::uint64_t { kRequests, kBankUpdates, kPins };
  struct BankUpdate {
    SectionList sections;
    std::uint32_t bank;
  };

  Connection* ConnectionFind(std::uint32_t handle) const;
  const Connection* ConnectionOf(const _sIspRequest& request) const;
  _sIspRequest* RequestAccept(const sIspEngineRequest& request);
  void RequestServe(_sIspRequest* request);
  void BankUpdateServe(const BankUpdate& update);
  void QueueServe(std::uint32_t queue, std::uint32_t turns);
  bool TryCommit(_sIspRequest* request);
  void SectionsCommit(const _sIspRequest& request);
  void ActionsCommit(const _sIspRequest& request);
  void IdleDomainPowerOff();
  void TogglesReset();

  CIspHwResourceServiceTq11* resources_;
  std::uint32_t user_;
  CIspEngineExeLoopTq11* loop_;
  CPool requests_;
  CJobQueues<_sIspRequest> queues_;
  CPoolSecured connections_;
  std::uint32_t connectionSerial_ = 0;
  CPooledLock connectionUseLock_;
  CPipe requestPipe_;
  CPipe bankUpdatePipe_;
  std::uint32_t virtualization_[kIspSections] = {};
  _sRegActionPair criticalRegisters_[CISPRegActionTq11::kToggles];  // each with the toggle that is due
  std::uint32_t resets_ = 0;
};
