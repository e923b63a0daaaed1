#include "sensfirm/Motion/Pelko/Vnx/QvmCommands.h"

std::uint32_t QvmCommand::lengthOf(std::uint8_t code) {
  static constexpr struct {
    std::uint8_t code;
    std::uint8_t length;
  } kLengths[] = {
      {kPing, 5},
      {kOverrideGpio, 3},
      {kSetAlarm, 16},
      {kBatteryStatus, 4},
      {kGpsSpeed, 24},
      {kConfigure, 46},
      {kBluetooth, 3},
      {kGyroBiasFit, 28},
      {kOnBodyDetectionParams, 81},
      {kPressureBiasFit, 16},
      {kActivitySessionOverride, 5},
      {kActivityParameters, 48},
      {kGeomagneticModel, 8},
      {kBufferSampling, 13},
      {kSimulateMotionState, 6},
      {kResetCompassCalibration, 1},
      {kGyroBiasReporting, 2},
      {kGyroBiasModel, 246},
      {kResetCompassProvider, 1},
      {kResetGyroProvider, 1},
      {kVehicleEvidenceHint, 2},
      {kPressureCorrection, 13},
      {kStepOverride, 3},
      {kVisionCompassBias, 17},
      {kAuxiliaryInput, 2},
      {kCompassCalibration, 29},
      // These are meant for modules that other devices have.
      {11, 3},
      {13, 14},
      {26, 2},
      {28, 2},
      {32, 49},
      {33, 1},
      {64, 3},
  };
  for (const auto& entry : kLengths)
    if (entry.code == code) return entry.length;
  return 0;
}

static_assert(sizeof(QvmSetAlarmCommand) == 16 && sizeof(QvmGpsSpeedCommand) == 24 &&
              sizeof(QvmGyroBiasFitCommand) == 28 && sizeof(QvmPressureBiasFitCommand) == 16 &&
              sizeof(QvmActivityParametersCommand) == 48 && sizeof(QvmCompassCalibrationCommand) == 29 &&
              sizeof(QvmChargerStatus) == 17);
