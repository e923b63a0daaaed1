#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

class CAutoFocusDevice;
class CImageSensor;
class COisDevice;
enum eCISPMetaDataField : std::uint32_t;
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
  bool IsChannelRunning(std::uint64_t channel) const { return IsChannelStarted(channel); }
  int ChannelPrepareToStop(std::uint64_t /*channel*/) { return 0; }
  int ApsMotionProcessStart(std::uint64_t /*channel*/, bool /*on*/) { return 0; }
  int OisMotionProcessStart(std::uint64_t /*channel*/, bool /*on*/) { return 0; }
  int PropertyWrite(std::uint64_t /*channel*/, std::uint32_t /*id*/, std::uint32_t /*value*/) { return 0; }
  int PropertyRead(std::uint64_t /*channel*/, std::uint32_t /*id*/, std::uint32_t* /*value*/) { return 0; }
  int FocusPositionSet(std::uint64_t /*channel*/, std::uint32_t /*requestId*/, std::uint16_t /*position*/) { return 0; }
  int FocusGravityZOverride(std::uint64_t /*channel*/, std::uint8_t /*on*/, std::int16_t /*gravityZ*/) { return 0; }
  int EnableAFRingingControlSet(std::uint64_t /*channel*/, std::uint8_t /*on*/) { return 0; }
  int EnableAFRingingControlGet(std::uint64_t /*channel*/, std::uint8_t* /*on*/) { return 0; }
  int DynamicVoltageEnable(bool /*on*/) { return 0; }
  int DynamicVoltageMarginSet(std::int16_t /*volts, 8.8*/) { return 0; }
  int ApsReCalSet(std::uint64_t /*channel*/, const void* /*data*/, std::uint32_t /*size*/) { return 0; }
  int Recover(std::uint64_t /*channel*/) { return 0; }
  void HostMetaDataEnable(std::uint64_t /*channel*/, eCISPMetaDataField, bool /*enable*/) {}
  // Hands the script to CmdAFTestScriptSet of the channel's driver. Returns 0 if the channel has none.
  int AFTestScriptSet(std::uint64_t /*channel*/, std::uint32_t /*address*/, std::uint32_t /*size*/, bool /*append*/) {
    return 0;
  }
  virtual int NVMDataExchange() { return 0; }
  virtual int TearDown() { return 0; }
  virtual int Suspend(std::uint64_t /*channel*/) { return 0; }
};
