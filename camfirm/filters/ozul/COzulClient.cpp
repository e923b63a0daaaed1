/*
 * Carries requests about programs to a coprocessor over a message bus and brings its answers back.
 * A caller wraps its arguments in a Request and sends it as a command to the client's task, where
 * Dispatch serves it. Descriptions and program contexts arrive in a shared memory slot per
 * program, so such a request is sent, awaited on the slot's semaphore and then repeated to copy
 * the result. Answers enter in the bus manager's task and pass through pipe_ to BufferProcessor,
 * which updates the slot or calls the registered user. One timer watches the outstanding requests.
 */
#include "camfirm/filters/ozul/COzulClient.h"

#include <algorithm>
#include <cstring>

#include "camfirm/bases/FilterCommand.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CDMediaBusManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"

namespace {

constexpr char kLogSource[] = "filters/ozul/COzulClient";
constexpr std::uint64_t kStackBytes = 4096;
constexpr std::uint64_t kBusDepth = 80;
constexpr std::uint64_t kCommandBuffers = 4;
constexpr unsigned long kCommandBufferBytes = 256;
constexpr unsigned long kCommandBufferAlignment = 64;
constexpr int kPipeDepth = 10;
constexpr unsigned kProgramEndpoint = 0;  // The endpoint behind which the programs are.
constexpr unsigned kSap = 0;
constexpr std::uint64_t kTimeoutMs = 200;
constexpr Ticks kAnswerTicks = 250;
constexpr int kPending = 1;  // A command's status: the coprocessor has been asked.

}  // namespace

constinit COzulClient* COzulClient::instance = nullptr;
constinit bool COzulClient::inited[kEndpoints] = {};

// CmdProcessor accepts codes from 0 to kUnregister, so that one must stay the last.
enum COzulClient::eCode : std::int32_t {
  kPropertyWrite,
  kPropertyRead,
  kBufferGet,
  kBufferReturn,
  kRegister,
  kGetDescription,
  kLoad,
  kUnload,
  kCall,
  kUnregister,
};

// It stays on the stack of the caller, who waits.
struct COzulClient::Request {
  std::uint32_t clientTag = 0;
  std::uint32_t destination = 0;
  std::uint32_t id = 0;     // Of a program or a property.
  std::uint32_t value = 0;  // Of a property, or a buffer's handle.
  std::uint64_t size = 0;
  void* data = nullptr;
  int status = kFailed;
};

// The bus header and the message share one command buffer on their way from the callback to
// BufferProcessor.
struct COzulClient::Reply {
  sCDMediaBusManagerRecvBufMsg header;
  sOzulMessage message;
};

COzulClient::COzulClient(const char* name, CObject* parent, int priority)
    : CFilter(name, parent, priority, 1, 1, 1),
      timer_(CTimerPool::instance->Acquire()),
      spareTimer_(CTimerPool::instance->Acquire()) {
  static_assert(sizeof(Reply) <= kCommandBufferBytes);
  FFW_ASSERT(timer_ && spareTimer_);
  SemaphoreId triggers[2];
  for (SemaphoreId& trigger : triggers) {
    trigger = TriggerAcquire();
  }
  timedOut_ = triggers[1];
  Spawn(kStackBytes, std::size(triggers), triggers, true);
  Setup();

  bus_ = new CDMediaBusManager("DMBusManager", this, priority, kBusDepth, /*firmwareInitialisesRings=*/false,
                               /*maskHandles=*/true);
  commandPool_ = new CBufferPoolStatic("COzulClientCmdPool", this, kCommandBuffers, 1, &kCommandBufferBytes,
                                       &kCommandBufferAlignment, &kCommandBufferBytes);
  pipe_ = new CPipe("COzulClientPipe", this, kPipeDepth);
  FFW_ASSERT(bus_ && commandPool_ && pipe_);
  // The bus starts after the pool and the pipe have been made, since its callback uses both.
  bus_->Start();
  BindInput(0, pipe_);
  instance = this;
  std::ranges::fill(inited, false);
}

