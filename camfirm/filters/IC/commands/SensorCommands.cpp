// Commands that read or drive the sensor, its link and its supply outside the flow of frames.

#include <algorithm>
#include <cstring>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/MIPI/CMipiCsi2.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CModulePower.h"
#include "camfirm/filters/IC/IcCommand.h"
#include "camfirm/filters/LensController/CLensController.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Cmd";

constexpr std::uint32_t kThrottleIsNew = 0x80000000;

// The projector drivers at this address may be reached only while they are allowed to emit.
constexpr std::uint32_t kGuardedAddress = 0x55;
constexpr std::uint32_t kGuardedDrivers[] = {0xb6, 0x1b6};

// Returns 1 if the transfer failed or does not fit its buffers.
std::uint32_t BusTransferRun(CSMBusController* bus, ICCmd::BusTransfer& transfer, bool write) {
  if (!bus || transfer.registerBytes > sizeof transfer.registerAddress || transfer.dataBytes > sizeof transfer.data)
    return 1;
  if (write)
    return bus->Write(transfer.busAddress, transfer.registerAddress, transfer.registerBytes, transfer.data,
                      transfer.dataBytes, kBusDefaultTimeout) != 0;
  return bus->Read(transfer.busAddress, transfer.registerAddress, transfer.registerBytes, transfer.data,
                   transfer.dataBytes, kBusDefaultTimeout) != 0;
}

}  // namespace

