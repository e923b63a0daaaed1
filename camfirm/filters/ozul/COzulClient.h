#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "camfirm/ffw64_rtxc/ffw/CFilter.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"
#include "interproc/OzulMessage.h"

class CBufferPoolStatic;
class CDMediaBusManager;
struct sCDMediaBusManagerRecvBufMsg;

struct COzulSharedMemoryHandle {
  std::uint64_t base = 0;
  std::uint64_t size = 0;
  std::uint32_t handle = 0;
};

// Buffer 0 is the program's slot, which the client fills in.
struct sOzulIpcProgramCallParam {
  static constexpr std::uint32_t kBuffersMax = 8;

  std::uint32_t count = 0;
  std::uint64_t address[kBuffersMax] = {};
  std::uint64_t size[kBuffersMax] = {};
  std::uint32_t handle[kBuffersMax] = {};
  sOzulMessage message;
};
static_assert(sizeof(sOzulIpcProgramCallParam) == 232);

// What a user knows of one of its networks. At 2.9 KB it is too large for a stack.
struct COzulModelInfo {
  // The buffers that a procedure call can carry.
  std::span<const sOzulProgramDescription::Buffer> CallBuffers() const {
    return {description.buffers, std::min(description.bufferCount, sOzulIpcProgramCallParam::kBuffersMax - 1)};
  }

  std::uint16_t programId = 0;
  std::uint32_t clientTag = 0;
  sOzulProgramDescription description = {};
  sOzulProgramContext context = {};
  std::uint64_t inputSize = 0;  // The largest buffer of each type.
  std::uint64_t sharedSize = 0;
  std::uint64_t outputSize = 0;
  COzulSharedMemoryHandle memory;
};

// The firmware's one client of the neural-engine coprocessor: it loads the built-in programs and calls them.
//
// Operations return 0 or kFailed. Done callbacks run in the client's task and must not call the client. Down callbacks
// run in the task that takes the endpoint down, without the client's lock, so they may take a lock that their owner
// holds while it calls the client. By then every operation fails and every waiting caller has been woken; the shared
// buffers are freed when the last callback has returned.
class COzulClient : public CFilter {
 public:
  static constexpr std::uint32_t kEndpoints = 4;
  static constexpr std::uint32_t kPropertyBypass = 0x6301;
  static constexpr std::uint32_t kPropertyReserved = 0x6302;
  using DoneCallback = void (*)(const sOzulIpcProgramCallParam* call, std::uint32_t length, void* context);
  using DownCallback = void (*)(void* context);

  COzulClient(const char* name, CObject* parent, int priority);
  ~COzulClient() override;
  using CObject::Info;
  int Info() const override;

  // Returns the client if its first endpoint is up, and null otherwise.
  static COzulClient* Ready() { return inited[0] ? instance : nullptr; }

  // The rings to and from the coprocessor. It is told of new items by the out register's value, and tells by an
  // interrupt, which the in register's value acknowledges.
  int IpcEndpointSet(std::uint32_t endpoint, std::uint64_t inAddress, std::uint32_t inLength, std::uint64_t outAddress,
                     std::uint32_t outLength, std::uint64_t outRegAddress, std::uint32_t outRegValue,
                     std::uint32_t inIrq, std::uint64_t inRegAddress, std::uint32_t inRegValue);
  int IpcEndpointUnset(std::uint32_t endpoint);

  // Returns memory that the coprocessor sees too, or null.
  void* GetIpcSharedBuffer(std::uint64_t size, std::uint32_t& handle);
  int ReturnIpcSharedBuffer(void* address, std::uint32_t handle);

  // Replies reach only registered users. A registration lasts until the endpoint goes down or its context leaves.
  int RegIpcSapCallBack(std::uint32_t clientTag, std::uint32_t destination, DoneCallback done, void* context,
                        DownCallback down);
  void UnRegIpcSapCallBacks(void* context);

