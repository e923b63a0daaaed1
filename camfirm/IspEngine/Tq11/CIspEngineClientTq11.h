#pragma once

#include <cstdint>

#include "camfirm/IspEngine/CIspEngineClient.h"
#include "camfirm/IspEngine/CPoolSecured.h"

class CBundle;
class CISPLogicalDMAManagerTq11;
class CIspEngineServerTq11;
class CIspFDRegConfigTq11;
class CIspOperationTq11;
struct sIspEngineRequest;

// One job, from beginning to end:
//
//   job = RequestAcquire();  manager = client->ManagerAcquire();
//   ppReqList[job]->CopySectionFrom(...)              for each section that the job uses
//   client->ManagerGet(manager)->GetDma(...)          for each buffer
//   client->DataDestinationConfig(source, None, job)  then once for each destination
//   client->SourceGo(source, job, manager, tag, row, column, false);
//
// and, when the handler for SourceDone has been called with the tag: read the results from ppReqList[job], then
// ManagerRelease and RequestRelease.
class CIspEngineClientTq11 : public CIspEngineClient {
 public:
  // The job slots that all clients share.
  static void InitShared(std::uint32_t count);
  static void DestroyShared();
  static std::uint32_t RequestAcquire();  // kNoIndex when all are in use
  static void RequestRelease(std::uint32_t job);

  inline static constinit std::uint32_t nbrOfReq = 0;
  inline static constinit CIspHWRegConfigTq11** ppReqList = nullptr;
  inline static constinit CIspFDRegConfigTq11** ppFDReqList = nullptr;
  inline static constinit CPoolSecured* pReqIndexPool = nullptr;  // through RequestAcquire and RequestRelease

  // The engine must exist. The client gets registerSets + 8 DMA managers.
  CIspEngineClientTq11(const char* name, CObject* parent, std::uint32_t registerSets, bool ownImage);
  // Jobs that have not started are dropped, and no handler is called any more. One that still runs is ended by a reset
  // of the ISP's blocks, so that buffers can be freed.
  ~CIspEngineClientTq11() override;
  using CObject::Info;
  int Info() const override { return 0; }

  // For an owner whose jobs get no answer: they end as if the client were deleted.
  void JobsAbandon();

  std::uint32_t ManagerAcquire();  // kNoIndex when all are in use
  void ManagerRelease(std::uint32_t manager);
  CISPLogicalDMAManagerTq11* ManagerGet(std::uint32_t manager) const;  // null for kNoIndex

  int SourceGo(eDataSource source, std::uint32_t job, std::uint32_t manager, std::uint32_t tag, std::uint32_t row,
               std::uint32_t column, bool dump) override;
  void DataDestinationConfig(eDataSource source, eDataDestination destination, std::uint32_t job) override;
  int CheckProcessingDestinations(std::uint32_t) override { return 0; }
  std::uint32_t DataDestinationsGet(eDataSource) override { return 0xFFFF'FFFF; }
  CIspHWRegConfigTq11* RegConfigGet() override { return image_; }

  // As SourceGo, with the operation's source and sections. `context` goes to its ReadAllResultFromHW.
  virtual int StartAnOperatoin(CIspOperationTq11* operation, std::uint32_t manager, std::uint32_t tag, void* context,
                               std::uint32_t row, std::uint32_t column);
  virtual CIspFDRegConfigTq11* FDRegConfigGet() { return fdImage_; }

 private:
  void Connect();
  int Submit(sIspEngineRequest& request, bool dump);
  void PipeDump(const sIspEngineRequest& request, std::uint32_t dmaBytes);

  const std::uint32_t managerCount_;
  CPoolSecured managerIndices_;
  // The managers and images are children in the object tree, and go with it.
  CISPLogicalDMAManagerTq11** const managers_;
  CIspHWRegConfigTq11* image_ = nullptr;
  CIspFDRegConfigTq11* fdImage_ = nullptr;
  CIspEngineServerTq11* const server_;
  std::uint32_t connection_;
  CBundle* dump_ = nullptr;  // of the latest job that asked for one
};
