#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"

[[gnu::section("__qvmevent")]] constinit QvmEvents qvmEvents;

constinit QvmHistories qvmHistories{
    .accel{qvmEvents.accel},
    .compass{qvmEvents.compass},
    .pressure{qvmEvents.pressure},
    .gyro{qvmEvents.gyro},
    .fastGyro{qvmEvents.fastGyro},
    .altitude{qvmEvents.altitude},
};
