#include "camfirm/ffw64_rtxc/ffw/CDMediaBusManager.h"

#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

constinit CDMediaBusManager* CDMediaBusManager::instance = nullptr;

enum CDMediaBusManager::eCode : std::int32_t {
  kPropertyWrite = 0,
  kPropertyRead = 1,
  kEndpointSet = 2,
  kEndpointUnset = 3,
  kMemoryMalloc = 4,
  kMemoryFree = 5,
  kBuffersSend = 6,
  kSAPRegister = 7,
  kSAPUnregister = 8,
  kEndpointState = 9,
};

namespace {

constexpr char kLogSource[] = "ffw64_rtxc/ffw/CDMediaBusManager";
constexpr std::uint64_t kStack = 4096;
constexpr std::uint32_t kComparedHandle = 0x00ff'ffff;

// Of a command's payload: the result of the operation, and its arguments.
constexpr std::uint32_t kResult = 0;
constexpr std::uint32_t kArguments = 16;

struct Property {
  static constexpr std::uint32_t kHello = 1;
  std::uint32_t id;
  std::uint32_t value;
};

}  // namespace

CDMediaBusManager::CDMediaBusManager(const char* name, CObject* parent, int priority, std::uint64_t commandDepth,
                                     bool firmwareInitialisesRings, bool maskHandles)
    : CFilter(name, parent, priority, 1, 1, 1),
      initialisesRings_(firmwareInitialisesRings),
      handleMask_(maskHandles ? kComparedHandle : ~0u),
      lock_(CResourcePool::instance->ObjectAcquire()),
      endpoints_{{*this, commandDepth}, {*this, commandDepth}, {*this, commandDepth}, {*this, commandDepth}} {
  KS_defres(lock_, 1);
  SemaphoreId semaphores[kEndpoints];
  for (unsigned i = 0; i < kEndpoints; ++i) semaphores[i] = endpoints_[i].Semaphore();
  Spawn(kStack, kEndpoints, semaphores, true);
  Setup();
  instance = this;
}

CDMediaBusManager::~CDMediaBusManager() {
  instance = nullptr;
  Stop();
  TearDown();
  CResourcePool::instance->Return(lock_);
}

int CDMediaBusManager::TearDownExecute() {
  sMediaBusState ignored{};
  for (CMediaBusEndpoint& endpoint : endpoints_)
    if (endpoint.IsRunning()) endpoint.Close(ignored);
  return 0;
}

int CDMediaBusManager::SignalProcessor(SemaphoreId semaphore) {
  for (CMediaBusEndpoint& endpoint : endpoints_)
    if (endpoint.Semaphore() == semaphore) endpoint.Serve();
  return 0;
}

template <typename Arguments>
int CDMediaBusManager::Execute(eCode code, Arguments& arguments) {
  static_assert(kArguments + sizeof(Arguments) <= sCIOObjectCmd::kPayloadMax);
  const CResourceLock lock(lock_);
  sCIOObjectCmd command;
  command.code = code;
  command.word = MsgWord(sizeof command.code + kArguments + sizeof(Arguments), commandsIssued_++, eMsgClass::Command);
  command.Set(kArguments, arguments);
  if (Cmd(&command, kForEver) != 0) return kFailed;
  arguments = command.Get<Arguments>(kArguments);
  return command.Get<int>(kResult);
}

int CDMediaBusManager::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t replyCapacity, void* data) {
  auto* payload = static_cast<std::uint8_t*>(data);
  const int result = Dispatch(code, payload + kArguments);
  if (replyCapacity) std::memcpy(payload + kResult, &result, sizeof result);
  return result;
}

int CDMediaBusManager::Dispatch(std::int32_t code, void* arguments) {
  switch (code) {
    case kPropertyWrite:
      return PropertyWrite(arguments);
    case kPropertyRead:
      CLogger::Print("CDM: Property read\n");
      return 0;
    case kEndpointSet:
      return OnEndpoint(arguments, &CMediaBusEndpoint::Open);
    case kEndpointUnset:
      return OnEndpoint(arguments, &CMediaBusEndpoint::Close);
    case kMemoryMalloc:
      return OnEndpoint(arguments, &CMediaBusEndpoint::Allocate);
    case kMemoryFree:
      return OnEndpoint(arguments, &CMediaBusEndpoint::Free);
    case kBuffersSend:
      return OnEndpoint(arguments, &CMediaBusEndpoint::Send);
    case kSAPRegister:
      return OnEndpoint(arguments, &CMediaBusEndpoint::Register);
    case kSAPUnregister:
      return OnEndpoint(arguments, &CMediaBusEndpoint::Unregister);
    case kEndpointState:
      return OnEndpoint(arguments, &CMediaBusEndpoint::StateGet);
    default:
      if (LogsErrors()) FFW_ERROR("CDM: Got an unknown Command %zu\n", std::size_t(code));
      return kFailed;
  }
}

