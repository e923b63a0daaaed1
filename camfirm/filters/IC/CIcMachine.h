#pragma once

#include "camfirm/ffw64_rtxc/ffw/CFSM.h"

// Owns one state machine and gives its states and events their types. A machine that has not been created is in state 0
// and refuses every event.
template <typename State, typename Event>
class CIcMachine {
 public:
  CIcMachine() = default;
  CIcMachine(const CIcMachine&) = delete;
  CIcMachine& operator=(const CIcMachine&) = delete;
  ~CIcMachine() { Delete(); }

  // The machine is named after its owner. An existing machine is kept as it is.
  void Create(const sCFSMElem* table, const CObject& owner, const char* suffix, void* context,
              std::uint32_t eventRing = 8) {
    if (machine_) return;
    char name[CObject::kNameBytes];
    machine_ = CFSM::instance->Create(table, owner.NameAppend(name, suffix), context, 0, eventRing, eventRing,
                                      CObject::kDbgErrors);
  }

  void Delete() {
    if (machine_) CFSM::instance->Delete(machine_);
    machine_ = nullptr;
  }

  // Runs the transition at once or, when called from one of this machine's own actions, after the current transition.
  // Returns -1 if the event could not be queued.
  int Post(Event event, CFSM::Callback callback = nullptr) {
    return machine_ ? CFSM::instance->PostCallback(machine_, static_cast<int>(event), callback) : -1;
  }

  void PostIfActive(Event event) {
    if (IsActive()) Post(event);
  }

  // During a transition this is still the state that is being left.
  State Get() const { return static_cast<State>(machine_ ? CFSM::instance->Get(machine_) : 0); }
  bool IsActive() const { return Get() != State{}; }
  CFSM::Machine* Handle() const { return machine_; }

  void Log(CObject::Outputter to) const {
    if (machine_) CFSM::instance->Log(machine_, to);
  }

 private:
  CFSM::Machine* machine_ = nullptr;
};