COzulClient::~COzulClient() {
  // The endpoints go first, while bus, pool and pipe still exist. This also wakes waiting callers
  // and tells the users that the connection is down.
  for (std::uint32_t endpoint = 0; endpoint < kEndpoints; ++endpoint) IpcEndpointUnset(endpoint);
  instance = nullptr;
  BindInput(0, nullptr);
  TearDown();
  delete bus_;
  delete pipe_;
  delete commandPool_;
  for (_clkblk* timer : {timer_, spareTimer_}) {
    // A timer that went back to the pool while running could still signal this client's semaphore.
    KS_stop_timer(timer);
    CTimerPool::instance->Return(timer);
  }
}

int COzulClient::Info() const {
  // The names must follow the order of the commands: requested_ is indexed by command, and
  // replied_ by the answer's distance from OZUL_DESCRIPTION_READY.
  constexpr const char* kNames[] = {"GetDescription", "LoadProgram", "UnloadProgram", "CallProc"};
  CFilter::Info();
  for (std::size_t i = 0; i < std::size(kNames); ++i)
    outputter_("  total request %s = %d\n", kNames[i], static_cast<int>(requested_[i]));
  for (std::size_t i = 0; i < std::size(kNames); ++i)
    outputter_("  total receive %s = %d\n", kNames[i], static_cast<int>(replied_[i]));
  return 0;
}

void COzulClient::InfoProgramDesc(const sOzulProgramDescription& description, COzulModelInfo& model, int) {
  // The result is the largest buffer of a type and not the sum: inputs of 100 and 300 bytes give
  // an inputSize of 300. A type that doesn't occur gives 0.
  std::uint64_t largest[OZUL_BUFFER_SHARED + 1] = {};
  // The count is capped at the size of the array, and buffers of unknown type are passed over, so
  // neither can lead outside an array.
  for (const auto& buffer : std::span(description.buffers, std::min(description.bufferCount, description.kBuffersMax)))
    if (buffer.type < std::size(largest))
      largest[buffer.type] = std::max<std::uint64_t>(largest[buffer.type], buffer.size);
  model.inputSize = largest[OZUL_BUFFER_INPUT];
  model.sharedSize = largest[OZUL_BUFFER_SHARED];
  model.outputSize = largest[OZUL_BUFFER_OUTPUT];
}

// Endpoints.

int COzulClient::IpcEndpointSet(std::uint32_t endpoint, std::uint64_t inAddress, std::uint32_t inLength,
                                std::uint64_t outAddress, std::uint32_t outLength, std::uint64_t outRegAddress,
                                std::uint32_t outRegValue, std::uint32_t inIrq, std::uint64_t inRegAddress,
                                std::uint32_t inRegValue) {
  if (endpoint >= kEndpoints) return kFailed;
  // An endpoint that is up is left as it is, and the arguments are ignored. To change them it must
  // be unset first.
  if (inited[endpoint]) return 0;
  const CResourceLock lock(lock_);
  if (bus_->IpcEndpointSet(endpoint, inAddress, inLength, outAddress, outLength, outRegAddress, outRegValue,
                           static_cast<int>(inIrq), inRegAddress, inRegValue) != 0)
    return kFailed;
  if (Initialize(endpoint) != 0) {
    // Initialize may have stopped halfway. DeInitialize copes with that, because Free skips
    // buffers that have no address.
    DeInitialize(endpoint);
    bus_->IpcEndpointUnset(endpoint);
    return kFailed;
  }
  Start();
  // For the program endpoint this opens the way for ExecuteLocked, so it comes after everything
  // has succeeded.
  inited[endpoint] = true;
  return 0;
}

int COzulClient::IpcEndpointUnset(std::uint32_t endpoint) {
  if (endpoint >= kEndpoints) return kFailed;
  if (!inited[endpoint]) return 0;
  {
    const CResourceLock lock(lock_);
    // The flag falls under the lock, so no request can be between its test of the flag and its
    // command. Later ones fail at once.
    inited[endpoint] = false;
    if (std::ranges::count(inited, true) == 0) Stop();
  }
  if (endpoint == kProgramEndpoint) {
    // The lock is free here, because the woken callers need it for their second attempt. The down
    // callbacks also run without it and may call the client, whose locked operations now fail.
    WaitersWake();
    for (const SapInfo& user : users_)
      if (user.inUse && user.down) user.down(user.context);
  }

  const CResourceLock lock(lock_);
  bus_->TearDownSet(true);
  DeInitialize(endpoint);
  const int result = bus_->IpcEndpointUnset(endpoint);
  bus_->TearDownSet(false);
  return result;
}

