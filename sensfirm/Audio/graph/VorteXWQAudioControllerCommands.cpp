// The host's commands to the audio controller.

#include <algorithm>
#include <bit>
#include <cstring>

#include "sensfirm/Audio/graph/SubPacket.h"
#include "sensfirm/Audio/graph/VorteXWQAudioController.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/util/VnxData.h"

namespace {

constexpr AudioLog kLog("VorteXWQAudioController");

struct AttachDeviceInputPacket {
  std::uint32_t node;
  std::uint32_t client;
};

// Also the request to read one, which ignores the size.
struct SetDevicePropertyInputSubPacket {
  std::uint32_t node;
  std::uint32_t key;
  std::uint32_t size;  // of the data that follows
};
using GetDevicePropertyInputPacket = SetDevicePropertyInputSubPacket;

// The address follows, then the size of the data as a word, and then the data of a write.
struct [[gnu::packed]] RegisterAccessPacket {
  std::uint32_t node;
  std::uint8_t addressSize;
  std::uint8_t unused;
  std::uint8_t isWrite;
  std::uint8_t unused2[4];
};
static_assert(sizeof(RegisterAccessPacket) == 11);

// Copies a record from the front of the bytes, and moves past it. False when they are too short.
template <typename Record>
bool take(std::span<const std::uint8_t>* bytes, Record* record) {
  if (!Vnx_read(bytes->data(), bytes->size(), record)) return false;
  *bytes = bytes->subspan(sizeof *record);
  return true;
}

// The part of a property's first `size` bytes that belongs to a callback.
std::span<std::uint8_t> callbackIn(std::uint8_t* data, std::uint32_t size, CallbackBytes callback) {
  const std::uint32_t start = std::min(callback.offset, size);
  return {data + start, std::min(callback.length, size - start)};
}

VnxStatus _commandPing(std::uint32_t* length) {
  if (!length) return kLog.null("outBufferSize", VNX_ST_BAD_ARGUMENT);
  *length = 0;
  return VNX_ST_OK;
}

VnxStatus _commandDebug(std::span<const std::uint8_t> payload) {
  if (payload.size() < sizeof(std::uint32_t)) return kLog.condition("!(1 > inArgc)", VNX_ST_BAD_ARGUMENT);
  return kLog.refusal(VNX_ST_BAD_ARGUMENT);
}

}  // namespace

VnxStatus VorteXWQAudioController::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength,
                                                  void* out, std::uint32_t* length) {
  const Bytes bytes(static_cast<const std::uint8_t*>(input), input ? inputLength : 0);
  switch (code) {
    case kSubCommand: {
      // A node may take long: its chip is on a slow bus, or it is just being brought up.
      RunLoop::pausePulseMonitor();
      const VnxStatus status = _processVnxCommand(bytes, out, length);
      RunLoop::resumePulseMonitor();
      return status;
    }
    case kSignalDolvra:
      return _processCommandSignalDolvra(bytes);
    case kFirstUnsupported ... kLastUnsupported:
      return VNX_ST_UNSUPPORTED;
    case kClientPowerRequest:
      return _processCommandClientPowerRequest(bytes);
    case kClientPlayHapticRequest:
      return _processCommandClientPlayHapticRequest(bytes);
    default:
      AUDIO_LOG("unknown command code: 0x%x\n", code);
      return VnxService::processCommand(code, input, inputLength, out, length);
  }
}

VnxStatus VorteXWQAudioController::_processCommandSignalDolvra(Bytes input) {
  if (!input.data()) return kLog.null("inBuffer", VNX_ST_BAD_ARGUMENT);
  if (input.empty()) return kLog.condition("!(sizeof(bool) > inBufferSize)", VNX_ST_BAD_ARGUMENT);
  return kLog.call("hapticsMgr->SignalDolvra(*enable)", mGraph.SignalDolvra(input[0]));
}

VnxStatus VorteXWQAudioController::_processCommandClientPowerRequest(Bytes input) {
  if (!input.data()) return kLog.null("inBuffer", VNX_ST_BAD_ARGUMENT);
  ClientPowerRequest request;
  if (!Vnx_read(input.data(), input.size(), &request))
    return kLog.condition("!(sizeof(ClientPowerRequest) > inBufferSize)", VNX_ST_BAD_ARGUMENT);
  // Other nodes, the haptic chain among them, keep something else under the key of a chain's power request.
  constexpr std::uint32_t kKey = ChainProperties::kClientPowerRequest;
  const VorteXWQAudioNodeBase* const chain = findNode(request.target);
  if (chain && chain->callbackBytes(kKey) != kPowerRequestCallback) return kLog.refusal(VNX_ST_UNSUPPORTED);
  return setUntrustedProperty(request.target, kKey, input);
}