// Arguments have no alignment in a command.
template <typename Arguments>
int CDMediaBusManager::OnEndpoint(void* memory, int (CMediaBusEndpoint::*operation)(Arguments&)) {
  Arguments arguments;
  std::memcpy(&arguments, memory, sizeof arguments);
  if (arguments.endpoint >= kEndpoints) return Refuse("there is no such endpoint");
  const int result = (endpoints_[arguments.endpoint].*operation)(arguments);
  std::memcpy(memory, &arguments, sizeof arguments);
  return result;
}

int CDMediaBusManager::Refuse(const char* reason, int line) const {
  if (LogsErrors()) CLogger::Error("ASSERT: ", kLogSource, line, "%s\n", reason);
  return kFailed;
}

int CDMediaBusManager::PropertyWrite(const void* arguments) {
  Property property;
  std::memcpy(&property, arguments, sizeof property);
  if (property.id != Property::kHello || !property.value) return 0;
  int result = 0;
  for (CMediaBusEndpoint& endpoint : endpoints_)
    if (endpoint.IsRunning()) result |= endpoint.SayHello();
  return result;
}

int CDMediaBusManager::IpcEndpointSet(unsigned endpoint, std::uint64_t inAddress, std::uint64_t inLength,
                                      std::uint64_t outAddress, std::uint64_t outLength, std::uint64_t outRegAddress,
                                      std::uint32_t outRegValue, int inIrq, std::uint64_t inRegAddress,
                                      std::uint32_t inRegValue) {
  sMediaBusRings rings{.endpoint = endpoint,
                       .inInterrupt = inIrq,
                       .inAddress = inAddress,
                       .inLength = inLength,
                       .inRegister = inRegAddress,
                       .outAddress = outAddress,
                       .outLength = outLength,
                       .outRegister = outRegAddress,
                       .inValue = inRegValue,
                       .outValue = outRegValue};
  return Execute(kEndpointSet, rings);
}

int CDMediaBusManager::IpcEndpointUnset(unsigned endpoint) {
  sMediaBusState ignored{endpoint, 0};
  return Execute(kEndpointUnset, ignored);
}

int CDMediaBusManager::IpcEndpointState(unsigned endpoint, unsigned& state) {
  sMediaBusState arguments{endpoint, 0};
  const int result = Execute(kEndpointState, arguments);
  state = arguments.state;
  return result;
}

int CDMediaBusManager::IpcSharedMemoryMalloc(unsigned endpoint, std::uint64_t size, unsigned& slot, unsigned& handle,
                                             void*& address) {
  sMediaBusMemory memory{endpoint, 0, 0, size, nullptr};
  if (Execute(kMemoryMalloc, memory) != 0) return kFailed;
  slot = memory.slot;
  handle = memory.handle;
  address = memory.address;
  return 0;
}

int CDMediaBusManager::IpcSharedMemoryFree(unsigned endpoint, void* address, unsigned slot) {
  sMediaBusMemory memory{endpoint, slot, 0, 0, address};
  return Execute(kMemoryFree, memory);
}

int CDMediaBusManager::SendBufMsg(unsigned endpoint, unsigned sap, void* payload, unsigned payloadLength,
                                  unsigned count, void** addresses, unsigned long* lengths, unsigned* regions) {
  sMediaBusBuffers buffers{endpoint, sap, payload, payloadLength, count, addresses, lengths, regions};
  return Execute(kBuffersSend, buffers);
}

int CDMediaBusManager::RegSAP(unsigned endpoint, unsigned sap, MediaBusSAPCallback callback, void* context) {
  sMediaBusSAP arguments{endpoint, sap, callback, context};
  return Execute(kSAPRegister, arguments);
}

int CDMediaBusManager::UnRegSAP(unsigned endpoint, unsigned sap) {
  sMediaBusSAP arguments{endpoint, sap, nullptr, nullptr};
  return Execute(kSAPUnregister, arguments);
}

int CDMediaBusManager::Info() const {
  CFilter::Info();
  outputter_("  total command acked = %d\n", acked_);
  outputter_("  total command processed = %d\n", processed_);
  outputter_("  total command failed = %d\n", failed_);
  return 0;
}
