#include "camfirm/ffw64_rtxc/ffw/CIOObject.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/PinLayout.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"

CIOObject::CIOObject(const char* name, CObject* parent, int priority, std::uint64_t inputs, std::uint64_t outputs,
                     std::uint64_t pools)
    : CObject(name, parent), inputs_(inputs), outputs_(outputs), pools_(pools), priority_(priority) {
  const std::uint64_t pointers = inputs + outputs + pools;
  inputPipe_ = static_cast<CPipe**>(_ffwCalloc(1, pointers * sizeof(void*) + inputs * sizeof(bool)));
  if (!inputPipe_) inputs_ = outputs_ = pools_ = 0;
  outputPipe_ = inputPipe_ + inputs_;
  pool_ = reinterpret_cast<CBufferPool**>(outputPipe_ + outputs_);
  accepting_ = reinterpret_cast<bool*>(pool_ + pools_);
  std::fill_n(accepting_, inputs_, true);
}

CIOObject::~CIOObject() {
  if (task_) {
    FrameworkCmd(kExit, {});
    KS_signal(gateSemaphore_);
    while (CTaskPool::instance->IsAlive(task_)) KS_delay(0, 1);
  }
  _ffwFree(inputPipe_);
}

int CIOObject::SetupExecute() { return 0; }
int CIOObject::TearDownExecute() { return 0; }
void CIOObject::Flush() {}
void CIOObject::Started() {}
void CIOObject::Stopped() {}
void CIOObject::ChannelStarted(std::uint64_t) {}
void CIOObject::ChannelStopped(std::uint64_t) {}
void CIOObject::DataProcessor(std::uint64_t, std::uint64_t, void*) {}
int CIOObject::CmdProcessor(std::int32_t, std::uint64_t, std::uint64_t, void*) { return 0; }
int CIOObject::SignalProcessor(SemaphoreId) { return 0; }

void CIOObject::BufferProcessor(std::uint64_t, std::uint64_t count, CBuffer** buffers, std::uint64_t, void*) {
  for (std::uint64_t i = 0; i < count; ++i)
    if (buffers[i]) buffers[i]->Release();
}

int CIOObject::Start() { return FrameworkCmd(kStart, {}); }
int CIOObject::Stop() { return FrameworkCmd(kStop, {}); }
int CIOObject::Setup() { return FrameworkCmd(kSetup, {}); }
int CIOObject::TearDown() { return FrameworkCmd(kTearDown, {}); }

int CIOObject::Cmd(sCIOObjectCmd* command, int timeout) {
  if (!task_) return kFailed;
  SenderCheck();
  if (timeout > 0) return commands_.Send(*command, replySemaphore_, timeout);
  if (timeout < 0) return commands_.Send(*command, replySemaphore_);
  commands_.Post(*command);
  return 0;
}

int CIOObject::Cmd(sCIOObjectCmd* command, SemaphoreId semaphore) {
  return task_ ? commands_.Send(*command, semaphore) : kFailed;
}

void CIOObject::CmdRepost(sCIOObjectCmd* command, const sCIOObjectCmd& next) {
  if (task_) commands_.Repost(*command, next);
}

sCIOObjectCmd CIOObject::FrameworkRecord(eFrameworkCmd code, std::initializer_list<std::uint64_t> arguments) {
  sCIOObjectCmd command;
  command.code = code;
  std::uint32_t length = 0;
  for (std::uint64_t argument : arguments) {
    command.Set(length, argument);
    length += sizeof argument;
  }
  command.word = CmdWordNext(sizeof command.code + length);
  return command;
}

// The record is gone with this call, so that a command that nobody waits for gets a tick at least.
int CIOObject::FrameworkCmd(eFrameworkCmd code, std::initializer_list<std::uint64_t> arguments, int timeout) {
  sCIOObjectCmd command = FrameworkRecord(code, arguments);
  return Cmd(&command, timeout ? timeout : 1);
}

int CIOObject::Bind(eFrameworkCmd code, std::uint64_t index, std::uint64_t count, const void* pipeOrPool) {
  if (index >= count) return kFailed;
  return FrameworkCmd(code, {index, reinterpret_cast<std::uint64_t>(pipeOrPool)});
}

int CIOObject::ChannelCmd(eFrameworkCmd code, std::uint64_t channel, const PinLayout& inputs, int timeout) {
  if (channel >= inputs.channels) return kFailed;
  return FrameworkCmd(code, {channel, inputs.Index(channel, 0, 0), inputs.PerChannel()}, timeout);
}

void CIOObject::SenderCheck() {
  const TaskId task = KS_inqtask();
  if (firstSender_ == kNobody) firstSender_ = task;
  if (task == firstSender_ || !warnsOfSenders_) return;
  warnsOfSenders_ = false;
  const auto label = [](TaskId sender) {
    const char* text = CTaskPool::instance->AbsoluteLabelGet(sender);
    return text ? text : "";
  };
  CLogger::Print("\x1b[31m\">>>>>>> Tasks sending cmd to CIOObject %s task1 name %s task2 name %s\"\x1b[39m\n", Name(),
                 label(firstSender_), label(task));
}

