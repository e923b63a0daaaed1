// Messages wait in a mailbox by their priority, and aren't copied. A sender may wait until its message is answered.

#include "standins/rtxc/Kernel.h"

using namespace rtxc;

namespace {

// A message's state, otherwise the number of the mailbox that holds it.
constexpr std::uint32_t kIdle = 0;
// A state other than kIdle and kTaken is read as a mailbox number and used to look up the list.
constexpr std::uint32_t kTaken = ~0u;

// A smaller number is more urgent, and equals keep the order of sending: a message of priority 5
// sent to a mailbox with 3, 5 and 7 goes between 5 and 7.
void link(Mailbox& mailbox, RTXCMSG& message) {
  RTXCMSG** place = &mailbox.first;
  while (*place && (*place)->priority <= message.priority) place = &(*place)->next;
  message.next = *place;
  *place = &message;
  message.state = static_cast<std::uint32_t>(kernel.mailboxes.number(mailbox));
}

// Called after a receive as well: the semaphore keeps one signal at most, so the messages left
// over need a new one.
void announce(const Mailbox& mailbox) {
  if (mailbox.semaphore && mailbox.first) kernel.signal(mailbox.semaphore);
}

void deliver(Mailbox& mailbox, RTXCMSG& message, int priority, SemaphoreId semaphore) {
  message.semaphore = semaphore;
  message.task = kernel.tasks.number(*kernel.current);
  message.priority = priority;
  // Tasks wait here only while the mailbox is empty, so the message can go straight to the first
  // of them without overtaking another. It is never linked then, and the semaphore isn't
  // signalled.
  if (Task* receiver = mailbox.receivers.first()) {
    message.state = kTaken;
    // The message's address travels as the result of the receiver's wait; receive() casts it back.
    kernel.wake(*receiver, reinterpret_cast<long>(&message));
    return;
  }
  link(mailbox, message);
  announce(mailbox);
}

RTXCMSG* receive(long number, Ticks ticks) {
  Masked masked;
  Mailbox& mailbox = kernel.mailboxes[number];
  if (RTXCMSG* message = mailbox.first) {
    kernel.withdraw(*message);
    // Must follow withdraw(), which reads the mailbox number from the state and then leaves it at
    // kIdle.
    message->state = kTaken;
    announce(mailbox);
    kernel.schedule();
    return message;
  }
  if (ticks == 0) return nullptr;
  kernel.park(*kernel.current, &mailbox.receivers, ticks);
  return reinterpret_cast<RTXCMSG*>(kernel.sleep());
}

}  // namespace

void Kernel::withdraw(RTXCMSG& message) {
  // The state of an idle or taken message is no mailbox number, so it must not reach the lookup
  // below.
  if (!KS_msgqueued(&message)) return;
  RTXCMSG** place = &mailboxes[message.state].first;
  while (*place != &message) place = &(*place)->next;
  *place = message.next;
  message.state = kIdle;
}

void KS_defmboxsema(long number, SemaphoreId semaphore) {
  Masked masked;
  Mailbox& mailbox = kernel.mailboxes[number];
  mailbox.semaphore = semaphore;
  // Messages that came before the semaphore was set are announced now.
  announce(mailbox);
  kernel.schedule();
}

void KS_send(MailboxId mailbox, RTXCMSG* message, int priority) {
  Masked masked;
  deliver(kernel.mailboxes[mailbox], *message, priority, 0);
  kernel.schedule();
}

void KS_sendw(MailboxId mailbox, RTXCMSG* message, int priority, SemaphoreId semaphore) {
  KS_sendt(mailbox, message, priority, semaphore, kForEver);
}

KSRC KS_sendt(MailboxId mailbox, RTXCMSG* message, int priority, SemaphoreId semaphore, Ticks ticks) {
  // Lives on the sender's stack, which holds because this function returns only after the wait.
  // Without a semaphore the list begins with its end mark, and awaits() finds nothing in it.
  const long list[] = {semaphore, 0};
  Masked masked;
  deliver(kernel.mailboxes[mailbox], *message, priority, semaphore);
  kernel.park(*kernel.current, nullptr, ticks == 0 ? 1 : ticks);  // an answer takes a turn of the receiver's
  // KS_ack() wakes the sender only if this points at the message it answers, so it must be set
  // before sleep() lets the receiver run.
  kernel.current->message = message;
  kernel.current->semaphores = list;
  if (semaphore) kernel.enlist(*kernel.current, semaphore);
  return kernel.sleep() == kTooLate ? RC_TIMEOUT : RC_GOOD;
}

bool KS_msgtaken(const RTXCMSG* message) { return message->state == kTaken; }
bool KS_msgqueued(const RTXCMSG* message) { return message->state != kIdle && message->state != kTaken; }

RTXCMSG* KS_receive(MailboxId mailbox) { return receive(mailbox, 0); }
RTXCMSG* KS_receivew(MailboxId mailbox) { return receive(mailbox, kForEver); }

// Wakes the sender itself, not whoever else waits on its semaphore; one that has given up gets no belated signal.
void KS_ack(RTXCMSG* message) {
  Masked masked;
  message->state = kIdle;
  Task& sender = kernel.tasks[message->task];
  if (sender.message != message) return;
  kernel.wake(sender, RC_GOOD);
  kernel.schedule();
}
