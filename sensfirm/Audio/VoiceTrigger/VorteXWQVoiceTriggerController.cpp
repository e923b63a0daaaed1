// The voice trigger's states, commands and properties.

#include "sensfirm/Audio/VoiceTrigger/VorteXWQVoiceTriggerController.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/util/VnxData.h"

namespace {

constexpr const AudioLog& kLog = VorteXWQVoiceTriggerController::kLog;
constexpr char kVersion[] = "VorteXWQVoiceTriggerController v11.2 built: " __DATE__ __TIME__;

std::span<std::uint8_t> getConfigBuffer() {
  alignas(16) static std::uint8_t buffer[40960];
  return buffer;
}

// As much as there is room for.
VnxStatus answer(const void* data, std::size_t size, void* out, std::uint32_t* length, AudioLog::Place place = {}) {
  if (!out) return kLog.null("outBuffer", VNX_ST_BAD_ARGUMENT, place);
  if (!length) return kLog.null("outBufferSize", VNX_ST_BAD_ARGUMENT, place);
  *length = std::min<std::size_t>(*length, size);
  std::memcpy(out, data, *length);
  return VNX_ST_OK;
}

VnxStatus _ping(std::span<const std::uint8_t> input, void* out, std::uint32_t* length) {
  return input.data() ? answer(input.data(), input.size(), out, length) : VNX_ST_OK;
}

VnxStatus _hello(void* out, std::uint32_t* length) { return answer(kVersion, sizeof kVersion, out, length); }

}  // namespace

VorteXWQVoiceTriggerController::VorteXWQVoiceTriggerController() {
  mProperties[kPropertyIdentifier] = MVK_tag("kest");
  mProperties[kPropertyState] = kConstructed;
  mProperties[kPropertyBytesPerSample] = sizeof(std::int16_t);
  mProperties[kPropertyChannelCount] = 1;
  mProperties[kPropertySampleRate] = 16000;
}

VnxStatus VorteXWQVoiceTriggerController::start(SendTrigger sendTrigger, void* context) {
  if (!sendTrigger) return kLog.null("sendTrigger", VNX_ST_BAD_ARGUMENT);
  const std::span<std::uint8_t> buffer = getConfigBuffer();
  mProperties[kPropertyConfigBufferSize] = buffer.size();
  if (buffer.empty()) return kLog.condition("!(0 == mProperties[kPropertyConfigBufferSize])", VNX_ST_NO_RESOURCE);
  mProperties[kPropertyConfigBufferAddress] =
      static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(buffer.data()));
  mSendTrigger = sendTrigger;
  mSendContext = context;
  VorteXWQVoiceTriggerEngine::Get().setConfigurationBuffer(buffer);

  mQueue = &VorteXWQVoiceTriggerMVKQueue::create();
  mQueue->setCallback(
      [](void* self, const VoiceTriggerMessage* message) {
        static_cast<VorteXWQVoiceTriggerController*>(self)->_processMsg(*message);
      },
      this);
  mProperties[kPropertyThreadPriority] = VorteXWQVoiceTriggerMVKQueue::kPriority;
  mProperties[kPropertyThreadStackSize] = VorteXWQVoiceTriggerMVKQueue::kStackSize;
  mProperties[kPropertyQueueDepth] = mQueue->pendingCount();
  mProperties[kPropertyEngineInfo] = VorteXWQVoiceTriggerEngine::Get().GetInfo();
  return VNX_ST_OK;
}

void VorteXWQVoiceTriggerController::systemReady(RunLoop* runLoop) {
  constexpr std::uint64_t kMicrosecondsPerMs = 1000;
  state() = kReady;
  mAutoShutoffTimer.init(methodAction<&VorteXWQVoiceTriggerController::shutOff>, this);
  mAutoShutoffTimer.interval = kMicrosecondsPerMs * VorteXWQVoiceTriggerEngine::Get().GetAutoShutoffMs();
  if (runLoop) runLoop->addEventSource(&mAutoShutoffTimer);
  kLog.expectCall("mTestHarness.init(runLoop)", mTestHarness.init(runLoop));
  AUDIO_LOG("VoiceTrig ready!! <%s>", kVersion);
}

