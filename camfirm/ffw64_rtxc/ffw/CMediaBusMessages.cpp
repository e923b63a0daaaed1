// The messages between an endpoint and the coprocessor: greetings, regions of memory to map, and buffers in these
// regions.

#include <algorithm>
#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/CDMediaBusManager.h"
#include "camfirm/ffw64_rtxc/ffw/CIOPRingBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

namespace {

constexpr char kLogSource[] = "ffw64_rtxc/ffw/CDMediaBusManager";
constexpr std::uint32_t kSlot = 0x00ff'ffff;  // of a region's reference; the rest marks remote regions
constexpr bool IsRemote(unsigned reference) { return reference & ~kSlot; }

}  // namespace

int CMediaBusEndpoint::Request(void* message, sMediaBusHeader::eCommand command, std::uint32_t length,
                               bool awaitsResponse) {
  const std::int64_t identifier = awaitsResponse ? identifiers_.Get() : sMediaBusHeader::kNoResponse;
  if (identifier < 0) {
    if (manager_.LogsErrors()) FFW_ERROR("Run out of cmdDepth !!!\n");
    return kFailed;
  }
  *static_cast<sMediaBusHeader*>(message) = {.command = command,
                                             .length = length,
                                             .sequence = manager_.requests_,
                                             .marker = sMediaBusHeader::kMarker,
                                             .identifier = static_cast<std::uint16_t>(identifier)};
  if (out_->WriteMessage(message, length, 0, 0) != 0) {
    if (awaitsResponse) identifiers_.Return(identifier);
    return kFailed;
  }
  ++manager_.requests_;
  return 0;
}

int CMediaBusEndpoint::Answer(void* message, std::uint32_t length) {
  auto& header = *static_cast<sMediaBusHeader*>(message);
  if (header.identifier == sMediaBusHeader::kNoResponse) return 0;
  header.isResponse = 1;
  header.length = length;
  if (out_->WriteMessage(message, length, 0, 0) == 0) return 0;
  return manager_.Refuse("the coprocessor has no room for a response");
}

int CMediaBusEndpoint::SayHello() {
  sMediaBusHello hello{{}, "hello DMBus\n"};
  return Request(&hello, sMediaBusHeader::Hello, sizeof hello);
}

void CMediaBusEndpoint::Serve() {
  while (IsRunning()) {
    unsigned long length = sizeof message_;
    if (in_->ReadMessage(message_, length, false, nullptr, nullptr, nullptr) == 0)
      Receive(static_cast<std::uint32_t>(length));
    else if (in_->DiscardLongerThan(sizeof message_))
      ++manager_.failed_;
    else
      return;
  }
}

void CMediaBusEndpoint::Receive(std::uint32_t length) {
  const auto& header = *reinterpret_cast<const sMediaBusHeader*>(message_);
  if (length >= sizeof header && header.isResponse) {
    if (header.identifier != sMediaBusHeader::kNoResponse) identifiers_.Return(header.identifier);
    ++manager_.acked_;
    return;
  }
  ++manager_.processed_;
  const int result = length < sizeof header ? kFailed : Execute(length);
  if (result == 0) return;
  ++manager_.failed_;
  if (manager_.LogsErrors()) FFW_ERROR("IPC Endpoint cmd failed %d", result);
}

int CMediaBusEndpoint::Execute(std::uint32_t length) {
  const auto& header = *reinterpret_cast<const sMediaBusHeader*>(message_);
  const bool isRemap = length >= sizeof(sCDMediaBusManagerEndPointRemapCmd);
  switch (header.command) {
    case sMediaBusHeader::Hello:
      return AnswerHello();
    case sMediaBusHeader::Map:
      return isRemap ? Map() : kFailed;
    case sMediaBusHeader::Unmap:
      return isRemap ? Unmap() : kFailed;
    case sMediaBusHeader::Buffers:
      return ReceiveBuffers(length);
    default:
      if (manager_.LogsErrors()) FFW_ERROR("Got an unknown EndPoint command %d\n", header.command);
      return kFailed;
  }
}

int CMediaBusEndpoint::AnswerHello() {
  sMediaBusHello hello{*reinterpret_cast<const sMediaBusHeader*>(message_), "hello DMBus ACK\n"};
  return Answer(&hello, sizeof hello);
}

int CMediaBusEndpoint::Map() {
  auto& request = *reinterpret_cast<sCDMediaBusManagerEndPointRemapCmd*>(message_);
  const auto slot = std::find_if(remote_.begin(), remote_.end(), [](const Region& region) { return !region.address; });
  request.header.status = sMediaBusHeader::NoRoom;
  if (slot == remote_.end()) {
    if (manager_.LogsErrors())
      FFW_ERROR("ERROR: Remap out of space : handle 0x%x size 0x%lx\n", request.handle, request.size);
    return Answer(&request, sizeof request) | kFailed;
  }
  unsigned long size = 0;
  void* address = CSharedMemory::Remap(request.handle, &size, &manager_, kLogSource, __LINE__);
  if (!address) {
    Answer(&request, sizeof request);
    return manager_.Refuse("the host doesn't map the coprocessor's region");
  }
  *slot = {.handle = request.handle, .size = size, .address = static_cast<std::uint8_t*>(address)};
  request.header.status = sMediaBusHeader::Done;
  return Answer(&request, sizeof request);
}

