#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <utility>

namespace machine {

// The one time of a run, in ticks of the 24 MHz system counter. It stands still unless something advances it.
class Clock {
 public:
  static constexpr std::uint64_t kHz = 24'000'000;
  static constexpr std::uint64_t kTicksPerMicrosecond = kHz / 1'000'000;
  static constexpr std::uint64_t kNever = ~std::uint64_t{0};

  using Key = std::pair<std::uint64_t, std::uint64_t>;  // when, and the order of setting among equals

  // Runs `action` once when the time comes; the key cancels it until then.
  Key at(std::uint64_t when, std::function<void()> action);
  Key after(std::uint64_t ticks, std::function<void()> action) { return at(now_ + ticks, std::move(action)); }
  void cancel(Key key) { alarms_.erase(key); }

  std::uint64_t now() const { return now_; }
  std::uint64_t next() const { return alarms_.empty() ? kNever : alarms_.begin()->first.first; }
  void advance(std::uint64_t ticks) { advanceTo(now_ + ticks); }
  void advanceTo(std::uint64_t when);

 private:
  std::uint64_t now_ = 0;
  std::uint64_t order_ = 0;
  std::map<Key, std::function<void()>> alarms_;
};

}  // namespace machine
