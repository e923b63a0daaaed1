#pragma once

#include <cstdint>
#include <span>

inline constexpr std::uint8_t kQvmFsmUnlogged = 8;  // and every higher identifier

void QvmFsmLogTransition(std::uint8_t identifier, std::uint8_t event, std::uint8_t from, std::uint8_t to);

// A table-driven state machine, whose guards and actions are methods of its owner. It starts in state 0. An owner whose
// events carry data names the type as Argument.
template <typename Owner, typename State, typename Event, typename... Argument>
class QvmFsm {
 public:
  using Guard = bool (Owner::*)(Argument...) const;
  using Action = void (Owner::*)(Argument...);
  static constexpr Guard alwaysTrue = nullptr;

  struct Row {
    State from;
    Event event;
    State to;
    Guard guard = alwaysTrue;
    Action action = nullptr;
  };

  constexpr explicit QvmFsm(std::span<const Row> rows, std::uint8_t logIdentifier = kQvmFsmUnlogged)
      : rows_(rows), logIdentifier_(logIdentifier) {}

  State state() const { return state_; }
  void setState(State state) { state_ = state; }

  // Fires the first row of this state and event whose guard holds; false when there is none. The new state is set
  // before the action runs, which may dispatch further events.
  bool dispatch(Owner& owner, Event event, Argument... argument) {
    for (const Row& row : rows_) {
      if (row.event != event || row.from != state_ || (row.guard && !(owner.*row.guard)(argument...))) continue;
      if (logIdentifier_ < kQvmFsmUnlogged && row.to != state_)
        QvmFsmLogTransition(logIdentifier_, event, state_, row.to);
      state_ = row.to;
      if (row.action) (owner.*row.action)(argument...);
      return true;
    }
    return false;
  }

 private:
  std::span<const Row> rows_;
  State state_{};
  std::uint8_t logIdentifier_;
};
