#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

constinit CTaskPool* CTaskPool::instance = nullptr;

namespace {

constexpr char kIdleLabel[] = "IDLETASK";
constexpr int kTerminatorPriority = 34;
constexpr std::uint64_t kTerminatorStack = 512;
constexpr std::uint64_t kStackFactor = 6;  // stack sizes are given in units of this many bytes

}  // namespace

CTaskPool::CTaskPool(const char* name, CObject* parent, int count)
    : CObject(name, parent),
      lock_(CResourcePool::instance->ObjectAcquire()),
      table_(new Entry[count]),
      freeEntries_(CQueuePool::instance->ObjectAcquire()),
      freeStorage_(static_cast<long*>(_ffwMalloc(count * sizeof(long)))),
      ended_(CQueuePool::instance->ObjectAcquire()),
      count_(count) {
  KS_defres(lock_, 1);
  KS_defqueue(ended_, sizeof(long), std::size(endedStorage_), endedStorage_);
  KS_defqueue(freeEntries_, sizeof(long), count, freeStorage_);
  for (long index = 0; index < count; ++index) KS_enqueue(freeEntries_, &index);
  instance = this;
  Spawn("TASKTERMINATOR", kTerminatorPriority, kTerminatorStack, Terminator, this, false);
}

// Waits until every task but the terminator is gone.
CTaskPool::~CTaskPool() {
  long index;
  for (int i = 1; i < count_; ++i) KS_dequeuew(freeEntries_, &index);
  Reap(table_[0]);
  instance = nullptr;
  CQueuePool::instance->Return(ended_);
  CQueuePool::instance->Return(freeEntries_);
  CResourcePool::instance->Return(lock_);
  _ffwFree(freeStorage_);
  delete[] table_;
}

TaskId CTaskPool::Spawn(const char* label, int priority, std::uint64_t stackSize, void (*entry)(), void* argument,
                        bool fpu) {
  return SpawnPrivate(label, priority, nullptr, stackSize, entry, argument, fpu);
}

TaskId CTaskPool::SpawnPrivate(const char* label, int priority, void* stack, std::uint64_t stackSize, void (*start)(),
                               void* argument, bool fpu) {
  long index;
  if (std::strcmp(label, kIdleLabel) == 0 || KS_dequeue(freeEntries_, &index) != RC_GOOD) return 0;
  const bool ownsStack = !stack;
  if (ownsStack) stackSize *= kStackFactor;
  if (ownsStack) stack = _ffwMalloc(stackSize);
  const TaskId task = stack ? KS_alloc_task() : 0;
  if (!task) {
    if (ownsStack) _ffwFree(stack);
    KS_enqueue(freeEntries_, &index);
    return 0;
  }

  watermark_ = std::max(watermark_, InUse());
  Entry& entry = table_[index];
  std::snprintf(entry.label, sizeof entry.label, "%s", label);
  entry.priority = priority;
  entry.ownsStack = ownsStack;
  entry.stack = stack;
  entry.stackSize = stackSize;
  entry.task = task;
  KS_deftask(task, priority, stack, stackSize, start);
  KS_deftask_arg(task, argument);
  if (fpu) KS_deffpu(task);
  entry.inUse = true;
  KS_execute(task);
  return task;
}

int CTaskPool::Terminate(TaskId task) {
  if (task == 0 || task == KS_inqtask()) EndCaller();
  CResourceLock lock(lock_);
  Entry* entry = Find(task);
  if (!entry || entry == table_) return kFailed;
  Reap(*entry);
  return 0;
}

void CTaskPool::EndCaller() {
  TaskId task = KS_inqtask();
  if (Entry* entry = Find(task)) entry->ended = true;
  KS_enqueuew(ended_, &task);
  for (;;) KS_suspend(0);
}

void CTaskPool::Terminator() {
  auto* pool = static_cast<CTaskPool*>(KS_inqtask_arg(0));
  for (;;) {
    TaskId task;
    KS_dequeuew(pool->ended_, &task);
    CResourceLock lock(pool->lock_);
    Entry* entry = pool->Find(task);  // by now somebody else may have ended it, and its number may be another's
    if (entry && entry->ended) pool->Reap(*entry);
  }
}

void CTaskPool::Reap(Entry& entry) {
  KS_suspend(entry.task);
  entry.inUse = false;
  KS_terminate(entry.task);
  if (entry.ownsStack) _ffwFree(entry.stack);
  new (&entry) Entry;
  long index = &entry - table_;
  KS_enqueue(freeEntries_, &index);
  ++reaped_;
}

CTaskPool::Entry* CTaskPool::Find(TaskId task) const {
  Entry* const end = table_ + count_;
  Entry* entry = std::find_if(table_, end, [task](const Entry& e) { return e.inUse && e.task == task; });
  return entry == end ? nullptr : entry;
}

bool CTaskPool::IsAlive(TaskId task) const { return Find(task ? task : KS_inqtask()); }

const char* CTaskPool::LabelGet(TaskId task) const {
  const Entry* entry = Find(task ? task : KS_inqtask());
  return entry ? entry->label : nullptr;
}

const char* CTaskPool::AbsoluteLabelGet(TaskId task) const { return task ? LabelGet(task) : kIdleLabel; }

int CTaskPool::InUse() const { return count_ - static_cast<int>(KS_inqqueue(freeEntries_)); }

int CTaskPool::Info() const {
  CObject::Info();
  outputter_("  pool = %d\n", count_);
  outputter_("  in-use = %d, watermark = %d\n", InUse(), watermark_);
  outputter_("  free = %d\n", count_ - InUse());
  outputter_("  exchanged = %d\n", reaped_);
  return 0;
}

void CTaskPool::List(Outputter to, const char* title, bool delimiters) const {
  if (delimiters) StringDelimiter(to, title);
  to("    %-5s _ %-10s _ %-3s _ %-6s _ %-10s %-6s %-6s _ %-s\n", "Task", "Ctrl Block", "Pri", "State", "Stack Base",
     "Size", "Max", "Name");
  for (const Entry* entry = table_; entry < table_ + count_; ++entry) {
    if (!entry->inUse) continue;
    const std::uint64_t used = rtxc_task_stack_watermark(entry->task);
    to(" %2s [%03x] | %p | %3d | 0x%08x | %p %#08x %#08x | %s\n", used >= entry->stackSize / 2 ? "!!" : "  ",
       static_cast<unsigned>(entry->task), rtxc_task_tcb(entry->task), entry->priority, rtxc_task_state(entry->task),
       entry->stack, static_cast<unsigned>(entry->stackSize), static_cast<unsigned>(used), entry->label);
  }
  if (delimiters) StringDelimiter(to, nullptr);
}

void CTaskPool::RTOSStats(bool, Outputter, const char*, bool) const {}
