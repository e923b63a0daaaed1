#include "camfirm/ffw64_rtxc/ffw/CFSM.h"

#include <cstdio>
#include <cstring>

#include "camfirm/ffw64_rtxc/board/PowerOfTwo.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CFSMTable.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"

constinit CFSM* CFSM::instance = nullptr;

namespace {
constexpr char kLogSource[] = "ffw64_rtxc/ffw/CFSM";
}

struct CFSM::Machine : ffwAllocated {
  static constexpr std::uint32_t kSignature = 0x12483579;
  struct Event {
    int id;
    Callback callback;
  };

  Machine(const char* machineName, void* functionsContext, int debugLevel)
      : dbgLevel(debugLevel), context(functionsContext) {
    std::snprintf(name, sizeof name, "%s", machineName ? machineName : "");
  }
  ~Machine() { _ffwFree(events); }

  bool Prepare(int initialState, std::uint32_t ringSize);
  bool Post(const Event& event);
  bool Claim();
  const Event* NextEvent();
  void Serve();
  int Handle(int event);
  int Run(const sCFSMElem& transition);
  int Step(const sCFSMElem& transition, const sCFSMElem& next, int count) const;
  int Fail(int result, const char* what, const sCFSMElem& transition) const;

  char name[kNameBytes];
  std::uint32_t signature = kSignature;
  int dbgLevel;
  CFSMTable table;
  const sCFSMElem* state = nullptr;
  void* context;
  Event* events = nullptr;  // a ring; an event keeps its entry until it was called back
  std::uint32_t size = 0;   // a power of two
  std::uint32_t posted = 0;
  std::uint32_t served = 0;
  bool running = false;
  int selfTransitions = 0;  // in a row
  Machine* next = nullptr;  // the one created before
};

bool CFSM::Machine::Prepare(int initialState, std::uint32_t ringSize) {
  state = table.State(initialState);
  size = MGB2(static_cast<int>(ringSize));
  events = static_cast<Event*>(_ffwCalloc(size, sizeof *events));
  return state && events;
}

bool CFSM::Machine::Post(const Event& event) {
  const CInterruptLock lock;
  if (posted - served == size) return false;
  events[posted++ & (size - 1)] = event;
  return true;
}

// Only one caller serves the events, those of other tasks too.
bool CFSM::Machine::Claim() {
  const CInterruptLock lock;
  const bool claimed = !running;
  running = true;
  return claimed;
}

// Null, and no longer running, when all are served: in one step, or an event posted in between would wait for ever.
const CFSM::Machine::Event* CFSM::Machine::NextEvent() {
  const CInterruptLock lock;
  running = posted != served;
  return running ? &events[served & (size - 1)] : nullptr;
}

void CFSM::Machine::Serve() {
  while (const Event* event = NextEvent()) {
    const int result = Handle(event->id);
    if (event->callback) event->callback(context, result);
    ++served;
  }
}

int CFSM::Machine::Handle(int event) {
  const sCFSMElem* transition = FindTransition(*state, [=](const sCFSMElem& row) { return row.id == event; });
  if (transition) return Run(*transition);
  selfTransitions = 0;
  return FSM_NO_TRANSITION;
}

int CFSM::Machine::Run(const sCFSMElem& transition) {
  const sCFSMElem* to = table.State(transition.next);
  const int count = to == state ? selfTransitions + 1 : 0;
  const int result = Step(transition, *to, count);
  if (result == FSM_DONE) state = to;
  selfTransitions = count;
  return result;
}

int CFSM::Machine::Step(const sCFSMElem& transition, const sCFSMElem& to, int count) const {
  if (state->exit && state->exit(context, count)) return Fail(FSM_EXIT_FAILED, "STATUS EXITING", transition);
  if (transition.action && transition.action(context)) return Fail(FSM_ACTION_FAILED, "ACTION", transition);
  if (to.entry && to.entry(context, count)) return Fail(FSM_ENTRY_FAILED, "STATUS ENTERING", transition);
  return FSM_DONE;
}

