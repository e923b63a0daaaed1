#pragma once

#include <cstdint>
#include <span>

class CAutoFocusDevice;
class CObject;
class CSMBusController;
struct sCImageSensorInfo;

// Returns a new driver, or null if its chip is not there.
using FocusProbe = CAutoFocusDevice* (*)(CSMBusController* bus, const char* name, CObject* parent,
                                         const sCImageSensorInfo* info, std::uint64_t channel);
using FocusProbes = std::span<const FocusProbe>;

// In the order in which discovery tries them. Many probes accept any chip at their address, so for a module that names
// no actuator the order decides.
FocusProbes FocusProbesGet();
FocusProbes OisProbesGet();  // Actuators that also stabilise; tried when no other answers.
