#pragma once

#include <memory>
#include <optional>

#include "camfirm/IspEngine/Tq11/CIspEngineClientTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

struct sCIspBuffer;

// What one user needs of the engine to run operations, or jobs of its own, and to wait for them: a client, a job slot,
// and for each run that may be under way a connection, which is a DMA manager with a semaphore. It belongs to one task.
class CIspOperationRuntimeResourceTq11 {
 public:
  static constexpr std::uint32_t kConnectionsMax = 2;

  // The sources whose completion ends a run, as bits of the source-done status.
  static constexpr std::uint32_t ISRCvPipeDone = 0x3000;
  static constexpr std::uint32_t ISRVisPipeDone = 0xc000;
  static constexpr std::uint32_t ISRKeyProcDone = 0x1'0000;
  static constexpr std::uint32_t ISRVisProcDone = 0xc03'0000;
  static constexpr std::uint32_t ISRBesProcDone = 0x380'0000;

  CIspOperationRuntimeResourceTq11() = default;
  CIspOperationRuntimeResourceTq11(const CIspOperationRuntimeResourceTq11&) = delete;
  CIspOperationRuntimeResourceTq11& operator=(const CIspOperationRuntimeResourceTq11&) = delete;
  ~CIspOperationRuntimeResourceTq11() { Release(); }

  // kFailed, and nothing is held, without an engine or a free job slot. It does nothing when all is there already.
  int Acquire(std::uint32_t doneBits, std::uint32_t connections = 1, const char* name = "OpTq11",
              CObject* parent = nullptr);
  void Release();
  bool IsAcquired() const { return client_ != nullptr; }

  CISPLogicalDMAManagerTq11& Manager(std::uint32_t connection = 0) const {
    return *client_->ManagerGet(managers_[connection]);
  }
  CIspHWRegConfigTq11* Image() const { return CIspEngineClientTq11::ppReqList[job_]; }

  // Each start that succeeds is followed by one Wait. `result` must live until then; it may be null.
  int Start(CIspOperationTq11* operation, std::uint32_t connection, sCIspBuffer* result, std::uint32_t column);
  int Start(eDataSource source, eDataDestination destination, std::uint32_t column);  // the image, on connection 0
  // Returns 0 if the run is done, kAborted if it has ended without a result, and anything else after a time-out. Then
  // Release ends the run, so that its buffers can be freed.
  int Wait(std::uint32_t connection, int timeout);
  static constexpr int kAborted = kFailed;

  // In ticks. A run that takes longer is stuck. A flow waits as long for the engine when it stops.
  static constexpr int kStuck = 3000;

  std::uint64_t CompletionTime() const { return completedAt_; }  // the ISP's time code

 private:
  static int Ended(void* self, std::uint32_t bits, eAispInterruptSource source, std::uint32_t job,
                   std::uint32_t connection);

  std::unique_ptr<CIspEngineClientTq11> client_;
  std::uint32_t doneBits_ = 0;
  CIspEngineClient::JobEndHandles jobEnds_;
  std::uint32_t job_ = CIspEngineClient::kNoIndex;
  std::uint32_t connections_ = 0;
  std::uint32_t managers_[kConnectionsMax] = {};
  std::optional<CPooledSemaphore> done_[kConnectionsMax];
  bool aborted_[kConnectionsMax] = {};  // how the latest run has ended
  std::uint64_t completedAt_ = 0;
};