int CIOObject::Spawn(std::uint64_t stackSize, std::uint64_t triggers, const SemaphoreId* semaphores, bool fpu) {
  if (!SemaphoresAcquire(triggers, semaphores)) return kFailed;
  task_ = CTaskPool::instance->Spawn(Name(), priority_, stackSize, Run, this, fpu);
  if (!task_) {
    SemaphoresReturn();
    return kFailed;
  }
  KS_wait(replySemaphore_);
  KS_signal(gateSemaphore_);
  return 0;
}

bool CIOObject::SemaphoresAcquire(std::uint64_t triggers, const SemaphoreId* semaphores) {
  CSemaphorePool& pool = *CSemaphorePool::instance;
  constexpr std::uint64_t kOwn = 3;
  if (pool.Available() < kOwn + inputs_ || !CCommandMailbox::IsAvailable()) return false;
  waitList_ = static_cast<SemaphoreId*>(_ffwCalloc(1 + triggers + inputs_ + 1, sizeof(SemaphoreId)));
  if (!waitList_) return false;
  replySemaphore_ = pool.ObjectAcquire();
  gateSemaphore_ = pool.ObjectAcquire();
  commands_.Open();
  triggers_ = triggers;
  waitList_[0] = commands_.Semaphore();
  SemaphoreId* next = std::copy_n(semaphores, triggers, waitList_ + 1);
  std::generate_n(next, inputs_, [&] { return pool.ObjectAcquire(); });
  return true;
}

void CIOObject::SemaphoresReturn() {
  for (std::uint64_t pin = 0; pin < inputs_; ++pin) CSemaphorePool::instance->Return(InputSemaphore(pin));
  _ffwFree(waitList_);
  waitList_ = nullptr;
  commands_.Close();
  CSemaphorePool::instance->Return(replySemaphore_);
  CSemaphorePool::instance->Return(gateSemaphore_);
}

void CIOObject::TriggersReturn() {
  for (std::uint64_t i = 1; i <= triggers_; ++i) {
    TriggerReturn(waitList_[i]);
  }
}

void CIOObject::Run() {
  auto* object = static_cast<CIOObject*>(KS_inqtask_arg(0));
  KS_signal(object->replySemaphore_);
  KS_wait(object->gateSemaphore_);
  object->Task();
  object->TriggersReturn();
  KS_wait(object->gateSemaphore_);
  object->SemaphoresReturn();
  CTaskPool::instance->Terminate(0);
}

void CIOObject::Task() {
  running_ = true;
  while (running_) {
    const SemaphoreId fired = KS_waitm(waitList_);
    std::uint64_t index = 0;
    while (waitList_[index] != fired) ++index;
    if (index == 0)
      CmdProcess();
    else if (index <= triggers_)
      SignalServe(fired);
    else
      InputServe(index - 1 - triggers_);
  }
}

void CIOObject::CmdProcess() {
  sCIOObjectCmd* command = commands_.Receive();
  if (!command) return;  // its sender has withdrawn it
  processing_ = true;
  statistics_.lastCommands[statistics_.commands % std::size(statistics_.lastCommands)] = command->code;
  CmdExecute(*command);
  commands_.Answer();
  processing_ = false;
  ++statistics_.commands;
}

void CIOObject::CmdExecute(sCIOObjectCmd& command) {
  const auto first = command.Get<std::uint64_t>(0);
  const auto second = command.Get<std::uint64_t>(8);
  const auto third = command.Get<std::uint64_t>(16);
  switch (command.code) {
    case kChannelStop:
    case kChannelStart:
      ChannelSwitch(first, second, third, command.code == kChannelStart);
      break;
    case kBindOutput:
      Consumers(first, reinterpret_cast<CPipe*>(second));
      break;
    case kBindBufferPool:
      BufferPool(first, reinterpret_cast<CBufferPool*>(second));
      break;
    case kBindInput:
      Sources(first, reinterpret_cast<CPipe*>(second));
      break;
    case kStop:
      StopExecute();
      break;
    case kStart:
      if (stopped_) {
        stopped_ = false;
        Started();
      }
      break;
    case kSetup:
      SetupExecute();
      break;
    case kTearDown:
      TearDownExecute();
      break;
    case kExit:
      for (std::uint64_t i = 0; i < inputs_; ++i) Sources(i, nullptr);
      running_ = false;
      break;
    default:
      CmdProcessor(command.code, command.PayloadLength(), commands_.IsAwaited() ? sCIOObjectCmd::kPayloadMax : 0,
                   command.payload);
  }
}

void CIOObject::ChannelSwitch(std::uint64_t channel, std::uint64_t first, std::uint64_t count, bool on) {
  InputsAccept(first, count, on);
  const std::uint64_t bit = std::uint64_t{1} << channel;
  channelsStarted_ = on ? channelsStarted_ | bit : channelsStarted_ & ~bit;
  on ? ChannelStarted(channel) : ChannelStopped(channel);
}

