#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

class CAutoFocusDevice;
class CImageSensor;
class COisDevice;
struct sSensorModuleDeviceData;

// Runs the control loops of the focus actuators and stabilisers, and serves the host's lens commands.
// UNBUILT: the filter releases its inputs and moves no lens; its operations do nothing.
class CLensController : public CMultiFilter {
 public:
  enum eInput : std::uint32_t { INPUT_CAPTURE = 0, INPUT_MOTION = 1, INPUT_FOCUS = 3, kInputs };

  CLensController(const char* name, CObject* parent, int priority, std::uint32_t /*reserved*/, std::uint64_t channels,
                  std::uint64_t inputs, std::uint64_t outputs, std::uint64_t pools)
      : CMultiFilter(name, parent, priority, channels, channels, 1, 1, inputs, outputs, pools) {}

  int SetupLensDeviceByChannel(std::uint64_t /*channel*/, CAutoFocusDevice*, COisDevice*, CImageSensor*,
                               const sSensorModuleDeviceData*) {
    return 0;
  }
  virtual int NVMDataExchange() { return 0; }
  virtual int TearDown() { return 0; }
  virtual int Suspend(std::uint64_t /*channel*/) { return 0; }
};
