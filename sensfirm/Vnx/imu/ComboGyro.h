#pragma once

#include "sensfirm/Vnx/imu/ComboSensor.h"
#include "sensfirm/Vnx/imu/Gyro.h"

// The service "gyro".
class ComboGyro final : public ComboSensor<Gyro, VorteAccelGyroCombo::kGyro, VorteAccelGyroCombo::kGyroRange> {};
