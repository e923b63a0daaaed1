#include "camfirm/common/framework/CRPCClient.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CChannelManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"

constinit CRPCClient* CRPCClient::instance = nullptr;

namespace {

constexpr char kLogSource[] = "common/framework/CRPCClient";
constexpr std::uint64_t kStack = 4096;
constexpr int kPipeDepths[] = {64, 10};
constexpr Ticks kAnswerTicks = 500'000;

}  // namespace

CRPCClient::CRPCClient(const char* name, CObject* parent, int priority, CChannelManager* channels,
                       std::uint64_t channel)
    : CFilter(name, parent, priority, std::size(kPipeDepths), 1, 0),
      channels_(channels),
      answered_(TriggerAcquire()),
      flushTimer_(CTimerPool::instance->Acquire()),
      flush_(TriggerAcquire()),
      fileLock_(CResourcePool::instance->ObjectAcquire()),
      fileDone_(TriggerAcquire()) {
  KS_defres(fileLock_, 1);
  const auto allocate = [this](std::uint64_t size, const char* tag) {
    return CSharedMemory::Malloc(size, SharedMemoryTag(tag), this, nullptr, CACHE_MODE_LEGACY, kLogSource, __LINE__);
  };
  void* pRpcOrig = allocate(sizeof(RequestArea), "RPCC");
  FFW_ASSERT(NULL != pRpcOrig);
  area_ = static_cast<RequestArea*>(pRpcOrig);
  traceBlock_ = static_cast<sTraceBlock*>(allocate(sizeof(sTraceBlock), "MISC"));
  if (channels) channel_ = channels->RegisterByIndex(channel, Signal, this);

  const SemaphoreId triggers[] = {answered_, flush_};
  Spawn(kStack, std::size(triggers), triggers, true);
  ShowCmdSendWarnMsg(false);  // any task may ask
  Setup();
  Start();
  for (std::size_t pin = 0; pin < std::size(pipes_); ++pin) {
    pipes_[pin] = new CPipe("CRPCClientPipe", this, kPipeDepths[pin]);
    BindInput(pin, pipes_[pin]);
  }
  instance = this;
}

CRPCClient::~CRPCClient() {
  instance = nullptr;
  Stop();
  if (channels_) channels_->Unregister(channel_);
  for (std::size_t pin = 0; pin < std::size(pipes_); ++pin) {
    BindInput(pin, nullptr);
    delete pipes_[pin];
  }
  CTimerPool::instance->Return(flushTimer_);
  CSharedMemory::Free(traceBlock_);
  CSharedMemory::Free(area_);
  TriggerReturn(fileDone_);
  CResourcePool::instance->Return(fileLock_);
}

void CRPCClient::Signal(void* client) { KS_signal(static_cast<CRPCClient*>(client)->answered_); }

int CRPCClient::Post(eCmd code, std::initializer_list<std::uint32_t> data) {
  ffwMsg message = {};
  const auto length = static_cast<std::uint32_t>(sizeof code + data.size() * sizeof(std::uint32_t));
  message.WordSet(MsgWord(length, sequence_++, eMsgClass::Command));
  message.command.code = code;
  std::memcpy(message.command.data, data.begin(), data.size() * sizeof(std::uint32_t));
  return pipes_[0]->Post(&message, 0);
}

int CRPCClient::ErrorNotification(std::uint32_t first, std::uint32_t second, std::uint32_t third) {
  if (!enabled_ || Post(kErrorNotification, {1, third, first, second}) == 0) return 0;
  if (LogsWarnings()) FFW_WARNING("%s: Error notification dropped", Name());
  return 1;
}

int CRPCClient::ControllerNotification(std::uint32_t code, std::uint32_t channel) {
  if (!enabled_ || Post(kControllerNotification, {1, channel, code}) == 0) return 0;
  if (LogsWarnings()) FFW_WARNING("%s: Controller notification dropped", Name());
  return 1;
}

// The host may answer after its time was up, so earlier answers are taken out of the ring first.
int CRPCClient::PostCmdSynchronous(void* record, std::uint32_t length, std::uint32_t replyLength) {
  if (!channel_) return kFailed;
  WriteBackDataCacheRange(record, length);
  AnswersTake();
  KS_pend(answered_);
  if (IOProcessorChannelSend(channel_, reinterpret_cast<std::uintptr_t>(record), length, replyLength) != 0)
    return kFailed;
  ++unanswered_;
  while (!AnswersTake())
    if (KS_waitt(answered_, kAnswerTicks) != RC_GOOD) return kFailed;
  InvalidateDataCacheRange(record, replyLength);
  return 0;
}

bool CRPCClient::AnswersTake() {
  std::uint64_t address;
  std::uint32_t length, argument;
  while (unanswered_ && IOProcessorChannelReceive(channel_, &address, &length, &argument) == 0) --unanswered_;
  return unanswered_ == 0;
}

int CRPCClient::SendUserRequest(_sRPCUserRequestCmd* request) {
  ffwMsg message = {};
  message.WordSet(MsgWord(sizeof *request, sequence_++, eMsgClass::Data));
  std::memcpy(message.data, request, sizeof *request);
  if (!request->noWait) KS_pend(request->semaphore);
  pipes_[0]->Post(&message, kForEver);
  if (!request->noWait) KS_wait(request->semaphore);
  return 0;
}

void CRPCClient::DataProcessor(std::uint64_t, std::uint64_t length, void* data) {
  if (length != sizeof(_sRPCUserRequestCmd)) return;
  auto& request = *static_cast<_sRPCUserRequestCmd*>(data);
  sBackChannelRecord& record = area_->record;
  record = {};
  record.header.code = sBackChannelRpc::kCode;
  record.rpc.one = 1;
  record.rpc.identifier = request.identifier;
  record.rpc.bufferTot = std::min(request.bufferTot, sBackChannelRpc::kBuffersMax);
  for (std::uint32_t i = 0; i < record.rpc.bufferTot; ++i) {
    const auto& [address, bytes, flags] = request.buffers[i];
    record.rpc.buffers[i] = {address, 0, bytes, flags};
  }

  const bool answered = PostCmdSynchronous(&record, sizeof record, sizeof record) == 0;
  if (request.noWait) {
    if (request.completion) request.completion(&request, answered ? record.rpc.result : ~0u);
  } else {
    // Debug files have a result of their own, which would read as success.
    if (!answered && request.semaphore == fileDone_) area_->file.result = ~0u;
    KS_signal(request.semaphore);
  }
  RefusedTracesSend();
}
