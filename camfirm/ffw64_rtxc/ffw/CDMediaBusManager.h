#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CFilter.h"
#include "camfirm/ffw64_rtxc/ffw/CMediaBusEndpoint.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// Exchanges buffers and messages with the neural-engine coprocessor, over up to four endpoints. Each operation waits
// for the manager's task and answers 0 or all ones, so none may be called by a receiver's callback, which runs there.
class CDMediaBusManager : public CFilter {
 public:
  static constexpr unsigned kEndpoints = 4;

  // `commandDepth` is how many requests may wait for their responses on each endpoint.
  CDMediaBusManager(const char* name, CObject* parent, int priority, std::uint64_t commandDepth,
                    bool firmwareInitialisesRings, bool maskHandles);
  ~CDMediaBusManager() override;
  using CObject::Info;
  int Info() const override;

  int IpcEndpointSet(unsigned endpoint, std::uint64_t inAddress, std::uint64_t inLength, std::uint64_t outAddress,
                     std::uint64_t outLength, std::uint64_t outRegAddress, std::uint32_t outRegValue, int inIrq,
                     std::uint64_t inRegAddress, std::uint32_t inRegValue);
  int IpcEndpointUnset(unsigned endpoint);
  int IpcEndpointState(unsigned endpoint, unsigned& state);     // eMediaBusEndpointState
  void TearDownSet(bool tearsDown) { tearsDown_ = tearsDown; }  // meanwhile, freed memory needs no response

  int IpcSharedMemoryMalloc(unsigned endpoint, std::uint64_t size, unsigned& slot, unsigned& handle, void*& address);
  int IpcSharedMemoryFree(unsigned endpoint, void* address, unsigned slot);

  // `regions` are slots of the memory above, or what came with the buffer. Buffers that came are given back with this,
  // sent or not.
  int SendBufMsg(unsigned endpoint, unsigned sap, void* payload, unsigned payloadLength, unsigned count,
                 void** addresses, unsigned long* lengths, unsigned* regions);
  int RegSAP(unsigned endpoint, unsigned sap, MediaBusSAPCallback callback, void* context);
  int UnRegSAP(unsigned endpoint, unsigned sap);

  static CDMediaBusManager* instance;

 protected:
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  int SignalProcessor(SemaphoreId semaphore) override;
  int TearDownExecute() override;

 private:
  friend class CMediaBusEndpoint;
  enum eCode : std::int32_t;

  template <typename Arguments>
  int Execute(eCode code, Arguments& arguments);
  int Dispatch(std::int32_t code, void* arguments);
  template <typename Arguments>
  int OnEndpoint(void* memory, int (CMediaBusEndpoint::*operation)(Arguments&));
  int PropertyWrite(const void* arguments);
  // For what another processor got wrong: logged like an assertion, but the task goes on. All ones.
  int Refuse(const char* reason, int line = __builtin_LINE()) const;

  bool initialisesRings_;
  std::uint32_t handleMask_;
  bool tearsDown_ = false;
  std::uint32_t requests_ = 0;  // sent
  std::uint32_t acked_ = 0;     // of those
  std::uint32_t processed_ = 0;
  std::uint32_t failed_ = 0;
  ResourceId lock_;
  CMediaBusEndpoint endpoints_[kEndpoints];
};
