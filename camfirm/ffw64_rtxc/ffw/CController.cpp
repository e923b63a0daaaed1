#include "camfirm/ffw64_rtxc/ffw/CController.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/CWired.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

namespace {

constexpr char kLogSource[] = "ffw64_rtxc/ffw/CController";
constexpr int kOwnAwaited = 3;  // semaphores in the wait list before the triggers

}  // namespace

CController::CController(const char* name, CObject* parent, int priority, bool startWithInternal,
                         CChannelManager* commandManager, std::uint64_t commandIndex, CChannelManager* secondManager,
                         std::uint64_t secondIndex)
    : CObject(name, parent),
      command_{commandManager, commandIndex},
      second_{secondManager, secondIndex},
      startWithInternal_(startWithInternal),
      priority_(priority) {}

CController::~CController() {
  End();
  if (!awaited_) return;
  for (std::uint64_t i = 0; i < triggers_; ++i) CSignalPool::instance->Return();
  for (const SemaphoreId* semaphore = awaited_; *semaphore; ++semaphore) CSemaphorePool::instance->Return(*semaphore);
  CSemaphorePool::instance->Return(internalDone_);
  _ffwFree(awaited_);
}

void CController::End() {
  if (task_) CmdInternal(kExit);
  while (task_ && CTaskPool::instance->IsAlive(task_)) KS_delay(0, 1);
  task_ = 0;
}

const char* CController::CmdStringGet(std::uint32_t) { return nullptr; }
void CController::CmdInternalProcessor(std::uint32_t) {}
int CController::CmdProcessor(void*, std::uint32_t, std::uint32_t*) { return 0; }
int CController::SignalProcessor(SemaphoreId) { return 0; }

void CController::Spawn(std::uint64_t stackSize, std::uint64_t triggers, const SemaphoreId* semaphores, bool fpu) {
  triggers_ = triggers;
  awaited_ = static_cast<SemaphoreId*>(_ffwCalloc(kOwnAwaited + triggers + 1, sizeof(SemaphoreId)));
  for (SemaphoreId* own : {&internalRequest_, &commandAvailable_, &answerAvailable_, &internalDone_})
    *own = CSemaphorePool::instance->ObjectAcquire();
  awaited_[0] = internalRequest_;
  awaited_[1] = commandAvailable_;
  awaited_[2] = answerAvailable_;
  std::copy_n(semaphores, triggers, awaited_ + kOwnAwaited);
  KS_pendm(awaited_);
  KS_pend(internalDone_);
  task_ = CTaskPool::instance->Spawn(Name(), priority_, stackSize, TaskWrapper, this, fpu);
  if (task_) KS_wait(internalDone_);
}

void CController::TaskWrapper() {
  auto* controller = static_cast<CController*>(KS_inqtask_arg(0));
  controller->command_.Register(controller->commandAvailable_);
  controller->second_.Register(controller->answerAvailable_);
  KS_signal(controller->internalDone_);
  controller->Task();
  controller->second_.Unregister();
  controller->command_.Unregister();
  CTaskPool::instance->Terminate(0);
}

void CController::Task() {
  if (startWithInternal_) KS_wait(internalRequest_);
  for (SemaphoreId semaphore = startWithInternal_ ? internalRequest_ : KS_waitm(awaited_); Serve(semaphore);)
    semaphore = KS_waitm(awaited_);
  KS_pendm(awaited_ + kOwnAwaited);
}

bool CController::Serve(SemaphoreId semaphore) {
  if (semaphore == internalRequest_) return Internal();
  if (semaphore == commandAvailable_) {
    CmdProcess();
  } else {
    SignalProcessor(semaphore);
    ++signals_;
  }
  return true;
}

bool CController::Internal() {
  const bool exits = code_ == kExit;
  if (!exits) CmdInternalProcessor(code_);
  KS_signal(internalDone_);
  return !exits;
}

void CController::CmdInternal(std::uint32_t code) {
  code_ = code;
  KS_signal(internalRequest_);
  KS_wait(internalDone_);
}

void CController::CmdProcess() {
  CHostChannel::Message entry;
  while (command_.Receive(&entry)) {
    ++commands_;
    if (InSharedWindow(entry.address, entry.first)) {
      Process(entry);
      continue;
    }
    if (LogsErrors()) FFW_ERROR("record %#zx of %u bytes is not in the shared window\n", entry.address, entry.first);
    command_.Send(entry);
  }
}

void CController::Process(const CHostChannel::Message& entry) {
  auto* record = reinterpret_cast<void*>(entry.address);
  const std::uint32_t length = entry.first;
  std::uint32_t replyLength = InSharedWindow(entry.address, entry.second) ? entry.second : length;
  const CWired wired(record, length);
  InvalidateDataCacheRange(record, length);
  if (CmdProcessor(record, length, &replyLength) == 0 && replyLength) Post(record, replyLength);
}

int CController::Post(void* record, std::uint32_t length) {
  WriteBackDataCacheRange(record, length);
  return command_.Send({reinterpret_cast<std::uintptr_t>(record), length, 0}) ? 0 : kFailed;
}

int CController::PostCmdSynchronous(void* record, std::uint32_t length, std::uint32_t* inOut) {
  WriteBackDataCacheRange(record, length);
  KS_pend(answerAvailable_);
  if (!second_.Send({reinterpret_cast<std::uintptr_t>(record), length, *inOut})) return kFailed;
  CHostChannel::Message answer;
  while (!second_.Receive(&answer)) KS_wait(answerAvailable_);
  *inOut = answer.first;
  if (!*inOut) return 0;
  if (!InSharedWindow(answer.address, *inOut)) return kFailed;
  InvalidateDataCacheRange(reinterpret_cast<void*>(answer.address), *inOut);
  return 0;
}

int CController::Info() const {
  CObject::Info();
  outputter_("  Thread = %#x, priority = %d\n", static_cast<unsigned>(task_), priority_);
  command_.Info(outputter_, "chMan");
  second_.Info(outputter_, "chManT2H");
  outputter_("  Semaphores =");
  for (const SemaphoreId* semaphore = awaited_; semaphore && *semaphore; ++semaphore) outputter_(" %#02lx", *semaphore);
  outputter_("\n");
  outputter_("  Processed commands = %zu\n", commands_);
  outputter_("  Processed signals = %zu\n", signals_);
  return 0;
}
