#include "camfirm/IspEngine/Tq11/CIspOperationRuntimeResourceTq11.h"

#include "camfirm/IspEngine/CIspEngineServer.h"
#include "camfirm/IspEngine/Tq11/CIspOperationTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMAManagerTq11.h"
#include "camfirm/common/misc/SysUtil.h"

int CIspOperationRuntimeResourceTq11::Acquire(std::uint32_t doneBits, std::uint32_t connections, const char* name,
                                              CObject* parent) {
  if (client_) return 0;
  if (!CIspEngineServer::pGlobalInstance) return kFailed;
  job_ = CIspEngineClientTq11::RequestAcquire();
  if (job_ == CIspEngineClient::kNoIndex) return kFailed;

  client_ = std::make_unique<CIspEngineClientTq11>(name, parent, connections, /*ownImage=*/false);
  doneBits_ = doneBits;
  connections_ = connections;
  for (std::uint32_t i = 0; i < connections_; ++i) {
    managers_[i] = client_->ManagerAcquire();
    done_[i].emplace();
  }
  jobEnds_ = client_->JobEndsRegister(Ended, this);
  return 0;
}

void CIspOperationRuntimeResourceTq11::Release() {
  if (!client_) return;
  client_->JobEndsUnregister(jobEnds_);
  for (std::uint32_t i = 0; i < connections_; ++i) {
    Manager(i).DisableAllDMA();
    client_->ManagerRelease(managers_[i]);
  }
  client_.reset();
  CIspEngineClientTq11::RequestRelease(job_);
  for (auto& semaphore : done_) semaphore.reset();
}

int CIspOperationRuntimeResourceTq11::Start(CIspOperationTq11* operation, std::uint32_t connection, sCIspBuffer* result,
                                            std::uint32_t column) {
  return client_->StartAnOperatoin(operation, managers_[connection], connection, result, 0, column);
}

int CIspOperationRuntimeResourceTq11::Start(eDataSource source, eDataDestination destination, std::uint32_t column) {
  client_->DataDestinationConfig(source, eDataDestination::None, job_);
  client_->DataDestinationConfig(source, destination, job_);
  return client_->SourceGo(source, job_, managers_[0], 0, 0, column, /*dump=*/false);
}

int CIspOperationRuntimeResourceTq11::Wait(std::uint32_t connection, int timeout) {
  if (timeout < 0)
    KS_wait(*done_[connection]);
  else if (const int late = KS_waitt(*done_[connection], timeout); late != 0)
    return late;
  return aborted_[connection] ? kAborted : 0;
}

int CIspOperationRuntimeResourceTq11::Ended(void* self, std::uint32_t bits, eAispInterruptSource source, std::uint32_t,
                                            std::uint32_t connection) {
  auto& resource = *static_cast<CIspOperationRuntimeResourceTq11*>(self);
  const bool aborted = source != eAispInterruptSource::SourceDone;
  if (!aborted && !(bits & resource.doneBits_)) return 1;
  resource.aborted_[connection] = aborted;
  resource.completedAt_ = IspTimeCodeGet();
  KS_signal(*resource.done_[connection]);
  return 1;
}
