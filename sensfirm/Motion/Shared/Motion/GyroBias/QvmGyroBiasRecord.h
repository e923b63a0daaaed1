#pragma once

#include "sensfirm/Motion/Shared/Math/QvmVector3.h"

struct QvmGyroBiasRecord {
  QvmVector3f bias;      // rad/s
  QvmVector3f variance;  // (rad/s)²
  float uncertainty;     // degrees per second
  float temperature;     // °C
  bool ready;
  bool converged;
  bool dynamicDisabled;
  bool worstCase;
  bool updated;         // by a still period since the last record
  QvmVector3f gravity;  // unit vector
};
static_assert(sizeof(QvmGyroBiasRecord) == 52);