int CMediaBusEndpoint::Unmap() {
  auto& request = *reinterpret_cast<sCDMediaBusManagerEndPointRemapCmd*>(message_);
  Region* region = Find(remote_, request.handle, request.size);
  request.header.status = region ? sMediaBusHeader::Done : sMediaBusHeader::NoMapping;
  if (!region) {
    if (manager_.LogsErrors())
      FFW_ERROR("ERROR: UnRemap out of space : handle 0x%x size 0x%lx\n", request.handle, request.size);
    return Answer(&request, sizeof request) | kFailed;
  }
  region->leaving = true;
  Release(*region);
  return Answer(&request, sizeof request);
}

// A message with a buffer outside its region is delivered to nobody.
int CMediaBusEndpoint::ReceiveBuffers(std::uint32_t length) {
  auto& message = *reinterpret_cast<BufferMessage*>(message_);
  BufferMessage response{.header = message.header};
  const int answered = Answer(&response, sizeof response);
  const std::uint32_t whole = message.header.length;
  if (whole < sizeof message || whole > length || message.count > BufferMessage::kBuffersMax) return kFailed;

  const sMediaBusSAP* sap = FindSAP(message.sap);
  if (!sap) {
    if (manager_.LogsErrors()) FFW_ERROR("ERROR: couldn't find SAP callback registered\n");
    return kFailed;
  }
  sCDMediaBusManagerRecvBufMsg received{.sap = message.sap, .count = message.count};
  std::memcpy(received.header, message_, sizeof received.header);
  for (std::uint32_t i = 0; i < message.count; ++i) {
    if (Locate(message, i, received)) continue;
    if (manager_.LogsErrors()) FFW_ERROR("ERROR: couldn't find shared buffer item\n");
    return kFailed;
  }
  for (std::uint32_t i = 0; i < message.count; ++i)
    if (IsRemote(received.region[i])) ++Referenced(received.region[i])->held;
  sap->callback(&received, sizeof received, message_ + sizeof message, whole - sizeof message, sap->context);
  return answered;
}

bool CMediaBusEndpoint::Locate(const BufferMessage& message, std::uint32_t i, sCDMediaBusManagerRecvBufMsg& received) {
  const Region* remote = Find(remote_, message.handle[i], 0);
  const Region* region = remote ? remote : Find(local_, message.handle[i], 0);
  const std::uint64_t offset = message.offset[i];
  const std::uint64_t length = message.length[i];
  if (!region || offset > region->size || length > region->size - offset) return false;
  received.address[i] = reinterpret_cast<std::uintptr_t>(region->address) + offset;
  received.length[i] = length;
  const auto slot = static_cast<std::uint32_t>(region - (remote ? remote_ : local_).data());
  received.region[i] = remote ? sMediaBusHeader::kRemoteRegion | slot : slot;
  return true;
}

CMediaBusEndpoint::Region* CMediaBusEndpoint::Referenced(unsigned reference) {
  Regions& regions = IsRemote(reference) ? remote_ : local_;
  const unsigned slot = reference & kSlot;
  return slot < regions.size() && regions[slot].address ? &regions[slot] : nullptr;
}

int CMediaBusEndpoint::Send(sMediaBusBuffers& buffers) {
  if (state_ == ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE) {
    if (manager_.LogsErrors()) FFW_ERROR("Recieved a SendBufMsg command during idle state %d\n", state_);
    return kFailed;
  }
  auto& message = *reinterpret_cast<BufferMessage*>(message_);
  if (buffers.count > BufferMessage::kBuffersMax || buffers.payloadLength > sizeof message_ - sizeof message)
    return kFailed;

  message = {.sap = buffers.sap, .count = buffers.count};
  bool mapped = true;
  for (unsigned i = 0; i < buffers.count; ++i) mapped &= Name(buffers, i, message);
  if (state_ == ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_CLOSING && !HoldsRemote())
    state_ = ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE;
  if (!IsRunning() || !mapped) return kFailed;
  std::copy_n(static_cast<const std::uint8_t*>(buffers.payload), buffers.payloadLength, message_ + sizeof message);
  return Request(message_, sMediaBusHeader::Buffers, sizeof message + buffers.payloadLength);
}

// Writes the buffer into the message and gives it back to its region. False when the region is mapped no longer.
bool CMediaBusEndpoint::Name(const sMediaBusBuffers& buffers, unsigned i, BufferMessage& message) {
  const unsigned reference = buffers.regions[i];
  Region* region = Referenced(reference);
  if (!region) return false;
  message.handle[i] = IsRemote(reference) ? region->handle | sMediaBusHeader::kRemoteRegion : region->handle;
  message.offset[i] = static_cast<std::uint8_t*>(buffers.addresses[i]) - region->address;
  message.length[i] = buffers.lengths[i];
  const bool mapped = !region->leaving;
  if (region->held) --region->held;
  Release(*region);
  return mapped;
}
