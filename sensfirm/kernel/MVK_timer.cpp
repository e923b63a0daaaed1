#include "sensfirm/kernel/MVK_timer.h"

#include <algorithm>

#include "sensfirm/kernel/MVK_decrementer.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_timebase.h"

namespace {

MVK_timer* head = nullptr;  // ordered by deadline

void insert(MVK_timer* timer) {
  MVK_timer** link = &head;
  while (*link && (*link)->deadline <= timer->deadline) link = &(*link)->next;
  timer->next = *link;
  timer->link = link;
  if (timer->next) timer->next->link = &timer->next;
  *link = timer;
}

void remove(MVK_timer* timer) {
  *timer->link = timer->next;
  if (timer->next) timer->next->link = timer->link;
  timer->link = nullptr;
}

void enable_decrementer(bool on) { MVK_dev_control(MVK_decrementer, MVK_DECREMENTER_ENABLE, on); }

void expire(void*);

// True when the decrementer counts the ticks of the kernel timebase.
bool clocks_agree = false;
bool decrementer_ready = false;

void prepare_decrementer() {
  if (decrementer_ready) return;
  decrementer_ready = true;
  MVK_dev_call(MVK_decrementer, MVK_DECREMENTER_SET_HANDLER, expire, nullptr);
  clocks_agree =
      MVK_dev_call(MVK_decrementer, MVK_DECREMENTER_FROM_US, 1) == MVK_dev_call(MVK_timebase, MVK_TIMEBASE_FROM_US, 1);
}

void program_decrementer() {
  prepare_decrementer();
  const std::uint64_t now = MVK_now();
  const std::uint64_t ticks = head->deadline > now ? head->deadline - now : 0;
  if (clocks_agree || !ticks)
    MVK_dev_call(MVK_decrementer, MVK_DECREMENTER_SET, ticks);
  else
    MVK_decrementer_set_us(MVK_decrementer, MVK_dev_call(MVK_timebase, MVK_TIMEBASE_TO_US, ticks));
}

void expire(void*) {
  while (head) {
    if (MVK_now() < head->deadline) {
      program_decrementer();
      return;
    }
    MVK_timer* timer = head;
    remove(timer);
    if (timer->period) {
      timer->deadline += timer->period;  // keeps its phase however late it is served
      insert(timer);
    } else if (!head) {
      enable_decrementer(false);
    }
    timer->callback(timer->context);
  }
}

void start(MVK_timer* timer, std::uint64_t microseconds, bool periodic) {
  constexpr std::uint64_t kForever = std::uint64_t{1} << 53;  // 285 years; the ticks of longer times would overflow
  const std::uint64_t ticks = MVK_dev_call(MVK_timebase, MVK_TIMEBASE_FROM_US, std::min(microseconds, kForever));
  const MVK_interrupt_guard masked;
  if (timer->link) remove(timer);
  timer->period = periodic ? ticks : 0;
  timer->deadline = MVK_now() + ticks;
  const bool was_empty = !head;
  insert(timer);
  if (was_empty) enable_decrementer(true);
  if (head == timer) program_decrementer();
}

}  // namespace

void MVK_timer_start(MVK_timer* timer, std::uint64_t microseconds) { start(timer, microseconds, false); }

void MVK_timer_start_periodic(MVK_timer* timer, std::uint64_t microseconds) { start(timer, microseconds, true); }

void MVK_timer_cancel(MVK_timer* timer) {
  const MVK_interrupt_guard masked;
  if (!timer->link) return;
  const bool was_head = head == timer;
  remove(timer);
  if (!was_head) return;
  if (head)
    program_decrementer();
  else
    enable_decrementer(false);
}

MVK_status MVK_timer_next_deadline(std::uint64_t* microseconds) {
  const MVK_interrupt_guard masked;
  if (!head) return MVK_ST_EMPTY;
  *microseconds = MVK_dev_call(MVK_timebase, MVK_TIMEBASE_TO_US, head->deadline);
  return MVK_ST_OK;
}

void MVK_delay_us(std::int64_t microseconds) {
  if (microseconds <= 0) return;
  const std::uint64_t start_us = MVK_timebase_get_us(MVK_timebase);
  while (MVK_timebase_get_us(MVK_timebase) - start_us <= static_cast<std::uint64_t>(microseconds)) {
  }
}
