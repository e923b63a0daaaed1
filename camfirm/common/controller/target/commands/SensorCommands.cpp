// The commands that act on a channel's image sensor.

#include <algorithm>
#include <cstring>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CaptureReplies.h"
#include "camfirm/bases/ImageSensorRecords.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/commands/ManualExposure.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/protocol/HostCommands.h"
#include "camfirm/service/CLensService.h"

namespace {

using dsc::Traced;
using std::uint16_t;
using std::uint32_t;
using std::uint8_t;

// The data follow.
struct sCIspCmdChSensorNVMGet {
  sCIspControllerCmdHdrCh header;
  uint32_t wanted;
  uint32_t read;
};

struct sCIspCmdChSensorNVMReload {
  sCIspControllerCmdHdrCh header;
  uint32_t offset;
  uint32_t bytes;
};

struct TestPattern {
  uint16_t enable;
  uint16_t pattern;
};

struct sCIspCmdChSensorCustomSettings {
  sCIspControllerCmdHdrCh header;
  uint16_t count;
  uint16_t registers[64];
  uint8_t values[64];
};
static_assert(offsetof(sCIspCmdChSensorCustomSettings, values) == 142);

struct ShadingInfo {
  uint8_t columns;
  uint8_t rows;
  uint16_t bytes;
};

// The table follows.
struct sCIspCmdChSensorLSCGridGet {
  sCIspControllerCmdHdrCh header;
  uint8_t valid;
  float x[19];
  float y[15];
};
static_assert(offsetof(sCIspCmdChSensorLSCGridGet, y) == 92 && sizeof(sCIspCmdChSensorLSCGridGet) == 152);

struct NewConfiguration {
  uint8_t base;
  uint16_t width;
  uint16_t height;
  uint16_t maxFrameRate;
  uint16_t minFrameRate;
};

struct DynamicBlackLevel {
  uint8_t sameLevel;
  uint8_t historyLength;
};

// The answers about a configuration's defects follow its number.
constexpr uint16_t kDefectAnswer = kPayloadOf<uint32_t>;
constexpr uint16_t kDefectInfoBytes = offsetof(sCImageSensorStaticDefecTableInfo, count) + sizeof(uint32_t);

enum eKeyOperation : uint32_t { KEY_GET, KEY_SET, KEY_NONCE_SET, KEY_AND_NONCE_SET, KEY_ALL_SET };

struct sCIspCmdChSensorPublicKey {
  sCIspControllerCmdHdrCh header;
  eKeyOperation operation;
  uint32_t keyBytes;
  uint8_t key[128];
  uint32_t nonce[2];  // the low half first
  uint8_t derivationInput[32];
  uint32_t check[2];
};
static_assert(offsetof(sCIspCmdChSensorPublicKey, nonce) == 148 && offsetof(sCIspCmdChSensorPublicKey, check) == 188);

constexpr eImageSensorBinningType BinningTypeOf(uint16_t mode) {
  if (mode >= 4 && mode <= 6) return eImageSensorBinningType{1};
  return eImageSensorBinningType{mode >= 7 && mode <= 9 ? 4u : 2u};
}

// Returns null if the record has no room behind `offset` for the sensor's lens-shading table.
uint8_t* ShadingTableRoom(const CmdContext& command, uint32_t offset) {
  ShadingInfo grid = {};
  if (command.info.capture->SensorPerModuleLSCInfoGet(command.info.channel, &grid.columns, &grid.rows, &grid.bytes) !=
      0)
    return nullptr;
  return static_cast<uint8_t*>(command.At(offset, std::max<uint16_t>(grid.bytes, 1)));
}

}  // namespace

struct CDSControllerBase::SensorHandlers {
  using Controller = CDSControllerBase;

  template <auto operation>
  static int Call(Controller&, CmdContext& command) {
    return (command.info.capture->*operation)(command.info.channel);
  }

  template <typename T, auto operation>
  static int ValueSet(Controller&, CmdContext& command) {
    return (command.info.capture->*operation)(command.info.channel, command.Value<T>());
  }

  static int FrameRateSet(Controller& controller, CmdContext& command) {
    const auto rate = command.Value<uint16_t>();
    int result = 0;
    if (!command.info.IsConfigured())
      command.Auxiliary(AUXILIARY_WRONG_STATE);
    else if (rate != 0)
      result = dsc::ManualExposureSet(command.info, kAEManualFrameRate, rate);
    return Traced(controller, command, result, "[%s] CH = 0x%x   Sensor Frame rate Set [%u] %s\n", rate);
  }