int CFSM::Machine::Fail(int result, const char* what, const sCFSMElem& transition) const {
  if (dbgLevel >= kDbgErrors)
    FFW_ERROR("%s: %s FAILED (%d, %s): [%d, %s]->[%d, %s]", name, what, static_cast<int>(transition.id),
              FSMText(transition.name), static_cast<int>(state->id), FSMText(state->name),
              static_cast<int>(transition.next), FSMText(transition.nextName));
  return result;
}

CFSM::CFSM(const char* name, CObject* parent) : CObject(name, parent), lock_(CResourcePool::instance->ObjectAcquire()) {
  KS_defres(lock_, 1);
  instance = this;
}

CFSM::~CFSM() {
  CResourcePool::instance->Return(lock_);
  if (instance == this) instance = nullptr;
}

int CFSM::Info() const {
  CObject::Info();
  int position = 0;
  const CResourceLock lock(lock_);
  for (const Machine* fsm = newest_; fsm; fsm = fsm->next)
    outputter_("  [%03d] %p - %s - state: %s\n", position++, static_cast<const void*>(fsm), FSMText(fsm->table.Name()),
               FSMText(fsm->state->name));
  return 0;
}

CFSM::Machine* CFSM::Create(const sCFSMElem* table, const char* name, void* context, int initialState,
                            std::uint32_t ringSize, std::uint32_t, int debugLevel) {
  auto* fsm = new Machine(name, context, debugLevel);
  if (!fsm) return nullptr;
  if (!fsm->table.Load(table, LogsErrors()) || !fsm->Prepare(initialState, ringSize)) {
    delete fsm;
    return nullptr;
  }
  const CResourceLock lock(lock_);
  fsm->next = newest_;
  newest_ = fsm;
  return fsm;
}

CFSM::Machine* CFSM::Create(const sCFSMElem* table, void* context, int initialState, std::uint32_t ringSize,
                            std::uint32_t spare, int debugLevel) {
  return Create(table, table ? table->name : nullptr, context, initialState, ringSize, spare, debugLevel);
}

void CFSM::Delete(Machine* fsm) {
  if (!fsm) return;
  {
    const CResourceLock lock(lock_);
    Machine** link = &newest_;
    while (*link != fsm) link = &(*link)->next;
    *link = fsm->next;
  }
  delete fsm;
}

int CFSM::PostCallback(Machine* fsm, int event, Callback callback) {
  const bool posted = fsm->Post({event, callback});
  if (fsm->Claim()) fsm->Serve();
  return posted ? 0 : -1;
}

int CFSM::Set(Machine* fsm, int state) {
  const sCFSMElem* transition = FindTransition(*fsm->state, [=](const sCFSMElem& row) { return row.next == state; });
  return transition ? fsm->Run(*transition) : FSM_NO_TRANSITION;
}

int CFSM::Get(const Machine* fsm) const { return static_cast<int>(fsm->state->id); }

const char* CFSM::GetLabel(const Machine* fsm) const { return fsm->state->name; }

const char* CFSM::NameGet(const Machine* fsm) const { return fsm->name; }

int CFSM::DebugLevelGet(const Machine* fsm) const { return fsm->dbgLevel; }

int CFSM::DebugLevelSet(Machine* fsm, int level) {
  const int previous = fsm->dbgLevel;
  fsm->dbgLevel = level;
  return previous;
}

int CFSM::Log(Machine*, Outputter) { return 0; }

std::uint64_t CFSM::TotGet() const {
  std::uint64_t total = 0;
  for (const Machine* fsm = newest_; fsm; fsm = fsm->next) ++total;
  return total;
}

CFSM::Machine* CFSM::FSMByIndexGet(int index) const {
  if (index < 0) return nullptr;
  Machine* fsm = newest_;
  while (fsm && index-- > 0) fsm = fsm->next;
  return fsm;
}

CFSM::Machine* CFSM::FSMByNameGet(const char* name) const {
  const auto matches = [name](const char* definition) {
    return name && definition && std::strcmp(name, definition) == 0;
  };
  Machine* fsm = newest_;
  while (fsm && !matches(fsm->table.Name())) fsm = fsm->next;
  return fsm;
}

bool CFSM::IsFSM(const void* memory) {
  return memory && static_cast<const Machine*>(memory)->signature == Machine::kSignature;
}