VnxStatus VorteXWQAudioController::_processCommandClientPlayHapticRequest(Bytes input) {
  constexpr std::uint32_t kPlayRequestKey = 300;
  if (!input.data()) return kLog.null("inBuffer", VNX_ST_BAD_ARGUMENT);
  ClientPlayHapticRequest request;
  if (!Vnx_read(input.data(), input.size(), &request))
    return kLog.condition("!(sizeof(ClientPlayHapticRequest) > inBufferSize)", VNX_ST_BAD_ARGUMENT);
  return setUntrustedProperty(request.target, kPlayRequestKey, input);
}

// The host must never choose a function that the firmware calls.
VnxStatus VorteXWQAudioController::setUntrustedProperty(std::uint32_t node, std::uint32_t key, Bytes data) {
  const VorteXWQAudioNodeBase* const device = findNode(node);
  const CallbackBytes callback = device ? device->callbackBytes(key) : CallbackBytes{};
  if (!callback.length) return setDeviceProperty(node, key, data.data(), data.size());

  // A shorter write would tear the stored callback, and would keep the firmware's own requests out for good.
  if (data.size() < callback.offset + callback.length || data.size() > CallbackBytes::kLargestRecord)
    return kLog.refusal(VNX_ST_BAD_ARGUMENT);
  std::uint8_t copy[CallbackBytes::kLargestRecord];
  std::ranges::copy(data, copy);
  const std::span<std::uint8_t> pointers = callbackIn(copy, data.size(), callback);
  if (callback.isRefused && std::ranges::any_of(pointers, std::identity{})) return kLog.refusal(VNX_ST_NOT_PERMITTED);
  std::ranges::fill(pointers, 0);
  return setDeviceProperty(node, key, copy, data.size());
}

VnxStatus VorteXWQAudioController::_processVnxCommand(Bytes input, void* out, std::uint32_t* length) {
  if (!input.data()) return kLog.null("inBuffer", VNX_ST_BAD_ARGUMENT);
  SubPacket header;
  if (!Vnx_read(input.data(), input.size(), &header))
    return kLog.condition("!(sizeof(struct SubPacket) > inBufferSize)", VNX_ST_BAD_ARGUMENT);
  if (header.totalLength < sizeof header || header.totalLength > input.size()) return kLog.refusal(VNX_ST_BAD_ARGUMENT);
  const Bytes payload = input.first(header.totalLength).subspan(sizeof header);

  std::uint32_t node = 0;
  VnxStatus status = VNX_ST_OK;
  switch (header.type) {
    case kPing:
      return _commandPing(length);
    case kGetDeviceId:
      return _commandGetDeviceId(payload, out, length);
    case kAttachDevice:
      status = _commandDeviceAttach(payload, &node);
      if (status != VNX_ST_OK) AUDIO_LOG("Failed to attach node '%c%c%c%c'", FOUR_CHARS(node));
      return status;
    case kDetachDevice:
      status = _commandDeviceDetach(payload, &node);
      if (status != VNX_ST_OK) AUDIO_LOG("Failed to detach node '%c%c%c%c'", FOUR_CHARS(node));
      return status;
    case kGetDeviceProperty:
      return _commandDeviceGetProperty(payload, out, length);
    case kSetDeviceProperty:
      return _commandDeviceSetProperty(payload);
    case kRegisterAccess:
      return _commandRegisterAccess(payload, out, length);
    case kDebug:
      return _commandDebug(payload);
    default:
      AUDIO_LOG("bad command code: 0x%x", header.type);
      return kLog.refusal(VNX_ST_BAD_ARGUMENT);
  }
}