  static int NVMGet(Controller&, CmdContext& command) {
    auto record = command.Read<sCIspCmdChSensorNVMGet>();
    record.read = std::min<uint32_t>(record.wanted, command.Length() - sizeof record);
    auto* const data = static_cast<uint8_t*>(command.At(sizeof record, record.read));
    const int result =
        command.info.capture->DeviceNVMGet(command.info.channel, CIC_DEVICE_SENSOR, data, 0, &record.read);
    if (result != 0) record.read = 0;
    command.Write(record);
    return result;
  }

  static int NVMReload(Controller&, CmdContext& command) {
    const auto record = command.Read<sCIspCmdChSensorNVMReload>();
    return command.info.capture->DeviceNVMReload(command.info.channel, CIC_DEVICE_SENSOR, record.offset, record.bytes);
  }

  static int TestPatternConfig(Controller& controller, CmdContext& command) {
    const auto [enable, pattern] = command.Value<TestPattern>();
    const int result = command.info.capture->TestPatternConfig(command.info.channel, enable, pattern, true);
    return Traced(controller, command, result, "[%s] CH = 0x%x   Sensor Test Pattern Config [%d] %s\n", pattern);
  }

  static int WarmStartupConfig(Controller&, CmdContext& command) {
    return command.info.capture->WarmStartupSet(command.info.channel, command.Value<uint16_t>() != 0, true);
  }

  static int CustomSettingsSet(Controller&, CmdContext& command) {
    const auto record = command.Read<sCIspCmdChSensorCustomSettings>();
    if (record.count > std::size(record.values) ||
        !command.Holds(offsetof(sCIspCmdChSensorCustomSettings, values) + record.count))
      return kFailed;
    return command.info.capture->SensorCustomSettingsSet(command.info.channel, record.count, record.registers,
                                                         record.values);
  }

  static int TemperatureGet(Controller& controller, CmdContext& command) {
    sCICSensorTemp temperature;
    const int result = command.info.capture->SensorTemperatureGet(command.info.channel, &temperature);
    command.SetValue<std::int32_t>(temperature.celsius);
    return Traced(controller, command, result, "[%s] CH = 0x%x   Sensor Temperature Get [%d] %s\n",
                  temperature.celsius);
  }

  static int ShadingInfoGet(Controller&, CmdContext& command) {
    ShadingInfo grid = {};
    const int result =
        command.info.capture->SensorPerModuleLSCInfoGet(command.info.channel, &grid.columns, &grid.rows, &grid.bytes);
    command.SetValue<ShadingInfo>(grid);
    return result;
  }

  static int ShadingGet(Controller&, CmdContext& command) {
    uint8_t* const table = ShadingTableRoom(command, kPayloadOf<uint8_t>);
    if (!table) return kFailed;
    uint8_t valid = 0;
    const int result =
        command.info.capture->SensorPerModuleLSCGet(command.info.channel, &valid, table, nullptr, nullptr);
    command.SetValue<uint8_t>(valid);
    return result;
  }

  static int ShadingGridGet(Controller&, CmdContext& command) {
    auto record = command.Read<sCIspCmdChSensorLSCGridGet>();
    uint8_t* const table = ShadingTableRoom(command, sizeof record);
    if (!table) return kFailed;
    const int result =
        command.info.capture->SensorPerModuleLSCGet(command.info.channel, &record.valid, table, record.x, record.y);
    command.Write(record);
    return result;
  }

  static int Install(Controller& controller, CmdContext& command) {
    const auto sensor = command.Value<uint32_t>();
    sDSCChannelInfo& info = command.info;
    const int result = info.capture->SensorInstall(info.channel, sensor);
    if (result != 0) return result;
    info.module.sensorId = sensor;
    if (!info.IsConfigured() || !controller.algoControl_) return 0;
    // The phase pixels' calibration has gone with the old sensor.
    info.configuration.pdaf = {};
    info.capture->PDAFInfoGet(info.channel, info.configuration.selected, &info.configuration.pdaf);
    return controller.algoControl_->PDAFSensorSet(info.channel, info.configuration.pdaf);
  }

  static int BinningModeSet(Controller&, CmdContext& command) {
    return command.info.capture->SensorBinningModeSet(command.info.channel, BinningTypeOf(command.Value<uint16_t>()));
  }

  static int SidebandEnable(Controller&, CmdContext& command) {
    return command.info.capture->SensorEnableSideband(command.info.channel, command.Value<uint8_t>(), 1);
  }

  static int LensCalibrationSet(Controller&, CmdContext& command) {
    const auto record = command.Read<sCIspCmdChSensorLensCalibrationDataSet>();
    if (CLensService::instance) CLensService::instance->SetLensCalibrationInfo(command.info.channel, &record);
    return 0;
  }

  static int LensCalibrationGet(Controller&, CmdContext& command) {
    auto record = command.Read<sCIspCmdChSensorLensCalibrationDataGet>();
    if (CLensService::instance) CLensService::instance->GetLensCalibrationInfo(command.info.channel, &record);
    command.Write(record);
    return 0;
  }