int COzulClient::Initialize(std::uint32_t endpoint) {
  if (bus_->RegSAP(endpoint, kSap, SAPServiceCallBackFunc, this) != 0) return kFailed;
  // Programs live behind one endpoint, so the others need no slots.
  if (endpoint != kProgramEndpoint) return 0;
  for (Slot& slot : slots_) {
    SharedBuffer& buffer = slot.buffer;
    // Each slot is shared memory for one program. CmdFetch reads the description and the context
    // from it.
    buffer.size = sizeof(sOzulProgramSlot);
    if (bus_->IpcSharedMemoryMalloc(endpoint, buffer.size, buffer.handle, buffer.hostHandle, buffer.address) != 0)
      return kFailed;
  }
  return 0;
}

void COzulClient::DeInitialize(std::uint32_t endpoint) {
  bus_->UnRegSAP(endpoint, kSap);
  if (endpoint != kProgramEndpoint) return;
  // Registrations don't outlive the program endpoint. Users have to register again when it is
  // back.
  std::ranges::fill(users_, SapInfo{});
  // This includes buffers that callers got from GetIpcSharedBuffer and still hold. Their addresses
  // must not be used after this.
  for (SharedBuffer& buffer : buffers_) Free(buffer);
  for (Slot& slot : slots_) {
    Free(slot.buffer);
    slot.flags = 0;
  }
  // No answers will come for these requests, so neither the count nor the timer may carry over to
  // the next connection.
  outstanding_ = 0;
  KS_stop_timer(timer_);
}

void COzulClient::Free(SharedBuffer& buffer) {
  if (buffer.address) bus_->IpcSharedMemoryFree(kProgramEndpoint, buffer.address, buffer.handle);
  // A null address marks the entry as free for CmdBufferGet.
  buffer = {};
}

// Gives up the requests that are under way, so that their callers ask again.
void COzulClient::WaitersWake() {
  constexpr std::uint32_t kRequested = Slot::kDescriptionRequested | Slot::kLoadRequested;
  for (Slot& slot : slots_) {
    if (!(slot.flags & kRequested)) continue;
    // The flag is cleared before the signal. Otherwise the woken caller's next command would find
    // the request still pending and not send it again.
    slot.flags &= ~kRequested;
    KS_signal(slot.answered);
  }
}

// Operations in the callers' tasks.

template <COzulClient::eCode code>
int COzulClient::Execute(Request& request) {
  // The command carries just a pointer, so the task writes status and results directly into the
  // caller's Request. They are read after Send has returned.
  return CFilterCmd::Send(*this, ValueCmd<code, Request*>{&request}) == 0 ? request.status : kFailed;
}

template <COzulClient::eCode code>
int COzulClient::ExecuteLocked(Request& request) {
  const CResourceLock lock(lock_);
  // The flag is tested under the lock, so IpcEndpointUnset can't take the endpoint down between
  // the test and the command.
  return inited[kProgramEndpoint] ? Execute<code>(request) : kFailed;
}

template <COzulClient::eCode code>
int COzulClient::Await(Request request) {
  // If the slot is already filled this returns the data at once. Otherwise it sends the request,
  // and the lock is free again during the wait, so other callers can go on.
  const int status = ExecuteLocked<code>(request);
  // A pending status also proves that SlotFind has accepted the id, which makes it a valid index
  // below.
  if (status != kPending) return status;
  // A signal wakes one waiter, who passes it on to the next.
  const SemaphoreId answered = slots_[request.id].answered;
  if (KS_waitt(answered, kAnswerTicks) == RC_GOOD) KS_signal(answered);
  // The second command copies the result out, whether the wait was successful or not. If the
  // request is still pending now, that counts as a failure, so a caller waits once at most.
  return ExecuteLocked<code>(request) == 0 ? 0 : kFailed;
}

