#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "sensfirm/Motion/Shared/Math/QvmRingBuffer.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/runloop/RunLoopEventSource.h"
#include "sensfirm/kernel/MVK_lock.h"

class QvmEventDemandWatcher;
class QvmEventSubscriber;
class RunLoop;

// A channel between the modules of the motion library. Publishing only copies the payload to each subscriber and
// signals it: its action runs later, on its own run loop, and sees the newest payload. Producers work only on demand,
// so a subscriber that merely listens must be passive, or the sensors never stop.
class QvmEvent {
 public:
  std::uint32_t demandCount();
  MVK_lock* lock() { return &lock_; }

 protected:
  void deliver(const void* payload);

 private:
  friend QvmEventDemandWatcher;
  friend QvmEventSubscriber;

  void signalWatchers();

  MVK_lock lock_;
  QvmEventSubscriber* subscribers_ = nullptr;
  QvmEventDemandWatcher* watchers_ = nullptr;
};

template <typename Payload>
class QvmEventOf : public QvmEvent {
 public:
  void publish(const Payload& payload) { deliver(&payload); }
};

// Subscribers and watchers are attached once and live for ever. A new subscriber is disabled.
class QvmEventSubscriber {
 public:
  QvmEventSubscriber(const QvmEventSubscriber&) = delete;
  QvmEventSubscriber& operator=(const QvmEventSubscriber&) = delete;

  template <auto kMethod>
  void attach(RunLoop* runLoop, void* owner) {
    attach(runLoop, methodAction<kMethod>, owner);
  }
  void attach(RunLoop* runLoop, RunLoopEventSource::Action action, void* owner);

  void setDemanding() { setFlags(kDemanding | kSignalled); }
  void setPassive() { setFlags(kSignalled); }
  void disable() { setFlags(0); }  // it still gets its copies
  void setEnabled(bool on) { on ? setDemanding() : disable(); }
  bool isDemanding() const { return flags_ & kDemanding; }

  void signal() { source_.signal(); }  // runs the action without a publication

 protected:
  constexpr explicit QvmEventSubscriber(QvmEvent& event) : event_(event) {}

  virtual void deliver(const void* payload) = 0;  // under the event's lock
  MVK_lock* lock() const { return event_.lock(); }

 private:
  friend QvmEvent;
  enum Flag : std::uint8_t { kDemanding = 1, kSignalled = 2 };

  void setFlags(std::uint8_t flags);

  RunLoopEventSource source_;
  std::uint8_t flags_ = 0;
  QvmEvent& event_;
  QvmEventSubscriber* next_ = nullptr;
};

// A subscriber that keeps the newest payload.
template <typename Payload>
class QvmSubscriber final : public QvmEventSubscriber {
 public:
  constexpr explicit QvmSubscriber(QvmEventOf<Payload>& event) : QvmEventSubscriber(event) {}

  Payload read() const {
    const MVK_lock_guard guard(lock());
    return copy_;
  }

 private:
  void deliver(const void* payload) override { copy_ = *static_cast<const Payload*>(payload); }

  Payload copy_{};
};

// Runs its action whenever a subscriber of the event has changed its mind.
class QvmEventDemandWatcher {
 public:
  constexpr explicit QvmEventDemandWatcher(QvmEvent& event) : event_(event) {}

  // The action also runs once for the demand that is there already.
  template <auto kMethod>
  void attach(RunLoop* runLoop, void* owner) {
    attach(runLoop, methodAction<kMethod>, owner);
  }
  void attach(RunLoop* runLoop, RunLoopEventSource::Action action, void* owner);

  bool isDemanded() const { return event_.demandCount() != 0; }

 private:
  friend QvmEvent;

  RunLoopEventSource source_;
  QvmEvent& event_;
  QvmEventDemandWatcher* next_ = nullptr;
};

// The newest samples of an event, for subscribers that must not miss any.
template <typename SampleType, std::size_t N>
struct QvmSampleHistory {
  using Sample = SampleType;

  void push(const Sample& sample) {
    const MVK_lock_guard guard(event.lock());
    samples.push(sample);
    ++total;
    event.publish(sample);
  }

  QvmEventOf<Sample>& event;
  std::uint64_t total = 0;  // samples ever pushed
  QvmRingBuffer<Sample, N> samples{};
};

// A subscriber that reads a history at its own pace. When it falls too far behind it goes on with the oldest sample.
template <typename History>
class QvmCursorSubscriber final : public QvmEventSubscriber {
 public:
  using Sample = typename History::Sample;

  explicit QvmCursorSubscriber(History& history) : QvmEventSubscriber(history.event), history_(history) {}

  // Fills all of `samples`, or takes nothing when there are too few.
  bool read(std::span<Sample> samples) {
    const MVK_lock_guard guard(lock());
    const std::uint64_t oldest = history_.total - history_.samples.count();
    cursor_ = std::max(cursor_, oldest);
    if (history_.total - cursor_ < samples.size()) return false;
    for (Sample& sample : samples) sample = history_.samples.at(cursor_++ - oldest);
    return true;
  }
  std::optional<Sample> next() {
    Sample sample{};
    return read({&sample, 1}) ? std::optional(sample) : std::nullopt;
  }

  void skipStored() {
    const MVK_lock_guard guard(lock());
    cursor_ = history_.total;
  }
  void rewind() {
    const MVK_lock_guard guard(lock());
    cursor_ = 0;
  }

 private:
  void deliver(const void*) override {}

  History& history_;
  std::uint64_t cursor_ = 0;  // samples consumed
};