  static int ConfigurationCreate(Controller&, CmdContext& command) {
    const auto wanted = command.Value<NewConfiguration>();
    return command.info.capture->CreateNewConfig(command.info.channel, wanted.base, wanted.width, wanted.height,
                                                 wanted.maxFrameRate, wanted.minFrameRate);
  }

  static int DynamicBLCConfig(Controller&, CmdContext& command) {
    const auto [sameLevel, historyLength] = command.Value<DynamicBlackLevel>();
    return command.info.capture->DynamicBLCConfig(command.info.channel, sameLevel != 0, historyLength);
  }

  static int DefectInfoGet(Controller&, CmdContext& command) {
    sCImageSensorStaticDefecTableInfo table;
    uint32_t count = 0;
    const int result = command.info.capture->SensorDefectTableGet(command.info.channel, command.Value<uint32_t>(),
                                                                  &table, &count, nullptr, false);
    std::memcpy(command.At(kDefectAnswer, kDefectInfoBytes), &table, kDefectInfoBytes);
    return result;
  }

  // The sensor is asked twice: first for the number of defects, which must have room in the record.
  static int DefectsGet(Controller&, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    const auto configuration = command.Value<uint32_t>();
    sCImageSensorStaticDefecTableInfo table;
    uint32_t count = 0;
    if (const int result =
            info.capture->SensorDefectTableGet(info.channel, configuration, &table, &count, nullptr, false))
      return result;
    auto* const defects =
        static_cast<sCIspStaticDPCData*>(command.At(kDefectAnswer, count * sizeof(sCIspStaticDPCData)));
    if (!defects) return kFailed;
    return info.capture->SensorDefectTableGet(info.channel, configuration, nullptr, &count, defects, false);
  }

  static int PublicKey(Controller&, CmdContext& command) {
    using Record = sCIspCmdChSensorPublicKey;
    constexpr uint32_t kLengths[] = {sizeof(Record), offsetof(Record, nonce), offsetof(Record, derivationInput),
                                     offsetof(Record, derivationInput), offsetof(Record, check)};
    auto record = command.Read<Record>();
    const eKeyOperation operation = record.operation;
    if (operation > KEY_ALL_SET) return 0;
    if (!command.Holds(kLengths[operation])) return kFailed;
    CICBase& capture = *command.info.capture;
    const std::uint64_t channel = command.info.channel;

    if (operation == KEY_GET) {
      uint8_t check[sizeof record.check] = {};
      record.keyBytes = std::min<uint32_t>(record.keyBytes, sizeof record.key);
      const int result = capture.SensorPublicKey(channel, true, record.key, &record.keyBytes, 0, check, sizeof check);
      std::memcpy(record.check, check, sizeof check);
      for (uint32_t& word : record.check) word = __builtin_bswap32(word);
      command.Write(record);
      return result;
    }

    const bool withKey = operation != KEY_NONCE_SET;
    const bool withInput = operation == KEY_ALL_SET;
    uint32_t keyBytes = withKey ? record.keyBytes : 0;
    if (keyBytes > sizeof record.key) return kFailed;
    const std::uint64_t nonce = operation == KEY_SET ? 0 : std::uint64_t{record.nonce[1]} << 32 | record.nonce[0];
    return capture.SensorPublicKey(channel, false, withKey ? record.key : nullptr, &keyBytes, nonce,
                                   withInput ? record.derivationInput : nullptr,
                                   withInput ? sizeof record.derivationInput : 0);
  }

  static int FocusPixelCorrectionGet(Controller& controller, CmdContext& command) {
    auto record = command.Read<sCIspCmdChSensorFPDCGet>();
    const int result = command.info.capture->SensorFPDCGet(command.info.channel, &record);
    command.Write(record);
    return Traced(controller, command, result, "[%s] CISP_CMD_CH_SENSOR_FPDC_GET CH = 0x%x rev %u valid %u %s\n",
                  record.revision, record.crcValid);
  }

  static int StreamStandby(Controller& controller, CmdContext& command) {
    const auto on = command.Value<uint8_t>();
    const int result = command.info.capture->SensorStreamingStandby(command.info.channel, on != 0);
    return Traced(controller, command, result, "[%s] CISP_CMD_CH_SENSOR_STREAM_PAUSE CH = 0x%x enabled %u, %s\n", on);
  }
};