void* COzulClient::GetIpcSharedBuffer(std::uint64_t size, std::uint32_t& handle) {
  Request request{.size = size};
  if (ExecuteLocked<kBufferGet>(request) != 0) return nullptr;
  // The handle is written on success alone. The caller needs it together with the address to
  // return the buffer.
  handle = request.value;
  return request.data;
}

int COzulClient::ReturnIpcSharedBuffer(void* address, std::uint32_t handle) {
  Request request{.value = handle, .data = address};
  return ExecuteLocked<kBufferReturn>(request);
}

int COzulClient::RegIpcSapCallBack(std::uint32_t clientTag, std::uint32_t destination, DoneCallback done, void* context,
                                   DownCallback down) {
  SapInfo user{clientTag, destination, done, down, context, true};
  // The entry is on this stack, but CmdRegister copies it into users_.
  Request request{.data = &user};
  return ExecuteLocked<kRegister>(request);
}

void COzulClient::UnRegIpcSapCallBacks(void* context) {
  Request request{.data = context};
  ExecuteLocked<kUnregister>(request);
}

int COzulClient::GetProgramDescription(std::uint32_t clientTag, std::uint32_t destination, std::uint32_t programId,
                                       sOzulProgramDescription* description) {
  return Await<kGetDescription>(
      {.clientTag = clientTag, .destination = destination, .id = programId, .data = description});
}

int COzulClient::LoadProgram(std::uint32_t clientTag, std::uint32_t destination, std::uint32_t programId,
                             sOzulProgramContext* context) {
  return Await<kLoad>({.clientTag = clientTag, .destination = destination, .id = programId, .data = context});
}

int COzulClient::UnloadProgram(std::uint32_t clientTag, std::uint32_t destination, std::uint32_t programId) {
  Request request{.clientTag = clientTag, .destination = destination, .id = programId};
  return ExecuteLocked<kUnload>(request);
}

int COzulClient::CallProcedure(std::uint32_t clientTag, std::uint32_t destination, std::uint32_t programId,
                               sOzulIpcProgramCallParam* call) {
  Request request{.clientTag = clientTag, .destination = destination, .id = programId, .data = call};
  return ExecuteLocked<kCall>(request);
}

int COzulClient::PropertyWrite(std::uint32_t id, std::uint32_t value) {
  Request request{.id = id, .value = value};
  // Properties belong to the client itself, so they need neither the lock nor a live endpoint.
  return Execute<kPropertyWrite>(request);
}

int COzulClient::PropertyRead(std::uint32_t id, std::uint32_t& value) {
  Request request{.id = id, .value = value};
  if (id == kPropertyReserved) {
    value = 0;
    return 0;
  }
  const int status = Execute<kPropertyRead>(request);
  value = request.value;
  return status;
}

// Commands in the client's task.

int COzulClient::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) {
  if (code < 0 || code > kUnregister) {
    CLogger::Print("Got an unknown Command\n");
    return kFailed;
  }
  Request& request = *CFilterCmd(data).Get<ValueCmd<eCode{}, Request*>>().value;  // the same for all codes
  return request.status = Dispatch(code, request);
}

int COzulClient::Dispatch(std::int32_t code, Request& request) {
  switch (code) {
    case kPropertyWrite:
    case kPropertyRead:
      return CmdProperty(code == kPropertyWrite, request);
    case kBufferGet:
      return CmdBufferGet(request);
    case kBufferReturn:
      return CmdBufferReturn(request);
    case kRegister:
      return CmdRegister(*static_cast<SapInfo*>(request.data));
    case kGetDescription:
      return CmdFetch(OZUL_GET_DESCRIPTION, request);
    case kLoad:
      return CmdFetch(OZUL_LOAD_PROGRAM, request);
    case kUnload:
      return CmdUnload(request);
    case kCall:
      return CmdCall(request);
    default:
      // The context is the key here: all entries that were registered with it are freed, whatever
      // their tags.
      for (SapInfo& user : users_)
        if (user.context == request.data) user = {};
      return 0;
  }
}

