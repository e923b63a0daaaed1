/*
 * Takes jobs from client tasks, holds them back until a register bank can accept them, writes them
 * into that bank and passes them to the execution loop. SendUserRequest copies a job into a pool
 * item in the client's task and posts its pointer; the server's task then commits the job at once
 * or queues it. A bank update from the loop frees sections, which makes the server try the queues
 * again. The pools, the queues and the critical-path toggles are changed under lock_. A
 * connection's serial number ties a job to its client, so a job that outlives its client is
 * dropped rather than committed.
 */
#include "camfirm/IspEngine/Tq11/CIspEngineServerTq11.h"

#include <algorithm>
#include <new>

#include "camfirm/IspEngine/EngineMessage.h"
#include "camfirm/IspEngine/Tq11/CIspEngineExeLoopTq11.h"
#include "camfirm/IspEngine/Tq11/CIspFDRegConfigTq11.h"
#include "camfirm/IspEngine/Tq11/CIspHwResourceServiceTq11.h"
#include "camfirm/IspEngine/Tq11/CIspOperationTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMAManagerTq11.h"
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

namespace {

constexpr char kLogSource[] = "IspEngine/Tq11/CIspEngineServerTq11";

constexpr std::uint64_t kStackBytes = 8192;
// One bank update lets the chain queue commit up to two jobs, while every other queue may commit
// one.
constexpr std::uint32_t kChainQueueTurns = 2;

// The sizes of the execution loop's queues.
constexpr std::uint32_t kLoopRows = 20, kLoopColumns = 2, kLoopDepth = 4;

bool DetectsFaces(const _sIspRequest& request) {
  return std::ranges::count(request.sections, IspSection::FaceDetection) != 0;
}

}  // namespace

// The service comes first because both the registration of the user and the loop's constructor
// need it. The loop receives *this while the pools, queues and pipes declared after it do not
// exist yet, so its constructor must not call back into them.
CIspEngineServerTq11::CIspEngineServerTq11(const char* name, CObject* parent, int priority, std::uint32_t connections,
                                           std::uint32_t rows, std::uint32_t columns, std::uint32_t depth)
    : CIspEngineServer(name, parent, priority, kPins, connections, rows, columns, depth),
      resources_(new CIspHwResourceServiceTq11("CIspHWTq11", this, priority - 1, true)),
      user_(resources_->RegisterOneUser({.tag = UserTag("SERV")})),
      loop_(new CIspEngineExeLoopTq11("CIspEngineServerTq11PipeLoop", this, priority - 1, *this, *resources_, kLoopRows,
                                      kLoopColumns, kLoopDepth)),
      requests_(requestCount_, sizeof(_sIspRequest), alignof(_sIspRequest)),
      queues_(rows * columns, requestCount_),
      connections_(connections, sizeof(Connection), alignof(Connection)),
      requestPipe_("CIspEngineServerTq11Pipe", this, kEnginePipeDepth),
      bankUpdatePipe_("CIspEngineServerTq11Pipe", this, kEnginePipeDepth) {
  TogglesReset();
  Spawn(kStackBytes, 0, nullptr, false);
  // Both pipes are bound between Spawn and Start, and the destructor unbinds them after Stop,
  // while the pipe members still exist.
  BindInput(kRequests, &requestPipe_);
  BindInput(kBankUpdates, &bankUpdatePipe_);
  Start();
}

CIspEngineServerTq11::~CIspEngineServerTq11() {
  Stop();  // first, since a commit uses the loop and the service
  delete loop_;
  // The user number belongs to the service, so it is given back before the service is deleted. The
  // loop went earlier because it holds a reference to the service.
  resources_->UnRegisterOneUser(user_);
  delete resources_;
  BindInput(kRequests, nullptr);
  BindInput(kBankUpdates, nullptr);
}

int CIspEngineServerTq11::Info() const {
  CIspEngineServer::Info();
  outputter_("  out = %zu, avail = %zu\n", requestCount_ - requests_.Count(), requests_.Count());
  // Prints the job at the head of each queue; an empty queue prints nothing.
  for (std::uint32_t queue = 0; queue < queues_.Count(); ++queue)
    if (const _sIspRequest* head = queues_.Head(queue))
      outputter_("  conn, req, user src = %d %u %u %u\n", head->connection, head->job, head->tag, Number(head->source));
  return 0;
}

void CIspEngineServerTq11::SetSectionVirtualization(std::uint32_t section, std::uint32_t value) {
  FFW_ASSERT(section < kIspSections);
  virtualization_[section] = value;
}

bool CIspEngineServerTq11::CheckSectionVirtualized(std::uint32_t section) {
  FFW_ASSERT(section < kIspSections);
  return virtualization_[section] != 0;
}

// Connections

