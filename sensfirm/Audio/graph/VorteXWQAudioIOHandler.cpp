#include "sensfirm/Audio/graph/VorteXWQAudioIOHandler.h"

#include "sensfirm/Audio/graph/VorteXWQAudioController.h"

namespace {
constexpr AudioLog kLog("VorteXWQAudioIOHandler");
using Key = IOHandlerProperties;
}  // namespace

VorteXWQAudioIOHandler::VorteXWQAudioIOHandler(const Setup& setup)
    : VorteXWQAudioNode(setup.identifier, setup.type, setup.table, kAttachable, setup.chain,
                        {.downstream = setup.downstreamCount, .upstream = 1}),
      mAudioBuffer(setup.buffer) {
  setup.table.define(Key::kHandlerMode, setup.mode);
  if (setup.channelControl) setup.table.defineData(Key::kChannelControl, setup.channelControl);
  setup.table.define(Key::kSupportsListeningOnGestureProp);
  setup.table.define(Key::kListeningOnGesture);
}

VnxStatus VorteXWQAudioIOHandler::checkAudioBuffer(const AudioLog& log) const {
  if (!mAudioBuffer.data()) return log.null("mAudioBuffer", VNX_ST_NO_RESOURCE, "init");
  return mAudioBuffer.empty() ? log.condition("!(0 == mAudioBufferSizeBytes)", VNX_ST_NO_RESOURCE, "init") : VNX_ST_OK;
}

VnxStatus VorteXWQAudioIOHandler::_setProperty(std::uint32_t key, const void* data, std::uint32_t size) {
  if (key == Key::kListeningOnGesture) {
    if (size != sizeof(std::uint32_t))
      return kLog.condition("!(sizeof(uint32_t) != inPropertyDataSize)", VNX_ST_BAD_ARGUMENT);
    if (!value(Key::kSupportsListeningOnGestureProp))
      return kLog.condition("mPropertyTable[IOHandlerProperties::kSupportsListeningOnGestureProp].value",
                            VNX_ST_UNSUPPORTED);
    if (firstWord(data, size) == 1)
      AUDIO_TRY("getProvider()->registerForWakeHint()",
                getProvider() ? getProvider()->registerForWakeHint() : VNX_ST_INTERNAL);
  }
  return VorteXWQAudioNode::_setProperty(key, data, size);
}

VnxStatus VorteXWQAudioIOHandler::propagate(std::uint32_t key, const void* data, std::uint32_t size) {
  AUDIO_PASS(_propagatePropertyChangeUpstream(key, data, size));
  return _propagatePropertyChangeDownstream(key, data, size);
}

VnxStatus VorteXWQAudioIOHandler::wakeHint() {
  const VnxStatus status = value(Key::kListeningOnGesture) ? startListening() : VNX_ST_OK;
  recordAudioEvent(AudioEvent::kWakeHintEnds, getIdentifier(), status);
  return status;
}

VnxStatus VorteXWQAudioIOHandler::startListening() {
  const AudioLog::Place place("wakeHint");
  recordAudioEvent(AudioEvent::kWakeHintBegins, getIdentifier());
  AUDIO_PASS(kLog.call("setProperty(AudioNodeProperties::kPreWarmed, true)",
                       setProperty(AudioNodeProperties::kPreWarmed, 1), place));
  AUDIO_PASS(kLog.call("setProperty(AudioNodeProperties::kIORunning, true)",
                       setProperty(AudioNodeProperties::kIORunning, 1), place));
  getProvider()->sendWakeNotification(getIdentifier());
  return VNX_ST_OK;
}