VnxStatus VorteXWQAudioController::_commandGetDeviceId(Bytes payload, void* out, const std::uint32_t* length) {
  std::uint32_t index = 0;
  std::uint32_t identifier = 0xffffffff;
  if (!take(&payload, &index) || !out || !length || *length < sizeof identifier)
    return kLog.condition(
        "!(nullptr == inBuffer || sizeof(struct ControllerCommand::GetDeviceIdInputPacket) > inBufferSize || nullptr "
        "== "
        "outputBuffer || sizeof(struct ControllerCommand::GetDeviceIdOutputPacket) > *outputBufferSize)",
        VNX_ST_BAD_ARGUMENT);
  if (index < mPropertyTable[ControllerProperties::kNodeCount].value) {
    VorteXWQAudioNodeBase* const node = mNodes->at(index);
    if (!node) return kLog.null("node", VNX_ST_INTERNAL);
    identifier = node->getIdentifier();
  }
  std::memcpy(out, &identifier, sizeof identifier);
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioController::_commandDeviceAttach(Bytes payload, std::uint32_t* node) {
  AttachDeviceInputPacket request;
  if (!take(&payload, &request))
    return kLog.condition("!(nullptr == inBuffer || sizeof(struct AttachDeviceInputPacket) > inBufferSize)",
                          VNX_ST_BAD_ARGUMENT);
  *node = request.node;
  VorteXWQAudioNodeBase* const device = findNode(request.node);
  if (!device) return kLog.null("pDevice", VNX_ST_NO_DEVICE);
  if (device->isAttached()) return kLog.condition("!(pDevice->isAttached())", VNX_ST_BUSY);
  return kLog.call("pDevice->attach(inClientId)", device->attach(request.client));
}

VnxStatus VorteXWQAudioController::_commandDeviceDetach(Bytes payload, std::uint32_t* node) {
  AttachDeviceInputPacket request;
  if (!take(&payload, &request)) return kLog.refusal(VNX_ST_BAD_ARGUMENT);
  *node = request.node;
  VorteXWQAudioNodeBase* const device = findNode(request.node);
  if (!device) return kLog.null("pDevice", VNX_ST_NO_DEVICE);
  return kLog.call("pDevice->detach(inClientId)", device->detach(request.client));
}

// The answer is the size of the value as a word, and then the value.
VnxStatus VorteXWQAudioController::_commandDeviceGetProperty(Bytes payload, void* out, std::uint32_t* length) {
  GetDevicePropertyInputPacket request;
  if (!take(&payload, &request) || !out || !length || *length < sizeof(std::uint32_t))
    return kLog.condition(
        "!(nullptr == inBuffer || nullptr == outBuffer || nullptr == outBufferSize || sizeof(struct "
        "GetDevicePropertyInputPacket) > inBufferSize || sizeof(struct GetDevicePropertyOutputSubPacket) > "
        "(*outBufferSize))",
        VNX_ST_BAD_ARGUMENT);
  std::uint32_t size = *length - sizeof size;
  std::uint8_t* const property = static_cast<std::uint8_t*>(out) + sizeof size;
  const VorteXWQAudioNodeBase* const device = findNode(request.node);
  if (const CallbackBytes callback = device ? device->callbackBytes(request.key) : CallbackBytes{}; callback.length) {
    // The host may see its buffer at any time.
    std::uint8_t copy[CallbackBytes::kLargestRecord] = {};
    size = std::min<std::uint32_t>(size, sizeof copy);
    AUDIO_PASS(getDeviceProperty(request.node, request.key, copy, &size));
    std::ranges::fill(callbackIn(copy, size, callback), 0);
    std::memcpy(property, copy, size);
  } else {
    AUDIO_PASS(getDeviceProperty(request.node, request.key, property, &size));
  }
  std::memcpy(out, &size, sizeof size);
  *length = sizeof size + size;
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioController::_commandDeviceSetProperty(Bytes payload) {
  SetDevicePropertyInputSubPacket request;
  if (!take(&payload, &request))
    return kLog.condition("!(nullptr == inBuffer || sizeof(struct SetDevicePropertyInputSubPacket) > inBufferSize)",
                          VNX_ST_BAD_ARGUMENT);
  if (request.size > payload.size()) return kLog.refusal(VNX_ST_BAD_ARGUMENT);
  return setUntrustedProperty(request.node, request.key, payload.first(request.size));
}

VnxStatus VorteXWQAudioController::_commandRegisterAccess(Bytes payload, void* out, const std::uint32_t* length) {
  RegisterAccessPacket request;
  if (!take(&payload, &request)) return kLog.refusal(VNX_ST_BAD_ARGUMENT);
  if (!std::has_single_bit(request.addressSize) || request.addressSize > sizeof(std::uint64_t))
    return kLog.refusal(VNX_ST_UNSUPPORTED);
  if (payload.size() < request.addressSize) return kLog.refusal(VNX_ST_BAD_ARGUMENT);
  const void* const address = payload.data();
  payload = payload.subspan(request.addressSize);

  std::uint32_t size = 0;
  if (!take(&payload, &size) || (request.isWrite && size > payload.size())) return kLog.refusal(VNX_ST_BAD_ARGUMENT);
  if (request.isWrite) return writeRegister(request.node, request.addressSize, address, size, payload.data());
  return readRegister(request.node, request.addressSize, address, length ? std::min(size, *length) : size, out);
}
