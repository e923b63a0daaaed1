#include "sensfirm/Audio/amplifiers/VorteXWQAudioAmpManager.h"

#include "sensfirm/Vnx/util/VnxData.h"

namespace {
constexpr AudioLog kLog("VorteXWQAudioAmpManager");
}

VorteXWQAudioAmpManager::VorteXWQAudioAmpManager(VorteXWQAudioPropertyTable& table, VorteXWQAudioAmpBase* actuator,
                                                 VorteXWQAudioAmpBase* bottomSpeaker)
    : VorteXWQAudioNodeBase(MVK_tag("AmpM"), MVK_tag("ampM"), table, kAttachable) {
  mAmplifiers.AddNode(actuator);
  mAmplifiers.AddNode(bottomSpeaker);
  table.defineData(kActuatorState, actuator->ampStateRecord());
  table.defineData(kBottomSpeakerState, bottomSpeaker->ampStateRecord());
}

VnxStatus VorteXWQAudioAmpManager::_setProperty(std::uint32_t key, const void* data, std::uint32_t size) {
  if (key == kActuatorState || key == kBottomSpeakerState) {
    AmpStateRequest request;
    if (size != sizeof request || !Vnx_read(data, size, &request))
      return kLog.condition("sizeof(AmpStateRequest) == inPropertySize", VNX_ST_BAD_ARGUMENT);
    AUDIO_PASS(_setAmpState(mAmplifiers.at(key - kActuatorState)->getIdentifier(), &request));
  }
  return VorteXWQAudioNodeBase::_setProperty(key, data, size);
}

VnxStatus VorteXWQAudioAmpManager::_setAmpState(std::uint32_t amplifier, const AmpStateRequest* request) {
  if (!request) return kLog.null("inAmpStateRequest", VNX_ST_BAD_ARGUMENT);
  VorteXWQAudioAmpBase* const node = mAmplifiers.findNode(amplifier);
  return node ? node->setAmpState(request->state, request->client) : kLog.null("ampNode", VNX_ST_NO_DEVICE);
}

VnxStatus VorteXWQAudioAmpManager::_setAmpConfiguration(std::span<const std::uint8_t> record) {
  if (!record.data()) return kLog.null("inAmpConfiguration", VNX_ST_BAD_ARGUMENT);
  AmpConfigurationHeader header;
  if (!Vnx_read(record.data(), record.size(), &header) || header.dataSize > record.size() - sizeof header)
    return kLog.refusal(VNX_ST_BAD_ARGUMENT);
  VorteXWQAudioAmpBase* const node = mAmplifiers.findNode(header.amplifier);
  if (!node) return kLog.null("ampNode", VNX_ST_NO_DEVICE);
  return node->setAmpConfig(header.id, record.subspan(sizeof header, header.dataSize));
}
