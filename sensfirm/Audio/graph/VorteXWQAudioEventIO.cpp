#include "sensfirm/Audio/graph/VorteXWQAudioEventIO.h"

#include "sensfirm/Vnx/runloop/RunLoop.h"

namespace {
constexpr AudioLog kLog("VorteXWQAudioEventIO");
}

VnxStatus VorteXWQAudioEventIO::init(VorteXWQAudioController* provider, RunLoop* runLoop) {
  if (!runLoop) return kLog.null("inRunLoop", VNX_ST_NO_RESOURCE);
  if (value(AudioNodeProperties::kDeviceUpstreamDeviceCount) != 1)
    return kLog.condition("1 == mPropertyTable[AudioNodeProperties::kDeviceUpstreamDeviceCount].value",
                          VNX_ST_UNSUPPORTED);
  AUDIO_PASS(checkAudioBuffer(kLog));
  RunLoopEventSource* const source = getEventSource();
  if (!source) return kLog.null("rles", VNX_ST_NO_RESOURCE);

  runLoop->addEventSource(source);
  value(NodeProperties::kAttachable) = 1;
  return kLog.call("super::init(inProvider, inRunLoop)", VorteXWQAudioIOHandler::init(provider, runLoop));
}

VnxStatus VorteXWQAudioEventIO::_setProperty(std::uint32_t key, const void* data, std::uint32_t size) {
  AUDIO_TRY("super::_setProperty(inProperty, inPropertyData, inPropertySize)",
            VorteXWQAudioIOHandler::_setProperty(key, data, size));
  const bool isShared = key == AudioNodeProperties::kPreWarmed || key == AudioNodeProperties::kIORunning;
  return isShared ? propagate(key, data, size) : VNX_ST_OK;
}
