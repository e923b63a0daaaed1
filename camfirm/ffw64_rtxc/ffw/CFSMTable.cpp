#include "camfirm/ffw64_rtxc/ffw/CFSMTable.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "ffw64_rtxc/ffw/CFSM";

const sCFSMElem* BehindTransitions(const sCFSMElem* state) {
  do ++state;
  while (state->kind == eFSMKind::Transition);
  return state;
}

}  // namespace

bool CFSMTable::Load(const sCFSMElem* rows, bool logErrors) {
  if (!rows || rows->kind != eFSMKind::Header) return false;
  name_ = rows->name;

  std::size_t count = 0;
  const sCFSMElem* row = rows + 1;
  for (; row->kind == eFSMKind::State; row = BehindTransitions(row)) ++count;
  if (row->kind != eFSMKind::End) {
    if (logErrors) FFW_ERROR("Invalid entry type [%d].", static_cast<int>(row->kind));
    return false;
  }

  states_ = static_cast<const sCFSMElem**>(_ffwCalloc(count + 1, sizeof *states_));
  if (!states_) return false;
  row = rows + 1;
  for (std::size_t i = 0; i < count; ++i, row = BehindTransitions(row)) states_[i] = row;
  for (std::size_t i = 0; i < count; ++i)
    if (!IsSound(states_ + i, logErrors)) return false;
  return true;
}

const sCFSMElem* CFSMTable::Find(const sCFSMElem* const* states, std::int64_t id) {
  while (*states && (*states)->id != id) ++states;
  return *states;
}

bool CFSMTable::IsSound(const sCFSMElem* const* state, bool logErrors) const {
  const int id = static_cast<int>((*state)->id);
  const char* name = FSMText((*state)->name);
  if (Find(state + 1, id)) {
    if (logErrors) FFW_ERROR("The  [%d, %s] is duplicated.", id, name);
    return false;
  }

  for (const sCFSMElem* row = *state + 1; row->kind == eFSMKind::Transition; ++row) {
    // The same event may lead to different states: the first row counts.
    const auto isSame = [row](const sCFSMElem& other) { return other.id == row->id && other.next == row->next; };
    const bool isRepeated = FindTransition(*row, isSame);
    if (!isRepeated && State(row->next)) continue;
    if (logErrors)
      FFW_ERROR(isRepeated ? "The  [%d, %s] -> [%d, %s] transition is duplicated."
                           : "The transition's destination [%d, %s] -> [%d, %s] is invalid.",
                id, name, static_cast<int>(row->next), FSMText(row->nextName));
    return false;
  }
  return true;
}
