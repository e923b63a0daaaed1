#pragma once

#include "sensfirm/Audio/VoiceTrigger/VorteXWQVoiceTriggerController.h"
#include "sensfirm/Vnx/service/VnxService.h"

// The service "xwq-voicetrigger". It makes the controller the audio service's listener, gives it the host's requests,
// and wakes the host with its reports.
class VorteXWQVoiceTriggerVnxService final : public VnxService {
 public:
  VnxStatus init(RunLoop* runLoop) override;
  VnxStatus start(RunLoop* runLoop) override;
  void ready(RunLoop* runLoop) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;

 private:
  static void takePacket(void* self, const SubPacket* packet, std::size_t length, std::int64_t time,
                         std::int64_t frameCounter);
  static VnxStatus _sSendTrigger(void* self, VorteXWQVoiceTriggerController::Report code, const void* event,
                                 std::uint32_t size, std::uint32_t counter);

  VorteXWQVoiceTriggerController controller;
};