std::uint32_t CIspEngineServerTq11::CreateUserConnection(void* context, CompletionCallback completion,
                                                         InterruptCallback interrupt) {
  // The serial starts at 1, since 0 marks an unused connection. Suppose slot 3 had serial 7 and is
  // reused with serial 8: a job still queued with handle 3 and serial 7 no longer matches, so the
  // new client never gets its completion.
  const CResourceLock locked(lock_);
  void* item = connections_.Get();
  if (!item) return kNoConnection;
  new (item) Connection{context, completion, interrupt, ++connectionSerial_};
  return connections_.IndexOf(item);
}

// The two locks are never held together: the server may wait for the loop, and a callback in the loop may submit a job.
void CIspEngineServerTq11::DeleteUserConnection(std::uint32_t handle) {
  {
    const CResourceLock locked(lock_);
    Connection* connection = ConnectionFind(handle);
    if (!connection) return;
    // From here on new requests are refused and queued ones are dropped at their turn. The slot
    // stays out of the pool until the end of the function, so the handle cannot be given to
    // another client meanwhile.
    connection->serial = 0;
  }
  { const CResourceLock loopHasLetGo(connectionUseLock_); }
  // Taking and releasing connectionUseLock_ has let a callback that already found the connection
  // finish. What remains is a job in the hardware, which this call waits for.
  loop_->AbandonedJobsEnd();
  const CResourceLock locked(lock_);
  connections_.Return(connections_.ItemAt(handle));
}

CIspEngineServerTq11::Connection* CIspEngineServerTq11::ConnectionFind(std::uint32_t handle) const {
  if (handle >= connectionCount_) return nullptr;
  auto* connection = static_cast<Connection*>(connections_.ItemAt(handle));
  return connection->serial != 0 ? connection : nullptr;
}

// Gives null both for a deleted client and for a slot that has since been given to somebody else.
const CIspEngineServerTq11::Connection* CIspEngineServerTq11::ConnectionOf(const _sIspRequest& request) const {
  const Connection* connection = ConnectionFind(request.connection);
  return connection && connection->serial == request.connectionSerial ? connection : nullptr;
}

CIspEngineServerTq11::ConnectionUse::ConnectionUse(CIspEngineServerTq11& server, const _sIspRequest& request)
    : lock_(server.connectionUseLock_) {
  // Locking comes before the look-up. Either the look-up sees serial 0, or DeleteUserConnection
  // waits at this lock until the use ends.
  KS_lockw(lock_);
  connection = server.ConnectionOf(request);
}

// In other tasks

int CIspEngineServerTq11::SendUserRequest(const _sISPEngineUserRequestCmd* request) {
  FFW_ASSERT(IsEngineSource(request->source) && request->row < rows_ && request->column < columns_);
  // The post may wait for the server's task, which needs the lock, so the lock is not held by then.
  _sIspRequest* accepted = RequestAccept(*request);
  // The pipe carries the pointer alone. The server's task owns the item from now on and returns it
  // to the pool after committing or dropping the job.
  return accepted ? EngineMessagePost(requestPipe_, messagesDelivered_++, accepted) : kFailed;
}

_sIspRequest* CIspEngineServerTq11::RequestAccept(const sIspEngineRequest& request) {
  const CResourceLock locked(lock_);
  const Connection* connection = ConnectionFind(request.connection);
  void* item = connection ? requests_.Get() : nullptr;
  // The serial is stored with the copy, so that ConnectionOf can later tell whether the same
  // client is still there.
  if (item) return new (item) _sIspRequest{request, connection->serial};
  if (LogsErrors())
    FFW_ERROR("%s: request of connection %d refused: %s\n", Name(), request.connection,
              connection ? "too many requests" : "no such connection");
  return nullptr;
}

void CIspEngineServerTq11::SendRegisterBankUpdate(const SectionList& sections, std::uint32_t bank) {
  EngineMessagePost(bankUpdatePipe_, messagesDelivered_++, BankUpdate{sections, bank});
}

// The lock keeps the server from writing a job into a bank meanwhile.
void CIspEngineServerTq11::BlocksReset() {
  const CResourceLock locked(lock_);
  CConfigDrv::Instance()->ProcessingReset();
  for (CIspHWRegConfig* bank : CIspHWRegConfig::pHWBank)
    for (std::uint32_t section = 0; section < kIspSections; ++section) bank->PowerOffSection(section);
  // The stored toggles must match the blocks again, which have just lost their registers.
  TogglesReset();
  // Commits run under the same lock, so a job counts as entirely before or entirely after this
  // reset.
  ++resets_;
}

void CIspEngineServerTq11::TogglesReset() {
  for (std::uint32_t i = 0; i < std::size(criticalRegisters_); ++i) criticalRegisters_[i] = {kCriticalRegisters[i], 0};
}

