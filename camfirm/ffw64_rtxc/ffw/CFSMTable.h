#pragma once

#include "camfirm/ffw64_rtxc/ffw/CFSM.h"

// Names are optional in a definition, but not in a log line.
constexpr const char* FSMText(const char* name) { return name ? name : "(null)"; }

// The first of the transitions behind a row that matches; null when there is none.
template <typename Predicate>
const sCFSMElem* FindTransition(const sCFSMElem& row, Predicate matches) {
  for (const sCFSMElem* transition = &row + 1; transition->kind == eFSMKind::Transition; ++transition)
    if (matches(*transition)) return transition;
  return nullptr;
}

// A machine's definition with an index of its states.
class CFSMTable {
 public:
  CFSMTable() = default;
  ~CFSMTable() { _ffwFree(states_); }
  CFSMTable(const CFSMTable&) = delete;
  CFSMTable& operator=(const CFSMTable&) = delete;

  // False when a machine can't run from these rows.
  bool Load(const sCFSMElem* rows, bool logErrors);
  const char* Name() const { return name_; }
  const sCFSMElem* State(std::int64_t id) const { return Find(states_, id); }  // null when there is none

 private:
  static const sCFSMElem* Find(const sCFSMElem* const* states, std::int64_t id);
  bool IsSound(const sCFSMElem* const* state, bool logErrors) const;

  const char* name_ = nullptr;
  const sCFSMElem** states_ = nullptr;  // ends with null
};
