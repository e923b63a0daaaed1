#include "sensfirm/Audio/haptics/VorteXWQButtonHapticsManager.h"

#include "sensfirm/Audio/haptics/VorteXWQCS42L75DSPButtonOutput.h"

namespace {
constexpr AudioLog kLog("VorteXWQButtonHapticsManager");
enum Phase : std::uint32_t { kEnds, kBegins };  // for the profiler
}  // namespace

VnxStatus VorteXWQButtonHapticsManager::check(const void* request, AudioLog::Place place) const {
  if (!mButtonOutputNode) return kLog.null("mButtonOutputNode", VNX_ST_INTERNAL, place);
  return request ? VNX_ST_OK : kLog.null("inRequest", VNX_ST_BAD_ARGUMENT, place);
}

template <typename Request>
VnxStatus VorteXWQButtonHapticsManager::submit(const Request& request, std::uint32_t requestKey,
                                               std::uint32_t triggerKey, std::uint32_t trigger) {
  if (request.client == kClientTypeAP && !allowsApClientRequests()) {
    if (request.cb) request.cb(VNX_ST_OK, request.context, &request);
    return VNX_ST_OK;
  }
  AUDIO_PASS(mButtonOutputNode->setProperty(requestKey, &request, sizeof request));
  return mButtonOutputNode->setProperty(triggerKey, trigger);
}

VnxStatus VorteXWQButtonHapticsManager::SignalDolvra(std::uint8_t enable) {
  AUDIO_PASS(check(&enable));
  return mButtonOutputNode->setProperty(ButtonOutputProperties::kSignalFlag, enable);
}

VnxStatus VorteXWQButtonHapticsManager::EnableHaptics(const HapticsEngineRequest* request) {
  AUDIO_PASS(check(request));
  return mButtonOutputNode->setProperty(ButtonOutputProperties::kEngineRequest, request, sizeof *request);
}

VnxStatus VorteXWQButtonHapticsManager::PreWarmEnable(const HapticsPreWarmRequest* request) {
  AUDIO_PASS(check(request));
  recordAudioEvent(AudioEvent::kPreWarm, kBegins, request->enable, request->client);
  const VnxStatus status =
      submit(*request, ButtonOutputProperties::kPreWarmRequest, AudioNodeProperties::kPreWarmed, request->enable);
  recordAudioEvent(AudioEvent::kPreWarm, kEnds, request->enable, request->client);
  return status;
}

VnxStatus VorteXWQButtonHapticsManager::PlayAsset(const HapticsPlayRequest* request) {
  AUDIO_PASS(check(request));
  recordAudioEvent(AudioEvent::kPlayAsset, kBegins, request->client);
  const VnxStatus status = submit(*request, ButtonOutputProperties::kPlayRequest, AudioNodeProperties::kIORunning, 1);
  recordAudioEvent(AudioEvent::kPlayAsset, kEnds, request->client);
  return status;
}
