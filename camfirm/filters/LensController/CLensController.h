#pragma once

#include <cstdint>
#include <optional>

#include "camfirm/bases/LensCtrlTypes.h"
#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

class CAutoFocusDevice;
class CImageSensor;
class CLensCtrlAfDrv;
class CLensCtrlDrv;
class COisDevice;
enum eCISPMetaDataField : std::uint32_t;

// The entry to lens control. Its task runs the position loops of the focus actuators and stabilisers, and the host's
// lens commands between their samples. Positions are µm in 8.8 fixed point.
//
// Unless noted, an operation waits until the task has run it and returns 0; for a channel without a focus device it
// does nothing and leaves its results as they are. A channel above 3 gives kFailed.
class CLensController : public CMultiFilter {
 public:
  using Channel = std::uint64_t;
  enum eInput : std::uint32_t { INPUT_CAPTURE = 0, INPUT_MOTION = 1, INPUT_FOCUS = 3, kInputs };
  static constexpr Channel kChannels = 4;

  CLensController(const char* name, CObject* parent, int priority, std::uint32_t reserved, std::uint64_t channels,
                  std::uint64_t inputs, std::uint64_t outputs, std::uint64_t pools);

  // `captureContext` is the focus state machine of a capture filter that moves the lens itself. Without one, this
  // filter does. The call replaces the channel's earlier drivers.
  int SetupLensDeviceByChannel(Channel channel, CAutoFocusDevice* focus, COisDevice* ois, CImageSensor* sensor,
                               const CFSM::Machine* captureContext);
  virtual int NVMDataExchange() { return 0; }
  virtual int TearDown() { return 0; }
  virtual int Suspend(Channel channel);  // A running lens moves again only after its next start.
  int Recover(Channel channel);
  bool IsChannelRunning(Channel channel) const { return IsChannelStarted(channel); }
  int ChannelPrepareToStop(Channel channel);
  int ApsMotionProcessStart(Channel channel, bool on);
  int OisMotionProcessStart(Channel channel, bool on);
  int PropertyWrite(Channel channel, std::uint32_t id, std::uint32_t value);
  int PropertyRead(Channel channel, std::uint32_t id, std::uint32_t* value);
  int DynamicVoltageEnable(bool on);
  int DynamicVoltageMarginSet(std::int16_t volts);  // 8.8
  int LensTemperatureGet(Channel channel, std::int32_t* centiCelsius);
  int PWMModeSet(Channel channel, std::int8_t oisMode, std::int8_t focusMode);
  std::uint64_t SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c, std::uint64_t d) override;

  // These do not wait for the task. A move replaces one that is still in the mailbox.
  int MoveToPosition(Channel channel, std::uint16_t position, std::optional<std::uint16_t> fraction = {});
  bool HasDriver(Channel channel) const { return Driver(channel) != nullptr; }
  void HostMetaDataEnable(Channel channel, eCISPMetaDataField field, bool enable);
  void OisMountingSet(Channel channel, const sLCOisMounting& mounting);
  void OisCalibrationRenew(Channel channel);  // The sensor has a new one.
  std::uint32_t DriverPropertyAccess(Channel channel, std::uint32_t id, std::uint32_t value, bool write);
  // `address` and `size` must lie in the shared window. Returns the driver's result, or 0 without one.
  int AFTestScriptSet(Channel channel, std::uint32_t address, std::uint32_t size, bool append);

  // The stabiliser.
  int OisRunModeSet(Channel channel, eLCOpticalImageStabilizationMode mode);
  int OisRunModeGet(Channel channel, eLCOpticalImageStabilizationMode* mode);
  int OisPositionSet(Channel channel, std::int32_t x, std::int32_t y);
  int OisPositionGet(Channel channel, sLCOisPosition* position);
  int OisActuatorSet(Channel channel, std::int16_t x, std::int16_t y);
  int OisActuatorGet(Channel channel, std::int16_t* x, std::int16_t* y);
  int OisBoostModeSet(Channel channel, eLCOpticalImageStabilizationBoostMode mode);
  int OisBoostModeGet(Channel channel, eLCOpticalImageStabilizationBoostMode* mode);
  int OisAFEOn(Channel channel, bool on);
  int OisTemperatureGet(Channel channel, std::uint16_t* temperature);
  int OisEndstopGet(Channel channel, sLCOisEndstops* stops);
  int OisActivePreviewLimit(Channel channel, std::int32_t limit);

  // The focus actuator.
  int ApsRunModeSet(Channel channel, eLCAbsolutePositionSystemMode mode);
  int ApsRunModeGet(Channel channel, eLCAbsolutePositionSystemMode* requested);
  int ApsRunModeInUseGet(Channel channel, eLCAbsolutePositionSystemMode* mode);
  int ApsPositionSet(Channel channel, std::int32_t position);
  int ApsPositionGet(Channel channel, sLCApsPosition* position);
  int ApsActuatorSet(Channel channel, std::int16_t value);
  int ApsActuatorGet(Channel channel, std::int16_t* value);
  int ApsAFEOn(Channel channel, bool on);
  int ApsDistanceSet(Channel channel, std::int32_t distance);
  int ApsDistanceGet(Channel channel, sLCApsDistance* distance);
  int ApsGetEFL(Channel channel, std::uint32_t* focalLength);
  int ApsFocusOffsetOverwrite(Channel channel, std::int32_t offset, bool fromSystem);
  int ApsReCalSet(Channel channel, const void* data, std::uint32_t size);
  int ApsRawOffset(Channel channel, std::int16_t west, std::int16_t east, std::int16_t temperature,
                   std::int16_t secondTemperature, std::int16_t dac, std::int32_t oisX, std::int32_t oisY);
  int AFSearchLimitsSet(Channel channel, std::uint32_t high, std::uint32_t low);
  int APSClampingModeSet(Channel channel, eLCAPSClampingMode mode);
  int APSClampingModeGet(Channel channel, eLCAPSClampingMode* mode);
  int ApsOffsetEstCalibrationSet(Channel channel, const sLCApsOffsetEstCal& settings);
  int ApsOffsetEstCalibrationGet(Channel channel, sLCApsOffsetEstCal* settings);
  int ApsStartupCalibrationGet(Channel channel, sLCApsStartupCalStats* stats);
  int ApsOffsetCorrectionSchemeSet(Channel channel, eLCAPSOffsetCorrScheme scheme);
  int PflDacFitGet(Channel channel, sLCPflDacGet* fit);
  int EnableAFRingingControlSet(Channel channel, std::uint8_t on);
  int EnableAFRingingControlGet(Channel channel, std::uint8_t* on);
  int FocusPositionSet(Channel channel, std::uint32_t requestId, std::uint16_t position);
  int FocusGravityZOverride(Channel channel, std::uint8_t on, std::int16_t gravityZ);

  // The factory calibrations take seconds. Of the stored records only that of the field calibration has an effect.
  int ApsFieldCalibration(Channel channel, sLCApsFieldCalibration* record);
  int ApsFieldCalibrationSet(Channel channel, const sLCApsFieldCalibration& record);
  int VkfIdentCalibration(Channel channel, sLCVkfIdentCalibration* record);
  int VkfIdentCalibrationSet(Channel channel, const sLCVkfIdentCalibration& record);
  int AfIdentCalibration(Channel channel, sLCAfIdentCalibration* record);
  int AfIdentCalibrationSet(Channel channel, const sLCAfIdentCalibration& record);
  int ApsVkfIntrCalibration(Channel channel, sLCApsVkfIntrCalibration* record);
  int ApsVkfIntrCalibrationSet(Channel channel, const sLCApsVkfIntrCalibration& record);
  int VkfEndStopCalibration(Channel channel, sLCVkfEndStopCalibration* record);
  int VkfEndStopCalibrationSet(Channel channel, const sLCVkfEndStopCalibration& record);

 protected:
  enum eTrigger { kLensEvent, kRVSync, kFVSync, kModeSwitch, kAfFsm, kAfStop, kChannelTriggers };

  struct Lens {
    CLensCtrlDrv* lensDrv = nullptr;
    CLensCtrlAfDrv* afDrv = nullptr;  // null if capture moves the lens
    SemaphoreId triggers[kChannelTriggers] = {};
    bool running = false, apsMotionEnable = false, oisMotionEnable = false;
    bool suspended = false;  // since the last start; the rest of a move is dropped
    sCIOObjectCmd moveMessage;
  };

  CLensCtrlDrv* Driver(Channel channel) const { return channel < kChannels ? lenses_[channel].lensDrv : nullptr; }
  CLensCtrlAfDrv* AfDriver(Channel channel) const { return channel < kChannels ? lenses_[channel].afDrv : nullptr; }
  void DriverDelete(Channel channel);
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;

  Lens lenses_[kChannels];
  std::uint16_t runningChannels_ = 0;
  bool dvEnable_ = false;
  float dvMargin_ = 0.2f;  // V

 private:
  template <typename Action>
  int Run(std::int32_t code, Channel channel, Action action);
  template <typename Action>
  int WithDriver(std::int32_t code, Channel channel, Action action);
  template <typename Action>
  int WithAfDriver(std::int32_t code, Channel channel, Action action);
  void CmdPropertyWrite(Channel channel, CLensCtrlDrv& driver, std::uint32_t id, std::uint32_t value);

  CPooledLock cmdLock_;
  const std::uint32_t reserved_;
};