CmdResult CDSControllerBase::SensorCommands(CmdContext& command) {
  using H = SensorHandlers;
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_SENSOR_FRAME_RATE_SET, kPayloadOf<uint16_t>, H::FrameRateSet},
      {CISP_CMD_CH_SENSOR_NVM_GET, sizeof(sCIspCmdChSensorNVMGet), H::NVMGet},
      {CISP_CMD_CH_SENSOR_NVM_RELOAD, sizeof(sCIspCmdChSensorNVMReload), H::NVMReload},
      {CISP_CMD_CH_SENSOR_TEST_PATTERN_CONFIG, kPayloadOf<TestPattern>, H::TestPatternConfig},
      {CISP_CMD_CH_SENSOR_WARM_STARTUP_CONFIG, kPayloadOf<uint16_t>, H::WarmStartupConfig},
      {CISP_CMD_CH_SENSOR_CUSTOM_SETTING_CONFIG, kPayloadOf<uint16_t>, H::CustomSettingsSet},
      {CISP_CMD_CH_SENSOR_TEMPERATURE_GET, kPayloadOf<std::int32_t>, H::TemperatureGet},
      {CISP_CMD_CH_SENSOR_PERMODULE_LSC_INFO_GET, kPayloadOf<ShadingInfo>, H::ShadingInfoGet},
      {CISP_CMD_CH_SENSOR_PERMODULE_LSC_GET, kPayloadOf<uint8_t>, H::ShadingGet},
      {CISP_CMD_CH_SENSOR_BLC_UPDATE_SUSPEND, kNoPayload, H::Call<&CICBase::SensorBLCUpdateSuspend>},
      {CISP_CMD_CH_SENSOR_BLC_UPDATE_RESUME, kNoPayload, H::Call<&CICBase::SensorBLCUpdateResume>},
      {CISP_CMD_CH_SENSOR_INSTALL, kPayloadOf<uint32_t>, H::Install},
      {CISP_CMD_CH_SENSOR_HDR_RATIO_SET, kPayloadOf<uint16_t>, H::ValueSet<uint16_t, &CICBase::SensorHdrRatioSet>},
      {CISP_CMD_CH_SENSOR_BINNING_MODE_SET, kPayloadOf<uint16_t>, H::BinningModeSet},
      {CISP_CMD_CH_SENSOR_SIDEBAND_ENABLE_SET, kPayloadOf<uint8_t>, H::SidebandEnable},
      {CISP_CMD_CH_SENSOR_LENS_CALIBRATION_DATA_SET, sizeof(sCIspCmdChSensorLensCalibrationDataSet),
       H::LensCalibrationSet},
      {CISP_CMD_CH_SENSOR_CONFIGURATION_CREATE, kPayloadOf<NewConfiguration>, H::ConfigurationCreate},
      {CISP_CMD_CH_SENSOR_PERMODULE_LSC_GRID_GET, sizeof(sCIspCmdChSensorLSCGridGet), H::ShadingGridGet},
      {CISP_CMD_CH_DYNAMIC_BLC_ENABLE, kPayloadOf<uint8_t>, H::ValueSet<uint8_t, &CICBase::DynamicBLCEnable>},
      {CISP_CMD_CH_DYNAMIC_BLC_CONFIG, kPayloadOf<DynamicBlackLevel>, H::DynamicBLCConfig},
      {CISP_CMD_CH_SENSOR_BLC_READ_ENABLE, kPayloadOf<uint8_t>, H::ValueSet<uint8_t, &CICBase::SensorBLCReadEnable>},
      {CISP_CMD_CH_SENSOR_POWER_ON, kNoPayload, H::Call<&CICBase::SensorPowerOnCmd>},
      {CISP_CMD_CH_SENSOR_POWER_OFF, kNoPayload, H::Call<&CICBase::SensorPowerOffCmd>},
      {CISP_CMD_CH_SENSOR_STATIC_DPC_INFO_GET, kDefectAnswer + kDefectInfoBytes, H::DefectInfoGet},
      {CISP_CMD_CH_SENSOR_STATIC_DPC_GET, kDefectAnswer, H::DefectsGet},
      {CISP_CMD_CH_SENSOR_LENS_CALIBRATION_DATA_GET, sizeof(sCIspCmdChSensorLensCalibrationDataGet),
       H::LensCalibrationGet},
      {CISP_CMD_CH_SENSOR_HS_OUTPUT_LEVEL_SET, kPayloadOf<uint16_t>,
       H::ValueSet<uint16_t, &CICBase::SensorHsOutputLevelSet>},
      {CISP_CMD_CH_SENSOR_PUBLIC_KEY, kPayloadOf<eKeyOperation>, H::PublicKey},
      {CISP_CMD_CH_SENSOR_FPDC_GET, sizeof(sCIspCmdChSensorFPDCGet), H::FocusPixelCorrectionGet},
      {CISP_CMD_CH_SENSOR_STREAM_STANDBY, kPayloadOf<uint8_t>, H::StreamStandby},
  };
  return RunCommand(kCommands, *this, command);
}
