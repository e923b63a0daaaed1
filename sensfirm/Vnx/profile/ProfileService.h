#pragma once

#include <array>
#include <atomic>
#include <string_view>

#include "sensfirm/Vnx/profile/HostProfileRing.h"
#include "sensfirm/Vnx/profile/ProfileHeap.h"
#include "sensfirm/Vnx/profile/ProfileRecord.h"
#include "sensfirm/Vnx/profile/Profiler.h"
#include "sensfirm/Vnx/runloop/DRAMRunLoopEventSource.h"
#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"
#include "sensfirm/Vnx/service/VnxService.h"
#include "sensfirm/Vnx/util/RecordRing.h"

// The service "profile": queues what the profilers record, and brings it to the host, which reads the queue, or gives a
// ring into which the queue is drained.
class ProfileService final : public VnxService {
 public:
  static constexpr std::uint32_t kProfilers = 14;

  ProfileService();
  static Profiler* profiler(std::uint32_t index);  // null when there is none
  static std::uint64_t timestamp();                // of records

  static std::uint32_t nextSequence() { return ++sequence; }
  static ProfileRecord newRecord(std::uint32_t event);

  // From any context.
  void enqueue(const ProfileRecord& record);
  void drainWhenFull();

  void add(std::uint32_t index, Profiler* profiler) { profilers_[index] = profiler; }
  void setDiscarding(bool discards) { discards_ = discards; }  // with each flush, what is queued by then

  VnxStatus init(RunLoop* runLoop) override;
  void ready(RunLoop* runLoop) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;

  RunLoopEventSource panic;  // for a debugger: stops the system, which then writes its crash record

 private:
  enum Phase { kInit, kReady };  // of entries of the configuration text, see there
  static constexpr std::uint64_t kNoDeadline = ~std::uint64_t{0};
  static inline std::atomic<std::uint32_t> sequence = 0;  // of the latest record

  template <typename Action>
  void forEachProfiler(Action action) const {
    for (Profiler* profiler : profilers_)
      if (profiler) action(profiler);
  }
  void flushProfilers() const;
  void makeQueue();
  void flush();
  void endFlushTimer();
  void discardDownTo(std::size_t records);

  void requestDrain();
  void drain();
  bool moveToHost();
  void reportToHost();

  bool configure(std::string_view text, Phase phase);
  bool configureEntry(std::string_view entry, Phase phase) const;
  void resetProfilers() const;

  VnxStatus describeProfilers(void* out, std::uint32_t* length) const;
  VnxStatus configureProfilers(const void* data, std::uint32_t length) const;
  VnxStatus configureAnew(const void* text, std::uint32_t length);
  VnxStatus commandProfiler(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length) const;
  VnxStatus readRecords(void* out, std::uint32_t* length);
  VnxStatus setHostRing(const void* data, std::uint32_t length);
  void setFlushTimer(std::uint32_t delay);
  std::uint32_t timeToFlush() const;

  std::array<Profiler*, kProfilers> profilers_ = {};
  ProfileHeap heap_;
  RecordRing<ProfileRecord> queue_;  // with interrupts masked
  std::size_t queueSlots_ = 0;
  std::size_t threshold_ = 0;  // records, beyond which they are brought to the host

  HostProfileRing hostRing_;
  RunLoopEventSource kick_;  // asks for the host's memory, which can't be done in any context
  DRAMRunLoopEventSource drain_;
  TimerRunLoopEventSource flushTimer_;
  std::uint64_t flushDeadline_ = kNoDeadline;

  bool discards_ = false;
  bool isHostDriven_ = false;  // kept for the host
};
