#pragma once

#include <cstdint>

#include "camfirm/IspEngine/IspSections.h"
#include "camfirm/ffw64_rtxc/ffw/CFilter.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

// The one task that commits jobs into the register banks.
class CIspEngineServer : public CFilter {
 public:
  using CompletionCallback = bool (*)(void* context, std::uint32_t job);
  using InterruptCallback = bool (*)(void* context, eAispInterruptSource source, std::uint32_t bits, std::uint32_t job,
                                     std::uint32_t tag);

  static constexpr std::uint32_t kNoConnection = 0xFFFF'FFFF;

  // Held by a client around a chain of jobs that no other chain may come between.
  static void lockCmpnReq() { KS_lockw(mutexCmpnDma); }
  static void unlockCmpnReq() { KS_unlock(mutexCmpnDma); }

  CIspEngineServer(const char* name, CObject* parent, int priority, std::uint32_t inputs, std::uint32_t connections,
                   std::uint32_t rows, std::uint32_t columns, std::uint32_t depth);
  ~CIspEngineServer() override;

  // Returns a handle, or kNoConnection when all are in use.
  virtual std::uint32_t CreateUserConnection(void* context, CompletionCallback completion,
                                             InterruptCallback interrupt) = 0;
  // When this returns, the engine uses nothing of the connection's requests any more, and its callbacks have ended.
  virtual void DeleteUserConnection(std::uint32_t handle) = 0;
  // A job is done, and its sections in that bank are free.
  virtual void SendRegisterBankUpdate(const SectionList& sections, std::uint32_t bank) = 0;
  virtual void SetSectionVirtualization(std::uint32_t section, std::uint32_t value) = 0;
  virtual bool CheckSectionVirtualized(std::uint32_t section) = 0;

  inline static constinit CIspEngineServer* pGlobalInstance = nullptr;

 protected:
  CPooledLock lock_;
  const std::uint32_t connectionCount_;
  const std::uint32_t rows_;
  const std::uint32_t columns_;
  const std::uint32_t requestCount_;  // that may wait at once

 private:
  inline static constinit ResourceId mutexCmpnDma = 0;

  CPooledLock chainLock_;  // the first server's is mutexCmpnDma
};
