#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"
#include "camfirm/filters/LensController/LensCommandRecords.h"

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

  // The stabiliser.
  int OisRunModeSet(std::uint64_t /*channel*/, std::uint32_t /*mode*/) { return 0; }
  int OisRunModeGet(std::uint64_t /*channel*/, sLCCmdOisRunModeGet*) { return 0; }
  int OisPositionSet(std::uint64_t /*channel*/, std::int32_t /*x*/, std::int32_t /*y*/) { return 0; }
  int OisPositionGet(std::uint64_t /*channel*/, sLCOisPosition*) { return 0; }
  int OisActuatorSet(std::uint64_t /*channel*/, std::int16_t /*x*/, std::int16_t /*y*/) { return 0; }
  int OisActuatorGet(std::uint64_t /*channel*/, std::int16_t* /*x*/, std::int16_t* /*y*/) { return 0; }
  int OisBoostModeSet(std::uint64_t /*channel*/, std::uint32_t /*mode*/) { return 0; }
  int OisBoostModeGet(std::uint64_t /*channel*/, sLCCmdOisBoostModeGet*) { return 0; }
  int OisAFEOn(std::uint64_t /*channel*/, bool /*on*/) { return 0; }
  int OisTemperatureGet(std::uint64_t /*channel*/, sLCCmdOisTemperatureGet*) { return 0; }
  int OisEndstopGet(std::uint64_t /*channel*/, sLCCmdOisEndstopGet*) { return 0; }
  int OisActivePreviewLimit(std::uint64_t /*channel*/, std::int32_t /*limit*/) { return 0; }

  // The focus actuator and its position sensor.
  int LensTemperatureGet(std::uint64_t /*channel*/, sLCCmdLensTemperatureGet*) { return 0; }
  int ApsRunModeSet(std::uint64_t /*channel*/, std::uint32_t /*mode*/) { return 0; }
  int ApsRunModeGet(std::uint64_t /*channel*/, sLCCmdApsRunModeGet*) { return 0; }
  int ApsRunModeInUseGet(std::uint64_t /*channel*/, sLCCmdApsRunModeInUseGet*) { return 0; }
  int ApsPositionSet(std::uint64_t /*channel*/, std::int32_t /*z*/) { return 0; }
  int ApsPositionGet(std::uint64_t /*channel*/, sLCApsPosition*) { return 0; }
  int ApsActuatorSet(std::uint64_t /*channel*/, std::int16_t /*code*/) { return 0; }
  int ApsActuatorGet(std::uint64_t /*channel*/, std::int16_t* /*code*/) { return 0; }
  int PWMModeSet(std::uint64_t /*channel*/, std::int8_t /*ois*/, std::int8_t /*focus*/) { return 0; }
  int ApsAFEOn(std::uint64_t /*channel*/, bool /*on*/) { return 0; }
  int ApsDistanceSet(std::uint64_t /*channel*/, std::int32_t /*distance*/) { return 0; }
  int ApsDistanceGet(std::uint64_t /*channel*/, sLCCmdApsDistanceGet*) { return 0; }
  int ApsGetEFL(std::uint64_t /*channel*/, sLCApsGetEFL*) { return 0; }
  int ApsFocusOffsetOverwrite(std::uint64_t /*channel*/, std::int32_t /*offset*/, bool /*fromSystem*/) { return 0; }
  int ApsRawOffset(std::uint64_t /*channel*/, std::int16_t /*west*/, std::int16_t /*east*/,
                   std::int16_t /*temperature*/, std::int16_t /*resistance*/, std::int16_t /*code*/,
                   std::int32_t /*oisX*/, std::int32_t /*oisY*/) {
    return 0;
  }
  int AFSearchLimitsSet(std::uint64_t /*channel*/, std::uint32_t, std::uint32_t) { return 0; }
  int APSClampingModeSet(std::uint64_t /*channel*/, std::uint32_t /*mode*/) { return 0; }
  int APSClampingModeGet(std::uint64_t /*channel*/, sLCApsClampingMode*) { return 0; }
  int ApsOffsetCorrectionSchemeSet(std::uint64_t /*channel*/, std::uint32_t /*scheme*/) { return 0; }
  int PflDacFitGet(std::uint64_t /*channel*/, sLCPflDacGet*) { return 0; }

  // Calibrations.
  int ApsFieldCalibration(std::uint64_t /*channel*/, sLCApsFieldCalibration*) { return 0; }
  int ApsFieldCalibrationSet(std::uint64_t /*channel*/, const sLCApsFieldCalibration&) { return 0; }
  int VkfIdentCalibration(std::uint64_t /*channel*/, sLCVkfIdentCalibration*) { return 0; }
  int VkfIdentCalibrationSet(std::uint64_t /*channel*/, const sLCVkfIdentCalibration&) { return 0; }
  int AfIdentCalibration(std::uint64_t /*channel*/, sLCAfIdentCalibration*) { return 0; }
  int AfIdentCalibrationSet(std::uint64_t /*channel*/, const sLCAfIdentCalibration&) { return 0; }
  int ApsVkfIntrCalibration(std::uint64_t /*channel*/, sLCApsVkfIntrCalibration*) { return 0; }
  int ApsVkfIntrCalibrationSet(std::uint64_t /*channel*/, const sLCApsVkfIntrCalibration&) { return 0; }
  int VkfEndStopCalibration(std::uint64_t /*channel*/, sLCVkfEndStopCalibration*) { return 0; }
  int VkfEndStopCalibrationSet(std::uint64_t /*channel*/, const sLCVkfEndStopCalibration&) { return 0; }
  int ApsOffsetEstCalibrationGet(std::uint64_t /*channel*/, sLCApsOffsetEstCal*) { return 0; }
  int ApsOffsetEstCalibrationSet(std::uint64_t /*channel*/, const sLCApsOffsetEstCal&) { return 0; }
  int ApsStartupCalibrationGet(std::uint64_t /*channel*/, sLCApsStartupCalStats*) { return 0; }
};
