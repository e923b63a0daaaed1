/*
 * Ties the haptic nodes to the rest of the board. Completion events are passed to the handler for
 * their type on each node, and a power change refused by the base class is recorded on its way
 * back. The event sources of three nodes can be moved into another service, found by name from a
 * table in order of preference. Channel identifiers are turned into output positions.
 */
#include "sensfirm/Audio/platform/PlatformHapticController.h"

#include "sensfirm/Vnx/service/Vnx_find.h"

namespace {

constexpr AudioLog kLog("platform");

constexpr std::uint32_t kQRVTCommandButtonAddEventSource = 40;
constexpr std::uint32_t kHapticsAudioCommandButtonAddEventSource = 34;

constexpr std::uint32_t kNodesWithEventSources[] = {MVK_tag("buo "), MVK_tag("mca1"), MVK_tag("bhap")};

// The first of these that exists takes the event sources.
constexpr struct {
  // Indexed like kNodesWithEventSources, so a change in the order of one needs the same change in
  // the other.
  const char* service;
  std::uint32_t command;
  const char* failures[std::size(kNodesWithEventSources)];
} kEventSourceHosts[] = {
    {"xwq-button",
     kQRVTCommandButtonAddEventSource,
     {"io1.setOutputEventSource(kQRVTCommandButtonAddEventSource,serviceRef)",
      "mca1.setOutputEventSource(kQRVTCommandButtonAddEventSource,serviceRef)",
      "bhap.setOutputEventSource(kQRVTCommandButtonAddEventSource,serviceRef)"}},
    {"xwq-haptics-audio",
     kHapticsAudioCommandButtonAddEventSource,
     {"io1.setOutputEventSource(kHapticsAudioCommandButtonAddEventSource,serviceRef)",
      "mca1.setOutputEventSource(kHapticsAudioCommandButtonAddEventSource,serviceRef)",
      "bhap.setOutputEventSource(kHapticsAudioCommandButtonAddEventSource,serviceRef)"}},
};

}  // namespace

void PlatformHapticController::handleCompletionEvent(CompletionEvent type, VnxStatus status) {
  for (VorteXWQAudioNode* node : mNodes) {
    if (type == CompletionEvent::kPowerDisable) node->handlePowerDisableCompletion();
    if (type == CompletionEvent::kPowerEnable) node->handlePowerEnableCompletion();
    // Only this handler is given the status.
    if (type == CompletionEvent::kIO) node->handleIOCompletion(status);
  }
}

bool PlatformHapticController::canChangePower(bool enable) {
  if (VorteXWQButtonHapticsManager::canChangePower(enable)) return true;
  recordAudioEvent(AudioEvent::kPowerChangeRefused, enable);
  return false;
}

VnxStatus PlatformHapticController::enableAltEventSources() {
  for (const auto& host : kEventSourceHosts) {
    VnxServiceRow* service = nullptr;
    // If none of the services is found, the loop runs out and the answer is still VNX_ST_OK, with
    // no source moved.
    if (!Vnx_service_find_by_name(host.service, &service)) continue;
    for (std::size_t i = 0; i < std::size(kNodesWithEventSources); ++i) {
      VorteXWQAudioNode* const node = findNode(kNodesWithEventSources[i]);
      AUDIO_TRY(host.failures[i], node ? node->setOutputEventSource(host.command, service) : VNX_ST_INTERNAL);
    }
    break;
  }
  return VNX_ST_OK;
}

VnxStatus PlatformHapticController::getAltOutputChIndex(std::uint32_t channel, std::uint32_t* index) const {
  // A refused channel leaves *index unwritten.
  if (channel != kButHapChIdHaptics && channel != kButHapChIdAudio) return VNX_ST_BAD_ARGUMENT;
  *index = channel == kButHapChIdHaptics ? 1 : 0;
  return VNX_ST_OK;
}