int COzulClient::CmdProperty(bool writes, Request& request) {
  CLogger::Print("COzulClient Property Operation(%s): id %d \n", writes ? "W" : "R", request.id);
  // Other ids are accepted without effect, and a read returns the value that the caller passed in.
  if (request.id != kPropertyBypass) return 0;
  // The flag is stored as 0 or 1, so after writing 5 both the request and a later read give 1.
  if (writes) bypassFlagBits_ = request.value != 0;
  request.value = bypassFlagBits_;
  CLogger::Print("\t [OzulClient] bypassFlagBits = 0x%x\n", bypassFlagBits_);
  return 0;
}

int COzulClient::CmdBufferGet(Request& request) {
  // An entry with a null address is free. If there is none, nothing is allocated and the request
  // fails.
  SharedBuffer* entry = std::ranges::find(buffers_, nullptr, &SharedBuffer::address);
  if (entry == std::end(buffers_) || bus_->IpcSharedMemoryMalloc(kProgramEndpoint, request.size, entry->handle,
                                                                 entry->hostHandle, entry->address) != 0)
    return kFailed;
  entry->size = request.size;
  request.value = entry->handle;
  request.data = entry->address;
  return 0;
}

int COzulClient::CmdBufferReturn(const Request& request) {
  // The entry is cleared after the bus has freed the memory. If that fails, the entry stays and
  // DeInitialize can still free it.
  if (bus_->IpcSharedMemoryFree(kProgramEndpoint, request.data, request.value) != 0) return kFailed;
  for (SharedBuffer& buffer : buffers_)
    if (buffer.address == request.data) buffer = {};
  return 0;
}

int COzulClient::CmdRegister(const SapInfo& user) {
  // Registering the same user twice succeeds and takes no second entry.
  if (std::ranges::count(users_, user) != 0) return 0;
  SapInfo* entry = std::ranges::find(users_, false, &SapInfo::inUse);
  if (entry == std::end(users_)) {
    if (LogsErrors()) FFW_ERROR("Couldn't find spare SapInfo !!!\n");
    return kFailed;
  }
  *entry = user;
  return 0;
}

COzulClient::Slot* COzulClient::SlotFind(std::uint32_t programId, std::uint32_t destination) {
  // The id is checked before it is used as an index. A null address means that the slot has no
  // memory, as when the endpoint is down, and the destination must be the slot's own.
  if (programId < OZUL_PROGRAMS && slots_[programId].buffer.address && slots_[programId].destination == destination)
    return &slots_[programId];
  if (LogsErrors()) FFW_ERROR("Couldn't find builtinProgramId %d !!!\n", programId);
  return nullptr;
}

const COzulClient::SapInfo* COzulClient::UserFind(std::uint32_t clientTag, std::uint32_t destination) const {
  for (const SapInfo& user : users_)
    if (user.inUse && user.clientTag == clientTag && user.destination == destination)
      return user.done ? &user : nullptr;
  return nullptr;
}

// Copies out the description or the loaded program's context, or else sees to it that it has been asked for.
int COzulClient::CmdFetch(eOzulCommand command, const Request& request) {
  Slot* slot = SlotFind(request.id, request.destination);
  if (!slot) return kFailed;
  const bool loads = command == OZUL_LOAD_PROGRAM;
  // The flags are set when the answer arrives, and from then on the shared memory can be read
  // without asking again.
  if (slot->flags & (loads ? Slot::kLoaded : Slot::kDescribed)) {
    const auto* shared = static_cast<const sOzulProgramSlot*>(slot->buffer.address);
    if (loads) {
      std::memcpy(request.data, &shared->context, sizeof shared->context);
    } else {
      std::memcpy(request.data, &shared->description, sizeof shared->description);
    }
    return 0;
  }
  const std::uint32_t requested = loads ? Slot::kLoadRequested : Slot::kDescriptionRequested;
  // The timer doesn't notice a single lost answer while others keep coming.
  const std::uint64_t now = IspMicrosecondsGet();
  // A caller who comes 150 ms after the request joins the wait, since 150000 is less than 200000
  // microseconds. After 250 ms the request is sent once more.
  if (slot->flags & requested && now - slot->requestedAt < 1000 * kTimeoutMs) return kPending;
  if (RequestSend(command, request, *slot) != 0) return kFailed;
  // The flag is set after a successful send, so a failed one doesn't leave later callers waiting
  // for an answer.
  slot->flags |= requested;
  slot->requestedAt = now;
  // Waiters pass the signal on, so one may be left from an earlier answer, and the next wait would
  // end at once. The new answer can't be lost here, because this same task handles it in
  // BufferProcessor.
  KS_pend(slot->answered);
  return kPending;
}