  // These two wait for the coprocessor, and fail if it stays silent.
  int GetProgramDescription(std::uint32_t clientTag, std::uint32_t destination, std::uint32_t programId,
                            sOzulProgramDescription* description);
  int LoadProgram(std::uint32_t clientTag, std::uint32_t destination, std::uint32_t programId,
                  sOzulProgramContext* context);
  int UnloadProgram(std::uint32_t clientTag, std::uint32_t destination, std::uint32_t programId);
  // The done callback follows only if this succeeds.
  int CallProcedure(std::uint32_t clientTag, std::uint32_t destination, std::uint32_t programId,
                    sOzulIpcProgramCallParam* call);

  int PropertyWrite(std::uint32_t id, std::uint32_t value);
  int PropertyRead(std::uint32_t id, std::uint32_t& value);

  static void InfoProgramDesc(const sOzulProgramDescription& description, COzulModelInfo& model, int level);

  static COzulClient* instance;
  static bool inited[kEndpoints];

 protected:
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  int SignalProcessor(SemaphoreId semaphore) override;

 private:
  enum eCode : std::int32_t;
  struct Request;
  struct Reply;

  struct SharedBuffer {
    std::uint64_t size = 0;
    unsigned handle = 0;
    unsigned hostHandle = 0;
    void* address = nullptr;
  };
  struct SapInfo {
    bool operator==(const SapInfo&) const = default;

    std::uint32_t clientTag = 0;
    std::uint32_t destination = 0;
    DoneCallback done = nullptr;
    DownCallback down = nullptr;
    void* context = nullptr;
    bool inUse = false;
  };
  struct Slot {
    enum eFlag : std::uint32_t { kDescribed = 1, kDescriptionRequested = 2, kLoaded = 4, kLoadRequested = 8 };

    std::uint32_t flags = 0;
    std::uint32_t destination = 0;
    std::uint64_t requestedAt = 0;  // in microseconds, of the last request for the description or the program
    SharedBuffer buffer;
    CPooledSemaphore answered;
  };

  static int SAPServiceCallBackFunc(sCDMediaBusManagerRecvBufMsg* message, unsigned messageLength, void* payload,
                                    unsigned payloadLength, void* context);
  int Initialize(std::uint32_t endpoint);
  void DeInitialize(std::uint32_t endpoint);
  void Free(SharedBuffer& buffer);
  void WaitersWake();

  template <eCode code>
  int Execute(Request& request);
  template <eCode code>
  int ExecuteLocked(Request& request);
  template <eCode code>
  int Await(Request request);
  int Dispatch(std::int32_t code, Request& request);
  int CmdProperty(bool writes, Request& request);
  int CmdBufferGet(Request& request);
  int CmdBufferReturn(const Request& request);
  int CmdRegister(const SapInfo& user);
  int CmdFetch(eOzulCommand command, const Request& request);
  int CmdUnload(const Request& request);
  int CmdCall(const Request& request);
  int RequestSend(eOzulCommand command, const Request& request, const Slot& slot);
  int Send(std::uint32_t destination, sOzulIpcProgramCallParam& call, std::uint32_t length);
  void RequestEnded();
  Slot* SlotFind(std::uint32_t programId, std::uint32_t destination);
  const SapInfo* UserFind(std::uint32_t clientTag, std::uint32_t destination) const;

  CDMediaBusManager* bus_ = nullptr;
  CBufferPoolStatic* commandPool_ = nullptr;
  CPipe* pipe_ = nullptr;
  CPooledLock lock_;
  _clkblk* timer_;
  _clkblk* spareTimer_;
  SemaphoreId timedOut_ = 0;
  std::uint32_t outstanding_ = 0;
  std::uint32_t bypassFlagBits_ = 0;
  std::uint64_t requested_[OZUL_DESCRIPTION_READY] = {};  // Both by the request's code.
  std::uint64_t replied_[OZUL_DESCRIPTION_READY] = {};
  std::uint64_t received_ = 0;
  SharedBuffer buffers_[32];
  SapInfo users_[16];
  Slot slots_[OZUL_PROGRAMS];
};