std::span<const IcCommand> CImageCaptureTq6::SensorCommands() {
  using ic::Immediate, ic::Queued;
  using Ic = CImageCaptureTq6;
  using Sensor = CImageSensor;
  static constexpr IcCommand kTable[] = {
      // The link's frequencies.
      Immediate([](Sensor& s, const ICCmd::SensorCurrentMipiFreqGet& c) { c.value->index = s.MipiFreqIndexGet(); }),
      Immediate([](Sensor& s, const ICCmd::SensorMipiFrequencyGet& c) { c.answer->hz = s.MipiFreqGet(c.index); }),
      Immediate([](Sensor& s, ICCmd::SensorMipiFreqSet& c) { c.result = s.MipiFreqConfigSet(c.index) != 0; }),
      Immediate([](Ic& ic, const ICCmd::SensorCurrentMipiFrequencyTotalGet& c) {
        c.value->count = ic.devices_.sensor ? ic.devices_.sensor->MipiFreqCountGet() : 0;
      }),
      Immediate([](Sensor& s, const ICCmd::SensorCurrentChargePumpFreqGet& c) {
        c.value->index = s.ChargePumpFreqIndexGet();
      }),
      Immediate(
          [](Sensor& s, const ICCmd::SensorChargePumpFrequencyGet& c) { c.answer->hz = s.ChargePumpFreqGet(c.index); }),
      Immediate(
          [](Sensor& s, ICCmd::SensorChargePumpFreqSet& c) { c.result = s.ChargePumpFreqConfigSet(c.index) != 0; }),
      Immediate([](Ic& ic, const ICCmd::SensorCurrentChargePumpFrequencyTotalGet& c) {
        c.value->count = ic.devices_.sensor ? ic.devices_.sensor->ChargePumpFreqCountGet() : 0;
      }),
      Immediate([](Ic& ic, const ICCmd::SensorCurrentAgileFreqArrayGet& c) {
        c.value->index = ic.devices_.sensor ? ic.devices_.sensor->AgileFreqIndexGet() : 0;
      }),
      Immediate([](Ic& ic, ICCmd::SensorCurrentAgileFreqArraySet& c) {
        if (ic.devices_.tof && ic.HasTofEmitter()) {
          c.result = ic.TofCurrAgileFreqArraySet(c.index, c.values, c.count) != 0;
        } else if (ic.devices_.sensor) {
          c.result = ic.devices_.sensor->CurrAgileFreqArraySet(c.index, c.values, c.count) != 0;
        }
      }),
      Immediate([](Sensor& s, const ICCmd::SensorAgileFreqArrayTotalGet& c) {
        CLogger::Print("%s:  CIC_CMD_SENSOR_AGILE_CURRENT_FREQUENCY_ARRAY_TOTAL_GET  LINE:%d\n", "CmdProcessor", 1992);
        c.value->count = s.AgileFreqCountGet();
      }),
      Immediate([](Sensor& s, const ICCmd::SensorCurrentPixFreqGet& c) { c.value->index = s.PixFreqIndexGet(); }),
      Immediate([](Sensor& s, const ICCmd::SensorPixFrequencyGet& c) { c.answer->hz = s.PixFreqGet(c.index); }),
      Immediate([](Sensor& s, const ICCmd::SensorPixFreqSet& c) { s.PixFreqConfigSet(c.value); }),
      Immediate([](Sensor& s, const ICCmd::SensorLpdpFrequencyGet& c) { c.answer->hz = s.LpdpFreqGet(c.index); }),
      Immediate([](Sensor& s, ICCmd::SensorHsOutputLevelSet& c) { c.result = s.SensorHsOutputLevelSet(c.level) != 0; }),

      // Settings.
      Immediate([](Sensor& s, const ICCmd::SensorCustomSettingsSet& c) {
        s.CustomSettingsSet(c.count, c.registers, c.values);
      }),
      Immediate([](Sensor& s, const ICCmd::SensorBinningModeSet& c) { s.SetBinningMode(c.value); }),
      Immediate([](Ic& ic, const ICCmd::SensorBinningModeSupportGet& c) {
        if (ic.SensorModeGet(c.configuration)) ic.devices_.sensor->BinningModeSupportGet(c.configuration, c.modes);
      }),
      Immediate([](Sensor& s, const ICCmd::SensorEnableSideband& c) { s.SidebandDisable(c.value == 0); }),
      Immediate([](Sensor& s, ICCmd::CreateNewConfig& c) {
        c.result = s.CreateNewConfig(c.baseConfiguration, c.width, c.height, c.maxFrameRate, c.minFrameRate);
      }),
      Immediate([](Ic& ic, const ICCmd::SensorTemperatureGet& c) {
        const CModulePower power(ic.channel_, {RAIL_SENSOR});
        c.value->celsius =
            ic.devices_.sensor ? Saturate<std::int16_t>(ic.devices_.sensor->SensorTemperatureReadGet()) : -1;
      }),
      Immediate([](Ic& ic, ICCmd::SensorInstall& c) { c.result = !ic.CmdSensorInstall(c.sensorId); }),
      Immediate([](Ic& ic, const ICCmd::SensorPublicKey& c) { ic.CmdSensorPublicKey(c); }),
      Immediate([](Ic& ic, const ICCmd::SensorSecureBootSequenceSet& c) {
        ic.CmdSensorSecureBootSeqSet(c.address, c.bytes);
      }),

      // Noise and calibration.
      Immediate([](Ic& ic, const ICCmd::SensorChareterizationSet& c) {
        if (c.sensorMode < std::size(ic.noiseTable_)) ic.noiseTable_[c.sensorMode].model = c.model;
      }),
      Immediate([](Ic& ic, const ICCmd::ISOChareterizationSet& c) {
        if (c.sensorMode >= std::size(ic.noiseTable_)) return;
        ic.noiseTable_[c.sensorMode].isoBase = c.isoBase;
        ic.noiseTable_[c.sensorMode].isoSecond = c.secondIso;
      }),
      Immediate([](Ic& ic, ICCmd::ISOBaseGet& c) {
        c.isoBase =
            ic.SensorModeGet(c.configuration) ? ic.noiseTable_[ic.SensorConfigModeOf(c.configuration)].isoBase : 0;
      }),
      Immediate([](Ic& ic, ICCmd::SensorDefectTableGet& c) { ic.CmdSensorDefectTableGet(c); }),
      Immediate([](Ic& ic, const ICCmd::SensorPerModuleLSCInfoGet& c) {
        if (Sensor* sensor = ic.SensorOrLog()) sensor->PerModuleLSCInfoGet(c.columns, c.rows, c.bytes);
      }),
      Immediate([](Ic& ic, const ICCmd::SensorPerModuleLSCGet& c) {
        if (Sensor* sensor = ic.SensorOrLog()) sensor->PerModuleLSCGet(c.valid, c.table, c.xPositions, c.yPositions);
      }),
      Immediate([](Ic& ic, const ICCmd::SensorFPDCGet& c) {
        if (Sensor* sensor = ic.SensorOrLog(); !sensor) {
          c.value->revision = c.value->crcValid = 0;
          c.value->coefficients = {};
        } else if (sensor->FPDCGet(c.value) != 0) {
          CLogger::Log("%s: There is no sensor", ic.Name());
        }
      }),

      // The black level.
      Immediate([](Sensor& s, const ICCmd::SensorBLCUpdateSuspend&) { s.BLCUpdateSuspend(); }),
      Immediate([](Sensor& s, const ICCmd::SensorBLCUpdateResume&) { s.BLCUpdateResume(); }),
      Immediate([](Ic& ic, const ICCmd::DynamicBLCEnable& c) {
        ic.blackLevel_.softwareMode = c.value;
        ic.blackLevel_.history.Restart();
        if (ic.devices_.sensor && !CModulePower::IsOff(ic.channel_, RAIL_SENSOR))
          ic.devices_.sensor->BlackLevelClampEnable(!c.value);
      }),
      Immediate([](Ic& ic, const ICCmd::DynamicBLCConfig& c) {
        ic.blackLevel_.sameLevel = c.sameLevel;
        ic.blackLevel_.history.LengthSet(c.historyLength);
      }),
      Immediate([](Ic& ic, const ICCmd::SensorBLCReadEnable& c) {
        ic.blackLevel_.perChannel = c.value;
        ic.blackLevel_.history.MeasurementsClear();
      }),
      Queued([](Ic& ic, const ICCmd::StatsUseSlinForBLC& c) { ic.blackLevel_.statsUseSlin = c.value; }),
      Immediate([](Ic& ic, const ICCmd::SensorBlackLevelUpdate& c) {
        if (!ic.devices_.sensor) return;
        ic.blackLevel_.pedestalOverride = c.value;
        ic.blackLevel_.modeLevel = ic::To16Bits(c.value, RawPixelCountGet(ic.SensorMode().pixelFormat));
      }),

      // Power and self-tests.
      Immediate([](Ic& ic, const ICCmd::SensorPowerOffCmd&) { ic.SensorPowerOff(); }),
      Immediate([](Ic& ic, const ICCmd::SensorPowerOnCmd&) { ic.SensorPowerOn(); }),
      Immediate([](Ic& ic, ICCmd::SensorValidateConfig& c) {
        c.value = 0;
        if (!ic.devices_.sensor) return;
        const CModulePower power(ic.channel_, {RAIL_SENSOR});
        c.value = ic.devices_.sensor->ValidateConfig();
      }),
      Immediate([](Ic& ic, ICCmd::PowerSupplyValidateConfig& c) {
        c.value = 0;
        if (!ic.HasTofEmitter() || !CPowerSupply::instance) return;
        const CModulePower power(ic.channel_, {RAIL_SENSOR, RAIL_STROBE});
        c.value = CPowerSupply::instance->PowerSupplyConfigValidate();
      }),
      Immediate([](Ic& ic, const ICCmd::PowerSupplyInfoGet& c) { ic.CmdPowerSupplyInfoGet(*c.value); }),

      // The bus and the other devices on it.
      Immediate(
          [](Ic& ic, ICCmd::BusRegisterRead& c) { c.value.result = BusTransferRun(ic.devices_.bus, c.value, false); }),
      Immediate(
          [](Ic& ic, ICCmd::BusRegisterWrite& c) { c.value.result = BusTransferRun(ic.devices_.bus, c.value, true); }),
      Immediate([](Ic& ic, ICCmd::DevAccessAllowed& c) {
        const CStrobeDriver* strobe = ic.devices_.strobe;
        const bool guarded =
            c.busAddress == kGuardedAddress && strobe && std::ranges::count(kGuardedDrivers, strobe->IDGet()) != 0;
        c.allowed = !guarded || strobe->PermissionGet() == CStrobeDriver::ON_ALLOWED;
      }),
      Immediate([](Ic& ic, const ICCmd::DeviceReset& c) {
        if (c.value == CIC_DEVICE_SENSOR && ic.devices_.sensor) ic.devices_.sensor->Reset();
        if (c.value == CIC_DEVICE_FOCUS && ic.devices_.focus) ic.FocusDriverReset();
        if (c.value == CIC_DEVICE_STROBE && ic.devices_.strobe) ic.devices_.strobe->Reset();
      }),
      Immediate([](Ic& ic, const ICCmd::ErrorCountGet& c) { *c.count = ic.ErrorCount(c.source); }),
  };
  return kTable;
}

