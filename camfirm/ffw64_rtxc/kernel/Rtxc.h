#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// The real-time kernel under the camera firmware: one core, pre-emptive, the lower priority number is the more urgent,
// first come first served among equals. Objects are numbered from 1; 0 names none, or the calling task.
//
// Operations come in up to three forms: plain polls, ...t waits up to that many ticks, ...w waits for ever. A negative
// number of ticks waits for ever too. Handlers of interrupts call only what doesn't wait.

using KSRC = int;
inline constexpr KSRC RC_GOOD = 0;
inline constexpr KSRC RC_TIMEOUT = 5;

// Tables, created once and in this order, before rtxcinit().
void rtxc_mailbox_create(std::uint64_t count);
void rtxc_partition_create(std::uint64_t count);
void rtxc_queue_create(std::uint64_t count);
void rtxc_resource_create(std::uint64_t count);
void rtxc_semaphore_create(std::uint64_t count);
void rtxc_signal_create(std::uint64_t count);
void rtxc_task_create(std::uint64_t count);
void rtxc_timer_create(std::uint64_t count);
void rtxcinit();  // the caller becomes task 0, the least urgent of all; a new task begins with interrupts open

void rtxc_timer_ticks_per_second_set(std::uint64_t ticks);
std::uint64_t rtxc_timer_convert_ms_to_ticks(std::uint64_t milliseconds);

// Semaphores have two states. A signal wakes one waiter and is used up by it, else it stays until somebody waits;
// signalling again in between changes nothing.
void KS_signal(SemaphoreId semaphore);
void KS_pend(SemaphoreId semaphore);           // back to "not signalled"
void KS_pendm(const SemaphoreId* semaphores);  // a list ends with 0
void KS_wait(SemaphoreId semaphore);
KSRC KS_waitt(SemaphoreId semaphore, Ticks ticks);  // RC_GOOD or RC_TIMEOUT
// Waits for any one of a list, which may be long; several set: the first in the list. Only that one is used up.
SemaphoreId KS_waitm(const SemaphoreId* semaphores);
SemaphoreId KS_waitmt(const SemaphoreId* semaphores, Ticks ticks);  // 0 when none came in time
long KS_inqsema(SemaphoreId semaphore);  // 0 signalled; -1 not signalled, nobody waits; else the waiting task

// Queues copy entries of a fixed size. They return 0, or ~0 if the queue is full or empty or the time is up.
// Queue 0 cannot be defined and refuses at once.
void KS_defqueue(QueueId queue, std::uint64_t width, std::uint64_t depth, void* storage);
KSRC KS_enqueue(QueueId queue, const void* entry);
KSRC KS_enqueuet(QueueId queue, const void* entry, Ticks ticks);
KSRC KS_enqueuew(QueueId queue, const void* entry);
KSRC KS_dequeue(QueueId queue, void* entry);
KSRC KS_dequeuet(QueueId queue, void* entry, Ticks ticks);
KSRC KS_dequeuew(QueueId queue, void* entry);
std::uint64_t KS_inqqueue(QueueId queue);  // entries held
// Ties a semaphore to a condition of the queue; 0 unties it. It is signalled whenever the condition holds after an
// operation, and at once if it holds now: whoever takes one entry for each signal misses none.
enum : int { QNE = 0, QF = 2 };  // not empty, full
void KS_defqsema(QueueId queue, SemaphoreId semaphore, int condition);

// Mailboxes link messages by reference: a message must live until it is acknowledged, and is linked once at a time. The
// answer stands in the sender's record when KS_ack has been called.
struct RTXCMSG {
  RTXCMSG* next;          // the receiver's, from its receipt until KS_ack
  SemaphoreId semaphore;  // on which the sender waits for KS_ack; 0 when nobody does
  TaskId task;            // the sender
  std::int32_t priority;
  std::uint32_t state;  // the kernel's
};
static_assert(sizeof(RTXCMSG) == 32);
void KS_defmboxsema(MailboxId mailbox,
                    SemaphoreId semaphore);  // signalled while a message waits, as for queues; 0 unties
void KS_send(MailboxId mailbox, RTXCMSG* message, int priority);
void KS_sendw(MailboxId mailbox, RTXCMSG* message, int priority, SemaphoreId semaphore);  // until it is acknowledged
// RC_TIMEOUT: the message was not acknowledged in time. If it was still unread it has been withdrawn; if the receiver
// has it (KS_msgtaken), the receiver must be made to forget it before the record goes.
KSRC KS_sendt(MailboxId mailbox, RTXCMSG* message, int priority, SemaphoreId semaphore, Ticks ticks);
// The state of a message, which is zeroed before its first use.
bool KS_msgtaken(const RTXCMSG* message);   // received and not acknowledged
bool KS_msgqueued(const RTXCMSG* message);  // sent and not received
RTXCMSG* KS_receive(MailboxId mailbox);     // null when none waits
RTXCMSG* KS_receivew(MailboxId mailbox);
void KS_ack(RTXCMSG* message);

// Resources are locks: recursive for their owner, who inherits the priority of the most urgent waiter.
void KS_defres(ResourceId resource, int priorityInversion);
KSRC KS_lock(ResourceId resource);  // all ones when another task owns it
void KS_lockw(ResourceId resource);
void KS_unlock(ResourceId resource);

struct _clkblk;
_clkblk* KS_alloc_timer();  // null when none is left
void KS_free_timer(_clkblk* timer);
// Signals after `ticks`, then every `period` (0: once). 0 ticks signal at once.
void KS_start_timer(_clkblk* timer, Ticks ticks, Ticks period, SemaphoreId semaphore);
void KS_restart_timer(_clkblk* timer, Ticks ticks, Ticks period);  // keeps the semaphore
void KS_stop_timer(_clkblk* timer);                                // harmless on a stopped one

TaskId KS_alloc_task();  // 0 when none is left
void KS_deftask(TaskId task, int priority, void* stack, std::uint64_t size, void (*entry)());
void KS_deftask_arg(TaskId task, void* argument);
void KS_deffpu(TaskId task);
void KS_execute(TaskId task);  // pre-empts a less urgent caller at once
void KS_suspend(TaskId task);
void KS_terminate(TaskId task);  // of a suspended task; its stack is free afterwards
TaskId KS_inqtask();
void* KS_inqtask_arg(TaskId task);
int KS_inqpriority(TaskId task);
void KS_defpriority(TaskId task, int priority);
void KS_delay(TaskId task, Ticks ticks);  // 0 ticks return at once
void KS_yield();
void* rtxc_task_tcb(TaskId task);
std::uint32_t rtxc_task_state(TaskId task);
std::uint64_t rtxc_task_stack_watermark(TaskId task);  // bytes used at most

// From interrupt handlers. A switch of tasks waits for the interrupt's exit.
extern "C" std::uint8_t isrcnt;  // not 0 inside interrupts and kernel calls
void KS_ISRsignal(SemaphoreId semaphore);
void KS_ISRtick();
// Both return the frame to resume, perhaps another task's. On the processor the vectors need only branch to
// Exceptions.S, which builds the frame and calls the firmware's irqc(frame), or RTXCHandler(frame) for a kernel call.
extern "C" std::uint64_t* KS_ISRexit(std::uint64_t* frame);
extern "C" std::uint64_t* RTXCHandler(std::uint64_t* frame);
