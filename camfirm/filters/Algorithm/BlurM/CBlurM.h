#pragma once

#include <cstdint>

#include "camfirm/bases/FrameMessages.h"
#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/ffw64_rtxc/ffw/CFilter.h"
#include "camfirm/ffw64_rtxc/ffw/CMsgQueue.h"
#include "camfirm/ffw64_rtxc/ffw/CPool.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

class CBufferPoolStatic;
struct sMetaData;
namespace BlurM {
struct Context;
}

enum eBlurMPin : std::uint32_t { BLURM_INPUT_PIN_FRAME = 0, BLURM_OUTPUT_PIN_CAF = 0 };

enum eBlurMProperty : std::uint32_t {
  ISP_PROPERTY_BLURM_WRITE = 0x6701,     // The number of coming frames that are written to the host as files.
  ISP_PROPERTY_BLURM_LOG = 0x6702,       // Bit 0 logs every step.
  ISP_PROPERTY_BLURM_RPC_MODE = 0x6703,  // An eBlurMRpcMode.
};

// Who measures. Without a host that serves requests, the firmware does.
enum eBlurMRpcMode : std::uint32_t { BLURM_IN_FIRMWARE, BLURM_ON_HOST_WAITING, BLURM_ON_HOST };

// Measures the sharpness of one channel's frames for the focus filter (see BlurM.h). Its input is a luma pyramid with
// the frame's metadata, its output an sBlurMOutput. One frame is in flight at most: frames that arrive meanwhile are
// dropped, and properties wait. A stop waits for the host to finish with the frame's buffers.
class CBlurM : public CFilter {
 public:
  CBlurM(const char* name, CObject* parent, int priority, std::uint64_t channel);
  ~CBlurM() override;

  // Return kFailed if the time-out elapses. An unknown property is only logged.
  int PropertyWrite(std::uint32_t id, std::uint32_t value, int timeout);
  int PropertyRead(std::uint32_t id, std::uint32_t* value);

  int SetupExecute() override;
  int TearDownExecute() override;
  void Started() override;
  void Stopped() override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  int SignalProcessor(SemaphoreId semaphore) override;

 private:
  struct Machine;
  using Request = CRPCClient::_sRPCUserRequestCmd;

  // The frame in flight.
  struct sBlurMTask {
    CBufferRef contextBuffer;
    std::uint64_t contextAddress = 0;  // As the host sees it.
    BlurM::Context* pContext = nullptr;
    CBufferRef pyramid;
    CBufferRef metaBuffer;
    const sMetaData* meta = nullptr;
    sFrameExtraInfo info;
    CBufferRef output;  // Empty if all results are still downstream.
    Request request = {};
    std::uint32_t status = 0;  // The host's.
  };

  enum eEvent { kSetUp, kStarted, kStopped, kCommandQueued, kInputQueued, kFrameFinished, kTornDown };
  void Post(eEvent event) { CFSM::instance->PostCallback(fsm_, event, nullptr); }

  void CmdPropertyWrite(void* data);
  void CmdPropertyRead(void* data);
  void Process(sBlurMTask* task);
  void ContextFill(const sBlurMTask& task) const;
  void Complete(sBlurMTask* task);

  // CBlurMRemote.cpp
  bool RemoteStart(sBlurMTask& task);  // False if the firmware has to measure.
  static void RemoteDone(Request* request, std::uint32_t status);
  static void PyramidWrite(const sBlurMTask& task);
  void ContextWrite(const sBlurMTask& task);

  const std::uint64_t channel_;
  CPool messagePool_;
  CMsgQueue commandQueue_;
  CMsgQueue bufferQueue_;
  CFSM::Machine* fsm_;
  sBlurMTask task_;
  void* contextMemory_;
  std::uint64_t contextMemoryBytes_;
  CBufferPoolStatic* contextPool_ = nullptr;  // Null if the host refused the memory.
  CBufferPoolStatic* outputPool_;
  std::uint32_t writeCount = 0;
  std::uint32_t logFlags = 0;
  eBlurMRpcMode rpcMode = BLURM_IN_FIRMWARE;
  CPooledSemaphore answered_;
  SemaphoreId done_;  // The task's trigger.
  CRPCClient* client_ = nullptr;
};

namespace BlurM {

// What the host answers to a request.
enum eHostStatus : std::uint32_t { kHostOk = 0, kHostFailed = 5, kHostTearsDown = 6 };

// A level of the pyramid is the frame halved level + 1 times, rounding up.
constexpr std::uint32_t LevelExtent(std::uint32_t frameExtent, std::uint32_t level) {
  return (frameExtent + (2u << level) - 1) >> (level + 1);
}

}  // namespace BlurM
