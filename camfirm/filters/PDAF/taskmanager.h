#pragma once

#include <cstdint>
#include <span>

#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/filters/PDAF/PixelEngine/Engine.h"
#include "camfirm/filters/PDAF/Update.h"

class CBufferPoolStatic;

namespace PDAF {

std::uint64_t MillisecondsOf(std::uint64_t timeCode);
std::uint64_t MillisecondsNow();

namespace PixelEngine {

enum Protocol : std::uint32_t { LOCAL, REMOTE_BLOCKING, REMOTE_NON_BLOCKING };

class TaskPool;

// One run of the engine, here or on the host. It holds its update buffer from TaskPool::getTask until it is reset or
// aborted, and its input planes while it runs. Everything but the host's answer happens in the filter's task.
class Task {
 public:
  enum State : std::uint32_t { UNINITIALIZED, IDLE, RUNNING, DONE, FINALIZED, kStates };

  Update* getUpdate(bool cached = true) const;
  // Returns true if the run has ended. Otherwise the host has it, and the task's signal will come.
  bool process(std::uint32_t inputKind, CBuffer* const* planes);
  // Returns whether the signal ends this task's run. The Output is then either `done`, or `aborted` and gone.
  bool handleSignal(SemaphoreId signal, bool& done, bool& aborted);
  void setState(State state);
  void reset();
  // A run that the host has cannot be taken back: `aborted` is false, and the task aborts when the answer comes.
  void abort(bool& aborted);
  void kill();  // waits for that answer

 private:
  friend class TaskPool;

  static void StatusCallback(CRPCClient::_sRPCUserRequestCmd* request, std::uint32_t status);
  void RunLocally(int planes);
  bool RunRemotely(CRPCClient& client, int planes);
  void AnswerTake();
  void End();
  void releaseBuffers();
  bool Logs() const;
  void Log(const char* event) const;
  void BeginLog(const char* event) const;
  void SummaryLog() const;

  TaskPool* owner_ = nullptr;
  int channel_ = -1;
  long long sequence_ = -1;
  CBufferRef update_;
  State state_ = UNINITIALIZED;
  bool abortPending_ = false;
  CBufferRef inputs_[kPlanesMax];
  SemaphoreId answered_ = 0;             // of a blocking request
  std::uint64_t entered_[kStates] = {};  // microseconds
  SemaphoreId signal_ = 0;
  CRPCClient::_sRPCUserRequestCmd request_ = {};
  // The callback writes these three before it signals.
  bool error_ = false;
  const char* statusText_ = "NONE";
  bool tearDown_ = false;
};

class TaskPool {
 public:
  static constexpr std::size_t kTasksMax = 6;

  TaskPool(std::size_t taskCount, Protocol initialProtocol) : protocol(initialProtocol), count_(taskCount) {}
  ~TaskPool() { deinit(); }

  static bool isSupported();  // a boot argument can switch the engine off
  std::size_t Count() const { return count_; }

  // Takes a signal for each task. Without shared memory the pool hands out nothing.
  void init(CObject* parent, const SemaphoreId* signals);
  void deinit();                                                 // waits for runs that the host still has
  Task* getTask(std::uint32_t channel, std::uint64_t sequence);  // null if none is free
  // Returns the back channel if the host serves the engine. While it doesn't, this looks only once a second.
  CRPCClient* getRPC(bool reset);

  std::uint32_t logMask = 0;
  Protocol protocol;
  Implementation implementation = NEON64;

 private:
  friend class Task;

  std::span<Task> Tasks() { return {tasks_, count_}; }

  const std::size_t count_;
  bool initialised_ = false;
  bool enabled_ = true;  // until the host says that it is tearing down
  CRPCClient* client_ = nullptr;
  std::uint64_t lastLookUp_ = 0;  // ms
  Task tasks_[kTasksMax];
  void* memory_ = nullptr;
  std::uint64_t memoryBytes_ = 0;
  CBufferPoolStatic* updates_ = nullptr;
};

}  // namespace PixelEngine
}  // namespace PDAF