// In the server's task

void CIspEngineServerTq11::DataProcessor(std::uint64_t pin, std::uint64_t, void* data) {
  // Held for the whole message, including the copy into the bank. The pin decides which type the
  // message is read as.
  const CResourceLock locked(lock_);
  if (pin == kRequests)
    RequestServe(EngineMessageRead<_sIspRequest*>(data));
  else
    BankUpdateServe(EngineMessageRead<BankUpdate>(data));
}

void CIspEngineServerTq11::RequestServe(_sIspRequest* request) {
  // Queues are numbered row by row: with 2 columns, row 3 and column 1 give queue 1 + 2 * 3 = 7.
  const std::uint32_t queue = request->column + columns_ * request->row;
  // Without an image there is nothing to commit. A job also waits when its queue already has a
  // head, even if a bank is free, because it would otherwise overtake earlier jobs. After a
  // successful TryCommit the item must not be touched.
  if (!request->image)
    requests_.Return(request);
  else if (queues_.Head(queue) || !TryCommit(request))
    queues_.Append(queue, request);
}

void CIspEngineServerTq11::BankUpdateServe(const BankUpdate& update) {
  // Releasing comes first, since the queues below compete for these sections. They are tried in
  // ascending order, so a lower row gets the first choice.
  resources_->BankRelease(update.sections, update.bank, user_);
  for (std::uint32_t queue = 0; queue < queues_.Count(); ++queue)
    QueueServe(queue, queue == kChainQueue ? kChainQueueTurns : 1);
  // Comes after the queues, so that a waiting job can take the freed sections before a domain is
  // switched off.
  IdleDomainPowerOff();
}

// The request of a deleted client uses up no turn: it brings no bank update that would give its queue the next one.
void CIspEngineServerTq11::QueueServe(std::uint32_t queue, std::uint32_t turns) {
  while (_sIspRequest* head = turns ? queues_.Head(queue) : nullptr) {
    // Must be read before TryCommit, which gives the item back. With one turn, a dead head
    // followed by two live jobs leads to the dead one being dropped, the first live one being
    // committed and the second one staying.
    const bool alive = ConnectionOf(*head);
    if (!TryCommit(head)) return;
    // The item is already back in its pool here. The lock held by DataProcessor keeps
    // RequestAccept from reusing it before its entry is gone.
    queues_.Pop(queue);
    if (alive) --turns;
  }
}

// Returns false if the request has to wait. Otherwise it has gone back to its pool.
bool CIspEngineServerTq11::TryCommit(_sIspRequest* request) {
  if (ConnectionOf(*request)) {
    // No register is written before the hold succeeds, or a running job could lose its settings.
    // On failure the request is still the caller's.
    if (!resources_->BankHold(request->sections, request->bank, user_, eHoldMode::Notify)) return false;
    // The actions work on the bank after the image is in it; in the other order the copy would
    // overwrite them. The loop is told last, because it may start the job straight away.
    SectionsCommit(*request);
    if (request->manager) ActionsCommit(*request);
    loop_->SendHWRequest(*request);
  }
  requests_.Return(request);
  return true;
}

void CIspEngineServerTq11::SectionsCommit(const _sIspRequest& request) {
  // An operation writes its registers itself, so the section list is not walked.
  if (request.image->IsOperation())
    return static_cast<CIspOperationTq11*>(request.image)->WriteRegisterFromPIO(request.bank);
  for (const std::uint8_t section : request.sections) {
    CIspHWRegConfig::pHWBank[request.bank]->CopySectionFrom(request.image, section, kCopyWhole);
    if (section == IspSection::FaceDetection && request.fdImage)
      CIspFDRegConfig::pHWBank[request.bank]->CopySectionFrom(request.fdImage, CIspFDRegConfig::kJobSection,
                                                              kCopyPlain);
  }
}

void CIspEngineServerTq11::ActionsCommit(const _sIspRequest& request) {
  CIspHWRegConfig* bank = CIspHWRegConfig::pHWBank[request.bank];
  CISPRegActionTq11& actions = request.manager->Actions();
  actions.Apply(*bank);
  // The toggles live in the server and pass from job to job, so they follow the order of commits.
  actions.TakeCmpnAction(bank, criticalRegisters_);
  if (DetectsFaces(request) && CIspFDRegConfig::IsSupported()) request.manager->FDMapsWriteToHW(request.bank);
}

void CIspEngineServerTq11::IdleDomainPowerOff() {
  // A section of the idle domain is powered off in both banks, since either may have held its
  // registers.
  for (const std::uint8_t section : resources_->PowerOffOneDomain(CIspHWStateTq11::kBackEndDomain))
    for (CIspHWRegConfig* bank : CIspHWRegConfig::pHWBank) bank->PowerOffSection(section);
}
