#pragma once

#include "sensfirm/Audio/graph/VorteXWQAudioIOHandler.h"

// An IO handler that is driven by an event source of the audio run loop. Powering or starting it takes its whole path
// along.
class VorteXWQAudioEventIO : public VorteXWQAudioIOHandler {
 public:
  using VorteXWQAudioIOHandler::VorteXWQAudioIOHandler;

  VnxStatus init(VorteXWQAudioController* provider, RunLoop* runLoop) override;

 protected:
  ~VorteXWQAudioEventIO() = default;

  virtual RunLoopEventSource* getEventSource() = 0;
  VnxStatus _setProperty(std::uint32_t key, const void* data, std::uint32_t size) override;
};
