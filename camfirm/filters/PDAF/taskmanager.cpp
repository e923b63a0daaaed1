/*
 * Runs the pixel engine on an update, either on this processor or on the host through a remote
 * call, and keeps the tasks and shared buffers for it. getTask pairs an idle task with a buffer;
 * the caller fills in the update and calls process, which either completes the run or leaves it
 * with the host. In the second case StatusCallback records the status and signals, and
 * handleSignal or kill closes the run. A task can be taken again once it is idle and has dropped
 * its buffer, which is what reset does.
 */
#include "camfirm/filters/PDAF/taskmanager.h"

#include <algorithm>
#include <cstring>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/CachedView.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

namespace PDAF {

// Multiplies before dividing to keep the precision: at 1 GHz, 5,000,000 ticks are 5 ms.
std::uint64_t MillisecondsOf(std::uint64_t timeCode) { return Quotient(timeCode * 1000, IspTimestampFrequency()); }
std::uint64_t MillisecondsNow() { return MillisecondsOf(IspTimeCodeGet()); }

namespace PixelEngine {
namespace {

std::uint64_t MicrosecondsNow() { return Quotient(IspTimeCodeGet(), IspTimestampFrequency() / 1'000'000); }
// Takes microseconds and gives milliseconds. The difference is unsigned, so `to` must not be
// earlier than `from`.
double Elapsed(std::uint64_t from, std::uint64_t to) { return (to - from) / 1000.0; }

}  // namespace

// Needs the buffer that getTask attached. Both addresses lead to the same memory, so what is
// written through the cached one has to be written back before the host can rely on it.
Update* Task::getUpdate(bool cached) const {
  return reinterpret_cast<Update*>(cached ? BSP_SHARED_CACHED_VIRTUAL_VP(update_->address[0]) : update_->address[0]);
}

bool Task::process(std::uint32_t inputKind, CBuffer* const* planes) {
  const int count = PlaneCount(inputKind);
  // These references hold the planes until releaseBuffers; slots past `count` are emptied.
  for (int i = 0; i < kPlanesMax; ++i) inputs_[i] = CBufferRef::Share(i < count ? planes[i] : nullptr);
  setState(RUNNING);
  getUpdate()->context.implementation = owner_->implementation;
  CRPCClient* client = owner_->getRPC(false);
  // The local run is also the fallback when the host doesn't serve the engine or the request can't
  // be sent. Only a non-blocking request that was sent leaves the state at RUNNING, and so returns
  // false.
  if (!client || owner_->protocol == LOCAL || !RunRemotely(*client, count)) RunLocally(count);
  return state_ == DONE;
}

void Task::RunLocally(int planes) {
  BeginLog("LOCAL_B");
  Context& context = getUpdate()->context;
  const void* addresses[kPlanesMax];
  for (int i = 0; i < planes; ++i) {
    const std::uint64_t start = BSP_SHARED_CACHED_VIRTUAL_VP(inputs_[i]->address[0]);
    const PlanePart part = PlanePartOf(context, i);
    // Drops cached lines for the part of the plane that the context uses, so that the engine reads
    // what memory holds now. The address passed on is still the plane's start.
    InvalidateDataCacheRange(reinterpret_cast<const void*>(start + part.first), part.end - part.first);
    addresses[i] = reinterpret_cast<const void*>(start);
  }
  Process(std::span(addresses, planes), &context);
  // Comes before the log, which needs the time at which DONE was entered.
  End();
  if (Logs())
    CLogger::Print("PDAF:CH%d %-10s #%08lld (%.2f ms)\n", channel_, "LOCAL_E", sequence_,
                   Elapsed(entered_[RUNNING], entered_[DONE]));
}

// Returns false if the request could not be sent.
bool Task::RunRemotely(CRPCClient& client, int planes) {
  constexpr std::uint32_t kInput = 1, kInputAndOutput = 0;
  const bool waits = owner_->protocol == REMOTE_BLOCKING;
  Context& context = getUpdate()->context;
  BeginLog("REMOTE_B");
  // Begin doesn't clear the accumulators and the scratch area, so without these two steps the host
  // would get leftovers from the buffer's last use.
  std::memset(static_cast<void*>(context.accumulators), 0, offsetof(Context, output) - offsetof(Context, accumulators));
  std::memset(context.scratch, 0, sizeof context.scratch);
  // Puts the context into memory for the host. Until the answer comes, nothing should write to it
  // through the cached view, as a line flushed later could overwrite the host's results.
  WriteBackDataCacheRange(&context, sizeof context);
  request_ = {};
  // The number of planes selects the host's function.
  request_.identifier = planes ? kRemoteFunctionBase + planes : 0;
  for (int i = 0; i < planes; ++i)
    request_.buffers[i] = {static_cast<std::uint32_t>(inputs_[i]->address[0]), inputs_[i]->size[0], kInput};
  // The context goes last, after the planes, and its address skips the 512 bytes of the header.
  request_.buffers[planes] = {static_cast<std::uint32_t>(update_->address[0] + Update::kHeaderBytes), sizeof context,
                              kInputAndOutput};
  request_.bufferTot = planes + 1;
  if (waits) {
    request_.semaphore = answered_;
  } else {
    request_.noWait = true;
    request_.completion = StatusCallback;
    // The callback finds its task through this pointer, so the task must stay in place until the
    // answer comes.
    request_.context = this;
    request_.sequence = sequence_;
  }
  if (client.SendUserRequest(&request_) != 0 && !waits) return false;
  if (waits) {
    // The cache may still hold the output as Begin cleared it, which would hide what the host
    // wrote.
    InvalidateDataCacheRange(&context.output, sizeof context.output);
    End();
  }
  if (Logs())
    CLogger::Print("PDAF:CH%d %-10s #%08lld (%.2f ms, %s)\n", channel_, "REMOTE_E", sequence_,
                   Elapsed(entered_[RUNNING], MicrosecondsNow()), waits ? "BLOCKING" : "NON_BLOCKING");
  return true;
}

void Task::StatusCallback(CRPCClient::_sRPCUserRequestCmd* request, std::uint32_t status) {
  static constexpr const char* kTexts[] = {
      "OK",           "ERROR_TIMEOUT",      "ERROR_NO_RESOURCE", "ERROR_PARAMETER", "ERROR_FILE_ACCESS",
      "ERROR_OTHERS", "ERROR_ISP_TEAR_DOWN"};
  constexpr std::uint32_t kTearDown = 6;
  Task& task = *static_cast<Task*>(request->context);
  // Status 6 sets both error_ and tearDown_. A status past the end of the table, such as 9, is an
  // error with the text UNKNOWN.
  task.error_ = status != 0;
  task.tearDown_ = status == kTearDown;
  task.statusText_ = status < std::size(kTexts) ? kTexts[status] : "UNKNOWN";
  KS_signal(task.signal_);
}

// Closes a non-blocking run for both handleSignal and kill. After a tear-down getTask hands out no
// more tasks; after another error the client is dropped and looked up again at once.
void Task::AnswerTake() {
  if (tearDown_) {
    owner_->enabled_ = false;
    owner_->client_ = nullptr;
    owner_->lastLookUp_ = 0;
  } else if (error_) {
    owner_->getRPC(true);
  }
  if (Logs())
    CLogger::Print("PDAF:CH%d %-10s #%08lld (DONE, status=%s)\n", channel_, "SIGRECV", sequence_, statusText_);
  End();
}

bool Task::handleSignal(SemaphoreId signal, bool& done, bool& aborted) {
  // A signal that isn't for this task's run leaves `done` and `aborted` untouched.
  if (signal != signal_ || state_ != RUNNING) return false;
  AnswerTake();
  // AnswerTake has moved the state from RUNNING to DONE, so the abort below goes through: it gives
  // the buffer back and sets `aborted`.
  done = !abortPending_ && !error_;
  aborted = false;
  if (done)
    InvalidateDataCacheRange(&getUpdate()->context.output, sizeof(Output));
  else
    abort(aborted);
  return true;
}

void Task::End() {
  releaseBuffers();
  setState(DONE);
}

void Task::setState(State state) {
  state_ = state;
  entered_[state] = MicrosecondsNow();
  // The summary reads the update's header, so FINALIZED has to be set before reset drops the
  // buffer.
  if (state == FINALIZED && Logs()) SummaryLog();
}

void Task::reset() {
  // Logged first, while the channel and sequence number are still there.
  Log("RESET");
  sequence_ = channel_ = -1;
  update_.Reset();
  setState(IDLE);
}

// For a running task this only sets abortPending_, which makes handleSignal abort instead of
// reporting the run as done.
void Task::abort(bool& aborted) {
  if (state_ != UNINITIALIZED) aborted = state_ != RUNNING;
  abortPending_ = !aborted;
  if (state_ == UNINITIALIZED || !aborted) return;
  Log("ABORT");
  if (state_ != IDLE) reset();
}

void Task::kill() {
  Log("KILL");
  if (state_ == RUNNING) {
    Log("WAIT");
    // Only a non-blocking run can be RUNNING here, as the others end within process. The host may
    // write to the buffer until it answers, so the buffer can't be given back sooner.
    KS_wait(signal_);
    AnswerTake();
  }
  bool aborted = false;
  abort(aborted);
}

void Task::releaseBuffers() {
  for (int i = 0; i < kPlanesMax; ++i) {
    if (inputs_[i] && Logs())
      CLogger::Print("PDAF:CH%d %-10s #%08lld [%d] %p\n", channel_, "BUFRELEASE", sequence_, i,
                     reinterpret_cast<void*>(inputs_[i]->address[0]));
    inputs_[i].Reset();
  }
}

// A task has no owner before init and after deinit, and then logs nothing.
bool Task::Logs() const { return owner_ && owner_->logMask & kLogFlow; }

void Task::Log(const char* event) const {
  if (Logs()) CLogger::Print("PDAF:CH%d %-10s #%08lld\n", channel_, event, sequence_);
}

void Task::BeginLog(const char* event) const {
  constexpr const char* kInputNames[kInputKinds] = {"FPC+AFE", "FPC+AFE-DUAL", "AFE", "AFE-DUAL", "SHIFTMAP"};
  if (!Logs()) return;
  const Context& context = getUpdate()->context;
  CLogger::Print("PDAF:CH%d %-10s #%08lld <<< %s >>>, %s\n", channel_, event, sequence_,
                 context.inputKind < kInputKinds ? kInputNames[context.inputKind] : "",
                 context.implementation == SCALAR ? "SCALAR" : "NEON64");
}

void Task::SummaryLog() const {
  constexpr const char* kNames[kStates] = {"UNINITIALIZED", "IDLE", "RUNNING", "DONE", "FINALIZED"};
  const UpdateHeader& header = getUpdate()->header;
  const Rect& rect = header.sensorRect;
  CLogger::Print("PDAF:CH%d %-10s #%08lld [RECT %04d x %04d @ (%04d, %04d)] [TILES %02d x %02d, %04d x %04d px]\n",
                 channel_, "UPDATE", sequence_, rect.w, rect.h, rect.x, rect.y, header.chunk.w, header.chunk.h,
                 header.tiling.tileSize.x, header.tiling.tileSize.y);
  for (int state = RUNNING; state < static_cast<int>(kStates); ++state) {
    // entered_ keeps the times of earlier runs, so a time before this run's start means that the
    // state is still to come. Otherwise the line shows the time since the start and since the
    // previous state: with RUNNING at 1000, DONE at 3500 and FINALIZED at 4000, the last is 3.0 ms
    // (+0.5 ms).
    if (entered_[state] < entered_[RUNNING])
      CLogger::Print("PDAF:               [%-13s] <pending>\n", kNames[state]);
    else
      CLogger::Print("PDAF:               [%-13s] %6.1f ms (%+7.1f ms)\n", kNames[state],
                     Elapsed(entered_[RUNNING], entered_[state]),
                     Elapsed(entered_[std::max<int>(state - 1, RUNNING)], entered_[state]));
  }
}

bool TaskPool::isSupported() {
  constexpr std::uint64_t kEngineOffArgument = 5;
  std::uint32_t off = 0;
  // Without an environment to ask, `off` stays 0 and the engine counts as supported.
  if (CEnvironment::instance) CEnvironment::instance->BootArg(kEngineOffArgument, &off);
  return off == 0;
}

void TaskPool::init(CObject* parent, const SemaphoreId* signals) {
  // Alignment to cache lines keeps two updates from sharing a line, so that invalidating one can't
  // discard writes to the other.
  const unsigned long bytes = Update::kBufferBytes, alignment = kCacheLineBytes, stride = 0;
  memoryBytes_ = CBufferPoolStatic::PoolSizeGet(count_, 1, &bytes, &alignment);
  if (isSupported())
    memory_ = CSharedMemory::Malloc(memoryBytes_, SharedMemoryTag("PDAF"), nullptr, nullptr, CACHE_MODE_LEGACY,
                                    "taskmanager", 143);
  if (memory_)
    updates_ =
        new CBufferPoolStatic("PDAFUpdatePool", parent, memory_, memoryBytes_, count_, 1, &bytes, &alignment, &stride);
  // Runs even without memory; getTask then returns null because updates_ is null. `signals` must
  // hold an entry for each task.
  for (Task& task : Tasks()) {
    task.owner_ = this;
    task.setState(Task::IDLE);
    task.answered_ = CSemaphorePool::instance->ObjectAcquire();
    task.signal_ = *signals++;
  }
  initialised_ = true;
}

// The settings stay, for the next start.
void TaskPool::deinit() {
  // Makes a second call do nothing, such as the destructor's after an explicit one.
  if (!std::exchange(initialised_, false)) return;
  // The order matters: tasks first wait for the host and give up their buffers, then the buffer
  // pool is deleted, and its memory is freed last.
  for (Task& task : Tasks()) {
    if (task.state_ != Task::IDLE) task.kill();
    CSemaphorePool::instance->Return(task.answered_);
    task = Task();
  }
  client_ = nullptr;
  lastLookUp_ = 0;
  delete std::exchange(updates_, nullptr);
  if (!memory_) return;
  CachedViewClean(memory_, memoryBytes_);
  CSharedMemory::Free(std::exchange(memory_, nullptr));
}

Task* TaskPool::getTask(std::uint32_t channel, std::uint64_t sequence) {
  if (!enabled_ || !updates_) return nullptr;
  for (Task& task : Tasks()) {
    // The state stays IDLE until process is called, so the buffer is what marks a task as taken.
    if (task.state_ != Task::IDLE || task.update_) continue;
    task.update_ = CBufferRef::Adopt(updates_->Get(0));
    if (!task.update_) return nullptr;
    task.channel_ = channel;
    task.sequence_ = sequence;
    return &task;
  }
  return nullptr;
}

CRPCClient* TaskPool::getRPC(bool reset) {
  constexpr std::uint64_t kLookUpIntervalMs = 1000;
  constexpr std::uint32_t kEngineFunctions = 0x3C000;
  if (reset) {
    client_ = nullptr;
    lastLookUp_ = 0;
  }
  if (client_) return client_;
  const std::uint64_t now = MillisecondsNow();
  // While there is no client this limits the looks: after one at 5000 ms, a call at 6000 returns
  // null and one at 6001 looks again. A lastLookUp_ of 0, or a clock that has gone back, allows a
  // look at once.
  if (lastLookUp_ != 0 && now >= lastLookUp_ && now - lastLookUp_ <= kLookUpIntervalMs) return nullptr;
  lastLookUp_ = now;
  // The mask has four bits, and each must be set; a host that offers just some of these functions
  // is treated as not serving the engine.
  if (CRPCClient::instance && (CRPCClient::instance->Enabled() & kEngineFunctions) == kEngineFunctions)
    client_ = CRPCClient::instance;
  return client_;
}

}  // namespace PixelEngine
}  // namespace PDAF
