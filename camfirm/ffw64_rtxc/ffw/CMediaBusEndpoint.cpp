#include "camfirm/ffw64_rtxc/ffw/CMediaBusEndpoint.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/board/CachedView.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CDMediaBusManager.h"
#include "camfirm/ffw64_rtxc/ffw/CIOPRingBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

namespace {

constexpr char kLogSource[] = "ffw64_rtxc/ffw/CDMediaBusManager";
constexpr std::uint64_t kHighRegisters = 0xF000'0000;  // where the firmware sees the doorbells that the host names

// The host and the coprocessor choose them.
bool IsRing(std::uint64_t address, std::uint64_t length) {
  return length > sizeof(IopRingHeader) && address % alignof(IopRingHeader) == 0 && InSharedWindow(address, length);
}

}  // namespace

CMediaBusEndpoint::CMediaBusEndpoint(CDMediaBusManager& manager, std::uint64_t commandDepth)
    : manager_(manager), messages_(CSemaphorePool::instance->ObjectAcquire()), identifiers_(commandDepth) {
  CSignalPool::instance->Acquire();
}

CMediaBusEndpoint::~CMediaBusEndpoint() {
  for (Region& region : remote_) CSharedMemory::UnRemap(region.address);
}

void CMediaBusEndpoint::DeleteRings() {
  delete in_;
  delete out_;
  in_ = out_ = nullptr;
}

int CMediaBusEndpoint::Open(sMediaBusRings& rings) {
  if (state_ != ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE) return manager_.Refuse("the endpoint is in use");
  if (!IsRing(rings.inAddress, rings.inLength) || !IsRing(rings.outAddress, rings.outLength))
    return manager_.Refuse("the endpoint's rings are not in shared memory");
  in_ = new CIOPRingBuffer("IpcRingBufferIn", &manager_, reinterpret_cast<void*>(rings.inAddress), rings.inLength, true,
                           rings.inInterrupt, messages_, rings.inRegister, rings.inValue, manager_.initialisesRings_,
                           nullptr);
  out_ = new CIOPRingBuffer("IpcRingBufferOut", &manager_, reinterpret_cast<void*>(rings.outAddress), rings.outLength,
                            false, CIOPRingBuffer::kNoInterrupt, 0, rings.outRegister | kHighRegisters, rings.outValue,
                            manager_.initialisesRings_, nullptr);
  if (!in_ || !out_) {
    DeleteRings();
    return kFailed;
  }
  in_->DiscardAllMessage();
  state_ = ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_RUNNING;
  return 0;
}

int CMediaBusEndpoint::Close(sMediaBusState&) {
  if (!IsRunning()) return manager_.Refuse("the endpoint is not running");
  for (Region& region : local_) LocalFree(region);
  for (Region& region : remote_) {
    region.leaving = true;
    if (region.held && manager_.LogsWarnings())
      FFW_WARNING("EndPointUnset remap not by local %llu\n", static_cast<unsigned long long>(region.handle));
    Release(region);
  }
  in_->DiscardAllMessage();  // the other ring's messages stay: they tell the coprocessor what it may use no longer
  DeleteRings();
  identifiers_.Reset();
  state_ = HoldsRemote() ? ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_CLOSING : ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE;
  return 0;
}

int CMediaBusEndpoint::StateGet(sMediaBusState& state) {
  state.state = state_;
  return 0;
}

// The firmware may use its buffers until it has sent them back, whatever the coprocessor has asked for.
void CMediaBusEndpoint::Release(Region& region) {
  if (!region.leaving || region.held) return;
  CSharedMemory::UnRemap(region.address);
  region = {};
}

bool CMediaBusEndpoint::HoldsRemote() const {
  return std::any_of(remote_.begin(), remote_.end(), [](const Region& region) { return region.address; });
}

CMediaBusEndpoint::Region* CMediaBusEndpoint::Find(Regions& regions, std::uint32_t handle, std::uint64_t size) {
  const auto matches = [&](const Region& region) {
    return region.address && !region.leaving && ((region.handle ^ handle) & manager_.handleMask_) == 0 &&
           region.size >= size;
  };
  const auto found = std::find_if(regions.begin(), regions.end(), matches);
  return found == regions.end() ? nullptr : &*found;
}

int CMediaBusEndpoint::Allocate(sMediaBusMemory& memory) {
  if (!IsRunning()) return manager_.Refuse("the endpoint is not running");
  const auto slot = std::find_if(local_.begin(), local_.end(), [](const Region& region) { return !region.address; });
  if (slot == local_.end()) {
    if (manager_.LogsErrors()) FFW_ERROR("Run out of Shared Mem Info !!!\n");
    return kFailed;
  }
  memory.address = CSharedMemory::Malloc(memory.size, SharedMemoryTag("EPSM"), &manager_, &memory.handle,
                                         CACHE_MODE_LEGACY, kLogSource, __LINE__);
  if (!memory.address) {
    if (manager_.LogsErrors()) FFW_ERROR("Run out of CSharedMemory !!!\n");
    return kFailed;
  }
  sCDMediaBusManagerEndPointRemapCmd request{{}, memory.handle, memory.size};
  if (Request(&request, sMediaBusHeader::Map, sizeof request) != 0) {
    CSharedMemory::Free(memory.address);
    return kFailed;
  }
  memory.slot = static_cast<unsigned>(slot - local_.begin());
  *slot = {.handle = memory.handle, .size = memory.size, .address = static_cast<std::uint8_t*>(memory.address)};
  return 0;
}

void CMediaBusEndpoint::LocalFree(Region& region) {
  if (!region.address) return;
  CachedViewClean(region.address, region.size);
  CSharedMemory::Free(region.address);
  region = {};
}

// The memory stays while the coprocessor doesn't know that it is to go.
int CMediaBusEndpoint::Free(sMediaBusMemory& memory) {
  Region* region = memory.slot < local_.size() ? &local_[memory.slot] : nullptr;
  if (!IsRunning() || !region || !region->address || region->address != memory.address) return kFailed;
  sCDMediaBusManagerEndPointRemapCmd request{{}, region->handle, region->size};
  if (Request(&request, sMediaBusHeader::Unmap, sizeof request, !manager_.tearsDown_) != 0) return kFailed;
  LocalFree(*region);
  return 0;
}

int CMediaBusEndpoint::Register(sMediaBusSAP& sap) {
  const auto slot = std::find_if(saps_.begin(), saps_.end(), [](const sMediaBusSAP& entry) { return !entry.callback; });
  if (slot != saps_.end()) {
    *slot = sap;
    return 0;
  }
  if (manager_.LogsErrors()) FFW_ERROR("Couldn't find spare SapInfo !!!\n");
  return kFailed;
}

sMediaBusSAP* CMediaBusEndpoint::FindSAP(unsigned number) {
  const auto found = std::find_if(saps_.begin(), saps_.end(), [number](const sMediaBusSAP& entry) {
    return entry.callback && entry.number == number;
  });
  return found == saps_.end() ? nullptr : &*found;
}

int CMediaBusEndpoint::Unregister(sMediaBusSAP& sap) {
  if (sMediaBusSAP* registered = FindSAP(sap.number)) {
    *registered = {};
    return 0;
  }
  if (manager_.LogsErrors()) FFW_ERROR("Couldn't find SapId %d registered !!!\n", sap.number);
  return kFailed;
}
