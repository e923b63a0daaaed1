#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

enum class eFSMKind : std::int32_t { Header = 0, State = 1, Transition = 2, End = 3 };

// One row of a definition table: a header, each state followed by its transitions, the end.
struct sCFSMElem {
  using EntryExit = int (*)(void* context, int selfTransitions);  // 0: done
  using Action = int (*)(void* context);

  eFSMKind kind;
  std::int64_t id = 0;         // of a state or an event
  const char* name = nullptr;  // of the definition, the state or the event; all names may be null
  union {
    EntryExit entry = nullptr;
    std::int64_t next;
  };
  union {
    EntryExit exit = nullptr;
    const char* nextName;
  };
  Action action = nullptr;

  static constexpr sCFSMElem Header(const char* name = nullptr) { return {eFSMKind::Header, 0, name, {}, {}}; }
  static constexpr sCFSMElem State(int id, EntryExit entry = nullptr, EntryExit exit = nullptr,
                                   const char* name = nullptr) {
    return {eFSMKind::State, id, name, {entry}, {exit}};
  }
  static constexpr sCFSMElem Transition(int event, int next, Action action = nullptr, const char* name = nullptr,
                                        const char* nextName = nullptr) {
    return {eFSMKind::Transition, event, name, {.next = next}, {.nextName = nextName}, action};
  }
  static constexpr sCFSMElem End() { return {eFSMKind::End, 0, nullptr, {}, {}}; }
};
static_assert(sizeof(sCFSMElem) == 48);

// A transition without names. The events and states may be scoped enumerations.
template <typename Event, typename State>
constexpr sCFSMElem On(Event event, State next, sCFSMElem::Action action = nullptr) {
  return sCFSMElem::Transition(static_cast<int>(event), static_cast<int>(next), action);
}

enum eFSMResult : int {
  FSM_DONE = 0,
  FSM_NO_TRANSITION = 1,
  FSM_EXIT_FAILED = 2,
  FSM_ACTION_FAILED = 3,
  FSM_ENTRY_FAILED = 4
};

// Runs state machines from their tables, synchronously, in the task that posts an event.
class CFSM : public CObject {
 public:
  struct Machine;  // a handle
  using Callback = void (*)(void* context, int result);

  CFSM(const char* name, CObject* parent);
  ~CFSM() override;
  using CObject::Info;
  int Info() const override;

  // Null when the table is wrong.
  Machine* Create(const sCFSMElem* table, const char* name, void* context, int initialState, std::uint32_t ringSize,
                  std::uint32_t spare, int debugLevel);
  Machine* Create(const sCFSMElem* table, void* context, int initialState, std::uint32_t ringSize, std::uint32_t spare,
                  int debugLevel);
  void Delete(Machine* fsm);

  // 0 queued, -1 the ring was full and nothing will be called back. An event posted from inside the machine's own
  // functions runs after the current transition.
  int PostCallback(Machine* fsm, int event, Callback callback);
  int Set(Machine* fsm, int state);
  int Get(const Machine* fsm) const;
  const char* GetLabel(const Machine* fsm) const;
  const char* NameGet(const Machine* fsm) const;
  int DebugLevelGet(const Machine* fsm) const;
  int DebugLevelSet(Machine* fsm, int level);
  int Log(Machine* fsm, Outputter to);

  std::uint64_t TotGet() const;
  Machine* FSMByIndexGet(int index) const;  // newest first
  Machine* FSMByNameGet(const char* name) const;
  static bool IsFSM(const void* memory);  // memory must be readable: never ask it of an address from outside

  static CFSM* instance;

 private:
  ResourceId lock_;            // for creating and deleting; look-ups take none
  Machine* newest_ = nullptr;  // of the registered machines
};