VnxStatus VorteXWQVoiceTriggerController::processCommand(std::uint32_t code, std::span<const std::uint8_t> input,
                                                         void* out, std::uint32_t* length) {
  const VorteXWQVoiceTriggerLock locked;
  switch (code) {
    case kPing:
      return kLog.call("_ping(inBuffer, inBufferSize, outBuffer, outBufferSize)", _ping(input, out, length));
    case kHello:
      return kLog.call("_hello(inBuffer, inBufferSize, outBuffer, outBufferSize)", _hello(out, length));
    case kConfigure:
      AUDIO_TRY("_configure(inBuffer, inBufferSize, outBuffer, outBufferSize)", _configure(input));
      if (length) *length = 0;
      return VNX_ST_OK;
    case kStart:
      return kLog.call("_start()", _start());
    case kReset:
      return kLog.call("_reset()", _reset());
    case kTest:
      return kLog.call("mTestHarness.processCommand(inBuffer, inBufferSize, outBuffer, outBufferSize)",
                       mTestHarness.processCommand(input, out, length));
    default:
      return kLog.refusal(VNX_ST_UNSUPPORTED);
  }
}

VnxStatus VorteXWQVoiceTriggerController::_configure(std::span<const std::uint8_t> model) {
  if (model.empty()) model = getConfigBuffer();
  if (!model.data()) return kLog.null("inBuffer", VNX_ST_BAD_ARGUMENT);
  if (model.size() > mProperties[kPropertyConfigBufferSize])
    return kLog.condition("!(inBufferSize > mProperties[kPropertyConfigBufferSize])", VNX_ST_NO_RESOURCE);
  if (state() == kRunning) {
    AUDIO_LOG("VTCntl::_configure() busy");
    return VNX_ST_BUSY;
  }
  if (state() != kReady && state() != kConfigured) {
    AUDIO_LOG("VTCntl::_configure() - offline, current state: %c%c%c%c", FOUR_CHARS(state()));
    return VNX_ST_NOT_OPEN;
  }
  AUDIO_TRY("VorteXWQVoiceTriggerEngine::Get().Initialize(buf, inBufferSize)",
            VorteXWQVoiceTriggerEngine::Get().Initialize(model));
  state() = kConfigured;
  return VNX_ST_OK;
}

VnxStatus VorteXWQVoiceTriggerController::_start() {
  if (state() == kReady) {
    AUDIO_LOG("VTCntl::_start() - not configured");
    return VNX_ST_NOT_READY;
  }
  if (state() != kConfigured && state() != kRunning) {
    AUDIO_LOG("VTCntl::_start() - offline, current state: %c%c%c%c", FOUR_CHARS(state()));
    return VNX_ST_NOT_OPEN;
  }
  state() = kRunning;
  return VNX_ST_OK;
}

VnxStatus VorteXWQVoiceTriggerController::_reset() {
  if (state() == kConfigured || state() == kRunning) {
    AUDIO_TRY("VorteXWQVoiceTriggerEngine::Get().Reset()", VorteXWQVoiceTriggerEngine::Get().Reset());
    state() = kConfigured;
  } else if (state() != kReady) {
    AUDIO_LOG("VoiceTrig::_reset() - offline, current state: %c%c%c%c", FOUR_CHARS(state()));
    return VNX_ST_NOT_OPEN;
  }
  for (const Property counter :
       {kPropertyEarlyTriggerCount, kPropertyTriggerCount, kPropertyLastScore, kPropertyPacketCount, kPropertyByteCount,
        kPropertyPendingBytes, kPropertyBytesSinceEarlyTrigger, kPropertyDroppedPackets, kPropertyDroppedBytes})
    mProperties[counter] = 0;
  return VNX_ST_OK;
}

VnxStatus VorteXWQVoiceTriggerController::getProperty(std::uint32_t key, void* out, std::uint32_t* size) {
  const VorteXWQVoiceTriggerLock locked;
  if (!out) return kLog.null("outData", VNX_ST_BAD_ARGUMENT);
  if (!size) return kLog.null("inoutDataSize", VNX_ST_BAD_ARGUMENT);
  if (*size < sizeof mProperties[0]) return kLog.refusal(VNX_ST_NO_RESOURCE);
  if (key >= kProperties) return VNX_ST_UNSUPPORTED;
  if (key == kPropertyQueueDepth && mQueue) mProperties[key] = mQueue->pendingCount();
  return Vnx_answer(out, size, mProperties[key]);
}

VnxStatus VorteXWQVoiceTriggerController::setProperty(std::uint32_t key) {
  const VorteXWQVoiceTriggerLock locked;
  return kLog.refusal(key <= kPropertyTriggerCount ? VNX_ST_NOT_WRITABLE : VNX_ST_BAD_ARGUMENT);
}