int COzulClient::CmdUnload(const Request& request) {
  Slot* slot = SlotFind(request.id, request.destination);
  if (!slot) return kFailed;
  // Unloading a program that isn't loaded succeeds without a message.
  if (!(slot->flags & Slot::kLoaded)) return 0;
  // The flag falls before the message goes out, so CmdCall refuses the program from here on, even
  // if sending fails.
  slot->flags &= ~Slot::kLoaded;
  return RequestSend(OZUL_UNLOAD_PROGRAM, request, *slot);
}

int COzulClient::CmdCall(const Request& request) {
  auto& call = *static_cast<sOzulIpcProgramCallParam*>(request.data);
  const Slot* slot = SlotFind(request.id, request.destination);
  // The count is checked because the bus is told to take that many entries from the arrays.
  if (!slot || call.count > call.kBuffersMax) return kFailed;
  if (!(slot->flags & Slot::kLoaded)) {
    FFW_ERROR("Program %d not loaded yet", request.id);
    return kFailed;
  }
  // Entry 0 is reserved for the program's slot and overwritten here. The caller's own buffers
  // start at 1, and call.count must include both.
  call.address[0] = reinterpret_cast<std::uint64_t>(slot->buffer.address);
  call.size[0] = slot->buffer.size;
  call.handle[0] = slot->buffer.handle;
  call.message.command = OZUL_CALL_PROCEDURE;
  call.message.clientTag = request.clientTag;
  if (!bypassFlagBits_) return Send(request.destination, call, sizeof call.message);

  // With the bypass on, the coprocessor isn't asked. The user's callback gets the call back at
  // once in this task, while the caller still holds the lock. It counts as a request but not as a
  // reply, and starts no timer.
  ++requested_[OZUL_CALL_PROCEDURE];
  if (const SapInfo* user = UserFind(request.clientTag, request.destination))
    user->done(&call, sizeof call, user->context);
  return 0;
}

int COzulClient::RequestSend(eOzulCommand command, const Request& request, const Slot& slot) {
  // The slot is the one buffer that goes along, as the place for the result.
  sOzulIpcProgramCallParam call{.count = 1,
                                .address = {reinterpret_cast<std::uint64_t>(slot.buffer.address)},
                                .size = {slot.buffer.size},
                                .handle = {slot.buffer.handle},
                                .message = {.command = command,
                                            .clientTag = request.clientTag,
                                            .length = sOzulMessage::kRequestBytes,
                                            .programId = request.id}};
  return Send(request.destination, call, sOzulMessage::kRequestBytes);
}

int COzulClient::Send(std::uint32_t destination, sOzulIpcProgramCallParam& call, std::uint32_t length) {
  void* addresses[call.kBuffersMax];
  std::ranges::transform(call.address, addresses, [](std::uint64_t at) { return reinterpret_cast<void*>(at); });
  // The single timer starts anew with each request. If a second one follows after 150 ms, the
  // first has 350 ms before the timeout.
  KS_stop_timer(timer_);
  KS_start_timer(timer_, static_cast<Ticks>(rtxc_timer_convert_ms_to_ticks(kTimeoutMs)), 0, timedOut_);
  ++outstanding_;
  ++requested_[call.message.command];
  if (bus_->SendBufMsg(kProgramEndpoint, destination, &call.message, length, call.count, addresses, call.size,
                       call.handle) == 0)
    return 0;
  // Takes the request off the count again and stops the timer if nothing else is outstanding. The
  // total in requested_ keeps the attempt.
  RequestEnded();
  return kFailed;
}

