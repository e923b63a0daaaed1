#pragma once

#include <algorithm>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/common/util/CAllocatorLinear.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CIndexPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/DCN/CDcnProc.h"
#include "camfirm/filters/ozul/COzulClient.h"

// What a done callback posts to its filter's own task.
struct sDcnPostProcMsg {
  int PostTo(CPipe& pipe, int timeout) const;

  std::uint32_t contextIndex;
  std::uint32_t frameTag;
};

// A filter that runs several networks on a frame, and post-processes the frame when the last of them is done. Its
// static operations serve the other detection filters too; they return kFailed when the coprocessor's endpoint is down.
class CDcnProcTq11 : public CDcnProc {
 public:
  static constexpr std::uint32_t kContexts = 4;
  static constexpr std::uint32_t kNetworksMax = 4;

  struct NetBuffers {
    std::uint64_t input = 0;
    std::uint64_t output = 0;
    std::uint64_t shared = 0;
  };
  // A context stays taken for as long as the coprocessor may write its buffers, even if its frame has been given up.
  struct FrameContext {
    bool IsAwaited() const { return std::ranges::count(awaited, true) != 0; }

    bool taken = false;
    bool inUse = false;  // It holds a frame.
    sDcnPostProcMsg message = {};
    std::uint32_t frameTag = 0;
    std::uint64_t callTime = 0;
    std::uint64_t doneTime = 0;
    std::uint32_t networkCount = 0;
    std::uint32_t programIds[kNetworksMax] = {};
    bool awaited[OZUL_PROGRAMS] = {};  // The calls under way. The done callback clears these, and sets the next.
    bool done[OZUL_PROGRAMS] = {};
    std::uint64_t input[kNetworksMax] = {};
    std::uint64_t output[kNetworksMax] = {};
    std::uint64_t shared = 0;
    sOzulIpcProgramCallParam calls[kNetworksMax + 1];  // The last has only the shared buffer.
  };

  CDcnProcTq11(const char* name, CObject* parent, int priority, std::uint32_t identifier, std::uint64_t channels);
  ~CDcnProcTq11() override;

  // Registers the owner, and loads the program that the model names. It gives up if the coprocessor stays silent.
  static int NetInitialize(COzulModelInfo& model, COzulClient::DoneCallback done, void* owner,
                           COzulClient::DownCallback down);
  static int NetProcessor(FrameContext& context, std::uint32_t contextIndex, const COzulModelInfo& model,
                          const COzulSharedMemoryHandle& memory, std::uint32_t slot);
  // The first prepares a call with the model's buffers by type; the second sends it.
  static void NetCallPrepare(sOzulIpcProgramCallParam& call, const COzulModelInfo& model, std::uint32_t handle,
                             const NetBuffers& buffers, const sDcnPostProcMsg& tag);
  static int NetCall(sOzulIpcProgramCallParam& call);
  // Allocates what has been requested, and describes the block.
  static int NetMemoryAllocate(CAllocatorLinear& allocator, COzulSharedMemoryHandle& memory);
  static void NetProcDone(const sOzulIpcProgramCallParam* call, std::uint32_t length, void* owner);
  // The processor's view of a network's buffer.
  static std::uint8_t* Cached(std::uint64_t address) {
    return reinterpret_cast<std::uint8_t*>(BSP_SHARED_CACHED_VIRTUAL_VP(address));
  }
  // Calls `attempt` until it returns 0, for about 0.3 s at most, and prints the text before each pause.
  template <typename Attempt>
  static int Retry(Ticks pause, const char* text, Attempt attempt);

 protected:
  virtual FrameContext* ctxs(std::uint32_t index) = 0;
  virtual int PostProcessor(std::uint32_t index) = 0;  // Negative on failure.
  virtual int CmdPropertyWrite(CObject* owner, std::int32_t command, std::uint64_t length, void* record) = 0;
  virtual int CmdReserved(CObject* owner, std::int32_t command, std::uint64_t length, void* record) = 0;

  void DataProcessor(std::uint64_t pin, std::uint64_t length, void* data) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  void ChannelStarted(std::uint64_t channel) override;

  // Returns the index of a free context, which is then taken, or -1.
  std::int64_t PostProcContextAcquire();
  // Ends the use of a context. It becomes free when the last call for it has been answered.
  void PostProcContextRelease(std::uint32_t index);
  std::int64_t PostProcContextOutstanding() const;

 private:
  void PostProcContextReturn(std::uint32_t index);
  static bool IsDone(const FrameContext& context);

 protected:
  struct RunCounters {
    std::uint32_t calls = 0;
    std::uint32_t completions = 0;
  } counters_;
  CPipe* postProcPipe_;
  CIndexPool* contextPool_;
};

template <typename Attempt>
int CDcnProcTq11::Retry(Ticks pause, const char* text, Attempt attempt) {
  constexpr std::uint64_t kRetryMicroseconds = 300'000;
  const std::uint64_t start = IspMicrosecondsGet();
  int result;
  while ((result = attempt()) != 0 && IspMicrosecondsGet() - start < kRetryMicroseconds) {
    CLogger::Print("%s", text);
    KS_delay(0, pause);
  }
  return result;
}
