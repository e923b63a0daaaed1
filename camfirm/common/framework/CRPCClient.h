#pragma once

#include <atomic>
#include <initializer_list>

#include "camfirm/common/framework/CTraceBuffers.h"
#include "camfirm/ffw64_rtxc/ffw/CFilter.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

class CChannelManager;
struct IOProcessorChannel;
struct _clkblk;

// What the firmware sends to its host unasked: notifications, trace records, and requests for work and for debug files.
// Any task may ask. The client's own task sends one record at a time and waits for its answer.
class CRPCClient : public CFilter {
 public:
  // A request for work. The client copies it.
  struct _sRPCUserRequestCmd {
    using Completion = void (*)(_sRPCUserRequestCmd* request, std::uint32_t result);  // in the client's task
    struct Buffer {
      std::uint32_t address;
      std::uint32_t length;
      std::uint32_t flags;
    };

    std::uint8_t noWait;     // 0: the sender waits on the semaphore; else the completion is called
    std::int64_t semaphore;  // the sender's own
    std::uint32_t identifier;
    std::uint32_t bufferTot;
    Buffer buffers[sBackChannelRpc::kBuffersMax];
    Completion completion;
    void* context;  // this and the next are the sender's
    std::uint32_t sequence;
  };
  static_assert(sizeof(_sRPCUserRequestCmd) == 144 && offsetof(_sRPCUserRequestCmd, completion) == 120);

  enum eCmd : std::int32_t {
    kPowerControl,
    kErrorNotification,
    kPropertyWrite,
    kPropertyRead,
    kTracePost,
    kMCacheRequest,
    kMCacheUpdate,
    kMCacheRelease,
    kControllerNotification,
  };

  CRPCClient(const char* name, CObject* parent, int priority, CChannelManager* channels, std::uint64_t channel);
  ~CRPCClient() override;

  // The host's word on what its daemon serves. While it is 0, traces, notifications and debug files are dropped, and
  // count as done.
  void EnabledSet(std::uint32_t services) { enabled_ = services; }
  std::uint32_t Enabled() const { return enabled_; }

  void TracePost2Host(unsigned long kind, int subkind, std::uint32_t a, std::uint32_t b, std::uint32_t c,
                      std::uint32_t d);
  void TraceMaskSet(std::uint32_t mask,
                    SemaphoreId done);  // returns when the client has it; `done` is the caller's semaphore
  // Sends kPropertyWrite or kPropertyRead, waits, and returns the value as the client left it.
  std::uint32_t PropertyAccess(eCmd access, std::uint32_t id, std::uint32_t value);
  void Suspend();  // returns when the host has every trace record

  // 1: dropped.
  int ErrorNotification(std::uint32_t first, std::uint32_t second, std::uint32_t third);
  int ControllerNotification(std::uint32_t code, std::uint32_t channel);

  virtual int SendUserRequest(_sRPCUserRequestCmd* request);
  virtual void SendRegisterBankUpdate(void*, std::uint32_t, std::uint32_t) {}

  // Debug files on the host. 0: done; all ones: no answer, or no such name; else the host's reason. The buffer's low 32
  // address bits tell the host where it is.
  int FileRead(const char* name, std::uint32_t nameLength, void* buffer, std::uint32_t length, std::uint32_t offset);
  int FileWrite(const char* name, std::uint32_t nameLength, const void* buffer, std::uint32_t length, bool append);
  int FileInfo(sCIspCmdBackChannelDbgRPCFileInfo* file);

  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  void DataProcessor(std::uint64_t pin, std::uint64_t length, void* data) override;
  int SignalProcessor(SemaphoreId semaphore) override;

  static CRPCClient* instance;

 private:
  // In memory that the host sees.
  struct RequestArea {
    sBackChannelRecord record;
    std::uint8_t unused[60];
    sCIspCmdBackChannelDbgRPCFileInfo file;
  };
  static_assert(sizeof(RequestArea) == 464);

  static void Signal(void* client);
  int Post(eCmd code, std::initializer_list<std::uint32_t> data);

  // For the client's task only: every answer wakes it, and another task that waited could miss its own.
  int PostCmdSynchronous(void* record, std::uint32_t length, std::uint32_t replyLength);
  bool AnswersTake();
  int Send(std::uint16_t code, std::initializer_list<std::uint32_t> words);
  int PowerControl(std::uint32_t state);
  int TraceSend(std::uint32_t buffer);
  void TraceOrder(std::uint32_t buffer);
  void RefusedTracesSend();  // after each message
  void FlushIntervalSet(std::uint32_t milliseconds);
  std::uint32_t MCacheAsk(std::uint16_t code, std::initializer_list<std::uint32_t> words, const char* operation,
                          const char* wanted);

  // Their data are the command's, in words.
  int CmdPowerControl(std::uint32_t* data);
  int CmdErrorNotification(std::uint32_t* data);
  int CmdPropertyWrite(std::uint32_t* data);
  int CmdPropertyRead(std::uint32_t* data);
  int CmdTracePost(std::uint32_t* data);
  int CmdMCacheRequest(std::uint32_t* data);
  int CmdMCacheUpdate(std::uint32_t* data);
  int CmdMCacheRelease(std::uint32_t* data);
  int CmdControllerNotification(std::uint32_t* data);

  bool IsTraced(unsigned long kind, int subkind) const;
  int FileTransfer(std::uint32_t identifier, sCIspCmdBackChannelDbgRPCFileInfo& file, const void* buffer,
                   std::uint32_t length);

  std::atomic<std::uint64_t> sequence_ = 0;
  std::uint32_t traceMask_ = 0;
  std::uint32_t enabled_ = 0;
  std::uint32_t powerState_ = ~0u;    // unknown until the host has accepted one
  std::uint32_t flushInterval_ = 10;  // ms

  CChannelManager* channels_;
  IOProcessorChannel* channel_ = nullptr;
  std::uint32_t unanswered_ = 0;
  SemaphoreId answered_;  // the host has returned a record

  RequestArea* area_;
  sTraceBlock* traceBlock_;
  CTraceBuffers traces_;
  std::atomic<bool> traceRefused_ = false;
  _clkblk* flushTimer_;
  SemaphoreId flush_;

  ResourceId fileLock_;
  SemaphoreId fileDone_;
  CPipe* pipes_[2];
};
