/*
 * Checks the kernel's semaphores, queues, mailboxes, locks, timers, scheduling and interrupt
 * handling, one behaviour per function. A test runs at priority 100, and a lower number is more
 * urgent, so a helper started at 50 runs until it blocks or ends before `start` returns. Helpers
 * are plain function pointers and can't capture, which is why they share file-level variables with
 * their test. The order of events is recorded with `note` and compared by `noted`, which also
 * empties the record. `EXPECT` leaves the test with the text of the failed condition, and a null
 * result means it passed.
 */
#include "standins/rtxc/selftest/SelfTest.h"

#include <iterator>

#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "hardware/HwInterrupt.h"
#include "standins/rtxc/selftest/Bench.h"

namespace rtxc {
namespace {

using namespace bench;

// What a test shares with its helpers.
constinit long a, b, c, queue, mailbox, lock, other;
// `KS_waitm` reads a list up to its zero. The fourth element is never written and stays zero, so
// three semaphores fit; shorter lists have to write their own zero.
constinit long list[4];

// Two signals before a wait leave just one to take, so the second wait finds nothing. `KS_pend`
// takes back a signal that nobody has consumed, and the wait after it runs its full 5 ticks. The
// helper then signals 3 ticks later, at 5 + 3 = 8, before the second limit of 5 is over.
const char* signalsDoNotCount() {
  a = newSemaphore();
  KS_signal(a);
  KS_signal(a);
  EXPECT(KS_waitt(a, 0) == RC_GOOD);
  EXPECT(KS_waitt(a, 0) == RC_TIMEOUT);
  KS_signal(a);
  KS_pend(a);
  EXPECT(KS_waitt(a, 5) == RC_TIMEOUT);
  EXPECT(ticks == 5);
  start(50, [] {
    KS_delay(0, 3);
    KS_signal(a);
  });
  EXPECT(KS_waitt(a, 5) == RC_GOOD);
  EXPECT(ticks == 8);
  return nullptr;
}

// `c` is signalled before `b`, yet `b` is returned first, because the position in the list decides
// and not the time of the signal. One wait consumes only the semaphore it returns, so `c` is still
// there for the next. In the second half each signal wakes the helper at once: `c` and `b` give a
// dot each, and `a` ends its loop.
const char* listWaitTakesTheFirstInTheList() {
  a = newSemaphore();
  b = newSemaphore();
  c = newSemaphore();
  list[0] = a, list[1] = b, list[2] = c;
  KS_signal(c);
  KS_signal(b);
  EXPECT(KS_waitm(list) == b);
  EXPECT(KS_waitm(list) == c);
  EXPECT(KS_waitmt(list, 2) == 0);
  start(50, [] {
    while (KS_waitm(list) != a) note('.');
    note('a');
  });
  KS_signal(c);
  KS_signal(b);
  KS_signal(a);
  EXPECT(noted("..a"));
  return nullptr;
}

const char* longListsAreWatched() {
  constexpr int kCount = 100;
  // Static, so that the helper can reach it without a capture, and zeroed, so that the extra
  // element ends the list.
  static long many[kCount + 1];
  for (int i = 0; i < kCount; ++i) many[i] = newSemaphore();
  start(50, [] {
    // Lets the test block on the whole list first, so that the signal has to find a waiter through
    // the last of the 100 entries.
    KS_delay(0, 1);
    KS_signal(many[kCount - 1]);
  });
  EXPECT(KS_waitm(many) == many[kCount - 1]);
  return nullptr;
}

// The first signal of `a` goes to the most urgent waiter, '0', though it came last. The signal of
// `b` wakes the list waiter, '2', which must then vanish from the waiters of `a` too. The two
// signals left go to '1' and '3', equal in priority and so served in the order they came.
const char* semaphoreWakesItsWaitersInOrder() {
  a = newSemaphore();
  b = newSemaphore();
  list[0] = b, list[1] = a, list[2] = 0;
  start(50, [] { KS_wait(a), note('1'); });
  start(50, [] { KS_waitm(list), note('2'); });
  start(50, [] { KS_wait(a), note('3'); });
  start(40, [] { KS_wait(a), note('0'); });
  KS_signal(a);
  KS_signal(b);
  KS_signal(a);
  KS_signal(a);
  EXPECT(noted("0213"));
  EXPECT(KS_inqsema(a) == -1);
  return nullptr;
}

const char* semaphoreWakesItsWaitersByTheirPresentPriorities() {
  a = newSemaphore();
  const long first = start(50, [] { KS_wait(a), note('1'); });
  start(60, [] { KS_wait(a), note('2'); });
  // The first waiter drops from 50 to 70 while it's blocked, which puts the one at 60 ahead. An
  // order fixed when the wait began would give "12".
  KS_defpriority(first, 70);
  KS_signal(a);
  KS_signal(a);
  EXPECT(noted("21"));
  return nullptr;
}

// The first signal moves the helper on to `b`. The second must not wake it again through its old
// entry under `a`, but stay pending, which `KS_inqsema` reports as 0.
const char* semaphoreForgetsWhoAwaitsOthersNow() {
  a = newSemaphore();
  b = newSemaphore();
  list[0] = a, list[1] = 0;
  start(50, [] {
    KS_waitm(list), note('1');
    list[0] = b;
    KS_waitm(list), note('2');
  });
  KS_signal(a);
  KS_signal(a);
  EXPECT(KS_inqsema(a) == 0);
  KS_signal(b);
  EXPECT(noted("12"));
  return nullptr;
}

// `KS_inqsema` has three kinds of answer: -1 when nothing is pending and nobody waits, the task
// number of a waiter, and 0 when a signal is pending. A signal that wakes a waiter is used up by
// that, so the state goes back to -1 and not to 0.
const char* semaphoreTellsItsState() {
  a = newSemaphore();
  EXPECT(KS_inqsema(a) == -1);
  const long waiter = start(50, [] { KS_wait(a); });
  EXPECT(KS_inqsema(a) == waiter);
  KS_signal(a);
  EXPECT(KS_inqsema(a) == -1);
  KS_signal(a);
  EXPECT(KS_inqsema(a) == 0);
  return nullptr;
}

// Each call makes a new queue over the same three slots, so only one of these queues may be in use
// at a time.
void defineQueue() {
  static int storage[3];
  queue = newQueue();
  KS_defqueue(queue, sizeof(int), std::size(storage), storage);
}

// A full queue refuses an entry and an empty one has none to give, both with -1 and without
// waiting. Each round passes 3 + 1 = 4 entries through 3 slots, so the next round begins one slot
// further on.
const char* queueKeepsOrderAndCount() {
  defineQueue();
  int entry = 0;
  for (int round = 0; round < 3; ++round) {  // across the storage's end
    for (int i = 1; i <= 3; ++i) EXPECT(KS_enqueue(queue, &i) == RC_GOOD);
    EXPECT(KS_enqueue(queue, &entry) == -1);
    EXPECT(KS_inqqueue(queue) == 3);
    for (int i = 1; i <= 3; ++i) EXPECT(KS_dequeue(queue, &entry) == RC_GOOD && entry == i);
    EXPECT(KS_dequeue(queue, &entry) == -1);
    EXPECT(KS_enqueue(queue, &entry) == RC_GOOD && KS_dequeue(queue, &entry) == RC_GOOD);
  }
  return nullptr;
}

// The writer fills the three slots and blocks on its fourth entry. Each of the first two reads
// then frees a slot, and the writer uses it before the read returns, so five reads in a row
// succeed. The timed calls at the end wait 2 ticks each, the first on an empty queue and the
// second on a full one, which makes 4.
const char* queueMakesWritersAndReadersWait() {
  defineQueue();
  int entry = 0;
  start(50, [] {
    for (int i = 1; i <= 5; ++i) KS_enqueuew(queue, &i), note('w');
  });
  EXPECT(noted("www"));
  for (int i = 1; i <= 5; ++i) EXPECT(KS_dequeue(queue, &entry) == RC_GOOD && entry == i);
  EXPECT(noted("ww"));
  EXPECT(KS_dequeuet(queue, &entry, 2) == -1 && ticks == 2);
  start(50, [] {
    int taken = 0;
    KS_dequeuew(queue, &taken);
    note(static_cast<char>(taken));
  });
  entry = 'r';
  KS_enqueue(queue, &entry);
  EXPECT(noted("r"));
  for (int i = 0; i < 3; ++i) KS_enqueue(queue, &entry);
  EXPECT(KS_enqueuet(queue, &entry, 2) == -1 && ticks == 4);
  return nullptr;
}

const char* queueSignalsWhileItsConditionHolds() {
  defineQueue();
  a = newSemaphore();
  b = newSemaphore();
  int entry = 0;
  KS_enqueue(queue, &entry);
  KS_enqueue(queue, &entry);
  // The queue holds two entries already, so tying the semaphore to it signals at once. After that,
  // each operation that leaves the queue not empty signals again.
  KS_defqsema(queue, a, QNE);
  EXPECT(KS_waitt(a, 0) == RC_GOOD);
  EXPECT(KS_waitt(a, 0) == RC_TIMEOUT);
  KS_dequeue(queue, &entry);
  EXPECT(KS_waitt(a, 0) == RC_GOOD);  // one is left
  KS_dequeue(queue, &entry);
  EXPECT(KS_waitt(a, 0) == RC_TIMEOUT);
  KS_defqsema(queue, b, QF);
  // Two entries don't fill the three slots, so `b` stays silent until the third.
  for (int i = 0; i < 2; ++i) KS_enqueue(queue, &entry);
  EXPECT(KS_waitt(b, 0) == RC_TIMEOUT);
  KS_enqueue(queue, &entry);
  EXPECT(KS_waitt(b, 0) == RC_GOOD);
  // `a` was still tied to the queue and has been signalled by the entries just added. That signal
  // has to go before the test can show that semaphore 0 unties it.
  KS_pend(a);
  KS_defqsema(queue, 0, QNE);
  KS_dequeue(queue, &entry);
  EXPECT(KS_waitt(a, 0) == RC_TIMEOUT);
  return nullptr;
}

struct Message {
  // Has to stay the first member: the mailbox hands back a pointer to the header, and `answerAll`
  // casts it to the whole message.
  RTXCMSG header{};
  int question = 0;
  int answer = 0;
};

void answerAll() {
  for (;;) {
    auto* message = reinterpret_cast<Message*>(KS_receivew(mailbox));
    message->answer = message->question + 1;
    note(static_cast<char>(message->question));
    // The answer is written before this, since the sender may go on and read or reuse the message
    // as soon as it's acknowledged.
    KS_ack(&message->header);
  }
}

// A send that waits returns only after the acknowledgement, so the answer can be read from the
// sender's own message: '1' becomes '2', and '3' becomes '4'. The signal of the acknowledgement is
// consumed by the send, which leaves `a` idle at -1.
const char* answerStandsInTheMessage() {
  mailbox = newMailbox();
  a = newSemaphore();
  Message message{.question = '1'};
  start(50, answerAll);
  KS_sendw(mailbox, &message.header, 1, a);
  EXPECT(message.answer == '2');
  start(110, answerAll);  // less urgent: the sender has to wait for its turn
  message.question = '3';
  EXPECT(KS_sendt(mailbox, &message.header, 1, a, 5) == RC_GOOD);
  EXPECT(message.answer == '4' && ticks == 0);
  EXPECT(KS_inqsema(a) == -1);
  return nullptr;
}

// Tying the semaphore to a mailbox with messages in it signals at once, and the first wait uses
// that up. The later message has priority 0 and overtakes the two of priority 1, which keep their
// order. Each receive that leaves messages behind signals again, so the loop finds a signal three
// times and nothing after the last message.
const char* mailboxKeepsOrderAndSignals() {
  mailbox = newMailbox();
  a = newSemaphore();
  Message first, second, urgent;
  KS_send(mailbox, &first.header, 1);
  KS_send(mailbox, &second.header, 1);
  KS_defmboxsema(mailbox, a);
  EXPECT(KS_waitt(a, 0) == RC_GOOD);
  KS_send(mailbox, &urgent.header, 0);
  EXPECT(KS_msgqueued(&second.header));
  for (Message* message : {&urgent, &first, &second}) {
    EXPECT(KS_waitt(a, 0) == RC_GOOD);
    EXPECT(KS_receive(mailbox) == &message->header);
  }
  // Receiving makes a message taken rather than queued, and it stays so until it's acknowledged.
  EXPECT(KS_msgtaken(&second.header) && !KS_msgqueued(&second.header));
  EXPECT(KS_waitt(a, 0) == RC_TIMEOUT);
  EXPECT(KS_receive(mailbox) == nullptr);
  return nullptr;
}

// Nobody receives, so the send gives up after 3 ticks and must unlink its message from between the
// two others. Their order survives, and the withdrawn one counts as neither queued nor taken.
const char* belatedMessageIsWithdrawn() {
  mailbox = newMailbox();
  a = newSemaphore();
  Message before, late, after;
  KS_send(mailbox, &before.header, 1);
  EXPECT(KS_sendt(mailbox, &late.header, 1, a, 3) == RC_TIMEOUT && ticks == 3);
  EXPECT(!KS_msgqueued(&late.header) && !KS_msgtaken(&late.header));
  KS_send(mailbox, &after.header, 1);
  EXPECT(KS_receive(mailbox) == &before.header);
  EXPECT(KS_receive(mailbox) == &after.header);
  return nullptr;
}

const char* belatedAnswerReachesNobody() {
  mailbox = newMailbox();
  a = newSemaphore();
  // Static, because the helper still holds the message after the send has given up.
  static Message message;
  start(50, [] {
    RTXCMSG* received = KS_receivew(mailbox);
    KS_delay(0, 5);
    KS_ack(received);
  });
  // The helper takes the message at tick 0 and answers at tick 5, but the send ends at tick 3. The
  // delay below lasts until tick 8, past the answer, which then clears the taken state without
  // signalling `a`. A signal left there would make the next send believe it had been answered.
  EXPECT(KS_sendt(mailbox, &message.header, 1, a, 3) == RC_TIMEOUT);
  EXPECT(KS_msgtaken(&message.header));
  KS_delay(0, 5);
  EXPECT(!KS_msgtaken(&message.header));
  EXPECT(KS_waitt(a, 0) == RC_TIMEOUT);
  return nullptr;
}

// Both senders wait with the same semaphore, and the second is the more urgent. The
// acknowledgement still has to wake the sender of that very message: waking by priority would give
// '2' first.
const char* answerWakesItsOwnSender() {
  mailbox = newMailbox();
  a = newSemaphore();
  start(50, [] {
    // It may live on the helper's stack, since `KS_sendw` doesn't return before the answer.
    Message message;
    KS_sendw(mailbox, &message.header, 1, a);
    note('1');
  });
  start(40, [] {
    Message message;
    KS_sendw(mailbox, &message.header, 1, a);
    note('2');
  });
  KS_ack(KS_receive(mailbox));
  EXPECT(noted("1"));
  KS_ack(KS_receive(mailbox));
  EXPECT(noted("2"));
  return nullptr;
}

// The owner locks twice and so has to unlock twice. In between, the helper is refused, its unlock
// changes nothing, and it blocks. The first unlock leaves only "-" in the record; the second hands
// the lock over, and "+" follows.
const char* lockIsRecursiveForItsOwner() {
  lock = newResource();
  KS_lockw(lock);
  EXPECT(KS_lock(lock) == RC_GOOD);
  start(50, [] {
    if (KS_lock(lock) != RC_GOOD) note('-');
    KS_unlock(lock);  // not the owner
    KS_lockw(lock);
    note('+');
    KS_unlock(lock);
  });
  KS_unlock(lock);
  EXPECT(noted("-"));
  KS_unlock(lock);
  EXPECT(noted("+"));
  return nullptr;
}

void lockOther() {
  KS_lockw(other);
  note('o');
  KS_unlock(other);
}

// The helper at 80 holds `other` and waits for `lock`, which the test holds. When the one at 60
// waits for `other`, its urgency passes through the helper to the test, so the one at 70 can't run
// yet. After the unlock the helper still runs with urgency 60 and writes 'l', then releases
// `other` for 'o'. Back at 80, it lets '7' go before '8'.
const char* ownerInheritsTheUrgencyOfThoseWhoWait() {
  lock = newResource();
  other = newResource();
  KS_lockw(lock);
  start(80, [] {
    KS_lockw(other);
    KS_lockw(lock);
    note('l');
    KS_unlock(lock);
    KS_unlock(other);
    note('8');
  });
  start(60, lockOther);
  start(70, [] { note('7'); });
  EXPECT(noted(""));  // this task runs in place of the one that waits for the one that waits for it
  // The inquiry gives the task's own priority, not the one it has inherited.
  EXPECT(KS_inqpriority(0) == kPriority);
  KS_unlock(lock);
  EXPECT(noted("lo78"));
  return nullptr;
}

const char* endedTaskLeavesItsLocks() {
  lock = newResource();
  const long owner = start(50, [] {
    KS_lockw(lock);
    // Number 0 means the calling task. The owner stops here with the lock held, so only its
    // termination can free it.
    KS_suspend(0);
  });
  EXPECT(KS_lock(lock) == -1);
  KS_terminate(owner);
  EXPECT(KS_lock(lock) == RC_GOOD);
  KS_unlock(lock);
  return nullptr;
}

const char* timersSignal() {
  a = newSemaphore();
  _clkblk* timer = KS_alloc_timer();
  // With no delay the timer signals at once, and with no period it does so only once, so the next
  // wait runs out at tick 3.
  KS_start_timer(timer, 0, 0, a);
  EXPECT(KS_waitt(a, 0) == RC_GOOD);
  EXPECT(KS_waitt(a, 3) == RC_TIMEOUT && ticks == 3);
  // The first signal comes after 5 ticks, at 3 + 5 = 8, the next ones every 2, at 10 and 12.
  KS_start_timer(timer, 5, 2, a);
  KS_wait(a);
  EXPECT(ticks == 8);
  KS_wait(a);
  KS_wait(a);
  EXPECT(ticks == 12);
  // A restart replaces both times but keeps the semaphore. It signals once, at 12 + 4 = 16, and
  // the old period of 2 no longer counts.
  KS_restart_timer(timer, 4, 0);
  KS_wait(a);
  EXPECT(ticks == 16);
  EXPECT(KS_waitt(a, 10) == RC_TIMEOUT);
  KS_start_timer(timer, 1, 1, a);
  KS_stop_timer(timer);
  // A second stop must do no harm.
  KS_stop_timer(timer);
  EXPECT(KS_waitt(a, 3) == RC_TIMEOUT);
  KS_free_timer(timer);
  return nullptr;
}

const char* timersRunOut() {
  // Twice the expected number, so that a larger pool shows up as a wrong count instead of ending
  // the loop at 32.
  _clkblk* taken[64];
  int count = 0;
  while (count < 64 && (taken[count] = KS_alloc_timer())) ++count;
  // This also demands that timers allocated by earlier tests have been given back.
  EXPECT(count == 32);
  for (int i = 0; i < count; ++i) KS_free_timer(taken[i]);
  return nullptr;
}

// Only the helper at 99 runs before its `start` returns, which gives 'u' before '-'. The first
// yield lets '1' and then '2' run before the test's turn comes round again; the second lets the
// first helper finish with '3'. The helper at 101 gets no turn until the test lowers itself to
// 102.
const char* urgentTasksRunAtOnceAndEqualOnesInTurn() {
  start(99, [] { note('u'); });
  start(kPriority, [] {
    note('1');
    KS_yield();
    note('3');
  });
  start(kPriority, [] { note('2'); });
  start(101, [] { note('l'); });
  note('-');
  KS_yield();
  note('=');
  KS_yield();
  EXPECT(noted("u-12=3"));
  KS_defpriority(0, 102);
  EXPECT(noted("l"));
  KS_defpriority(0, kPriority);
  // A delay of 0 takes no tick, so the two delays end at tick 2.
  KS_delay(0, 0);
  KS_delay(0, 2);
  EXPECT(ticks == 2);
  return nullptr;
}

// A number that has just been given up isn't handed to the next task, so an old copy of it doesn't
// point to the new one.
const char* tasksEndAndTheirNumbersRest() {
  const long first = start(50, [] {});
  KS_terminate(first);
  const long second = start(50, [] {});
  EXPECT(second != 0 && second != first);
  return nullptr;
}

// The test masks interrupts and blocks, yet the helper finds them open, and the test finds its
// mask again when it resumes. The helper is preempted inside `KS_signal(a)`, so `b` is signalled
// before it waits for it. The delay then lets it go on, which gives the second pair of "omom".
const char* interruptMaskBelongsToTheTask() {
  a = newSemaphore();
  b = newSemaphore();
  start(110, [] {
    note(HwInterruptsOpen() ? 'o' : 'm');
    KS_signal(a);
    KS_wait(b);
    note(HwInterruptsOpen() ? 'o' : 'm');
  });
  HwMaskInterrupts();
  KS_wait(a);
  note(HwInterruptsOpen() ? 'o' : 'm');
  KS_signal(b);
  KS_delay(0, 1);
  note(HwInterruptsOpen() ? 'o' : 'm');
  HwOpenInterrupts();
  EXPECT(noted("omom"));
  return nullptr;
}

// The signal makes the more urgent helper ready, but the handler finishes first and writes 'i'
// with `isrcnt` at 1. The helper runs on the way out, with the count back at 0, and the
// interrupted test writes '-' last.
const char* interruptSwitchesAtItsExit() {
  a = newSemaphore();
  start(50, [] {
    KS_wait(a);
    note(isrcnt == 0 ? 't' : '?');
  });
  interrupt([] {
    KS_ISRsignal(a);
    note(isrcnt == 1 ? 'i' : '?');
  });
  note('-');
  EXPECT(noted("it-"));
  return nullptr;
}

// Each turn depends on all before it, so that one spoilt register shows in the sum.
double sumUp(double step, void (*between)()) {
  double sum = 0, weight = 1;
  for (int i = 0; i < 100; ++i) {
    // May switch tasks while `sum` and `weight` are in use. With a step of 1 the weight goes 1.5,
    // 1.75 and so on towards 2.
    between();
    weight = weight * 0.5 + step;
    sum += weight;
  }
  return sum;
}

constinit double sums[3];

const char* floatingPointRegistersBelongToTheTask() {
  a = newSemaphore();
  // The same sums without a switch. The operations are identical, so the results can be compared
  // exactly.
  const double expected[] = {sumUp(1, [] {}), sumUp(3, [] {}), sumUp(5, [] {})};
  start(kPriority, [] { sums[0] = sumUp(1, KS_yield); });
  // Each interrupt wakes the helper at 50 in the middle of this sum, so its 100 interrupts supply
  // the 100 waits of the third sum. The first helper tests the other way to switch, by yielding.
  start(kPriority, [] { sums[1] = sumUp(3, [] { interrupt([] { KS_ISRsignal(a); }); }); });
  start(50, [] { sums[2] = sumUp(5, [] { KS_wait(a); }); });
  // The first helper needs 101 turns, one for each of its 100 yields and one to finish, so 200 are
  // enough.
  for (int i = 0; i < 200; ++i) KS_yield();
  EXPECT(sums[0] == expected[0]);
  EXPECT(sums[1] == expected[1]);
  EXPECT(sums[2] == expected[2]);
  return nullptr;
}

// A test runs only if it's listed here.
constexpr SelfTest kTests[] = {
    {"signals do not count", signalsDoNotCount},
    {"a list wait takes the first in the list", listWaitTakesTheFirstInTheList},
    {"long lists are watched", longListsAreWatched},
    {"a semaphore wakes its waiters in order", semaphoreWakesItsWaitersInOrder},
    {"a semaphore wakes its waiters by their present priorities", semaphoreWakesItsWaitersByTheirPresentPriorities},
    {"a semaphore forgets who awaits others now", semaphoreForgetsWhoAwaitsOthersNow},
    {"a semaphore tells its state", semaphoreTellsItsState},
    {"a queue keeps order and count", queueKeepsOrderAndCount},
    {"a queue makes writers and readers wait", queueMakesWritersAndReadersWait},
    {"a queue signals while its condition holds", queueSignalsWhileItsConditionHolds},
    {"an answer stands in the message", answerStandsInTheMessage},
    {"a mailbox keeps order and signals", mailboxKeepsOrderAndSignals},
    {"a belated message is withdrawn", belatedMessageIsWithdrawn},
    {"a belated answer reaches nobody", belatedAnswerReachesNobody},
    {"an answer wakes its own sender", answerWakesItsOwnSender},
    {"a lock is recursive for its owner", lockIsRecursiveForItsOwner},
    {"an owner inherits the urgency of those who wait", ownerInheritsTheUrgencyOfThoseWhoWait},
    {"an ended task leaves its locks", endedTaskLeavesItsLocks},
    {"timers signal", timersSignal},
    {"timers run out", timersRunOut},
    {"urgent tasks run at once and equal ones in turn", urgentTasksRunAtOnceAndEqualOnesInTurn},
    {"tasks end and their numbers rest", tasksEndAndTheirNumbersRest},
    {"the interrupt mask belongs to the task", interruptMaskBelongsToTheTask},
    {"an interrupt switches at its exit", interruptSwitchesAtItsExit},
    {"floating-point registers belong to the task", floatingPointRegistersBelongToTheTask},
};

}  // namespace

std::span<const SelfTest> selfTests() { return kTests; }

}  // namespace rtxc
