#pragma once

#include "sensfirm/Audio/amplifiers/VorteXWQAudioAmpBase.h"

// Followed by the configuration's data.
struct [[gnu::packed]] AmpConfigurationHeader {
  std::uint32_t amplifier;
  std::uint8_t id;
  std::uint32_t dataSize;
};
static_assert(sizeof(AmpConfigurationHeader) == 9);

// Where the host asks for the states of the amplifiers. Each property reads as the last request that was accepted.
class VorteXWQAudioAmpManager final : public VorteXWQAudioNodeBase {
 public:
  enum Property : std::uint32_t { kActuatorState = 200, kBottomSpeakerState = 201 };

  VorteXWQAudioAmpManager(VorteXWQAudioPropertyTable& table, VorteXWQAudioAmpBase* actuator,
                          VorteXWQAudioAmpBase* bottomSpeaker);

  VnxStatus _setAmpConfiguration(std::span<const std::uint8_t> record);

 private:
  VnxStatus _setProperty(std::uint32_t key, const void* data, std::uint32_t size) override;
  VnxStatus _setAmpState(std::uint32_t amplifier, const AmpStateRequest* request);

  NodeList<VorteXWQAudioAmpBase, 2> mAmplifiers;  // in the order of the keys
};
