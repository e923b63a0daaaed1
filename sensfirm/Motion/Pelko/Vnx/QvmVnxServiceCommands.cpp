// The way of a host's command: it is checked and queued on the caller's thread, and carried out on the library's run
// loop, by the service and then by each module.

#include "sensfirm/Motion/Pelko/Vnx/QvmVnxService.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "sensfirm/Motion/Pelko/Vnx/QvmAlarms.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmMessages.h"

namespace {

void logConfiguration(const QvmConfigureCommand& c) {
  QVM_LOG(
      "Configure enableStepCounting=%u enableActivity=%u activityForceCodeTransition=%u "
      "stepCountingForceCodeTransition=%u enableThreshold=%u enableOnBodyDetection=%u stickyISP=%u ISPMode=%u "
      "LogLevel=%d sendState=%u consumeBasebandSpeedInActivity=%u",
      c.enableStepCounting, c.enableActivity, c.activityForceCodeTransition, c.stepCountingForceCodeTransition,
      c.enableThreshold, c.enableOnBodyDetection, c.stickyISP, c.ispMode, c.logLevel, c.sendState,
      c.consumeBasebandSpeedInActivity);
  QVM_LOG(
      "Configure fallStatsMode=%u fallStatsSensorRecordingActive=%u simulateEvent=%u "
      "userStudyPressureDataCollection=%u detectorEnabled=%u lastReplyXwqTimestamp=%llu",
      c.fallStatsMode, c.fallStatsSensorRecordingActive, c.simulateEvent, c.userStudyPressureDataCollection,
      c.detectorEnabled, c.lastReplyXwqTimestamp);
}

void publishPressureBiasFit(const QvmPressureBiasFitCommand& fit) {
  QVM_LOG("PressureBiasFit fMedianTemperatureOffsetCoefficient=%f, fPressureMedToc_FactoryTemp=%f",
          fit.temperatureCoefficient, fit.offset);
  qvmEvents.pressureBiasFit.publish(fit);
}

void publishVisionCompassBias(const QvmVisionCompassBiasCommand& command) {
  QVM_LOG_DETAIL("SENSOR,VisionCompassBias,CompassBias,%f,EstimatedBiasUncertainty,%f", command.bias,
                 command.uncertainty);
  qvmEvents.visionCompassBias.publish(command);
}

}  // namespace

// A command is answered as soon as it is queued.
VnxStatus QvmVnxService::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void*,
                                        std::uint32_t* length) {
  QvmCommand command{};
  if (inputLength) std::memcpy(command.bytes.data(), input, std::min<std::size_t>(inputLength, command.bytes.size()));
  const auto words = command.as<std::array<std::uint32_t, 2>>();
  QVM_LOG("QvmVnxService::processCommand(%d, ..., %d, ..., *%d) [%08x %08x]", code, inputLength, *length, words[0],
          words[1]);
  if (code != kQvmHostCommand) return VNX_ST_UNSUPPORTED;
  if (!isReady_) {
    QVM_LOG("QvmVnxService::processCommand() called when not ready.");
    return VNX_ST_UNSUPPORTED;
  }
  if (!inputLength || inputLength != QvmCommand::lengthOf(command.code())) {
    QVM_LOG("Received bad command. inBufferSize=%u", inputLength);
    return VNX_ST_UNSUPPORTED;
  }

  const MVK_lock_guard guard(&commandLock_);
  if (commands_.full()) {
    QVM_LOG("Command buffer full.");
    return VNX_ST_BUSY;
  }
  commands_.push(command);
  commandSource_.signal();
  *length = 0;
  return VNX_ST_OK;
}

void QvmVnxService::processCommands() {
  while (const std::optional<QvmCommand> command = takeCommand()) {
    execute(*command);
    for (QvmServiceModule* module : modules_) module->onCommand(*command);
  }
}

std::optional<QvmCommand> QvmVnxService::takeCommand() {
  const MVK_lock_guard guard(&commandLock_);
  if (commands_.empty()) return std::nullopt;
  const QvmCommand command = commands_.oldest();
  commands_.dropOldest();
  return command;
}

void QvmVnxService::execute(const QvmCommand& command) {
  switch (command.code()) {
    case QvmCommand::kPing:
      QVM_LOG("Ping %d", command.as<QvmValueCommand>().value);
      return postMessage(QvmMessage::Short{QvmMessage::kPing, command.as<QvmValueCommand>().value});
    case QvmCommand::kOverrideGpio:
      return radio_.overrideGpio(command.as<QvmOverrideCommand>());
    case QvmCommand::kSetAlarm:
      return alarms_.set(command.as<QvmSetAlarmCommand>());
    case QvmCommand::kConfigure:
      return configure(command.as<QvmConfigureCommand>());
    case QvmCommand::kOnBodyDetectionParams:
      QVM_LOG("OnBodyDetectionParams");
      return qvmEvents.onBodyParameters.publish(command.as<QvmOnBodyCommand>().parameters);
    case QvmCommand::kPressureBiasFit:
      return publishPressureBiasFit(command.as<QvmPressureBiasFitCommand>());
    case QvmCommand::kActivityParameters:
      return reporter_.keepActivityParameters(command.as<QvmActivityParametersCommand>());
    case QvmCommand::kVisionCompassBias:
      return publishVisionCompassBias(command.as<QvmVisionCompassBiasCommand>());
    default:
      if (!QvmCommand::lengthOf(command.code())) QVM_LOG("Unrecognized command 0x%02x", command.code());
  }
}

void QvmVnxService::configure(const QvmConfigureCommand& wanted) {
  logConfiguration(wanted);
  if (wanted.enableThreshold) {
    QVM_LOG("Bad configuration.");
    return postMessage(QvmMessage::Short{QvmMessage::kBadConfiguration});
  }
  reporter_.configure(configuration_, wanted);
  QvmLogRing::shared().setLevel(wanted.logLevel);
  configuration_ = wanted;
  configuration_.sendState = 0;
  if (wanted.sendState) reporter_.sendState();
  qvmEvents.configuration.publish(wanted);
}
