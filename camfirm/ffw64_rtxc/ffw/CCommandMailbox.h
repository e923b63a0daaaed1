#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/sCIOObjectCmd.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// The commands to one active object. Every sender that waits is answered exactly once, at once or later; one whose time
// is up leaves nothing behind that the object could still write to.
class CCommandMailbox {
 public:
  static constexpr std::uint32_t kNoToken = ~0u;

  static bool IsAvailable();  // the kernel objects for one more
  void Open();
  void Close();                                         // answers whoever still waits
  SemaphoreId Semaphore() const { return semaphore_; }  // signalled while a command waits

  // For any task. A posted record is copied when it is taken, and may be posted again at any time.
  void Post(sCIOObjectCmd& command);
  void Repost(sCIOObjectCmd& command, const sCIOObjectCmd& next);
  int Send(sCIOObjectCmd& command, SemaphoreId semaphore);
  int Send(sCIOObjectCmd& command, SemaphoreId semaphore, int timeout);

  // For the object's task.
  sCIOObjectCmd* Receive();                    // the oldest; null when none waits
  bool IsAwaited() const { return awaited_; }  // its sender waits, and the answer hasn't been given or deferred
  void Answer();                               // if it is awaited
  void Defer(std::uint32_t token);             // likewise
  bool IsDeferred(std::int32_t code) const;
  void* DeferredReply(std::uint32_t token);
  bool AnswerDeferred(std::uint32_t token);  // all under the token; false when there was none
  void AnswerAllDeferred();

 private:
  RTXCMSG** Find(std::uint32_t token);

  MailboxId mailbox_ = 0;
  SemaphoreId semaphore_ = 0;
  sCIOObjectCmd posted_;
  sCIOObjectCmd* awaited_ = nullptr;
  RTXCMSG* deferred_ = nullptr;  // newest first
};
