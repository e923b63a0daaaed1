#pragma once

#include <cstdint>
#include <span>

// How long a component spends in each of its power states, and how often it enters them. Without a table nothing is
// counted.
class PowerStateLog {
 public:
  struct State {
    std::uint64_t time;  // microseconds
    std::uint32_t entries;
  };

  constexpr PowerStateLog() = default;
  // Levels are one for each state, in descending order: enterStateForLevel enters the first that isn't above its own.
  constexpr explicit PowerStateLog(std::span<State> states, std::span<const std::uint32_t> levels = {},
                                   std::uint32_t defaultState = 0)
      : states_(states), levels_(levels), defaultState_(defaultState), current_(defaultState) {}

  void reset();
  void enterState(std::uint32_t state);
  void enterStateForLevel(std::uint32_t level);  // 0 is the default state, which no other level enters

  // An MVK_quarnreport_state whose context is the log. Returns the time.
  static std::uint64_t report(void* log, std::uint32_t state, std::uint64_t* entries);

 private:
  std::span<State> states_;
  std::span<const std::uint32_t> levels_;
  std::uint32_t defaultState_ = 0;
  std::uint32_t current_ = 0;
  std::uint64_t changed_ = 0;  // microseconds
};