void COzulClient::RequestEnded() {
  // An answer can arrive after the timeout has already taken its request off. The test keeps the
  // count from going below zero.
  if (outstanding_ != 0) --outstanding_;
  if (outstanding_ == 0) KS_stop_timer(timer_);
}

// Replies.

// It runs in the manager's task. The client's task may be waiting for that one, so it must not wait for ever.
int COzulClient::SAPServiceCallBackFunc(sCDMediaBusManagerRecvBufMsg* message, unsigned, void* payload,
                                        unsigned payloadLength, void* context) {
  COzulClient& client = *static_cast<COzulClient*>(context);
  ++client.received_;
  // A payload without the complete fixed part of a message is rejected before a buffer is taken.
  if (payloadLength < sOzulMessage::kRequestBytes) return kFailed;
  const CBufferRef buffer = CBufferRef::Adopt(client.commandPool_->Get(kTimeoutMs));
  Reply* reply = BufferRecord<Reply>(buffer);
  if (!reply) return kFailed;
  *reply = {*message, {}};
  // The message was zeroed just before, so a short payload leaves the rest at 0, and a long one is
  // cut to the size of the message.
  std::memcpy(static_cast<void*>(&reply->message), payload,
              std::min<std::size_t>(payloadLength, sizeof reply->message));

  ffwMsg list{};
  list.WordSet(MsgWord(ffwMsg::kBufferListLength, client.received_, eMsgClass::BufferList));
  list.list.count = 1;
  list.list.buffers[0] = buffer;
  return client.pipe_->Post(&list, kForEver);
}

void COzulClient::BufferProcessor(std::uint64_t, std::uint64_t count, CBuffer** buffers, std::uint64_t, void*) {
  // Header and message are copied, so the buffer can go back to its small pool before a callback
  // runs.
  const auto [header, message] = *BufferRecord<Reply>(buffers[0]);
  BuffersRelease({buffers, count});
  // An answer belongs to the user who registered its tag for the service point from which it came.
  const SapInfo* user = UserFind(message.clientTag, header.sap);
  if (!user) {
    if (LogsErrors()) FFW_ERROR("ERROR: Could find OZUL user SAP service\n");
    return;
  }
  // This range also protects the index into replied_ below. A message outside it ends no request
  // and leaves the timer alone.
  if (message.command < OZUL_DESCRIPTION_READY || message.command > OZUL_PROCEDURE_DONE) {
    FFW_ERROR("ERROR: OzulClient cmd %d not expected", message.command);
    return;
  }

  RequestEnded();
  ++replied_[message.command - OZUL_DESCRIPTION_READY];
  if (message.command == OZUL_PROCEDURE_DONE) {
    // The call is rebuilt from the message and the bus header. It lives for the length of the
    // callback, so the user must copy what it wants to keep.
    sOzulIpcProgramCallParam call{.count = header.count, .message = message};
    for (std::uint32_t i = 0; i < call.kBuffersMax; ++i) {
      call.address[i] = header.address[i];
      call.size[i] = header.length[i];
    }
    user->done(&call, sizeof call, user->context);
  } else if (Slot* slot = SlotFind(message.programId, header.sap)) {
    // A late answer to a repeated request for the description does not unload the program.
    const bool loaded = message.command == OZUL_PROGRAM_LOADED ||
                        (message.command == OZUL_DESCRIPTION_READY && slot->flags & Slot::kLoaded);
    // The assignment also clears both request flags. A loaded program counts as described too; any
    // other answer that gets here leaves the slot described but not loaded.
    slot->flags = loaded ? Slot::kDescribed | Slot::kLoaded : Slot::kDescribed;
    KS_signal(slot->answered);
  }
}

int COzulClient::SignalProcessor(SemaphoreId semaphore) {
  if (semaphore != timedOut_) return 0;
  CLogger::Log("\033[34mOZUL IPC command 200ms timeout\033[39m\n");
  // A timeout takes one request off the count but wakes the waiters of all slots. Their second
  // command sends the request again and reports a failure, and if the answer still comes, a later
  // call finds the slot filled.
  RequestEnded();
  WaitersWake();
  return 0;
}
