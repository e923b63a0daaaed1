#include "camfirm/ffw64_rtxc/ffw/CCommandMailbox.h"

#include <utility>

#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

namespace {

constexpr int kPriority = 1;  // one for all: first come, first served

sCIOObjectCmd* Command(RTXCMSG* header) { return reinterpret_cast<sCIOObjectCmd*>(header); }

// A record without a waiting sender is a copy that its sender has left behind.
void Acknowledge(sCIOObjectCmd* command) {
  {
    CInterruptLock lock;
    if (command->header.semaphore) return KS_ack(&command->header);
  }
  delete command;
}

}  // namespace

bool CCommandMailbox::IsAvailable() { return CMailboxPool::instance->Available() > 0; }

void CCommandMailbox::Open() {
  mailbox_ = CMailboxPool::instance->ObjectAcquire();
  semaphore_ = CSemaphorePool::instance->ObjectAcquire();
  KS_defmboxsema(mailbox_, semaphore_);
}

void CCommandMailbox::Close() {
  AnswerAllDeferred();
  while (Receive()) Answer();
  KS_defmboxsema(mailbox_, 0);
  CMailboxPool::instance->Return(mailbox_);
  CSemaphorePool::instance->Return(semaphore_);
}

void CCommandMailbox::Post(sCIOObjectCmd& command) {
  CInterruptLock lock;
  if (KS_msgqueued(&command.header)) return;
  command.sender = 0;
  KS_send(mailbox_, &command.header, kPriority);
}

void CCommandMailbox::Repost(sCIOObjectCmd& command, const sCIOObjectCmd& next) {
  CInterruptLock lock;
  command.word = next.word;
  command.code = next.code;
  std::memcpy(command.payload, next.payload, sizeof next.payload);
  Post(command);
}

int CCommandMailbox::Send(sCIOObjectCmd& command, SemaphoreId semaphore) {
  command.sender = KS_inqtask();
  KS_sendw(mailbox_, &command.header, kPriority, semaphore);
  return 0;
}

// The object works on a copy, which it inherits when the sender's time is up while it has it.
int CCommandMailbox::Send(sCIOObjectCmd& command, SemaphoreId semaphore, int timeout) {
  auto* copy = new sCIOObjectCmd(command);
  if (!copy) return kFailed;
  copy->header = {};
  copy->sender = KS_inqtask();
  const bool answered = KS_sendt(mailbox_, &copy->header, kPriority, semaphore, timeout) == RC_GOOD;
  {
    CInterruptLock lock;
    if (KS_msgtaken(&copy->header)) {
      copy->header.semaphore = 0;
      return kFailed;
    }
  }
  if (answered) std::memcpy(command.payload, copy->payload, sizeof command.payload);
  delete copy;
  return answered ? 0 : kFailed;
}

sCIOObjectCmd* CCommandMailbox::Receive() {
  CInterruptLock lock;
  sCIOObjectCmd* command = Command(KS_receive(mailbox_));
  if (!command) return nullptr;
  if (command->header.semaphore) return awaited_ = command;
  posted_ = *command;
  KS_ack(&command->header);
  return &posted_;
}

void CCommandMailbox::Answer() {
  if (awaited_) Acknowledge(std::exchange(awaited_, nullptr));
}

void CCommandMailbox::Defer(std::uint32_t token) {
  if (!awaited_) return;
  awaited_->token = token;
  awaited_->header.next = deferred_;
  deferred_ = &std::exchange(awaited_, nullptr)->header;
}

bool CCommandMailbox::IsDeferred(std::int32_t code) const {
  RTXCMSG* message = deferred_;
  while (message && Command(message)->code != code) message = message->next;
  return message;
}

RTXCMSG** CCommandMailbox::Find(std::uint32_t token) {
  RTXCMSG** link = &deferred_;
  while (*link && Command(*link)->token != token) link = &(*link)->next;
  return link;
}

void* CCommandMailbox::DeferredReply(std::uint32_t token) {
  RTXCMSG* message = *Find(token);
  return message && message->semaphore ? Command(message)->payload : nullptr;
}

bool CCommandMailbox::AnswerDeferred(std::uint32_t token) {
  bool any = false;
  for (RTXCMSG** link = Find(token); *link; link = Find(token)) {
    RTXCMSG* message = *link;
    *link = message->next;
    Acknowledge(Command(message));
    any = true;
  }
  return any;
}

void CCommandMailbox::AnswerAllDeferred() {
  while (deferred_) AnswerDeferred(Command(deferred_)->token);
}