CImageSensor* CImageCaptureTq6::SensorOrLog() const {
  if (!devices_.sensor) CLogger::Log("%s: There is no sensor", Name());
  return devices_.sensor;
}

// What was built for the old sensor is built anew, since the channel may never be reset. The lens controller uses the
// sensor, and the state machine that belongs to it.
bool CImageCaptureTq6::CmdSensorInstall(std::uint32_t sensorId) {
  if (!InstallFakeSensor(sensorId)) return false;
  if (!initialised_) return true;
  DeInitialization();
  Initialization();
  if (devices_.lensController && devices_.focus)
    devices_.lensController->SetupLensDeviceByChannel(channel_, devices_.focus, devices_.ois, devices_.sensor,
                                                      FocusMachineGet());
  return true;
}

void CImageCaptureTq6::CmdSensorPublicKey(const ICCmd::SensorPublicKey& command) {
  CImageSensor* sensor = devices_.sensor;
  if (!sensor) return;
  if (!command.get) {
    sensor->PublicKeySet(command.key, *command.keyBytes, command.nonce, command.check, command.checkBytes);
    return;
  }
  const bool needsPower = !module_.powered && sensor->IsExternalNVMDataLoaded(0, 0);
  if (needsPower) SensorPowerOn();
  *command.keyBytes = sensor->PublicKeyGet(command.key, *command.keyBytes, command.check, command.checkBytes);
  if (needsPower) SensorPowerOff();
}

