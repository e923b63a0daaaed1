// Takes in what others know about the user: the host's fixes, connections and hints, and the speed that the baseband
// measures.

#include "sensfirm/Motion/Pelko/Vnx/QvmActivityEngine.h"

#include "sensfirm/Motion/Shared/QvmLogRing.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

void QvmActivityEngine::onCommand(const QvmCommand& command) {
  switch (command.code()) {
    case QvmCommand::kBatteryStatus:
      QVM_LOG("BatteryStatus connected=%d", command.as<QvmBatteryStatusCommand>().connected);
      break;
    case QvmCommand::kGpsSpeed:
      takeGpsSpeed(command.as<QvmGpsSpeedCommand>());
      break;
    case QvmCommand::kConfigure:
      pedometer_.setForceCode(command.as<QvmConfigureCommand>().stepCountingForceCodeTransition);
      consumeBasebandSpeed_ = command.as<QvmConfigureCommand>().consumeBasebandSpeedInActivity;
      break;
    case QvmCommand::kBluetooth: {
      const auto bluetooth = command.as<QvmBluetoothCommand>();
      QVM_LOG_AT(0, "Bluetooth connected=%d disconnected=%d", bluetooth.connected, bluetooth.disconnected);
      bluetoothConnected_ = bluetooth.connected;
      break;
    }
    case QvmCommand::kActivitySessionOverride:
      QVM_LOG("ActivitySessionOverride,%d", command.as<QvmValueCommand>().value);
      pedometer_.setType(command.as<QvmValueCommand>().value);
      break;
    case QvmCommand::kActivityParameters:
      takeParameters(command.as<QvmActivityParametersCommand>());
      break;
    case QvmCommand::kSimulateMotionState:
      simulate(command.as<QvmSimulateMotionStateCommand>());
      break;
    case QvmCommand::kVehicleEvidenceHint:
      hint_.current = command.as<QvmSwitchCommand>().on;
      hint_.sticky |= hint_.current;
      break;
    case QvmCommand::kStepOverride: {
      const auto wanted = command.as<QvmOverrideCommand>();
      stepOverride_ = wanted.enabled ? std::optional<std::uint32_t>(wanted.value) : std::nullopt;
      break;
    }
    case QvmCommand::kAuxiliaryInput:
      wantsAuxiliaryInput_ = command.as<QvmSwitchCommand>().on;
      auxiliaryInput_.setEnabled(wantsAuxiliaryInput_);
      break;
    default:
      break;
  }
}

void QvmActivityEngine::takeGpsSpeed(const QvmGpsSpeedCommand& fix) {
  QVM_LOG("GpsSpeed speed_mps=%f uncertainty=%f", fix.metresPerSecond(), fix.uncertainty());
  const std::uint64_t now = Vnx_get_current_timestamp();
  if (fix.source == fix.kCurrent && frontEnd_.time() < now + 1500 * kQvmMillisecond) {
    gps_ = {fix.metresPerSecond(), now};
  } else if (fix.source == fix.kLowerBound) {
    lowerSpeed_ = fix.metresPerSecond() - fix.uncertainty();
    lowerSpeedTime_ = frontEnd_.time() - fix.age * kQvmSecond;
  }
}

void QvmActivityEngine::takeParameters(const QvmActivityParametersCommand& parameters) {
  parameters_ = parameters;
  pedometer_.setHeight(QvmTruncate<std::int32_t>(parameters.height * 100 + 0.5f));
}

void QvmActivityEngine::simulate(const QvmSimulateMotionStateCommand& command) {
  QVM_LOG("SimulateMotionState simEnabled=%d simValue=%02x", command.enabled, command.activity);
  simulation_.reset();
  if (command.enabled) simulation_ = {.code = command.activity, .certainty = QvmActivity::kLikely};
}

void QvmActivityEngine::onBasebandSpeed() {
  speedPacket_ = basebandSpeed_.read();
  speedPacketTime_ = Vnx_get_current_timestamp();
}