void CIOObject::InputsAccept(std::uint64_t first, std::uint64_t count, bool on) {
  std::fill_n(accepting_ + first, count, on);
}

void CIOObject::InputsClose() { InputsAccept(0, inputs_, false); }

// Nothing of what deferred commands wait for comes to a stopped object.
void CIOObject::StopExecute() {
  if (!stopped_) {
    stopped_ = true;
    Stopped();
  }
  if (!IsStopPending()) commands_.AnswerAllDeferred();
}

void CIOObject::SignalServe(SemaphoreId semaphore) {
  if (stopped_ && !IsStopPending()) return;
  SignalProcessor(semaphore);
  ++statistics_.signals;
}

void CIOObject::InputServe(std::uint64_t pin) {
  if (stopped_ || !accepting_[pin]) return InputPipeDrop(pin);
  ffwMsg message;
  if (!inputPipe_[pin] || inputPipe_[pin]->Pend(&message, 0) != 0) return;
  ++statistics_.messages;
  switch (message.kind) {
    case eMsgClass::Data:
      ++statistics_.dataMessages;
      DataProcessor(pin, message.length, message.data);
      break;
    case eMsgClass::Command:
      ++statistics_.inlineCommands;
      CmdProcessor(message.command.code, message.length - sizeof message.command.code, 0, message.command.data);
      break;
    case eMsgClass::BufferList:
      statistics_.buffers += message.Buffers().size();
      BufferProcessor(pin, message.Buffers().size(), message.list.buffers, message.length - ffwMsg::kBufferListLength,
                      message.list.context);
      break;
  }
}

void CIOObject::InputPipeDrop(std::uint64_t pin) {
  if (!inputPipe_[pin]) return;
  const CPipe::Dropped dropped = inputPipe_[pin]->Drop();
  statistics_.droppedMessages += dropped.messages;
  statistics_.droppedBuffers += dropped.buffers;
}

int CIOObject::BuffersPost(std::uint64_t output, std::span<CBuffer* const> buffers, const void* context,
                           std::uint64_t contextLength, int timeout) {
  if (buffers.size() > ffwMsg::kBuffersMaxWithContext || contextLength > ffwMsg::kContextMax) return kFailed;
  CPipe* pipe = Output(output);
  if (!pipe) return 0;
  ffwMsg message{};
  message.WordSet(MsgWord(ffwMsg::kBufferListLength + contextLength, messagesDelivered_++, eMsgClass::BufferList));
  message.list.count = buffers.size();
  std::ranges::copy(buffers, message.list.buffers);
  if (contextLength) std::memcpy(message.list.context, context, contextLength);
  return pipe->Post(&message, timeout);
}

int CIOObject::Sources(std::uint64_t index, CPipe* pipe) {
  if (index >= inputs_) return kFailed;
  // The pipe may have been bound to another object since, which then keeps it and its messages.
  if (CPipe* bound = inputPipe_[index]; bound && bound->Consumer() == this) {
    bound->AttachFilter(nullptr);
    bound->AttachSemaphore(0);
    KS_pend(InputSemaphore(index));
    InputPipeDrop(index);
  }
  inputPipe_[index] = pipe;
  if (!pipe) return 0;
  pipe->AttachSemaphore(InputSemaphore(index));
  pipe->AttachFilter(this);
  return 0;
}

int CIOObject::Consumers(std::uint64_t index, CPipe* pipe) {
  if (index >= outputs_) return kFailed;
  outputPipe_[index] = pipe;
  return 0;
}

int CIOObject::BufferPool(std::uint64_t index, CBufferPool* pool) {
  if (index >= pools_) return kFailed;
  pool_[index] = pool;
  return 0;
}

void CIOObject::CmdDeferringRequest() { CmdDefer(CCommandMailbox::kNoToken); }

void CIOObject::CmdAcknowledge() {
  if (!DeferredAnswer(CCommandMailbox::kNoToken)) commands_.Answer();
}

void CIOObject::CmdDefer(std::uint32_t token) { commands_.Defer(token); }
void* CIOObject::CmdDeferredReply(std::uint32_t token) { return commands_.DeferredReply(token); }
void CIOObject::CmdAcknowledgeDeferred(std::uint32_t token) { DeferredAnswer(token); }

// The end of a deferred stop answers everybody, as an immediate one does.
bool CIOObject::DeferredAnswer(std::uint32_t token) {
  const bool stopping = IsStopPending();
  const bool any = commands_.AnswerDeferred(token);
  if (stopping && !IsStopPending()) commands_.AnswerAllDeferred();
  return any;
}

bool CIOObject::IsTrigger(std::uint64_t length, void* data) {
  constexpr std::uint64_t kLength = 16;
  constexpr std::int32_t kCode = -4;
  if (length != kLength || std::memcmp(data, &kCode, sizeof kCode) != 0) return false;
  constexpr std::uint32_t kSignatureOffset = 8;
  std::memcpy(static_cast<std::uint8_t*>(data) + kSignatureOffset, &kSignature, sizeof kSignature);
  return true;
}