void CImageCaptureTq6::CmdSensorDefectTableGet(ICCmd::SensorDefectTableGet& command) {
  if (!SensorModeGet(command.configuration)) {
    if (command.info) *command.info = {};
    return;
  }
  devices_.sensor->StaticDefectTableGet(command.configuration, command.info, &command.count, command.defects);
  if (command.binned && command.info) UpdateDPCForSIFBinning(command.info);
}

void CImageCaptureTq6::CmdPowerSupplyInfoGet(sCICPowerSupplyInfo& info) const {
  CPowerSupply* supply = CPowerSupply::instance;
  if (!supply) {
    if (LogsErrors()) FFW_ERROR("%s: Cannot get power supply info. Exist?\n", Name());
    return;
  }
  sPowerSupplyMeasurements measurements = {};
  measurements.request = info.request ? info.request : sPowerSupplyMeasurements::kPrintAll;
  supply->GetState(&info.state);
  if (supply->MeasurementsReadGet(&measurements) != 0) {
    std::ranges::copy(measurements.temperatures, info.temperatures);
    std::ranges::copy(measurements.levels, info.levels);
  }
  supply->GetState(&info.state);
}

std::uint32_t CImageCaptureTq6::ErrorCount(eCICErrorSource source) const {
  switch (source) {
    case CIC_ERROR_MIPI:
      if (devices_.mipi) return devices_.mipi->ErrorCountGet();
      if (LogsWarnings()) FFW_WARNING("src = 0 when MIPI is not available, return errorCount = 0!!!\n");
      return 0;
    case CIC_ERROR_I2C:
      return devices_.bus ? devices_.bus->ErrorCountGet() : 0;
    case CIC_ERROR_SIF:
      return errors_.sif;
    case CIC_ERROR_MOTION:
      return errors_.motionPacket;
    case CIC_ERROR_LPDP:
      return errors_.lpdp;
    case CIC_ERROR_MISSED_ARM:
      return errors_.missedArm;
    case CIC_ERROR_PROJECTOR:
      return errors_.projector;
    case CIC_ERROR_THROTTLE:
      return errors_.throttle & ~kThrottleIsNew;
    case CIC_ERROR_STROBE:
      if (devices_.strobe) return devices_.strobe->StrobeErrorCountGet();
      if (LogsWarnings()) FFW_WARNING("src = 0 when Strobe is not available, return errorCount = 0!!!\n");
      return 0;
  }
  return 0;
}
