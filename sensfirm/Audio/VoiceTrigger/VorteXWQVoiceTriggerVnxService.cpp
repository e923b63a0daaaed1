#include "sensfirm/Audio/VoiceTrigger/VorteXWQVoiceTriggerVnxService.h"

#include "sensfirm/Audio/graph/VorteXWQAudioController.h"
#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/endpoint/EndpointAdapter.h"
#include "sensfirm/Vnx/endpoint/HostEndpoint.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_panic.h"

namespace {
constexpr AudioLog kLog("Source/service/VorteXWQVoiceTriggerVnxService", AudioLog::kVoiceTrigger);
}

VnxService* Services::voiceTrigger() {
  static VorteXWQVoiceTriggerVnxService service;
  return &service;
}

VnxStatus VorteXWQVoiceTriggerVnxService::init(RunLoop*) {
  controller.init();
  return VNX_ST_OK;
}

VnxStatus VorteXWQVoiceTriggerVnxService::start(RunLoop*) { return controller.start(_sSendTrigger, this); }

void VorteXWQVoiceTriggerVnxService::ready(RunLoop* runLoop) {
  constexpr char kAudioService[] = "xwq-audio";
  VnxServiceRow* audioService = nullptr;
  if (!Vnx_service_find_by_name(kAudioService, &audioService))
    return AUDIO_LOG("failed to find %s service", kAudioService);

  const AudioListener listener{takePacket, this};
  Vnx_service_set_property(audioService, ControllerProperties::kListenerCallback, &listener, sizeof listener, this);
  KestilInfo info;
  std::uint32_t size = sizeof info;
  Vnx_service_get_property(audioService, ControllerProperties::kKestilInfoProperty, &info, &size, this);
  if (size == sizeof info) controller.setAudioInfo(info);
  controller.systemReady(runLoop);
}

void VorteXWQVoiceTriggerVnxService::takePacket(void* self, const SubPacket* packet, std::size_t length,
                                                std::int64_t time, std::int64_t frameCounter) {
  if (self)
    static_cast<VorteXWQVoiceTriggerVnxService*>(self)->controller.enqueue({time, frameCounter, packet, length});
}

VnxStatus VorteXWQVoiceTriggerVnxService::getProperty(std::uint32_t key, void* out, std::uint32_t* length,
                                                      void* extra) {
  const VnxStatus status = controller.getProperty(key, out, length);
  return status == VNX_ST_UNSUPPORTED ? VnxService::getProperty(key, out, length, extra) : status;
}

VnxStatus VorteXWQVoiceTriggerVnxService::setProperty(std::uint32_t key, const void* data, std::uint32_t length,
                                                      void* extra) {
  const VnxStatus status = controller.setProperty(key);
  return status == VNX_ST_UNSUPPORTED ? VnxService::setProperty(key, data, length, extra) : status;
}

VnxStatus VorteXWQVoiceTriggerVnxService::processCommand(std::uint32_t code, const void* input,
                                                         std::uint32_t inputLength, void* out, std::uint32_t* length) {
  const VnxStatus status =
      controller.processCommand(code, {static_cast<const std::uint8_t*>(input), inputLength}, out, length);
  return status == VNX_ST_UNSUPPORTED ? VnxService::processCommand(code, input, inputLength, out, length) : status;
}

VnxStatus VorteXWQVoiceTriggerVnxService::_sSendTrigger(void* self, VorteXWQVoiceTriggerController::Report code,
                                                        const void* event, std::uint32_t size, std::uint32_t counter) {
  constexpr std::uint32_t kWakeReason = 9;
  if (!self) MVK_panic("null service in VorteXWQVoiceTriggerVnxService::_sSendTrigger()");
  const auto* const service = static_cast<VorteXWQVoiceTriggerVnxService*>(self);
  VnxPacketHeader header;
  Vnx_packet_header_init(&header, code, size, VNX_KIND_REPORT, static_cast<std::uint16_t>(counter));
  header.time = Vnx_get_current_timestamp();
  const VnxBuffer buffers[] = {{&header, sizeof header}, {event, size}};
  if (service->endpoint())
    service->endpoint()->adapter->sendReport(service->record(), kWakeReason, VNX_FLAG_WAKE, buffers);
  return VNX_ST_OK;
}
